/** Lasting access for an audience: giving it, taking it back, and saying what each audience holds and why. */
import {
  type Audience,
  audienceKey,
  audienceReaches,
  type Capability,
  capabilityFrom,
  type HeldCapability,
  membersOf,
  playerAudience,
  sameAudience,
} from "../../../common/campaign/audiences.ts";
import { inWords } from "../../../common/display-words.ts";
import type { Campaign } from "../store/campaign-record.ts";
import { removeWholeShares } from "../store/class-table.ts";
import { type Disclosure, recordDisclosure, removeDisclosures, thresholdOf } from "../store/disclosures.ts";
import { sessionOf } from "../store/sessions.ts";
import { audienceLabel, objectLabel, type ObjectNames, playerName } from "./audience-choices.ts";
import { accessTo, isReached, reachOf, viewerOf } from "./object-reach.ts";

/**
 * Access is read from the campaign's ledger of disclosures, where a line may reach an audience
 * directly or through a group it belongs to. Granting and revoking each build a new campaign from
 * the one passed in, compare what the audience holds in the two, and return the result with a
 * sentence that says what really changed. The caller has to keep the returned campaign, or the
 * change is lost.
 */
export const CAPABILITY_LABELS: Readonly<Record<HeldCapability, string>> = {
  none: "No access",
  view: "View",
  edit: "View and edit",
};

export function audienceReachSentence(audience: Audience, campaign: Campaign): string {
  const label = audienceLabel(audience, campaign);
  // With no members this is an empty string, and the cases below use that to say that nobody is
  // reached.
  const names = membersOf(audience, campaign)
    .map(({ playerUid }) => playerName(campaign, playerUid))
    .join(", ");
  switch (audience.kind) {
    case "dm":
      return label;
    case "player":
      return `${label}, personally, not through any group.`;
    case "group":
      return names
        ? `${label}: ${names}.`
        : `${label}, which currently has no members, so granting to it reaches nobody.`;
    case "party":
      return names
        ? `The party: ${names}.`
        : "The party, which is nobody yet. Mark a player as in the party on the Players screen.";
    case "everyone":
      return names
        ? `Everyone at the table: ${names}.`
        : "Everyone at the table, which is nobody yet because no players have been added.";
  }
}

export function sessionLabel(campaign: Campaign, sessionUid: string | null): string {
  if (sessionUid === null) return "Outside play";
  const session = sessionOf(campaign, sessionUid);
  return session ? `Session ${session.number}` : "A session this campaign has no record of";
}

/**
 * The line's own audience comes first: the question is whether something given to it arrives at
 * the audience asked about. Swapping the two would turn the question round.
 */
export function linesReaching(campaign: Campaign, audience: Audience): Disclosure[] {
  return campaign.disclosures.entries.filter((line) => audienceReaches(line.audience, audience, campaign));
}

export interface KnowledgeRow {
  objectUid: string;
  label: string;
  named: boolean;
  capability: HeldCapability;
  /** The lines of the ledger through which the audience holds it. */
  paths: (Disclosure & { audienceKey: string; label: string; isDirect: boolean; session: string })[];
  /**
   * True as soon as one path is direct. Other paths may remain beside it, so revoking here does
   * not promise that the access ends.
   */
  revocableHere: boolean;
}

export function whatAudienceKnows(
  campaign: Campaign,
  audience: Audience,
  names: ObjectNames,
): KnowledgeRow[] {
  // A Map keeps the order of insertion, so rows follow the first line of each object in the
  // ledger, and several lines for one object become several paths of a single row.
  const byObject = new Map<string, Disclosure[]>();
  for (const line of linesReaching(campaign, audience)) {
    byObject.set(line.objectUid, [...(byObject.get(line.objectUid) ?? []), line]);
  }
  return [...byObject].map(([objectUid, lines]) => {
    const paths = lines.map((line) => ({
      ...line,
      audienceKey: audienceKey(line.audience),
      label: audienceLabel(line.audience, campaign),
      isDirect: sameAudience(line.audience, audience),
      session: sessionLabel(campaign, line.sessionUid),
    }));
    return {
      objectUid,
      label: objectLabel(names, objectUid),
      named: names.has(objectUid),
      capability: capabilityFrom({ grants: lines }, audience, campaign),
      paths,
      revocableHere: paths.some(({ isDirect }) => isDirect),
    };
  });
}

/**
 * One direct path is enough for null, since there is then something to remove here. Otherwise the
 * labels of all paths are named, as each of them would have to be taken away.
 */
export function indirectGrantSentence({ revocableHere, paths }: KnowledgeRow): string | null {
  if (revocableHere) return null;
  return `This is not something you gave them directly: they have it as ${inWords(paths.map(({ label }) => label))}. Removing it here would remove nothing, so Tavro does not offer to. Take it away from ${paths.length === 1 ? "that audience" : "those audiences"} instead, or accept that it reaches everybody in them.`;
}

/**
 * This reads the level from every route, not just direct grants. Granting and revoking both rely
 * on that to tell a real change from one that another assignment hides.
 */
const heldBy = (campaign: Campaign, audience: Audience, objectUid: string) =>
  capabilityFrom(accessTo(campaign, objectUid).visibility, audience, campaign);

/**
 * The optional parts loosen the checks when they are left out: without known the object is not
 * looked up, without isSeated every member counts as seated, and without liveSessionUid the line
 * is recorded as outside play.
 */
export interface GrantRequest {
  audience: Audience;
  objectUid: string;
  capability: Capability;
  atIso: string;
  /** The object uids that the world holds. */
  known?: { has(objectUid: string): boolean };
  /** The hosted session that runs. Its players have what is granted on their phones a moment later. */
  liveSessionUid?: string | null;
  /** Whether somebody sits in a player's chair at that table. */
  isSeated?: (playerUid: string) => boolean;
  /** Of what is granted. */
  spoilerLevel?: string | undefined;
}

/** Players are sent their own share, each at their own spoiler level. */
function arrivalSentence(
  campaign: Campaign,
  { audience, objectUid, liveSessionUid, isSeated = () => true, spoilerLevel }: GrantRequest,
): string {
  // Without a live session nobody is listed, and the last sentence below is the one returned.
  const members = liveSessionUid
    ? membersOf(audience, campaign).filter(({ playerUid }) => isSeated(playerUid))
    : [];
  // The level from the request is spread in last, so it replaces whatever accessTo gave, even when
  // it is undefined.
  const object = { ...accessTo(campaign, objectUid), spoilerLevel };
  const reached = members.filter(({ playerUid }) =>
    isReached(reachOf(object, viewerOf(campaign, playerAudience(playerUid)))),
  );
  // One reached player is enough for this sentence, and it names only those reached. With two
  // seated members of whom one is read at too low a level, the other alone is named. The spoiler
  // sentence appears only when seated members exist and none is reached.
  if (reached.length > 0) {
    const names = inWords(reached.map(({ playerUid }) => playerName(campaign, playerUid)));
    return `Your table is live, so it is on its way to ${names}, under What I know.`;
  }
  return members.length > 0
    ? "Nothing has been put on anybody’s screen: its spoiler level is above the one they are read at. Raise that in Who sees what."
    : "Nothing has been put on anybody’s screen. That is a Scene, and it is separate.";
}

export function grantAccess(
  before: Campaign,
  request: GrantRequest,
): {
  campaign: Campaign;
  effect: "refused" | "already-held" | "raised-to-edit" | "granted";
  sentence: string;
} {
  const { audience, objectUid, capability, atIso, known, liveSessionUid: sessionUid = null } = request;
  // A refusal hands back the very campaign that came in, so nothing is recorded.
  const refuse = (sentence: string) => ({ campaign: before, effect: "refused" as const, sentence });
  if (audience.kind === "dm") {
    return refuse(
      "You already hold your own world. A grant to yourself would print a line saying you learned something you wrote.",
    );
  }
  if (objectUid === "") return refuse("Choose something to grant first.");
  if (known && !known.has(objectUid)) {
    return refuse(
      "Tavro cannot find that in your world, so it has not recorded anything. A grant is permanent until you revoke it, and one made against something that does not exist would show here as a row with no name.",
    );
  }
  const told = { audience, objectUid, capability, atIso, sessionUid };
  // The grant is recorded before it is known whether it raises anything. The new campaign is
  // returned even for “already-held”, because a direct line can matter later although the level is
  // the same today.
  const campaign = recordDisclosure(before, { ...told, origin: "gm-access-grant" });
  const held = heldBy(before, audience, objectUid);
  // The level before is compared with the level after, not with what was asked. Somebody who can
  // view through the party and is now given view directly goes from view to view, so this is
  // “already-held”; asking for view while they hold edit ends here too.
  if (held === heldBy(campaign, audience, objectUid)) {
    const sentence = `They already had this, at ${held}. Grants only ever rise: asking for ${capability} when they hold more does not take anything away.`;
    return { campaign, effect: "already-held", sentence };
  }
  // Equal levels have already returned, so a level that was view has moved to edit. From none, the
  // code falls through to “granted”.
  if (held === "view") {
    const sentence =
      "Raised from view to edit. The record of when they first learned it is kept, because that already happened.";
    return { campaign, effect: "raised-to-edit", sentence };
  }
  // The new campaign goes in here, not the earlier one, in which the players would not yet hold
  // what was just granted.
  const sentence = `Granted, at ${capability}. They keep this between sessions. ${arrivalSentence(campaign, request)}`;
  return { campaign, effect: "granted", sentence };
}

/** A player who held it whole no longer does, or their next plain grant would bring back all its secrets. */
export function revokeAccess(before: Campaign, audience: Audience, objectUid: string) {
  // Only lines given to exactly this audience go; one given to a group that contains it stays.
  // Whole shares are kept per player, so for any other kind of audience the second step matches
  // nothing.
  const campaign = removeWholeShares(
    removeDisclosures(
      before,
      (line) => line.objectUid === objectUid && sameAudience(line.audience, audience),
    ),
    (share) =>
      share.objectUid === objectUid && audience.kind === "player" && share.playerUid === audience.playerUid,
  );
  // This compares objects, not contents. It depends on removeDisclosures keeping the same ledger
  // object when no line matched, and on removeWholeShares leaving it alone.
  const removed = campaign.disclosures !== before.disclosures;
  const remaining = heldBy(campaign, audience, objectUid);
  // The first sentence of each pair is for a removed line, the second for none. If a player's own
  // grant is removed while the party's view remains, remaining is “view” and the text says that
  // they can still reach it.
  const sentences =
    remaining === "none"
      ? [
          "Removed. This audience no longer knows about it.",
          "There was nothing to remove: this audience was never granted this.",
        ]
      : [
          `Removed, but they can still reach it, at ${remaining}, through another assignment. Tavro did not guess that you meant that one too.`,
          "There was no assignment to this audience to remove. They reach it another way, and that assignment is still there.",
        ];
  return { campaign, removed, remaining, sentence: sentences[removed ? 0 : 1]! };
}

/**
 * The keys are compared with the stored threshold, so they must be spelled as it is. The order
 * runs from the strictest choice to the widest.
 */
const THRESHOLD_CHOICES = [
  { key: "public", label: "Only what is public", hint: "Nothing you marked as a spoiler, at any level." },
  {
    key: "teased",
    label: "Public and teased",
    hint: "Hints you have marked as teased, but nothing revealed or hidden.",
  },
  { key: "revealed", label: "Up to revealed", hint: "Everything except what you marked hidden." },
  {
    key: "all",
    label: "Everything they are granted",
    hint: "No spoiler filtering at all: the grant alone decides.",
  },
] as const;

export function thresholdChoices(campaign: Campaign, audience: Audience) {
  const threshold = thresholdOf(campaign, audience);
  return THRESHOLD_CHOICES.map((choice) => ({ ...choice, chosen: choice.key === threshold }));
}

export function grantDialogHead(
  campaign: Campaign,
  audience: Audience,
  objectUid: string,
  names: ObjectNames,
) {
  // An object without a name, or with an empty one, gets no dialog, so callers must handle null.
  const entryLabel = names.get(objectUid);
  if (!entryLabel) return null;
  const label = audienceLabel(audience, campaign);
  const alreadyHolds = heldBy(campaign, audience, objectUid);
  // The table needs an entry for each level that can be held; null means there is nothing to tell.
  const holdsSentence = {
    none: null,
    view: `${label} can already view this. Choosing view and edit raises it.`,
    edit: `${label} can already view and edit this. Giving it again changes nothing.`,
  }[alreadyHolds];
  return {
    heading: `Give ${label} “${entryLabel}”`,
    reaches: audienceReachSentence(audience, campaign),
    alreadyHolds,
    holdsSentence,
  };
}
