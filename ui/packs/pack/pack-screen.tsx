/*
 * Draws the page of a single pack, found by the id in the route. `PackScreen` looks the pack up
 * and hands it either to `PackPage` or, if there is none, to `PackMissing`, which tells waiting
 * from absence. The buttons, the news and the dialogs do not call one another: they meet in the
 * marketplace store, where a button starts an action and the news and dialogs show its state. That
 * is why `PackDialogs` stands outside both branches and stays mounted when the pack drops out of
 * the list.
 */
import { useParams } from "react-router";

import { inWords } from "../../../common/display-words.ts";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { Facts } from "../../widgets/facts.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { Page } from "../../widgets/page.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import type { MarketplacePack } from "../model/marketplace-model.ts";
import { useMarketplaceStore, useMarketplaceVisit } from "../model/marketplace-store.ts";
import { useGameSystems } from "../model/use-game-systems.ts";
import { usePackFinder } from "../model/use-library.ts";
import { PackBanner } from "../pack-banner.tsx";
import { MARKETPLACE_ROUTE } from "../pack-routes.ts";
import { releaseDay } from "../pack-words.ts";
import { PackDialogs } from "../review/pack-dialogs.tsx";
import { UpdateCounts } from "../review/update-dialog.tsx";
import { StoreNotice } from "../store-notice.tsx";
import { SupportLines } from "./game-system-notes.tsx";
import { LibraryLine } from "./library-line.tsx";
import { PackContents } from "./pack-contents.tsx";
import { DownloadButton, InstallButton, InstalledControls } from "./pack-controls.tsx";
import { ChangeNews, PackNews } from "./pack-news.tsx";

export function PackScreen() {
  useMarketplaceVisit();
  // A route without an id gives an empty string, so the finder always gets a string.
  const { id = "" } = useParams();
  const pack = usePackFinder()(id);
  return (
    <Page className="packs-page packs-stack" data-testid="marketplace-pack">
      <StoreNotice />
      {pack ? <PackPage pack={pack} /> : <PackMissing />}
      <PackDialogs />
    </Page>
  );
}

/**
 * Also the place where a reader lands when an uninstall takes the pack out of every list, so
 * `ChangeNews` has to be here as well as on the full page.
 */
function PackMissing() {
  const { status, scopes, origin } = useMarketplaceStore();
  // Both sources must have answered before the pack can be called missing. Otherwise one that is
  // merely not loaded yet would be reported as withdrawn.
  if (status === "loading" || scopes === "unread") return <Spinner>Asking the Marketplace…</Spinner>;
  return (
    <>
      <ChangeNews />
      {origin === "catalogue" && (
        <EmptyState
          icon="store"
          title="This pack is not in the Marketplace"
          body={
            <>
              It may have been withdrawn. <a href={`#${MARKETPLACE_ROUTE}`}>See the other packs</a>
            </>
          }
        />
      )}
    </>
  );
}

/**
 * `PackContents` is keyed by uid, offered version and installed version. The last one changes with
 * an install, an update or a rollback, which mounts it afresh and makes it ask again; without it,
 * notices about the time before an install would remain on screen.
 */
function PackPage({ pack }: { pack: MarketplacePack }) {
  const { packUid, version, state, installedVersion } = pack;
  // Compares by identity, so the sample is shown only for a pack object that comes from
  // `data.packs` itself. An equal copy, or a pack known from elsewhere, gets none.
  const sampleUpdate = useMarketplaceStore(({ data }) =>
    data.packs.includes(pack) ? data.updatePreview : null,
  );
  // May find nothing; the missing name then becomes an empty string in `factsOf`, and the row is
  // left out.
  const collection = useMarketplaceStore(({ data }) =>
    data.collections.find(({ collectionUid }) => collectionUid === pack.collectionUid),
  );
  const { names } = useGameSystems();
  return (
    <>
      <PackBanner art={pack.art}>
        <RouteHero
          size="large"
          eyebrow={pack.publisher}
          title={pack.name}
          subtitle={pack.summary || undefined}
        />
      </PackBanner>
      <div className="packs-detail">
        <div className="packs-stack">
          <div className="packs-stack packs-stack--close">
            <div className="hvk-actions">
              <PackControls pack={pack} />
            </div>
            {version && !state.upcoming && <LibraryLine pack={pack} />}
            <PackNews packUid={packUid} />
            <ChangeNews />
          </div>
          {pack.description && <p className="hvk-prose packs-lines">{pack.description}</p>}
          {pack.releaseNotes && (
            <section className="packs-stack packs-stack--close">
              <h2 className="hvk-heading">{`New in version ${version}`}</h2>
              <p className="hvk-text packs-lines">{pack.releaseNotes}</p>
            </section>
          )}
          {state.download === "downloaded" && (
            <PackContents key={`${packUid} ${version} ${installedVersion}`} pack={pack} />
          )}
          {sampleUpdate && (
            <section className="packs-stack packs-stack--close">
              <h2 className="hvk-heading">When a pack is updated</h2>
              <p className="hvk-text">
                You see first what would change, as in this sample. What you have edited stays yours unless
                you decide otherwise.
              </p>
              <UpdateCounts counts={sampleUpdate} />
            </section>
          )}
        </div>
        <aside className="hvk-rail">
          <Facts facts={factsOf(pack, collection?.name)} />
          <SupportLines systems={pack.gameSystems} support={pack.gameSystemSupport} names={names} />
        </aside>
      </div>
    </>
  );
}

/**
 * The order matters: an installed pack keeps its controls even if it is marked as upcoming. An
 * upcoming one that is not installed gets a sentence and no buttons.
 */
function PackControls({ pack }: { pack: MarketplacePack }) {
  const { installedVersion, state } = pack;
  if (installedVersion !== null)
    return <InstalledControls pack={pack} installedVersion={installedVersion} isAlone />;
  if (state.upcoming) return <p className="hvk-text">This pack is not out yet.</p>;
  // Before the download both buttons show, and `InstallButton` is disabled with its note.
  // Afterwards only the install is left.
  return (
    <>
      {state.download === "not-downloaded" && <DownloadButton pack={pack} look="primary" />}
      <InstallButton pack={pack} look="primary" />
    </>
  );
}

/**
 * Each value is a string, and an empty one means "not known" or "none". The list keeps the order
 * written here.
 */
function factsOf(pack: MarketplacePack, collection = ""): [string, string][] {
  // Zero becomes an empty string, so "Entries" or "Links" disappears instead of showing 0. 1234 is
  // written as "1,234".
  const count = (value: number) => (value > 0 ? value.toLocaleString("en-GB") : "");
  const facts: [string, string][] = [
    ["Publisher", pack.publisher],
    ["Version", pack.version],
    [pack.state.upcoming ? "Expected" : "Released", releaseDay(pack.updatedLabel)],
    ["Entries", count(pack.entryCount)],
    ["Links", count(pack.internalLinks)],
    ["Download", pack.downloadSize],
    ["Category", inWords(pack.categories)],
    ["Genre", inWords(pack.genres.map(humanizeLabel))],
    ["Collection", collection],
    ["Works with", pack.compatibility],
    ["Licence", pack.licence],
    ["Use of AI", pack.aiDisclosure ?? ""],
  ];
  // Drops the rows without a value, so a pack that names no genre has no "Genre" row.
  return facts.filter(([, value]) => value !== "");
}
