/**
 * A campaign grants by object uid, and a uid can be copied into another file. So it remembers where each uid was seen,
 * and drops what it granted when the uid turns up in a different entry.
 */
import type { EntryMove } from "../../../common/renames/entry-move.ts";
import type { Campaign } from "./campaign-record.ts";
import { removeWholeShares } from "./class-table.ts";
import { removeDisclosures } from "./disclosures.ts";
import { replaceIn, withOptional } from "./lists.ts";
import type { EntryBinding } from "./play-records.ts";
import type { CampaignPlayer } from "./roster-record.ts";
import { byCodeUnits } from "../../../common/text-order.ts";

/**
 * Where an entry is: its type and its path. Both must agree for two places to count as the same.
 */
export interface Binding {
  entryType: string;
  path: string;
}

/**
 * An entry as it was found now. Several may carry the same object uid.
 */
export interface BoundEntry extends Binding {
  objectUid: string;
  label: string;
}

/**
 * Tells what was taken away and why: the place that was known and the place where the uid turned
 * up.
 */
export interface DroppedObject {
  objectUid: string;
  nowLabel: string;
  was: Binding;
  now: Binding;
  disclosuresDropped: number;
  ownershipDropped: boolean;
  characterSheetsCleared: string[];
}

/**
 * One day. Until then an announced move may still land; after that it is forgotten if the entry is
 * still at its old path.
 */
const PENDING_MOVE_MS = 24 * 3600 * 1000;

/**
 * Slashes of either kind and different Unicode forms of the same letter count as equal, so
 * "Foes\Wolf.md" matches "Foes/Wolf.md". Upper and lower case still differ.
 */
const samePath = (one: string, other: string) =>
  one.replaceAll("\\", "/").normalize() === other.replaceAll("\\", "/").normalize();

export const sameBinding = (one: Binding, other: Binding): boolean =>
  one.entryType === other.entryType && samePath(one.path, other.path);

/**
 * Copies just the two members, which also strips a label or a pending move from what is passed in.
 */
const bindingOf = ({ entryType, path }: Binding): Binding => ({ entryType, path });

/**
 * The uids on which something depends: disclosures, ownership and player characters. Players
 * without a character add nothing. A binding whose uid is no longer among these falls away at the
 * next reconciling.
 */
function referencedUids({ disclosures, ownedObjects, players }: Campaign): Set<string> {
  return new Set([
    ...disclosures.entries.map((entry) => entry.objectUid),
    ...ownedObjects.map((owned) => owned.objectUid),
    ...players.flatMap((player) => player.primaryEntryUid || []),
  ]);
}

/**
 * The visible fields were chosen for that character, so they are emptied with it and do not carry
 * over to the next one.
 */
export function withoutCharacter(player: CampaignPlayer): CampaignPlayer {
  return { ...withOptional(player, "primaryEntryUid", undefined), primaryEntryVisibleFields: [] };
}

function dropObject(campaign: Campaign, objectUid: string): Campaign {
  const isIt = (row: { objectUid: string }) => row.objectUid === objectUid;
  return {
    ...removeWholeShares(removeDisclosures(campaign, isIt), isIt),
    ownedObjects: campaign.ownedObjects.filter((owned) => !isIt(owned)),
    players: replaceIn(campaign.players, (player) => player.primaryEntryUid === objectUid, withoutCharacter),
  };
}

/**
 * Compares the stored places with the entries found now. When `changed` is false, the campaign is
 * the very object passed in and `dropped` is empty.
 */
export function reconcileEntryBindings(
  before: Campaign,
  entries: readonly BoundEntry[],
  now: number,
): { campaign: Campaign; changed: boolean; dropped: DroppedObject[] } {
  const wanted = referencedUids(before);
  const found = new Map<string, BoundEntry | "ambiguous">();
  for (const entry of entries) {
    if (!wanted.has(entry.objectUid)) continue;
    const first = found.get(entry.objectUid) ?? entry;
    // The first entry is compared with itself and stored. A second one in another place makes the
    // uid ambiguous, and it stays so whatever follows.
    found.set(entry.objectUid, first !== "ambiguous" && sameBinding(first, entry) ? first : "ambiguous");
  }

  const stored = new Map(before.entryBindings?.map((binding) => [binding.objectUid, binding]));
  const bindings: EntryBinding[] = [];
  const dropped: DroppedObject[] = [];
  let campaign = before;
  // A fixed order is needed because the new bindings are compared with the old ones index by index
  // below.
  for (const objectUid of [...wanted].toSorted(byCodeUnits)) {
    const was = stored.get(objectUid);
    const entry = found.get(objectUid);
    if (entry === undefined || entry === "ambiguous") {
      // An entry that is missing or found in several places proves nothing, so its grants and its
      // known place are kept.
      if (was) bindings.push(was);
    } else if (was && sameBinding(was, entry)) {
      // The entry is still at its old path. A pending move is kept for up to a day; a time that
      // cannot be parsed gives NaN, the comparison fails and the move is forgotten.
      const isSettled =
        was.movingTo === undefined || now - Date.parse(was.movingSince ?? "") <= PENDING_MOVE_MS;
      // Reusing the same object is what lets the comparison at the end see that nothing changed.
      bindings.push(isSettled ? was : { objectUid, ...bindingOf(was) });
    } else if (!was || (was.movingTo !== undefined && sameBinding({ ...was, path: was.movingTo }, entry))) {
      // Either the uid is seen for the first time, or the entry has arrived where an announced
      // move was taking it. The new binding has no pending move.
      bindings.push({ objectUid, ...bindingOf(entry) });
    } else {
      // The uid sits in a place that nobody announced. The counts are taken from `before`, as the
      // campaign being built may already have lost other grants.
      dropped.push({
        objectUid,
        nowLabel: entry.label || objectUid,
        was: bindingOf(was),
        now: bindingOf(entry),
        disclosuresDropped: before.disclosures.entries.filter((line) => line.objectUid === objectUid).length,
        ownershipDropped: before.ownedObjects.some((owned) => owned.objectUid === objectUid),
        characterSheetsCleared: before.players
          .filter((player) => player.primaryEntryUid === objectUid)
          .map((player) => player.playerUid),
      });
      // No binding is kept for it. If something is granted by this uid again, the next run binds
      // it to where it is then.
      campaign = dropObject(campaign, objectUid);
    }
  }

  const old = before.entryBindings ?? [];
  // Compares by identity, so a binding that was rebuilt counts as a change even with equal
  // content.
  const changed = bindings.length !== old.length || bindings.some((binding, index) => binding !== old[index]);
  if (!changed) return { campaign, changed, dropped };
  return {
    campaign: withOptional(campaign, "entryBindings", bindings.length > 0 ? bindings : undefined),
    changed,
    dropped,
  };
}

function changeBinding(
  campaign: Campaign,
  matches: (binding: EntryBinding) => boolean,
  change: (binding: EntryBinding) => EntryBinding,
): Campaign {
  const { entryBindings } = campaign;
  return entryBindings
    ? withOptional(campaign, "entryBindings", replaceIn(entryBindings, matches, change))
    : campaign;
}

/**
 * Written before Tavro moves an entry, so that its grants hold whether or not the move lands. A campaign that was not
 * opened since the last move still waits for that one, and the entry is where that move led.
 */
export function announceEntryMove(campaign: Campaign, move: EntryMove, atIso: string): Campaign {
  // Say the binding has path A and waits for a move to B, and the entry now moves from B to C. It
  // matches through B and becomes path B, moving to C. With no earlier move pending, only its own
  // path is compared.
  return changeBinding(
    campaign,
    ({ objectUid, path, movingTo }) =>
      objectUid === move.objectUid &&
      [path, movingTo ?? path].some((known) => samePath(known, move.fromPath)),
    (binding) => ({ ...binding, path: move.fromPath, movingTo: move.toPath, movingSince: atIso }),
  );
}

/**
 * Takes back this move only: a binding that waits for another target is left alone. The path stays
 * at the place the entry was to leave.
 */
export function withdrawEntryMove(campaign: Campaign, move: EntryMove): Campaign {
  return changeBinding(
    campaign,
    ({ objectUid, movingTo }) => objectUid === move.objectUid && movingTo === move.toPath,
    (binding) => ({ objectUid: binding.objectUid, ...bindingOf(binding) }),
  );
}
