/*
 * Lays out the Marketplace page with its two tabs, the button for importing a pack file and the
 * pack dialogs. The address decides which tab is shown: choosing a tab navigates, and the new
 * query brings the screen round. The import runs in a store of its own, so it outlives this screen
 * when the route changes.
 */
import { useNavigate, useSearchParams } from "react-router";

import { Button } from "../widgets/button.tsx";
import { Page } from "../widgets/page.tsx";
import { RouteHero } from "../widgets/route-hero.tsx";
import { Tabs } from "../widgets/tabs.tsx";
import { Browse } from "./browse/browse.tsx";
import { usePackImportStore } from "./import/import-store.ts";
import { MyLibrary } from "./library/my-library.tsx";
import { useMarketplaceVisit } from "./model/marketplace-store.ts";
import { MARKETPLACE_ROUTE, MY_LIBRARY_ROUTE, PACK_IMPORT_ROUTE } from "./pack-routes.ts";
import { PackDialogs } from "./review/pack-dialogs.tsx";

const TABS = [
  { value: "browse", label: "Browse" },
  { value: "library", label: "My Library" },
] as const;

export function MarketplaceScreen() {
  useMarketplaceVisit();
  const navigate = useNavigate();
  const [search] = useSearchParams();
  // Anything but `library`, a missing value included, shows the Browse tab.
  const tab = search.get("tab") === "library" ? "library" : "browse";
  // Replaces the history entry, so that Back leaves the Marketplace instead of stepping through
  // the tabs.
  const show = (route: string) => void navigate(route, { replace: true });
  const importFile = () => {
    // Not awaited, so the import page opens while the file picker is still up. During a running
    // import this does nothing, and the button just leads to its page.
    void usePackImportStore.getState().choose();
    void navigate(PACK_IMPORT_ROUTE);
  };
  return (
    <Page className="packs-page" data-testid="marketplace">
      <RouteHero
        title="Marketplace"
        subtitle="Places, peoples and creatures, ready to become your own."
        actions={
          <Button icon="package-open" onClick={importFile}>
            Import a pack file…
          </Button>
        }
      />
      <Tabs
        label="Marketplace"
        tabs={TABS}
        value={tab}
        onChange={(chosen) => show(chosen === "library" ? MY_LIBRARY_ROUTE : MARKETPLACE_ROUTE)}
      >
        <div className="packs-stack packs-tab">
          {tab === "library" ? <MyLibrary onBrowse={() => show(MARKETPLACE_ROUTE)} /> : <Browse />}
        </div>
      </Tabs>
      <PackDialogs />
    </Page>
  );
}
