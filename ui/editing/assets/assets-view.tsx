/*
 * Lists the world's assets as cards that can be searched, filtered by kind, or chosen in numbers
 * to be tagged or moved to the bin. Two lists run through the view: the one cut down by the
 * spoiler filter feeds the counts, the search and the cards, while the full one tells an empty
 * world from a hidden one and resolves the chosen ids. Choosing is a mode of its own: null means
 * off, and an empty set means on with nothing chosen yet. Files come in by button or by a drop on
 * the page, and failures end as notifications.
 */
import { useMemo, useState } from "react";

import { withReason } from "../../../common/display-words.ts";
import { worldAssetUrlFor } from "../../../common/asset-url.ts";
import { addTagsToSelectedAssets } from "../../entries/asset-changes.ts";
import { moveAssetsToBin } from "../../entries/move-to-bin.ts";
import { WindowedCards } from "../../entries/windowed-cards.tsx";
import { entryAddress } from "../../store/entry-address.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { foldForSearch } from "../../store/rules/folded-text.ts";
import { wordsIn } from "../../store/rules/stored-values.ts";
import { withHiddenUnnamed } from "../../store/rules/visible-entries.ts";
import { useReader, useShownEntries } from "../../store/use-visible-entries.ts";
import { useEntriesOfType } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { EntryCard } from "../../widgets/entry-card.tsx";
import { FilterButton } from "../../widgets/filter-button.tsx";
import { Page } from "../../widgets/page.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { SearchInput } from "../../widgets/search-input.tsx";
import { SelectionDock } from "../../widgets/selection-dock.tsx";
import { Toolbar } from "../../widgets/toolbar.tsx";
import { BulkAddTagsDialog } from "./asset-dialogs.tsx";
import { slashedPath } from "./asset-entries.ts";
import { importAttachmentAsset, importImageAsset } from "./asset-import.ts";
import {
  ASSET_KINDS,
  assetKindLabel,
  assetKindOf,
  assetKindPluralLabel,
  isImageKind,
  type AssetKind,
} from "./asset-kinds.ts";
import { bringInFiles, tell } from "./file-drop.ts";
import { needsOtherProgram, OpenAssetButton } from "./open-asset-button.tsx";
import { PageFileDrop } from "./page-file-drop.tsx";

/**
 * The filename steps in only when file_path is null or undefined; an empty file_path is still used
 * as it is.
 */
const kindOf = ({ entry }: AnyEntry) =>
  assetKindOf(entry["kind"], slashedPath(entry["file_path"] ?? entry["filename"]));

/** The pictures and other files of the world. */
export function AssetsView() {
  // Not filtered by spoilers, unlike the list below. Don't draw cards from it.
  const all = useEntriesOfType("asset");
  const assets = useShownEntries("asset");
  const reader = useReader();
  const [search, setSearch] = useState("");
  const [kind, setKind] = useState<AssetKind | null>(null);
  /** The ids of the chosen assets; null while nothing is being chosen. */
  const [chosen, setChosen] = useState<ReadonlySet<string> | null>(null);
  // Kept apart from the choice, so closing the dialog, or a tagging that fails, leaves the same
  // assets chosen.
  const [isTagging, setTagging] = useState(false);

  // Counted before search and kind are applied, so the numbers on the filter buttons stay the same
  // while someone types or switches kinds.
  const counts = useMemo(() => countKinds(assets), [assets]);
  // Both sides are folded the same way before they are compared. Name, id and tags are joined by
  // spaces into one text, so a search may run from the end of the name into the id, and a row
  // needs just one place that contains the whole search.
  const shown = useMemo(() => {
    const wanted = foldForSearch(search.trim());
    const matches = ({ entry }: AnyEntry) =>
      foldForSearch([entry.name, entry.id, ...wordsIn(entry["tags"])].join(" ")).includes(wanted);
    return assets.filter((row) => (kind === null || kindOf(row) === kind) && matches(row));
  }, [assets, kind, search]);

  // Shared by the empty page and the full one, so that files can be added or dropped in either
  // case.
  const waysIn = (
    <>
      <RouteHero
        title="Assets"
        subtitle="The pictures and files of this world."
        actions={
          <>
            <Button icon="file-plus" onClick={() => void addFile(importAttachmentAsset)}>
              Add a file
            </Button>
            <Button look="primary" icon="image-plus" onClick={() => void addFile(importImageAsset)}>
              Add a picture
            </Button>
          </>
        }
      />
      <PageFileDrop onFiles={(paths) => void bringInFiles(paths)}>Drop to add to this world</PageFileDrop>
    </>
  );
  // Looks at the assets before the search: a search without a match must keep the toolbar, or it
  // could not be cleared. This return has to stay below the hooks, which React needs to run in the
  // same order on each render.
  if (assets.length === 0) {
    return (
      <Page data-testid="assets-view">
        {waysIn}
        <EmptyState
          icon="images"
          title={all.length > 0 ? "The spoiler filter hides every asset" : "No assets yet"}
          body="Pictures and files that your entries use are listed here. Drop some on this page, or add one above."
        />
      </Page>
    );
  }
  const toggle = (id: string, isChosen: boolean) => {
    // A copy, since React skips the redraw when it is handed the same set again.
    const next = new Set(chosen);
    if (isChosen) next.add(id);
    else next.delete(id);
    setChosen(next);
  };
  // Taken from the full list, so a choice survives a change of search or kind: with three chosen
  // and one still in view, the dock says 3 and its actions get all three. Ids whose entry has left
  // the store drop out here. While nothing is being chosen the list is empty, which also keeps the
  // dock away.
  const rows = all.filter(({ entry }) => chosen?.has(entry.id));
  return (
    <Page data-testid="assets-view">
      {waysIn}
      <Toolbar
        label="Assets"
        rows={[
          <>
            <SearchInput
              label="Find an asset"
              placeholder="Find an asset"
              value={search}
              onChange={setSearch}
            />
            <Button
              look="quiet"
              pressed={chosen !== null}
              onClick={() => setChosen(chosen ? null : new Set())}
            >
              Choose several
            </Button>
          </>,
          ASSET_KINDS.filter((one) => counts.has(one)).map((one) => (
            <FilterButton
              key={one}
              active={kind === one}
              count={counts.get(one)}
              onClick={() => setKind(kind === one ? null : one)}
            >
              {assetKindPluralLabel(one)}
            </FilterButton>
          )),
        ]}
      />
      {shown.length === 0 && <p className="hvk-text">No asset matches.</p>}
      <WindowedCards
        className="hvk-assets"
        rows={shown}
        draw={(row) => (
          <div key={row.entry.id} className="asset-card">
            <EntryCard
              type="asset"
              typeLabel={assetKindLabel(kindOf(row))}
              name={row.entry.name}
              excerpt={withHiddenUnnamed(wordsIn(row.entry["tags"]).join(", "), reader)}
              picture={
                isImageKind(kindOf(row)) ? worldAssetUrlFor(slashedPath(row.entry["file_path"])) : null
              }
              href={`#${entryAddress(row.entry.id, "asset")}`}
              selection={
                chosen
                  ? {
                      checked: chosen.has(row.entry.id),
                      onChange: (checked) => toggle(row.entry.id, checked),
                    }
                  : undefined
              }
            />
            {!chosen && needsOtherProgram(kindOf(row)) && (
              <OpenAssetButton
                size="small"
                path={slashedPath(row.entry["file_path"])}
                name={row.entry.name}
              />
            )}
          </div>
        )}
      />
      {rows.length > 0 && (
        <SelectionDock
          actions={
            <>
              <Button onClick={() => setTagging(true)}>Add tags</Button>
              <Button
                look="danger"
                icon="trash-2"
                onClick={() => void moveAssetsToBin(rows).then((isMoved) => isMoved && setChosen(new Set()))}
              >
                Move to Bin
              </Button>
            </>
          }
        >
          {rows.length} chosen
        </SelectionDock>
      )}
      {isTagging && (
        <BulkAddTagsDialog
          count={rows.length}
          onDismiss={() => setTagging(false)}
          onConfirm={(tags) => addTagsToSelectedAssets(rows, tags).finally(() => setTagging(false))}
        />
      )}
    </Page>
  );
}

/**
 * A kind without assets gets no key at all, and the toolbar relies on that to leave out its
 * button. Two images and one pdf give image 2 and pdf 1.
 */
function countKinds(assets: readonly AnyEntry[]): Map<AssetKind, number> {
  const counts = new Map<AssetKind, number>();
  for (const row of assets) counts.set(kindOf(row), (counts.get(kindOf(row)) ?? 0) + 1);
  return counts;
}

/** Asks for the file; what becomes of it is told. */
async function addFile(bringIn: () => Promise<unknown>): Promise<void> {
  // The buttons discard the promise of this function, so an error that is not caught here would
  // reach nobody.
  try {
    await bringIn();
  } catch (error) {
    tell(withReason("The file was not added:", error));
  }
}
