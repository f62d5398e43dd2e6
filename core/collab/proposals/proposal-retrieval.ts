/** What the Change Inbox reads from the service. Who asks, and for which world, is found out at each use. */
import type { DeliveryRefusal, ProposedChangeSet } from "../../../common/collab/proposals.ts";
import { readAuthActivation } from "../../account/access-token.ts";
import { ensureReviewBinaries, pruneReviewCache, reviewCacheKey } from "../review/review-file-cache.ts";
import { resolveVodezizEvizEndpoint } from "../session/service-address.ts";
import type { LiveSessionAuthority } from "../session/session-authority.ts";
import { listHostedProposals } from "./proposal-routes.ts";
import { type DeliveryContextRead, hostedProposalSource } from "./proposal-source.ts";

/**
 * Called twice for each look at the inbox: by the source before it lists, and by the tidying
 * afterwards. Only the three fields of the context are passed on, not the whole activation.
 */
export async function activationDeliveryContext(session: LiveSessionAuthority): Promise<DeliveryContextRead> {
  const ensured = await session.ensureActivation();
  if (ensured.outcome === "active") {
    const { worldUid, accountId, role } = ensured.activation;
    return { state: "active", context: { worldUid, accountId, role } };
  }
  // This must not become "idle": the source turns idle into an empty inbox, but throws on
  // "unavailable", so the owner learns that nobody could look.
  if (ensured.because === "superseded") {
    const reason = "the collaboration state kept changing while Tavro was checking it";
    return { state: "unavailable", code: "superseded", reason };
  }
  // Any reason left over counts as not collaborating, which gives an empty list and no error.
  if (ensured.because !== "unreachable") return { state: "idle" };
  const reason = "Tavro could not reach the Vodeziz’ Eviz to check this collaboration";
  return { state: "unavailable", code: "unreachable", reason };
}

/** Null where no service is configured: that is another fact than an empty inbox. */
export function currentHostedProposalSource(
  session: LiveSessionAuthority,
  cacheDir: string,
): (() => Promise<ProposedChangeSet[]>) | null {
  const endpoint = resolveVodezizEvizEndpoint();
  if (!endpoint.ok) return null;
  // The token is read anew for each request, so a sign-in or sign-out takes effect without
  // building the source again.
  const config = { endpoint, accessToken: async () => (await readAuthActivation())?.accessToken ?? null };
  const source = hostedProposalSource({
    context: () => activationDeliveryContext(session),
    async list(worldUid) {
      const listing = await listHostedProposals(worldUid, config);
      // Only a refusal is the service's own decision, so an unreachable service tells the session
      // nothing. The listing is still returned, and the source throws on it.
      if (listing.outcome === "refused") session.noteRefusal(listing.code);
      return listing;
    },
    reviewBinaries: (worldUid, { changesetUid, binaries = [] }) =>
      ensureReviewBinaries(worldUid, changesetUid, binaries, { ...config, cacheDir }),
    onRefused: logRefusals,
  });
  return async () => {
    // A failed listing throws here, before the tidying. Otherwise an outage would pass for an
    // empty inbox, and cached copies still needed could be pruned.
    const sets = await source();
    // Old copies only take up room; the listing stands without the tidying.
    await pruneCopiesOfOthers(session, cacheDir, sets).catch(() => undefined);
    return sets;
  };
}

async function pruneCopiesOfOthers(
  session: LiveSessionAuthority,
  cacheDir: string,
  sets: readonly ProposedChangeSet[],
): Promise<void> {
  const read = await activationDeliveryContext(session);
  // An idle source gives an empty list too, which does not mean that no copy is wanted.
  if (read.state !== "active") return;
  const served = new Set(sets.map(({ changesetUid }) => reviewCacheKey(read.context.worldUid, changesetUid)));
  await pruneReviewCache(cacheDir, served, Date.now());
}

/** The owner never sees these, so each gets a line. */
function logRefusals(refusals: readonly DeliveryRefusal[]): void {
  for (const { code, reason } of refusals)
    console.warn(`[devadidov] hosted proposal refused (${code}): ${reason}`);
}
