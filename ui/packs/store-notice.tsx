/*
 * Reads from the marketplace store where its content came from, and shows a notice with a retry
 * unless the Marketplace was never set up.
 */
import { ServiceNotice } from "../widgets/service-notice.tsx";
import { useMarketplaceStore } from "./model/marketplace-store.ts";

const STILL_WORKS = "Your installed packs work as before.";

/** Says why there is no catalogue, when there is none. */
export function StoreNotice() {
  // Any status but "ready" counts as "catalogue", so no notice appears while loading.
  const origin = useMarketplaceStore((state) => (state.status === "ready" ? state.origin : "catalogue"));
  const load = useMarketplaceStore((state) => state.load);
  if (origin === "catalogue") return null;
  return origin === "preview-unconfigured" ? (
    <ServiceNotice why="not-configured" stillWorks={STILL_WORKS}>
      The Marketplace is not set up in this copy of Tavro.
    </ServiceNotice>
  ) : (
    <ServiceNotice why="unreachable" stillWorks={STILL_WORKS} onRetry={load}>
      Tavro could not reach the Marketplace.
    </ServiceNotice>
  );
}
