/** Experience points and milestones. */
import type { SharedProgress } from "../../../common/campaign/shared-payload.ts";
import { inWords } from "../../../common/display-words.ts";
import { UNNAMED_PLAYER } from "../words.ts";
import type { Campaign } from "./campaign-record.ts";
import { replaceIn } from "./lists.ts";
import type { Award, Progress } from "./play-records.ts";
import { addJournalLine } from "./sessions.ts";
import { type Mint, mintUid, type Moment } from "./uids.ts";

/**
 * `sessionUid` and `atIso` come from `Moment`; the session may be null, and the award then carries
 * none.
 */
export interface AwardRequest extends Moment {
  kind: Award["kind"];
  amount?: number | undefined;
  /** The party, or the uids of players. */
  to: "party" | readonly string[];
  note?: string | undefined;
  encounterUid?: string | undefined;
}

/**
 * The keys are the reasons that `giveAward` returns, so a new reason needs its sentence here.
 */
export const AWARD_REFUSALS = {
  "no-amount": "Type how many XP: a whole number above 0.",
  "no-recipient": "Choose who gets it first.",
  "empty-party": "Nobody is in the party yet. Mark a player as in the party on the Players screen.",
} as const;

/**
 * A campaign without progress reads as one with no awards, hidden from players. The default is not
 * stored until an award is given or taken back.
 */
export function progressOf(campaign: Campaign): Progress {
  return campaign.progress ?? { awards: [], shownToPlayers: false };
}

/**
 * An amount of 1200 reads "1,200 XP", whatever the language of the machine.
 */
export function awardWords({ kind, amount = 0 }: Award): string {
  return kind === "xp" ? `${amount.toLocaleString("en-GB")} XP` : "a milestone";
}

export function recipientWords(
  award: Award,
  campaign: Campaign,
  objectNames: ReadonlyMap<string, string>,
): string {
  // Stays "the party" even if players have since joined or left it.
  if (award.toParty) return "the party";
  // Tries the character's name, then the player's, then a general word. `||` lets an empty name
  // fall through to the next, which `??` would not.
  return inWords(
    award.to.map(
      ({ playerUid, characterUid }) =>
        objectNames.get(characterUid ?? "") ||
        campaign.players.find((player) => player.playerUid === playerUid)?.displayName.trim() ||
        UNNAMED_PLAYER,
    ),
  );
}

/**
 * Changes nothing in place: success returns a new campaign holding both the award and its journal
 * line, and a refusal returns just the reason.
 */
export function giveAward(
  campaign: Campaign,
  { kind, amount = 0, to, note = "", encounterUid, sessionUid, atIso }: AwardRequest,
  objectNames: ReadonlyMap<string, string>,
  mint: Mint = mintUid,
): { ok: true; campaign: Campaign; award: Award } | { ok: false; reason: keyof typeof AWARD_REFUSALS } {
  // A missing amount has become 0 and is refused along with 2.5 and -5. Milestones skip this
  // check.
  if (kind === "xp" && !(Number.isSafeInteger(amount) && amount > 0))
    return { ok: false, reason: "no-amount" };
  // Filtering the campaign's own players drops unknown uids and counts a uid given twice once. The
  // award is refused only if nobody is left.
  const players = campaign.players.filter((player) =>
    to === "party" ? player.inParty : to.includes(player.playerUid),
  );
  if (players.length === 0) return { ok: false, reason: to === "party" ? "empty-party" : "no-recipient" };

  // Records each player's character as of now, so a later change of character leaves old awards
  // alone. Members that do not apply are left out instead of being stored as undefined.
  const award: Award = {
    awardUid: mint(),
    kind,
    ...(kind === "xp" && { amount }),
    to: players.map(({ playerUid, primaryEntryUid }) =>
      primaryEntryUid ? { playerUid, characterUid: primaryEntryUid } : { playerUid },
    ),
    toParty: to === "party",
    ...(note.trim() !== "" && { note: note.trim() }),
    ...(encounterUid !== undefined && { encounterUid }),
    ...(sessionUid !== null && { sessionUid }),
    atIso,
  };
  const progress = progressOf(campaign);
  const awarded = { ...campaign, progress: { ...progress, awards: [...progress.awards, award] } };
  // For example: "Awarded 300 XP to the party (for the bridge)."
  const text = `Awarded ${awardWords(award)} to ${recipientWords(award, campaign, objectNames)}${award.note ? ` (${award.note})` : ""}.`;
  const line = { lineUid: lineOf(award), atIso, text };
  return { ok: true, award, campaign: addJournalLine(awarded, sessionUid, line) };
}

/**
 * Derived from the award's uid, so that `takeBackAward` can find the line again without a stored
 * link.
 */
const lineOf = ({ awardUid }: Award) => `progress:${awardUid}`;

/** As if it had never been given. */
export function takeBackAward(campaign: Campaign, award: Award): Campaign {
  // The journal line is looked for in every session by its uid, not through the session that the
  // award names.
  const progress = progressOf(campaign);
  return {
    ...campaign,
    progress: { ...progress, awards: progress.awards.filter(({ awardUid }) => awardUid !== award.awardUid) },
    sessions: replaceIn(
      campaign.sessions,
      ({ activity }) => activity.some(({ lineUid }) => lineUid === lineOf(award)),
      (session) => ({
        ...session,
        activity: session.activity.filter(({ lineUid }) => lineUid !== lineOf(award)),
      }),
    ),
  };
}

/**
 * Each recipient counts the full amount: 300 XP given to four players adds 300 to each of them.
 * Milestones carry no amount and add 0 to the sum.
 */
export function progressOfPlayer(campaign: Campaign, playerUid: string): SharedProgress {
  const own = progressOf(campaign).awards.filter(({ to }) => to.some((one) => one.playerUid === playerUid));
  return {
    xp: own.reduce((sum, { amount = 0 }) => sum + amount, 0),
    milestones: own.filter(({ kind }) => kind === "milestone").length,
  };
}
