/*
 * Shows the packs of the open world and the downloads of this computer as two lists, both cut from
 * the one list that `useLibraryPacks` gives. What stands above the lists depends on whether the
 * store could read the installed and downloaded packs: a placeholder before the first reading, a
 * notice with a retry after a failed one, an invitation to browse when there is nothing. Each row
 * then reads the downloads from the store itself and offers the actions for its pack. The rows
 * keep no state of their own, so a change shows once the store has read the packs again.
 */
import type { ReactNode } from "react";

import { Button } from "../../widgets/button.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { RetryButton } from "../../widgets/retry-button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Skeleton } from "../../widgets/skeleton.tsx";
import { Cover } from "../cover.tsx";
import { cachedVersionsOf, type MarketplacePack } from "../model/marketplace-model.ts";
import { useMarketplaceStore } from "../model/marketplace-store.ts";
import { useLibraryPacks } from "../model/use-library.ts";
import { packRoute } from "../pack-routes.ts";
import { LibraryLine } from "../pack/library-line.tsx";
import { InstallButton, InstalledControls } from "../pack/pack-controls.tsx";
import { ChangeNews, PackNews } from "../pack/pack-news.tsx";
import { StoreNotice } from "../store-notice.tsx";

/** This world's packs and this computer's downloads. Only downloading needs the store. */
export function MyLibrary({ onBrowse }: { onBrowse: () => void }) {
  const scopes = useMarketplaceStore((state) => state.scopes);
  const refresh = useMarketplaceStore((state) => state.refreshInstalled);
  // Has to stay above the early return below, as React needs the same hooks in the same order on
  // each render.
  const packs = useLibraryPacks();
  // Before the first reading the lists are empty without meaning anything, so neither "No packs
  // yet" nor a list may be shown. After a failed reading the lists are still drawn below the
  // notice, with whatever packs are known.
  if (scopes === "unread") return <Skeleton />;
  return (
    <>
      <StoreNotice />
      {scopes === "unreadable" && (
        <SeverityNotice
          severity="danger"
          actions={<RetryButton className="hvk-button--small" onRetry={refresh} />}
        >
          Tavro could not read which packs are on this computer and in this world.
        </SeverityNotice>
      )}
      <ChangeNews />
      {scopes === "read" && packs.length === 0 && (
        <EmptyState
          icon="package"
          title="No packs yet"
          body="The packs that you download or install gather here."
          action={{ label: "Find a pack", onClick: onBrowse }}
        />
      )}
      <PackList title="In this world" packs={packs.filter((pack) => pack.installedVersion !== null)} />
      <PackList
        title="Only on this computer"
        packs={packs.filter((pack) => pack.installedVersion === null)}
      />
    </>
  );
}

/**
 * An empty list takes its heading away with it. The caller splits by `installedVersion`, so a pack
 * stands in exactly one of the two lists, even when it is both installed and downloaded.
 */
function PackList({ title, packs }: { title: string; packs: readonly MarketplacePack[] }): ReactNode {
  if (packs.length === 0) return null;
  return (
    <section>
      <h2 className="hvk-heading">{title}</h2>
      <ul>
        {packs.map((pack) => (
          <PackRow key={pack.packUid} pack={pack} />
        ))}
      </ul>
    </section>
  );
}

/**
 * One row for a pack, with a line for each downloaded version. A pack installed as 1.0.0 with
 * 1.0.0 and 1.1.0 downloaded gets the controls of an installed pack and two lines, 1.1.0 first.
 * Those lines offer removal but no install button, which appears only while the world does not
 * have the pack.
 */
function PackRow({ pack }: { pack: MarketplacePack }) {
  const { packUid, name, installedVersion } = pack;
  // Takes the whole list and filters it while rendering. A selector that built a new array on each
  // call would look changed every time and could make the component render without end.
  const cached = useMarketplaceStore((state) => state.cached);
  // True while any pack is being installed, not just this one, so every row's removal button is
  // blocked and no file is taken away under a running install.
  const isInstalling = useMarketplaceStore(({ installing }) => installing !== null);
  const removeDownload = useMarketplaceStore((state) => state.removeDownload);
  return (
    <li className="packs-row" data-testid={`library-pack-${packUid}`}>
      <Cover art={pack.art} />
      <div className="packs-stack packs-stack--close">
        <div className="packs-row__head">
          <div>
            <a className="packs-row__name" href={`#${packRoute(packUid)}`}>
              {name}
            </a>
            <LibraryLine pack={pack} />
          </div>
          {installedVersion !== null && (
            <div className="hvk-actions">
              <InstalledControls pack={pack} installedVersion={installedVersion} />
            </div>
          )}
        </div>
        {cachedVersionsOf(cached, packUid).map((version) => (
          <div
            key={version}
            className="packs-row__head"
            role="group"
            aria-label={`Download of ${name} v${version}`}
          >
            <span className="hvk-note">{`v${version} is on this computer`}</span>
            <div className="hvk-actions">
              {installedVersion === null && <InstallButton pack={{ packUid, version }} size="small" />}
              <Button
                look="quiet"
                size="small"
                disabled={isInstalling}
                title="Removes the file from this computer. No world changes."
                onClick={() => void removeDownload(packUid, version)}
              >
                Remove download
              </Button>
            </div>
          </div>
        ))}
        <PackNews packUid={packUid} />
      </div>
    </li>
  );
}
