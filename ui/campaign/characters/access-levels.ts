/** How much of an entry one player may read, and the tokens by which their sheet names things without ids. */
import { playerAudience } from "../../../common/campaign/audiences.ts";
import { sha256Hex } from "../../../common/sha256.ts";
import { reachOf, viewerOf } from "../audience/object-reach.ts";
import type { Source } from "../audience/share-source.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import type { CampaignWorldFacts } from "../campaign-world.ts";
import type { Campaign } from "../store/campaign-record.ts";
import { classTableOf, type ShareLevel } from "../store/class-table.ts";
import { entryChosen } from "./class-levels.ts";

export type AccessLevel = "none" | ShareLevel;
export type AccessOf = (entry: LoadedEntry) => AccessLevel;

/**
 * The viewer is worked out once, and the returned function then judges each row it is given
 * against that viewer and the facts passed in here.
 */
export function accessFor(
  campaign: Campaign,
  playerUid: string,
  { references }: Pick<Source, "references">,
  facts: CampaignWorldFacts,
): AccessOf {
  const viewer = viewerOf(campaign, playerAudience(playerUid));
  return (row) => {
    const { id } = row.entry;
    // Ids may repeat across entry types, so references under the same id that belong to another
    // type are left out.
    const reaches = (references.get(id) ?? [])
      .filter(({ entryType }) => entryType === row.type)
      .map(({ requirement }) => reachOf(requirement, viewer));
    // `every` is true of an empty list, so without the length check an entry with no references
    // would come out as "full". One whole and one granted reach give "general" below.
    if (reaches.length > 0 && reaches.every((reach) => reach === "whole")) return "full";
    if (reaches.length > 0 && reaches.every((reach) => ["whole", "own", "granted"].includes(reach)))
      return "general";
    // Sharing a name records no disclosure, so the answered request is what remembers it.
    // Comparing the row itself keeps a namesake of another type from counting.
    const wasToldTheName = classTableOf(campaign).requests.some(
      (request) =>
        request.requestedBy === playerUid &&
        request.entryId === id &&
        request.sharedAt === "name" &&
        entryChosen(request, id, facts) === row,
    );
    return wasToldTheName ? "name" : "none";
  };
}

/**
 * Knowing the name does not open the text, so "name" still leads to a request.
 */
export const needsAccess = (level: AccessLevel): boolean => level === "none" || level === "name";

/** Players never learn a character's uid, so they cannot try guessed ids against a token. */
const token = (...parts: string[]) => sha256Hex(JSON.stringify(parts)).slice(0, 32);

/**
 * The player's uid is hashed in, so two players hold different tokens for one character.
 */
export function characterToken(campaign: Campaign, playerUid: string, characterUid: string): string {
  return token("character", campaign.campaign_uid, playerUid, characterUid);
}

export function optionToken(
  campaign: Campaign,
  characterUid: string,
  featureId: string,
  entryId: string,
): string {
  return token("option", campaign.campaign_uid, characterUid, featureId, entryId);
}
