/*
 * Draws the tools above the cards: search, saved filters, filter menus, sort order, the menu for a
 * new entry and a chip for each entry type. The filters live with the caller: a menu or chip
 * passes `changeFilters` just the field it changes, and the result comes back down as props. The
 * menus and the chips are memoised and are not given the search text, so typing leaves them alone
 * as long as their other props stay the same objects. Of the components here only the search box
 * keeps state, for letters that the screen has not taken up yet.
 */
import { memo, startTransition, useRef, useState, type KeyboardEvent } from "react";

import type { Schema } from "../../../common/schemas.ts";
import { ASSET_LICENCES } from "../../editing/assets/asset-licences.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { fieldVisible, SPOILER_LEVELS, type SpoilerThreshold } from "../../store/rules/spoilers.ts";
import { FilterButton } from "../../widgets/filter-button.tsx";
import { useRoomForToolbar } from "../../entries/home-grid-window.ts";
import { humanizeLabel } from "../../widgets/labels.ts";
import { NewEntryMenu } from "../../entries/new-entry-menu.tsx";
import { SearchInput } from "../../widgets/search-input.tsx";
import type { Narrowing } from "../../entries/apply-filters.ts";
import { toggled } from "../../widgets/toggled.ts";
import { ChoiceFilter, TagFilter } from "./filter-menus.tsx";
import { SavedFilters } from "./saved-filters.tsx";
import { BrowserSortControl } from "./sort-control.tsx";
import type { Library } from "./use-library.ts";

interface FilterControlsProps extends Pick<Library, "entries" | "filters" | "changeFilters" | "onlySchema"> {
  worlds: readonly string[];
}

interface LibraryToolbarProps
  extends FilterControlsProps, Pick<Library, "search" | "changeSearch" | "types"> {
  /** How many entries the search looks through. */
  total: number;
  /**
   * Called on the down arrow in the search box; the caller moves the focus to the cards.
   */
  onEnterGrid: () => void;
}

/**
 * This list and the two below do not depend on props, so they are built once, outside the
 * components.
 */
const SPOILER_CHOICES = SPOILER_LEVELS.map((level) => ({ value: level, label: humanizeLabel(level) }));
const LICENCE_CHOICES = ASSET_LICENCES.map((licence) => ({ value: licence, label: licence }));
const FILE_TYPE_CHOICES = [
  { value: "image", label: "Pictures" },
  { value: "pdf", label: "PDF files" },
];

/** Search, filters, order and the way to a new entry; stays in view. */
export function LibraryToolbar(props: LibraryToolbarProps) {
  const { total, search, changeSearch, onEnterGrid, types, entries, filters, changeFilters } = props;
  const toolbar = useRef<HTMLDivElement>(null);
  useRoomForToolbar(toolbar);
  return (
    <div ref={toolbar} className="hvk-toolbar hvk-library-tools" role="group" aria-label="Search and filters">
      <div>
        <LibrarySearch total={total} search={search} onSearch={changeSearch} onEnterGrid={onEnterGrid} />
        <SavedFilters
          search={search}
          filters={filters}
          changeSearch={changeSearch}
          changeFilters={changeFilters}
        />
        <FilterControls
          entries={entries}
          filters={filters}
          changeFilters={changeFilters}
          onlySchema={props.onlySchema}
          worlds={props.worlds}
        />
      </div>
      {types.length > 0 && <TypeFilters types={types} filters={filters} changeFilters={changeFilters} />}
    </div>
  );
}

/** Left alone while one types in the search. */
const FilterControls = memo(function FilterControls(props: FilterControlsProps) {
  const { entries, filters, changeFilters, onlySchema, worlds } = props;
  // Licences and file types have menus only while assets are among the chosen types. The Worlds
  // menu has a condition of its own: there must be a world to choose.
  const asksForAssets = filters.types.has("asset");
  return (
    <>
      <TagFilter entries={entries} chosen={filters.tags} onChange={(tags) => changeFilters({ tags })} />
      <ChoiceFilter
        label="Spoilers"
        icon="eye"
        choices={SPOILER_CHOICES}
        chosen={filters.spoilerLevels}
        onChange={(spoilerLevels) => changeFilters({ spoilerLevels })}
      />
      {worlds.length > 0 && (
        <ChoiceFilter
          label="Worlds"
          icon="globe"
          choices={worlds.map((world) => ({ value: world, label: world }))}
          chosen={filters.worlds}
          onChange={(chosen) => changeFilters({ worlds: chosen })}
        />
      )}
      {asksForAssets && (
        <>
          <ChoiceFilter
            label="Licences"
            icon="file-text"
            choices={LICENCE_CHOICES}
            chosen={filters.licenses}
            onChange={(licenses) => changeFilters({ licenses })}
          />
          <ChoiceFilter
            label="Files"
            icon="image"
            choices={FILE_TYPE_CHOICES}
            chosen={filters.fileTypes}
            onChange={(fileTypes) => changeFilters({ fileTypes })}
          />
        </>
      )}
      <div className="hvk-library-end">
        <BrowserSortControl filters={filters} schema={onlySchema} onChange={changeFilters} />
        <NewEntryMenu look="primary" />
      </div>
    </>
  );
});

/**
 * Several types can be chosen together, since a click changes one id and keeps the others. With
 * `place` chosen, a click on `character` gives both, and another on `place` leaves `character`.
 */
const TypeFilters = memo(function TypeFilters(props: Pick<Library, "types" | "filters" | "changeFilters">) {
  const { types, filters, changeFilters } = props;
  return (
    <div role="group" aria-label="Entry types">
      {types.map(({ schema, count }) => (
        <TypeFilterChip
          key={schema.id}
          schema={schema}
          count={count}
          active={filters.types.has(schema.id)}
          onClick={() => changeFilters({ types: toggled(filters.types, schema.id) })}
        />
      ))}
    </div>
  );
});

interface LibrarySearchProps {
  total: number;
  search: string;
  onSearch: (search: string) => void;
  onEnterGrid: () => void;
}

/** Shows each letter at once; the screen around it follows when there is time between the keys. */
function LibrarySearch({ total, search, onSearch, onEnterGrid }: LibrarySearchProps) {
  /** What the screen has not taken up yet. */
  const [typed, setTyped] = useState<string | null>(null);

  function onChange(text: string): void {
    // Set outside the transition, so the box shows the letter without waiting for the list. With
    // `mi` searched for and `l` typed, the box reads `mil` while `search` is still `mi`.
    setTyped(text);
    // React may put this work off, and begin it again when another key comes first. The reset
    // belongs in the same transition as the search: done earlier, the box would fall back to the
    // old `search` until the new one arrived.
    startTransition(() => {
      onSearch(text);
      setTyped(null);
    });
  }

  function onKeyDown(event: KeyboardEvent): void {
    // Other keys keep their usual effect in the box.
    if (event.key !== "ArrowDown") return;
    // Keeps the arrow from also moving the caret or scrolling the page while the focus goes to the
    // cards.
    event.preventDefault();
    onEnterGrid();
  }

  return (
    <SearchInput
      label="Search the library"
      placeholder={total > 1 ? `Search ${total.toLocaleString("en-GB")} entries` : "Search the library"}
      value={typed ?? search}
      onChange={onChange}
      onKeyDown={onKeyDown}
      data-testid="browser-search"
    />
  );
}

interface TypeFilterChipProps {
  schema: Schema;
  count: number;
  active: boolean;
  onClick: () => void;
}

function TypeFilterChip({ schema, count, active, onClick }: TypeFilterChipProps) {
  return (
    <FilterButton
      active={active}
      entryType={schema.id}
      count={count}
      onClick={onClick}
      data-active={active}
      data-schema-custom={schema.custom}
      data-testid={`browser-type-${schema.id}`}
    >
      {schema.name}
    </FilterButton>
  );
}

/** The `world` fields in use, for worlds that keep several settings in one folder. */
export function worldsOf(
  entries: readonly AnyEntry[],
  filters: Narrowing,
  threshold: SpoilerThreshold,
): string[] {
  // Begins with the chosen worlds, so that each can still be unticked when no visible entry names
  // it any more.
  const worlds = new Set(filters.worlds);
  for (const { entry } of entries) {
    const { world } = entry;
    // The field may hold something other than text, so only strings that are not empty count. A
    // world that the threshold hides on an entry is not taken from that entry.
    if (typeof world === "string" && world !== "" && fieldVisible(entry, "world", threshold))
      worlds.add(world);
  }
  // Without a compare function the order goes by character codes, so capitals come before small
  // letters: `Fen`, `Mire`, `ash`.
  return [...worlds].toSorted();
}
