/** Who can reach an object of the world through a campaign, and if not, why. */
import {
  type Audience,
  capabilityFrom,
  type Grant,
  type HeldCapability,
  playerAudience,
  type Visibility,
} from "../../../common/campaign/audiences.ts";
import type { SpoilerThreshold } from "../../../common/settings.ts";
import { spoilerVisible } from "../../../common/spoiler-levels.ts";
import type { Campaign } from "../store/campaign-record.ts";
import { classTableOf } from "../store/class-table.ts";
import { thresholdOf } from "../store/disclosures.ts";
import { audienceChoices, objectLabel, type ObjectNames, playerName } from "./audience-choices.ts";
import type { ProjectionRequest } from "./projection-registry.ts";

/** All that a campaign says about who may know one object. */
export interface ObjectAccess {
  visibility: Visibility;
  ownerPlayerUid?: string;
  /** The players who hold it whole. */
  wholeTo: readonly string[];
}

/**
 * The shared starting point for objects that nothing is said about. Additions are spread into new
 * objects, so this one must never be changed in place.
 */
export const NO_ACCESS: ObjectAccess = { visibility: { grants: [] }, wholeTo: [] };

/**
 * Keyed by the campaign object itself, so a replaced campaign is worked out afresh and an old one
 * can be collected. A campaign changed in place would keep its old answer.
 */
const known = new WeakMap<Campaign, ReadonlyMap<string, ObjectAccess>>();

/**
 * Merges three sources into one record for each object: the disclosure ledger, the owned objects
 * and the whole shares. Grants from the ledger and from ownership add up in that order, and none
 * replaces another.
 */
function accessByObject(campaign: Campaign): ReadonlyMap<string, ObjectAccess> {
  const found = new Map<string, ObjectAccess>();
  // Grants are appended, while whatever is in `more` overwrites what was there before.
  const add = (objectUid: string, grants: readonly Grant[], more: Partial<ObjectAccess> = {}) => {
    const before = found.get(objectUid) ?? NO_ACCESS;
    found.set(objectUid, {
      ...before,
      ...more,
      visibility: { grants: [...before.visibility.grants, ...grants] },
    });
  };
  for (const { objectUid, audience, capability } of campaign.disclosures.entries)
    add(objectUid, [{ audience, capability }]);
  for (const { objectUid, ownerPlayerUid, visibility } of campaign.ownedObjects) {
    // Ownership is written as an edit grant to the owner, so a capability lookup finds the owner
    // without a special case.
    add(objectUid, [{ audience: playerAudience(ownerPlayerUid), capability: "edit" }, ...visibility.grants], {
      ownerPlayerUid,
    });
  }
  for (const { objectUid, playerUid } of classTableOf(campaign).wholeShares ?? []) {
    // A whole share adds no grant. As `more` overwrites, the players already listed are spread in
    // again, or each new share would drop the ones before it.
    add(objectUid, [], { wholeTo: [...(found.get(objectUid)?.wholeTo ?? []), playerUid] });
  }
  return found;
}

/** By object uid: its lines in the ledger, its owner, and the grants on what is owned. Every question of reach asks here. */
export function objectAccess(campaign: Campaign): ReadonlyMap<string, ObjectAccess> {
  const found = known.get(campaign) ?? accessByObject(campaign);
  known.set(campaign, found);
  return found;
}

export const accessTo = (campaign: Campaign, objectUid: string): ObjectAccess =>
  objectAccess(campaign).get(objectUid) ?? NO_ACCESS;

export type Viewer = Pick<ProjectionRequest, "audience" | "roster" | "threshold">;

export function viewerOf(campaign: Campaign, audience: Audience): Viewer {
  return { audience, roster: campaign, threshold: thresholdOf(campaign, audience) };
}

/**
 * The first two mean that the object doesn't arrive. The other three tell why it does.
 */
export type Reach = "not-granted" | "above-spoiler-threshold" | "granted" | "own" | "whole";

/**
 * The order of the checks decides the answer. Without a capability nothing else counts, not even a
 * whole share. Whole comes before own, so an owner who also holds the object whole gets `whole`.
 * Only what is left is measured against the spoiler threshold, so an owner is never held back by
 * it.
 */
export function reachOf(object: ObjectAccess & { spoilerLevel?: string | undefined }, viewer: Viewer): Reach {
  const { audience, roster, threshold } = viewer;
  if (capabilityFrom(object.visibility, audience, roster) === "none") return "not-granted";
  if (audience.kind === "player" && object.wholeTo.includes(audience.playerUid)) return "whole";
  if (audience.kind === "player" && object.ownerPlayerUid === audience.playerUid) return "own";
  return spoilerVisible(object.spoilerLevel, threshold) ? "granted" : "above-spoiler-threshold";
}

export const isReached = (reach: Reach): boolean =>
  reach !== "not-granted" && reach !== "above-spoiler-threshold";

/**
 * The record type demands a wording for each threshold, so a new one can't be added without its
 * phrase.
 */
const READ_AT: Readonly<Record<SpoilerThreshold, string>> = {
  public: "only what is public",
  teased: "up to teased",
  revealed: "up to revealed",
  all: "every known level",
};

export const heldBackSentence = (threshold: SpoilerThreshold): string =>
  `Granted, but held back: its spoiler level is above what this audience is read at (${READ_AT[threshold]}).`;

/** What a player reads of their character now, beside the fields that are ticked for them. */
export function characterTextSentence(reach: Reach, threshold: SpoilerThreshold): string {
  // Each reach has its own return and there is no default, so under strict type checking a new
  // reach without a sentence shows up as an error.
  switch (reach) {
    case "not-granted":
      return "They get its name and class sheet. Its text and the fields you tick reach them once the entry is granted.";
    case "above-spoiler-threshold":
      return heldBackSentence(threshold);
    case "granted":
      return `They read its text (${READ_AT[threshold]}), except passages marked for you or for somebody else.`;
    case "own":
      return "It is theirs: they read its text at every spoiler level, except passages marked for you or for somebody else.";
    case "whole":
      return "They read all of it: every field, and its text with the passages marked for you.";
  }
}

export interface OwnedObjectReach {
  capability: HeldCapability;
  /**
   * What the grants say, before the spoiler level is considered. It differs from `capability` only
   * when the object is held back.
   */
  grantedCapability: HeldCapability;
  reason: "granted" | "not-granted" | "above-spoiler-threshold";
  threshold: SpoilerThreshold;
  heldBecause: string | null;
}

/**
 * Combines reach and capability for one audience. An edit grant on an object above the threshold
 * gives capability `none`, granted capability `edit` and a sentence in `heldBecause`, so a caller
 * can tell held back from never granted.
 */
export function ownedObjectReach(
  campaign: Campaign,
  objectUid: string,
  audience: Audience,
  spoilerLevel: string | undefined,
): OwnedObjectReach {
  const access = accessTo(campaign, objectUid);
  const viewer = viewerOf(campaign, audience);
  const reach = reachOf({ ...access, spoilerLevel }, viewer);
  const grantedCapability = capabilityFrom(access.visibility, audience, campaign);
  return {
    capability: isReached(reach) ? grantedCapability : "none",
    grantedCapability,
    reason: reach === "own" || reach === "whole" ? "granted" : reach,
    threshold: viewer.threshold,
    heldBecause: reach === "above-spoiler-threshold" ? heldBackSentence(viewer.threshold) : null,
  };
}

/**
 * One row for each owned object, with a cell for each audience choice. The cells all ask
 * objectAccess, which builds its map once for this campaign, so the grid doesn't repeat that work.
 * An object missing from `levels` is passed on with an undefined spoiler level.
 */
export function ownedObjectRows(campaign: Campaign, names: ObjectNames, levels: ReadonlyMap<string, string>) {
  return campaign.ownedObjects.map(({ objectUid, ownerPlayerUid }) => ({
    objectUid,
    ownerPlayerUid,
    label: objectLabel(names, objectUid),
    ownerName: playerName(campaign, ownerPlayerUid),
    byAudience: audienceChoices(campaign).map(({ audience, key, label }) => ({
      audience,
      audienceKey: key,
      label,
      ...ownedObjectReach(campaign, objectUid, audience, levels.get(objectUid)),
    })),
  }));
}

export function characterEntryRows(campaign: Campaign, names: ObjectNames) {
  return campaign.players.map(({ playerUid, primaryEntryUid, primaryEntryVisibleFields: fields }) => {
    const { visibility } = accessTo(campaign, primaryEntryUid ?? "");
    // Asks only for a capability and leaves the spoiler threshold out, so an entry that is held
    // back still counts as granted in the sentence about its fields.
    const isGranted = capabilityFrom(visibility, playerAudience(playerUid), campaign) !== "none";
    return {
      playerUid,
      playerName: playerName(campaign, playerUid),
      entryUid: primaryEntryUid ?? null,
      entryLabel:
        primaryEntryUid === undefined ? "No character entry yet" : objectLabel(names, primaryEntryUid),
      visibleFields: [...fields],
      fieldsSentence:
        fields.join(", ") ||
        (isGranted
          ? "no fields ticked"
          : "no fields ticked, so they can see that it exists and nothing in it"),
    };
  });
}
