/** A pack's row and its author files go to the Bin as one change. Its entries stay in the world. */
import { join } from "node:path";

import { MAX_TRASH_LABEL_LENGTH } from "../../../common/cross-family.ts";
import type { TrashItemHint } from "../../../common/cross-family.ts";
import { mayBeSomethingAt } from "../../base/file-presence.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import { persistBuiltCrossFamilyIntent } from "../../entries/cross-family/cross-family-landing.ts";
import { followedBy, isLeftUnfinished } from "../../packs/landing/refused-landing.ts";
import type {
  AuthoringScope,
  CrossFamilyIntent,
  CrossFamilyMember,
} from "../../saving/cross-family-types.ts";
import {
  PackRegistryError,
  planPackRegistryAction,
  registryRowsOf,
  requirePackId,
} from "../../singletons/pack-registry.ts";
import {
  AUTHOR_DRAFTS_DIR,
  AUTHOR_MARKER_FILES,
  markerPackId,
  planAuthoringRemovalLocked,
} from "../../world/bin/authoring-removal.ts";
import { fileTrashToken } from "../../world/bin/bin-file-scopes.ts";
import { readPackAuthorMarker } from "./author-marker.ts";
import { packFolder, readManifestIn, worldFolder } from "./pack-folder.ts";
import { readRegistryText } from "./registry-landing.ts";

const NOT_SAFELY = "cannot be moved to the Bin safely";
const WHY_NOT = "(a link, an unreadable file, or something that is not a file)";
const UNFINISHED =
  "The deletion did not finish; Tavro kept its recovery record and will finish or refuse it as a whole when this world is next opened.";

export async function deletePack(root: string, packId: unknown): Promise<void> {
  // Boxed in an object so that even a thrown `undefined` or empty value still counts as a refusal.
  let refusal: { cause: unknown } | undefined;
  const build = async () => {
    // What is thrown inside a save would come back in the save's own words.
    const intent = await buildPackDeletionIntent(root, packId).catch((cause: unknown) => {
      // The error is set aside and `build` answers with a null intent, which gives the save
      // nothing to land.
      refusal = { cause };
      return null;
    });
    return { ok: true, intent } as const;
  };
  const outcome = await persistBuiltCrossFamilyIntent(root, build, {});
  // Must come before the test of `outcome.ok`: after a refusal `build` still reported `ok: true`,
  // so the outcome alone could pass for a finished deletion.
  if (refusal) throw refusal.cause;
  if (outcome.ok) return;
  throw new Error(
    followedBy(outcome.error, (await isLeftUnfinished(root, outcome)) ? UNFINISHED : "Nothing was deleted."),
  );
}

/** Only reads. The caller holds the world's lock. */
async function buildPackDeletionIntent(root: string, given: unknown): Promise<CrossFamilyIntent> {
  const packId = requirePackId(given);
  const action = { kind: "delete", pack_id: packId };
  const registry = await readRegistryText(root);
  // The plan itself is dropped; the call is here so that a deletion the registry would refuse
  // throws before anything else is gathered.
  planPackRegistryAction(registry, action);
  // Travels in the item's `extra`, so the Bin holds the pack's row along with its files.
  const registryRow = registryRowsOf(registry).find(({ pack_id }) => pack_id === packId);
  const manifest = await readManifestIn(packFolder(root, packId));
  // The label is the trimmed title. A missing manifest or a blank title falls back to the id,
  // which is why `||` is used and not `??`.
  const trashItem: TrashItemHint = {
    key: "pack",
    kind: "pack",
    label: (manifest?.pack_title.trim() || packId).slice(0, MAX_TRASH_LABEL_LENGTH),
    ...(registryRow && { extra: { registryRow } }),
  };
  // Index 0 is the registry change in `members` below. That member must stay first, or the file
  // moves would name the wrong cause.
  const consequence = { derivation: "generated", causedByIndex: 0 } as const;
  const refuse = (what: string) => new PackRegistryError("pack_id", `${what}; nothing was deleted`);

  // Null means that no token could be made for the scope. The callers differ: the pack's folder
  // then tries `removedOutright`, while the root marker refuses.
  async function toTheBin(scope: AuthoringScope): Promise<CrossFamilyMember | null> {
    const expected = await fileTrashToken(root, scope, {});
    return expected === null
      ? null
      : { family: "file-lifecycle", action: "trash", scope, expected, trashItem, ...consequence };
  }
  /** A folder without any file has nothing for the Bin. */
  async function removedOutright(scope: AuthoringScope): Promise<CrossFamilyMember> {
    // Reached only when the folder gave no token. If the plan still lists a file, there is
    // something the Bin could not take, so the whole deletion is refused rather than that file
    // being lost.
    const planned = await planAuthoringRemovalLocked(root, scope);
    if (!planned.ok || planned.plan.files.length > 0)
      throw refuse(`the authoring folder of "${packId}" ${NOT_SAFELY} ${WHY_NOT}`);
    return { family: "authoring-removal", scope, expected: planned.plan.digest, ...consequence };
  }

  const folder = { kind: "pack-folder", packId } as const;
  // The registry change is tied to the bytes read above by their hash, with an absent registry
  // hashed as empty text. The folder member is worked out while this array is built, so a refusal
  // there leaves no partial intent.
  const members: CrossFamilyMember[] = [
    {
      family: "singleton",
      action: { family: "pack-registry", action },
      expected: entryByteHash(registry ?? ""),
      derivation: "authored",
    },
    (await toTheBin(folder)) ?? (await removedOutright(folder)),
  ];
  // Left at the root, its marker would bring the pack back at the next listing.
  if ((await readPackAuthorMarker(worldFolder(root)))?.pack_id === packId) {
    const rootState = await toTheBin({ kind: "root-author-marker", packId });
    // The marker was read just now, so a missing token cannot mean that there is nothing to move.
    if (!rootState) throw refuse(`the author marker of "${packId}" ${NOT_SAFELY}`);
    members.push(rootState);
  }
  // All members go into one intent, so the row, the folder and any root marker are handed over
  // together.
  return { intent: `Move pack ${packId} to the Bin`, subsystem: "pack-registry:delete", members };
}

/** Moves the marker, the manifest and the drafts at the world's root to the Bin as one item. */
export async function deletePackAuthorMarker(root: string): Promise<void> {
  // Refusals here are returned as an outcome and reach the caller through `outcome.error`, unlike
  // in `deletePack`, which carries the thrown error past the save.
  const refused = (why: string) =>
    ({ ok: false, status: "unreadable-target", error: `${why}; nothing was moved` }) as const;
  const build = async () => {
    const present = await Promise.all(
      [...AUTHOR_MARKER_FILES, AUTHOR_DRAFTS_DIR].map((path) => mayBeSomethingAt(join(root, path))),
    );
    // With none of the paths present there is nothing to move, and this ends before the marker is
    // read.
    if (!present.includes(true)) return { ok: true, intent: null } as const;
    const marker = await markerPackId(root);
    if (!marker.ok) return refused(marker.error);
    const scope = { kind: "root-author-marker", packId: marker.packId } as const;
    const expected = await fileTrashToken(root, scope, {});
    if (expected === null) return refused(`the pack authoring state ${NOT_SAFELY} ${WHY_NOT}`);
    // The id may be null here, and the state is then moved under a general label.
    const label = marker.packId === null ? "Pack authoring state" : `Pack authoring state (${marker.packId})`;
    const member: CrossFamilyMember = {
      family: "file-lifecycle",
      action: "trash",
      scope,
      expected,
      derivation: "authored",
      trashItem: { key: "pack", kind: "pack", label },
    };
    return {
      ok: true,
      intent: {
        intent: `Move ${label} to the Bin`,
        subsystem: "pack-author:delete-marker",
        members: [member],
      },
    } as const;
  };
  const outcome = await persistBuiltCrossFamilyIntent(root, build, {});
  if (outcome.ok) return;
  // The added sentence says that nothing was moved, which would be untrue of a move left half
  // done, so that case shows the error alone.
  const isUnfinished = await isLeftUnfinished(root, outcome);
  throw new Error(isUnfinished ? outcome.error : followedBy(outcome.error, "Nothing was moved to the Bin."));
}
