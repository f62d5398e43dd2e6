/*
 * Puts together the library of the open world: hero, toolbar, card grid, selection bar and the
 * dialogs for the chosen cards. `useLibrary` supplies the entries, the filters and the narrowed
 * rows, from which toolbar and grid are drawn. The selection is a separate state, built on the
 * entries and not on the rows on show; grid, card menu and selection bar all work on it. Removals
 * wait for the move to the Bin to report success before they touch the selection. The browser is
 * keyed by the world's path, so another world starts with fresh component state.
 */
import { memo, useCallback, useMemo, useRef, useState } from "react";
import { useNavigate } from "react-router";

import { counted } from "../../../common/display-words.ts";
import { mayOfferOwnerConsole, useAccountStore } from "../../account/account-store.ts";
import { AuthorActions, usePacksOfSelection } from "../../studio/library/author-actions.tsx";
import { addTagsToSelectedAssets, setLicenceOfAssets } from "../../entries/asset-changes.ts";
import { BulkAddTagsDialog, BulkSetAssetLicenceDialog } from "../../editing/assets/asset-dialogs.tsx";
import { bringInFiles } from "../../editing/assets/file-drop.ts";
import { PageFileDrop } from "../../editing/assets/page-file-drop.tsx";
import { entryRoute } from "../../store/entry-route.ts";
import { rowKey, type LoadedEntry } from "../../store/loaded-entry.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { plateKeyForTypes } from "../../widgets/brand-art.ts";
import { HeroZone } from "../../widgets/hero-zone.tsx";
import { HomeGrid } from "../../entries/home-grid.tsx";
import { Page } from "../../widgets/page.tsx";
import { relativeTimeText } from "../../widgets/relative-time.ts";
import { moveEntryToBin, moveSelectedToBin } from "../../entries/move-to-bin.ts";
import { worldNameOf } from "../frame/frame-world.ts";
import { countInLibrary } from "../../entries/apply-filters.ts";
import { CreateEntryDialog } from "./create-entry-dialog.tsx";
import { EntryRowMenu } from "./entry-row-menu.tsx";
import { HiddenEntries, HomeEmptyState, NothingMatches } from "./library-empty.tsx";
import { LibraryToolbar, worldsOf } from "./library-toolbar.tsx";
import { SelectionBar } from "./selection-bar.tsx";
import { editedAt } from "../../entries/sort-keys.ts";
import { useLibrary, type Library } from "./use-library.ts";
import { useRememberedPlace } from "./use-remembered-place.ts";
import { useSelection } from "./use-selection.ts";
import { NewWorldOffer } from "../../world-builder/new-world-offer.tsx";

/** The home screen of an open world: every entry, to be searched, narrowed and opened. */
export function LibraryScreen() {
  const path = useWorldStore((world) => world.path);
  // Another world starts without the search and the selection of this one.
  return <LibraryBrowser key={path} worldPath={path} />;
}

function LibraryBrowser({ worldPath }: { worldPath: string | null }) {
  const library = useLibrary();
  // An empty grid has two meanings, told apart by these values. No entries and none hidden is a
  // bare world; otherwise the search or the filters leave no row. `hiddenCount` has to be part of
  // that sum, or a world whose entries are all behind the spoiler filter would be called empty.
  const { entries, hiddenCount, rows, filters } = library;
  const navigate = useNavigate();
  const grid = useRef<HTMLDivElement>(null);
  const selection = useSelection(entries);
  const [copied, setCopied] = useState<LoadedEntry>();
  // One value for both dialogs, so they cannot be open together; undefined means that neither is.
  const [bulkQuestion, setBulkQuestion] = useState<"tags" | "licence">();
  const place = useRememberedPlace(grid, worldPath, library);
  const threshold = useSpoilerThreshold();
  const worlds = useMemo(() => worldsOf(entries, filters, threshold), [entries, filters, threshold]);
  // Takes the types into account but not the search, so it is the number that the rows are
  // measured against. With 12 rows of 40 the status line says that 12 entries are found; with 40
  // of 40 it stays empty.
  const total = countInLibrary(entries, filters.types);
  const isOwner = useAccountStore(({ snapshot }) => mayOfferOwnerConsole(snapshot));
  const inPacks = usePacksOfSelection(selection.rows);

  // The dialog closes only after the change has finished. If `change` rejects, the second step is
  // not reached: the dialog stays open and the rejection goes on to whoever confirmed.
  async function changeSelected(change: (rows: readonly LoadedEntry[]) => Promise<void>): Promise<void> {
    await change(selection.rows);
    setBulkQuestion(undefined);
  }

  // Taken apart so that the callbacks below depend on the parts they use. Depending on `selection`
  // as a whole would renew them whenever that object is a new one.
  const { rows: selected, clear: clearSelection, select } = selection;
  // Clears the selection only when the move has taken place, so after a refusal the same cards are
  // still chosen for another try. The result is handed on, because the grid gets this promise
  // through `removeFromGrid`.
  const removeSelected = useCallback(async () => {
    const isGone = await moveSelectedToBin(selected);
    if (isGone) clearSelection();
    return isGone;
  }, [selected, clearSelection]);
  // While anything is chosen, a removal in the grid means the whole selection, and `row` is not
  // looked at. With three cards chosen and a fourth as `row`, the three go and the fourth stays.
  // The menu differs: it removes just the card it was opened on.
  const removeFromGrid = useCallback(
    (row: LoadedEntry) => (selected.length > 0 ? removeSelected() : moveEntryToBin(row)),
    [selected, removeSelected],
  );
  /** Undone, it would come back as a chosen one. */
  const removeFromMenu = async (row: LoadedEntry) => {
    // A move that does not take place leaves the tick as it was.
    if (await moveEntryToBin(row)) select(rowKey(row), false);
  };

  /** The library lists assets only when it is asked for them. */
  async function takeFiles(paths: readonly string[]): Promise<void> {
    // Bringing files in takes time, and the reader may have left by the end of it. React sets
    // `grid.current` to null when the screen is unmounted, so the check keeps a late result from
    // pulling the reader back here.
    const assets = await bringInFiles(paths);
    if (assets.length > 0 && grid.current) void navigate("/browser?type=asset");
  }

  return (
    <Page flush>
      <LibraryHero
        world={worldNameOf(worldPath ?? "")}
        entries={entries}
        filters={filters}
        onlySchema={library.onlySchema}
        total={total}
      />
      <LibraryToolbar
        {...library}
        total={total}
        worlds={worlds}
        onEnterGrid={() =>
          grid.current?.querySelector<HTMLElement>('[data-testid="home-grid"] [tabindex="0"]')?.focus()
        }
      />
      <p className="hvk-hidden" role="status">
        {rows.length < total && `${counted(rows.length, "entry", "entries")} found`}
      </p>
      <NewWorldOffer />
      <PageFileDrop onFiles={(paths) => void takeFiles(paths)}>Drop to add to this world</PageFileDrop>
      <div ref={grid} className="hvk-library-cards">
        {rows.length > 0 ? (
          <EntryRowMenu
            onOpen={(row) => void navigate(entryRoute(row.entry.id, row.type))}
            onCopyAsNew={setCopied}
            onRemove={(row) => void removeFromMenu(row)}
            isSelected={(row) => selection.keys.has(rowKey(row))}
            onToggleSelect={(row) => selection.select(rowKey(row), !selection.keys.has(rowKey(row)))}
          >
            <HomeGrid
              rows={rows}
              selected={selection.keys.size > 0 ? selection.keys : undefined}
              onSelect={selection.select}
              current={place.card}
              onCurrentChange={place.rememberCard}
              onRemove={removeFromGrid}
            />
          </EntryRowMenu>
        ) : entries.length + hiddenCount === 0 ? (
          <HomeEmptyState />
        ) : (
          <NothingMatches search={library.search} onClear={library.clearFilters} />
        )}
        {hiddenCount > 0 && <HiddenEntries count={hiddenCount} />}
      </div>
      <SelectionBar
        count={selection.rows.length}
        subtitle={isOwner ? inPacks : undefined}
        authorActions={isOwner && <AuthorActions rows={selection.rows} />}
        onClear={selection.clear}
        onRemove={() => void removeSelected()}
        bulkActions={
          selection.rows.every((row) => row.type === "asset")
            ? [
                {
                  label: "Add tags…",
                  testId: "browser-selection-tags",
                  // Offered only while every chosen row is an asset. `every` also holds for an
                  // empty selection, but then the bar is given a count of 0.
                  onRun: () => setBulkQuestion("tags"),
                },
                {
                  label: "Set license…",
                  testId: "browser-selection-license",
                  onRun: () => setBulkQuestion("licence"),
                },
              ]
            : []
        }
      />
      {copied && <CreateEntryDialog copyOf={copied} onClose={() => setCopied(undefined)} />}
      {bulkQuestion === "tags" && (
        <BulkAddTagsDialog
          count={selection.rows.length}
          onDismiss={() => setBulkQuestion(undefined)}
          onConfirm={(tags) => changeSelected((chosen) => addTagsToSelectedAssets(chosen, tags))}
        />
      )}
      {bulkQuestion === "licence" && (
        <BulkSetAssetLicenceDialog
          count={selection.rows.length}
          onDismiss={() => setBulkQuestion(undefined)}
          onConfirm={(licence) => changeSelected((chosen) => setLicenceOfAssets(chosen, licence))}
        />
      )}
    </Page>
  );
}

interface LibraryHeroProps extends Pick<Library, "entries" | "filters" | "onlySchema"> {
  world: string;
  total: number;
}

/** Names the world, or the one entry type that is on show. */
const LibraryHero = memo(function LibraryHero(props: LibraryHeroProps) {
  const { world, total, entries, filters, onlySchema } = props;
  // Walks through all the entries, so it is done again only when they change and not for each new
  // filter.
  const lastEdit = useMemo(() => latestEdit(entries), [entries]);
  // Without entry types no entry can be shown, and nobody knows how much is written.
  const hasTypes = useSchemasStore(({ schemas }) => schemas.length > 0);
  // Has to stay below the hooks: choosing a type switches between the two returns, and the hooks
  // must run either way.
  if (onlySchema) {
    return (
      <HeroZone
        plateKey={plateKeyForTypes(filters.types)}
        eyebrow={world}
        title={onlySchema.plural_name ?? onlySchema.name}
        subtitle={onlySchema.description}
      />
    );
  }
  return (
    <HeroZone plateKey="all" title={world} subtitle={hasTypes ? worldSubtitle(total, lastEdit) : undefined} />
  );
});

/**
 * Compares the times as text, which matches their order in time only while they share one format,
 * as `2026-01-03T…` and `2026-01-02T…` do. An entry without a time counts as an empty string,
 * which is greater than nothing and so never wins. Without any time the result is empty.
 */
function latestEdit(entries: readonly LoadedEntry[]): string {
  return entries.reduce((latest, row) => {
    const time = editedAt(row) ?? "";
    return time > latest ? time : latest;
  }, "");
}

function worldSubtitle(total: number, lastEdit: string): string {
  if (total === 0) return "Nothing is written yet";
  const count = counted(total, "entry", "entries");
  // When there is no text for the time, the count stands alone, without a dangling “last edited”.
  const time = relativeTimeText(lastEdit);
  return time ? `${count}, last edited ${time}` : count;
}
