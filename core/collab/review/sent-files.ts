// A file that came with a proposal has an address of its own there, and a path in the world that took it. Compared as they
// are written, an accepted picture would be a change of the owner's, and whatever its author writes next a conflict.

import type { AssetRecord } from "../../../common/assets.ts";
import { referencedBinaryIds, textsIn } from "../../../common/collab/proposal-files.ts";
import { isObjectState, type ObjectState, type ProposedChangeSet } from "../../../common/collab/proposals.ts";
import { rewriteProposalReferences } from "../acceptance/proposed-files.ts";
import type { ResolveLocal } from "./change-inbox.ts";

/**
 * One author's proposals, with each file by the path that the owner's entry shows it at. The later ones name files of the
 * earlier. One that the entry does not show keeps its address, so that accepting brings it in.
 */
export function withFilesInPlace(
  sets: readonly ProposedChangeSet[],
  resolveLocal: ResolveLocal,
  assets: readonly AssetRecord[],
): readonly ProposedChangeSet[] {
  const contents = new Map(
    sets.flatMap(({ binaries = [] }) => binaries.map(({ binaryId, sha256 }) => [binaryId, sha256])),
  );
  if (contents.size === 0) return sets;
  const sent = new Set(contents.values());
  const held = assets.filter(({ sha256 }) => sent.has(sha256));
  return sets.map((set) => {
    const objects = set.objects.map((object) => {
      const mentioned = [...referencedBinaryIds([object.base, object.proposed])];
      const read = mentioned.length > 0 && resolveLocal(object.objectUid);
      if (!read || read.state !== "present") return object;
      const texts = [...textsIn(read.entry)];
      const inPlace = mentioned.flatMap((binaryId) => {
        const row = held.find(
          ({ path, sha256 }) =>
            sha256 === contents.get(binaryId) && texts.some((text) => text.includes(path)),
        );
        return row ? { binaryId, relativePath: row.path, assetUid: row.asset_uid, deduplicated: true } : [];
      });
      const asHeld = (state: ObjectState | null) =>
        isObjectState(state) ? rewriteProposalReferences(state, inPlace) : state;
      return { ...object, base: asHeld(object.base), proposed: asHeld(object.proposed) };
    });
    return { ...set, objects };
  });
}
