import type { FolderMap } from "../../formats/entry-file-format.ts";
import type { CrossFamilyMember } from "../../saving/cross-family-types.ts";
import { occupancyForProof } from "../../world/occupancy/occupancy-index.ts";
import { loadManifest } from "../../world/world-manifest.ts";
import { getEntityRevision, readRevisionState } from "../journal/revision-state.ts";
import { objectTarget } from "./revision-targets.ts";

/**
 * A new entry gets the identity that it has on another computer. One that something else here has or had would have the
 * whole landing refused, so such an entry gets a fresh one. With `mayReturn`, one whose file another program removed here
 * keeps its identity and goes on from its last revision. The caller holds the world's lock.
 */
export async function withFreeIdentitiesLocked(
  root: string,
  members: readonly CrossFamilyMember[],
  folderToType: FolderMap,
  { mayReturn = false } = {},
): Promise<CrossFamilyMember[]> {
  if (!members.some((member) => "newUid" in member)) return [...members];
  const occupancy = await occupancyForProof(root, folderToType);
  const world = await loadManifest(root);
  const state = world.state === "valid" ? await readRevisionState(root, world.manifest.world_uid) : null;
  const given = new Set<string>();
  return members.map((member) => {
    if (member.family !== "entry" || member.newUid === undefined) return member;
    const { newUid, ...entry } = member;
    const target = objectTarget({ kind: "entry", type: member.type, id: member.id }, newUid);
    const known = state && getEntityRevision(state, target);
    const isTaken =
      given.has(newUid) ||
      occupancy.holdersOf(newUid).length > 0 ||
      occupancy.reservedBy(newUid) !== undefined ||
      (known !== null && (!mayReturn || known.tombstone !== undefined));
    given.add(newUid);
    return isTaken ? entry : member;
  });
}
