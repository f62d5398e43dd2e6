/** The audiences that a campaign has, and what its screens call them. */
import {
  type Audience,
  audienceKey,
  EVERYONE,
  groupAudience,
  PARTY,
  playerAudience,
} from "../../../common/campaign/audiences.ts";
import type { Campaign } from "../store/campaign-record.ts";
import { UNNAMED_GROUP, UNNAMED_OBJECT, UNNAMED_PLAYER } from "../words.ts";

type Named = Pick<Campaign, "players" | "groups">;

/** The names of the world's entries, by object uid. */
export type ObjectNames = ReadonlyMap<string, string>;

export interface AudienceChoice {
  audience: Audience;
  label: string;
  key: string;
}

/**
 * A player who is not in the campaign and one whose name is empty or only spaces are treated
 * alike. `||` is needed for that, since `??` would let the empty string through. Callers may pass
 * their own fallback, as the party ledger does with "A player".
 */
export function playerName(
  campaign: Pick<Campaign, "players">,
  playerUid: string,
  unnamed = UNNAMED_PLAYER,
): string {
  return campaign.players.find((player) => player.playerUid === playerUid)?.displayName.trim() || unnamed;
}

export function groupName(campaign: Pick<Campaign, "groups">, groupUid: string): string {
  return campaign.groups.find((group) => group.groupUid === groupUid)?.name.trim() || UNNAMED_GROUP;
}

export function objectLabel(names: ObjectNames, objectUid: string): string {
  return names.get(objectUid) || UNNAMED_OBJECT;
}

/**
 * Groups and players are looked up in the campaign. Once they are ruled out, the type leaves just
 * the three kinds that the table names.
 */
export function audienceLabel(audience: Audience, campaign: Named): string {
  if (audience.kind === "group") return groupName(campaign, audience.groupUid);
  if (audience.kind === "player") return playerName(campaign, audience.playerUid);
  return { everyone: "Everyone", party: "The party", dm: "You" }[audience.kind];
}

/**
 * The order is fixed: everyone, the party, then groups and players as the campaign lists them. Two
 * groups and three players give seven choices. The "dm" audience has a label but is not offered
 * here.
 */
export function audienceChoices(campaign: Named): AudienceChoice[] {
  return [
    EVERYONE,
    PARTY,
    ...campaign.groups.map((group) => groupAudience(group.groupUid)),
    ...campaign.players.map((player) => playerAudience(player.playerUid)),
  ].map((audience) => ({ audience, label: audienceLabel(audience, campaign), key: audienceKey(audience) }));
}
