/**
 * Changes to who belongs where. They hold from now on: none erases what somebody was told, withdraws a grant made by
 * name, or points a reference at another audience.
 */
import {
  type Audience,
  type Capability,
  groupAudience,
  membersOf,
  playerAudience,
  sameAudience,
} from "../../../common/campaign/audiences.ts";
import { counted } from "../../../common/display-words.ts";
import type { Campaign } from "../store/campaign-record.ts";
import { patched, replaceIn } from "../store/lists.ts";
import type { CampaignPlayer } from "../store/roster-record.ts";
import { groupName, objectLabel, type ObjectNames, playerName } from "./audience-choices.ts";
import { distinguishingTags } from "./leak-scan.ts";

/**
 * The campaign after the change, and what to tell the user about it. When a change is refused, the
 * campaign is the very object that was passed in.
 */
export interface RosterOutcome {
  campaign: Campaign;
  sentence: string;
}

export const playerOf = (campaign: Campaign, playerUid: string): CampaignPlayer | null =>
  campaign.players.find((player) => player.playerUid === playerUid) ?? null;

/**
 * Adding a uid that is already on the roster returns the same campaign and leaves the existing
 * name as it was. A new player starts in the party, with no groups and no visible fields.
 */
export function addPlayer(campaign: Campaign, playerUid: string, displayName: string): Campaign {
  if (playerOf(campaign, playerUid)) return campaign;
  const player = { playerUid, displayName, groupUids: [], inParty: true, primaryEntryVisibleFields: [] };
  return { ...campaign, players: [...campaign.players, player] };
}

/**
 * `change` should return the very player it was given when there is nothing to do, because
 * addToGroup and removeFromGroup compare campaigns by identity to see whether anything happened.
 */
export function changePlayer(
  campaign: Campaign,
  playerUid: string,
  change: (player: CampaignPlayer) => CampaignPlayer,
): Campaign {
  return patched(campaign, {
    players: replaceIn(campaign.players, (player) => player.playerUid === playerUid, change),
  });
}

/**
 * Names aren't compared, so two groups may end up with the same one. groupRows adds a tag to tell
 * them apart.
 */
export function addGroup(campaign: Campaign, groupUid: string, name: string): Campaign {
  return { ...campaign, groups: [...campaign.groups, { groupUid, name }] };
}

/**
 * Only the name changes. Members, grants and disclosures refer to the group by its uid, so they
 * follow it without being touched.
 */
export function renameGroup(campaign: Campaign, groupUid: string, name: string): Campaign {
  const groups = replaceIn(
    campaign.groups,
    (group) => group.groupUid === groupUid,
    (group) => patched(group, { name }),
  );
  return patched(campaign, { groups });
}

const hasGroup = (campaign: Campaign, groupUid: string) =>
  campaign.groups.some((group) => group.groupUid === groupUid);

/**
 * Counts the ledger lines addressed to this audience itself. What a player was told through a
 * group is counted for the group and not for the player.
 */
const knowledgeCount = (campaign: Campaign, audience: Audience) =>
  campaign.disclosures.entries.filter((line) => sameAudience(line.audience, audience)).length;

export interface GroupReference {
  site: "roster-membership" | "owned-object-grant" | "disclosure" | "audience-threshold";
  groupUid: string;
  /** The uid of the player or the object, or the threshold. */
  heldBy: string;
  /**
   * True when the campaign has no group with this uid, as happens to grants and disclosures after
   * deleteGroup.
   */
  dangling: boolean;
}

/**
 * Gathers each mention of a group from the four places that can hold one: memberships, grants on
 * owned objects, disclosures and audience thresholds. The deletion preview, the deletion itself
 * and the reference counts all build on this list, so a new place that stores an audience has to
 * be added here as well.
 */
export function groupReferences(campaign: Campaign): GroupReference[] {
  // Gives a list of one or none, so that flatMap drops audiences that aren't groups.
  const at = (site: GroupReference["site"], audience: Audience, heldBy: string): GroupReference[] =>
    audience.kind === "group"
      ? [{ site, groupUid: audience.groupUid, heldBy, dangling: !hasGroup(campaign, audience.groupUid) }]
      : [];
  return [
    ...campaign.players.flatMap(({ playerUid, groupUids }) =>
      groupUids.flatMap((groupUid) => at("roster-membership", groupAudience(groupUid), playerUid)),
    ),
    ...campaign.ownedObjects.flatMap(({ objectUid, visibility }) =>
      visibility.grants.flatMap(({ audience }) => at("owned-object-grant", audience, objectUid)),
    ),
    ...campaign.disclosures.entries.flatMap(({ audience, objectUid }) =>
      at("disclosure", audience, objectUid),
    ),
    ...campaign.audienceThresholds.flatMap(({ audience, threshold }) =>
      at("audience-threshold", audience, threshold),
    ),
  ];
}

/**
 * `site` decides how `heldBy` is read: as a player's uid for a membership, as the threshold itself
 * for a spoiler level, and as an object's uid for the other two.
 */
export function groupReferenceLabel(
  { site, heldBy }: GroupReference,
  campaign: Campaign,
  names: ObjectNames,
): string {
  if (site === "roster-membership") return `${playerName(campaign, heldBy)}’s membership`;
  if (site === "audience-threshold") return `Its spoiler level, ${heldBy}`;
  return `${site === "disclosure" ? "What it was told of" : "Its grant on"} “${objectLabel(names, heldBy)}”`;
}

export function rosterRows(campaign: Campaign) {
  // Groups are filtered from the campaign's own list, so they come in its order, and a membership
  // uid without a group behind it doesn't appear.
  return campaign.players.map((player) => ({
    ...player,
    groups: campaign.groups.filter(({ groupUid }) => player.groupUids.includes(groupUid)),
    knowledgeCount: knowledgeCount(campaign, playerAudience(player.playerUid)),
    ownedObjectCount: campaign.ownedObjects.filter(
      ({ ownerPlayerUid }) => ownerPlayerUid === player.playerUid,
    ).length,
  }));
}

/**
 * Tags start at this many characters of the uid and grow only as far as needed.
 */
const SHORTEST_TAG = 4;

export function groupRows(campaign: Campaign) {
  // Only names used more than once get tags. Two groups called `Scouts` with uids `ab12x` and
  // `ab12y` share their first four characters, so their tags are the full five. A group with a
  // name of its own has no tag.
  const tags = distinguishingTags(
    campaign.groups.map(({ groupUid, name }) => ({ uid: groupUid, label: name })),
    SHORTEST_TAG,
  );
  // Collected once, before the rows, so the whole campaign isn't searched again for each group.
  const references = groupReferences(campaign);
  return campaign.groups.map(({ groupUid, name }) => {
    const tag = tags.get(groupUid);
    return {
      groupUid,
      name,
      /** Two groups may share a name. */
      label: groupName(campaign, groupUid) + (tag === undefined ? "" : ` (${tag})`),
      memberNames: membersOf(groupAudience(groupUid), campaign).map(({ playerUid }) =>
        playerName(campaign, playerUid),
      ),
      knowledgeCount: knowledgeCount(campaign, groupAudience(groupUid)),
      referenceCount: references.filter((reference) => reference.groupUid === groupUid).length,
    };
  });
}

/**
 * Refuses in turn an empty choice, a player who isn't on the roster and an object that already has
 * an owner, each with a sentence of its own. An object passes to somebody else only after
 * releaseOwned, so its old grants never carry over to the new owner by accident.
 */
export function markOwned(
  campaign: Campaign,
  objectUid: string,
  playerUid: string,
  names: ObjectNames,
): RosterOutcome {
  if (objectUid === "") return { campaign, sentence: "Choose something to mark first." };
  if (!playerOf(campaign, playerUid)) {
    return { campaign, sentence: "That player is not on this campaign’s roster, so nothing was marked." };
  }
  const label = objectLabel(names, objectUid);
  const player = playerName(campaign, playerUid);
  // Undefined means that no record exists for the object, which is the only case in which a new
  // one is added.
  const owner = campaign.ownedObjects.find((owned) => owned.objectUid === objectUid)?.ownerPlayerUid;
  if (owner === playerUid) return { campaign, sentence: `${player} already owns “${label}”.` };
  if (owner !== undefined) {
    return {
      campaign,
      sentence: `“${label}” is already ${playerName(campaign, owner)}’s. Release it first if it should be somebody else’s.`,
    };
  }
  // No grant is stored for the owner. The owner's edit right is derived from `ownerPlayerUid` when
  // access is worked out.
  const owned = { objectUid, ownerPlayerUid: playerUid, visibility: { grants: [] } };
  return {
    campaign: { ...campaign, ownedObjects: [...campaign.ownedObjects, owned] },
    sentence: `“${label}” is now ${player}’s. Only they can see it. Grant it below if anybody else should.`,
  };
}

/**
 * Removes the whole ownership record, and the grants stored on it go too. Ledger lines for the
 * same object stay, so an audience it was disclosed to keeps that.
 */
export function releaseOwned(campaign: Campaign, objectUid: string, names: ObjectNames): RosterOutcome {
  const owned = campaign.ownedObjects.find((other) => other.objectUid === objectUid);
  if (!owned) return { campaign, sentence: "Nobody owns that, so nothing changed." };
  const { length } = owned.visibility.grants;
  const grants =
    length === 0 ? "it had no grants on it" : `the ${counted(length, "grant")} on it went with it`;
  // Compares by identity, so just the record found above is taken out.
  return {
    campaign: { ...campaign, ownedObjects: campaign.ownedObjects.filter((other) => other !== owned) },
    sentence: `“${objectLabel(names, objectUid)}” is nobody’s now, and ${grants}.`,
  };
}

/** Without a capability the audience's own grant on the object goes. */
export function setOwnedGrant(
  campaign: Campaign,
  objectUid: string,
  audience: Audience,
  capability: Capability | null,
): Campaign {
  // An object that nobody owns matches no record, so nothing is granted on it.
  const ownedObjects = replaceIn(
    campaign.ownedObjects,
    (owned) => owned.objectUid === objectUid,
    (owned) => {
      // The audience's earlier grant is taken out before the new one is appended, so setting
      // `edit` twice leaves one grant. With null only the removal happens.
      const others = owned.visibility.grants.filter((grant) => !sameAudience(grant.audience, audience));
      return {
        ...owned,
        visibility: { grants: capability ? [...others, { audience, capability }] : others },
      };
    },
  );
  return patched(campaign, { ownedObjects });
}

/**
 * Needs both the player and the group to exist. Either one missing, or a membership that is
 * already there, leads to the same sentence that nothing changed.
 */
export function addToGroup(before: Campaign, playerUid: string, groupUid: string): RosterOutcome {
  const [player, group] = [playerName(before, playerUid), groupName(before, groupUid)];
  // Returns the same player when there is nothing to add. Without that, the identity check below
  // would report a change that never happened, and a repeated call would list the group twice.
  const campaign = changePlayer(before, playerUid, (one) =>
    one.groupUids.includes(groupUid) || !hasGroup(before, groupUid)
      ? one
      : { ...one, groupUids: [...one.groupUids, groupUid] },
  );
  const sentence =
    campaign === before
      ? `Nothing changed: ${player} is either already in ${group}, or one of the two is not in this campaign.`
      : `${player} is in ${group} from now on. Nothing they were told before has changed. This decides what resolves for them from here, not what they already know.`;
  return { campaign, sentence };
}

/**
 * Takes the group first and the player second, so that it can serve both as the change for one
 * player and as the mapping over all of them. A player who isn't in the group comes back as the
 * same object, which removeFromGroup relies on.
 */
const outOf = (groupUid: string) => (player: CampaignPlayer) =>
  player.groupUids.includes(groupUid)
    ? { ...player, groupUids: player.groupUids.filter((uid) => uid !== groupUid) }
    : player;

export function removeFromGroup(before: Campaign, playerUid: string, groupUid: string): RosterOutcome {
  const [player, group] = [playerName(before, playerUid), groupName(before, groupUid)];
  const campaign = changePlayer(before, playerUid, outOf(groupUid));
  // The player's record was left alone, either because they weren't a member or because they
  // aren't on the roster.
  if (campaign === before) return { campaign, sentence: `Nothing changed: ${player} was not in ${group}.` };
  // Leaving a group doesn't touch the ledger, so this is the same count as before. It tells the
  // user what stays recorded for the group.
  const count = knowledgeCount(campaign, groupAudience(groupUid));
  const told =
    count === 0
      ? "Nothing was recorded as told to that group"
      : `The ${counted(count, "thing")} recorded as told to that group ${count === 1 ? "stays" : "stay"} recorded`;
  const sentence = `${player} is no longer in ${group}, so nothing reaches them through it any more. ${told}, and so does everything they were told personally. This is not an undo.`;
  return { campaign, sentence };
}

/**
 * Works out what a deletion would do without doing it, and returns null for a group that isn't
 * there. deleteGroup uses the same result for its label and its member count, so the question and
 * the report agree on both.
 */
export function deleteGroupPreview(campaign: Campaign, groupUid: string) {
  if (!hasGroup(campaign, groupUid)) return null;
  const label = groupName(campaign, groupUid);
  const members = membersOf(groupAudience(groupUid), campaign).length;
  // Memberships are left out because deleteGroup removes them from each player. Grants,
  // disclosures and thresholds stay behind and will point at a missing group.
  const willDangle = groupReferences(campaign).filter(
    (one) => one.groupUid === groupUid && one.site !== "roster-membership",
  );
  const left =
    willDangle.length === 0 ? "" : ` ${counted(willDangle.length, "thing")} will be left pointing at it.`;
  return {
    label,
    members,
    willDangle,
    headline: `Delete ${label}?${left}`,
    detail: `${members === 0 ? "Nobody is in this group" : `${counted(members, "membership")} will end`}, which is the only thing deleting a group revokes. Everything else addressed to it is left exactly where it is. Tavro will not quietly point it at some other audience, and it will not erase what the group was told. You will be shown what is left over.`,
  };
}

export function deleteGroup(before: Campaign, groupUid: string): RosterOutcome | null {
  const preview = deleteGroupPreview(before, groupUid);
  if (!preview) return null;
  const groups = before.groups.filter((group) => group.groupUid !== groupUid);
  // The group and its memberships go in one step, so no player is left in a group that doesn't
  // exist. Owned objects, disclosures and thresholds are carried over as they are.
  const campaign = { ...before, groups, players: before.players.map(outOf(groupUid)) };
  // Counted after the change and over the whole campaign, so it includes what earlier deletions
  // left behind. If two things dangled before and this group leaves three more, the preview says
  // three and this sentence says five.
  const { length } = groupReferences(campaign).filter(({ dangling }) => dangling);
  const ended =
    preview.members === 0 ? "nobody was in it" : `${counted(preview.members, "membership")} ended`;
  const left =
    length === 0
      ? "Nothing in this campaign is left pointing at a group that no longer exists."
      : `${counted(length, "thing")} in this campaign now ${length === 1 ? "points" : "point"} at a group that no longer exists. They are listed below, unchanged: Tavro has not retargeted any of them.`;
  return { campaign, sentence: `${preview.label} is gone and ${ended}. ${left}` };
}

/**
 * Shows what would outlast the player's removal, or null when the player isn't on the roster. Only
 * what is addressed to the player by name counts, whether in the ledger or on an owned object.
 * Grants that reach them through a group end with the membership.
 */
export function removePlayerPreview(campaign: Campaign, playerUid: string, names: ObjectNames) {
  const player = playerOf(campaign, playerUid);
  if (!player) return null;
  const label = playerName(campaign, playerUid);
  const own = playerAudience(playerUid);
  // That something is their own is no grant.
  const grants = [
    ...campaign.disclosures.entries,
    ...campaign.ownedObjects.flatMap(({ objectUid, visibility }) =>
      visibility.grants.map((grant) => ({ objectUid, ...grant })),
    ),
  ].filter(({ audience }) => sameAudience(audience, own));
  // The map key joins object and capability, so a ledger line and an ownership grant that say the
  // same thing count once. Two different capabilities on one object remain two grants, each listed
  // separately.
  const personalGrantsThatSurvive = [
    ...new Map(
      grants.map(({ objectUid, capability }) => [
        `${objectUid} ${capability}`,
        { objectUid, label: objectLabel(names, objectUid), capability },
      ]),
    ).values(),
  ];
  const { length } = personalGrantsThatSurvive;
  return {
    label,
    personalGrantsThatSurvive,
    groupsLeft: player.groupUids.map((groupUid) => groupName(campaign, groupUid)),
    knowledgeKept: knowledgeCount(campaign, own),
    headline:
      length === 0
        ? `Remove ${label} from this campaign?`
        : `Remove ${label}? ${counted(length, "grant")} addressed to them would be left standing.`,
    detail:
      "Removing someone takes them off the roster, which ends every group they were in. It does not withdraw anything granted to them by name and it does not erase what they were told. Both are still recorded, and both would apply again if you added them back under the same identity. Withdraw the grants first if that is what you mean.",
  };
}

/**
 * Takes only the player off the list. The ledger, the owned objects and their grants stay under
 * the same uid, so adding that uid again brings them back into force. The former groups don't
 * return, because memberships are stored on the player's own record.
 */
export function removePlayer(before: Campaign, playerUid: string): RosterOutcome | null {
  // The names may be empty here, since they serve only the labels of the grants, and the sentence
  // below uses nothing but their number.
  const preview = removePlayerPreview(before, playerUid, new Map());
  if (!preview) return null;
  const { label, groupsLeft, knowledgeKept } = preview;
  // Taken from the preview made before the removal, so the report gives the same numbers that the
  // user was asked about.
  const { length } = preview.personalGrantsThatSurvive;
  const groups = groupsLeft.length === 0 ? "" : ` and out of ${counted(groupsLeft.length, "group")}`;
  const grants =
    length === 0
      ? "Nothing was granted to them by name."
      : `${counted(length, "grant")} addressed to them by name ${length === 1 ? "is still recorded and was" : "are still recorded and were"} not withdrawn.`;
  // Left out entirely at zero. Otherwise it continues the sentence about grants that comes before
  // it.
  const told = knowledgeKept === 0 ? "" : ` So ${counted(knowledgeKept, "record")} of what they were told.`;
  return {
    campaign: { ...before, players: before.players.filter((player) => player.playerUid !== playerUid) },
    sentence: `${label} is off the roster${groups}. ${grants}${told}`,
  };
}
