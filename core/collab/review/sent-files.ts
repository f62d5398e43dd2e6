// A file that came with a proposal has an address of its own there, and a path in the world that took it. Compared as they
// are written, an accepted picture would be a change of the owner's.

import type { AssetRecord } from "../../../common/assets.ts";
import { PROPOSAL_BINARY_REF_PREFIX, type ProposalBinary } from "../../../common/collab/proposals.ts";

/** Whether both sides say the same, with the same files under whatever address. */
export function sameWithFiles(
  files: readonly ProposalBinary[],
  assets: readonly AssetRecord[],
): (local: unknown, proposed: unknown) => boolean {
  const contents = new Map(
    files.map(({ binaryId, sha256 }) => [PROPOSAL_BINARY_REF_PREFIX + binaryId, sha256]),
  );
  const sent = new Set(contents.values());
  for (const { path, sha256 } of assets) if (sent.has(sha256)) contents.set(path, sha256);
  const byContent = (value: unknown) => {
    // A picture's record gains its identity when it is accepted.
    let text = (JSON.stringify(value) ?? "").replaceAll(/,"asset_uid":"[0-9a-f-]{36}"/g, "");
    for (const [address, sha256] of contents)
      text = text.replaceAll(JSON.stringify(address).slice(1, -1), sha256);
    return text;
  };
  return (local, proposed) => byContent(local) === byContent(proposed);
}
