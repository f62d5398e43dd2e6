// The review copies of the world that is being collaborated on. Which world that is, is asked at each use.

import { readAuthActivation } from "../../account/access-token.ts";
import type { ProposalBinarySource } from "../acceptance/accepted-writes.ts";
import { activationDeliveryContext } from "../proposals/proposal-retrieval.ts";
import { resolveVodezizEvizEndpoint } from "../session/service-address.ts";
import type { LiveSessionAuthority } from "../session/session-authority.ts";
import { NOT_ACTIVE } from "./file-preview.ts";
import { ensureReviewBinary } from "./review-file-cache.ts";

export async function activeWorldUid(session: LiveSessionAuthority): Promise<string | null> {
  // A lookup that throws counts as not active, so callers have one null to handle and no
  // exception.
  const read = await activationDeliveryContext(session).catch(() => null);
  return read?.state === "active" ? read.context.worldUid : null;
}

/** Null where no service is configured. */
export function currentProposalBinarySource(
  session: LiveSessionAuthority,
  cacheDir: string,
): ProposalBinarySource | null {
  // The address is settled once, when the source is made; world and token are asked for later. A
  // source that is kept therefore follows a change of world, but not a change of address.
  const endpoint = resolveVodezizEvizEndpoint();
  if (!endpoint.ok) return null;
  const accessToken = async () => (await readAuthActivation())?.accessToken ?? null;
  return async (changesetUid, file) => {
    // Asked anew for each file, because the answer becomes part of both the request and the cache
    // path.
    const worldUid = await activeWorldUid(session);
    if (worldUid === null) return { ok: false, reason: NOT_ACTIVE };
    return ensureReviewBinary(worldUid, changesetUid, file, {
      endpoint,
      accessToken,
      cacheDir,
    });
  };
}
