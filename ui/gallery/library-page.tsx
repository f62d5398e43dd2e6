/*
 * Shows the library screen with 24 invented cards, a hero, a toolbar and a dock for the selection.
 * Cards are made by counting through two short lists, so the same position gives the same card at
 * every render. The pressed filter changes the hero and the look of the buttons, and the search
 * text and the sort order change their own controls; none of them changes which cards are shown.
 * The set of chosen positions ties the cards to the dock.
 */
import { useState } from "react";
import { Button } from "../widgets/button.tsx";
import { CardGrid } from "../widgets/card-grid.tsx";
import { EntryCard } from "../widgets/entry-card.tsx";
import { ENTRY_TYPE_COLORS } from "../widgets/entry-types.ts";
import { FilterButton } from "../widgets/filter-button.tsx";
import { HeroZone } from "../widgets/hero-zone.tsx";
import { humanizeLabel } from "../widgets/labels.ts";
import { Page } from "../widgets/page.tsx";
import { SearchInput } from "../widgets/search-input.tsx";
import { Select } from "../widgets/select.tsx";
import { SelectionDock } from "../widgets/selection-dock.tsx";
import { Toolbar } from "../widgets/toolbar.tsx";
import { GalleryFrame } from "./gallery-frame.tsx";

/**
 * The toolbar takes the first thirteen at most and gives them falling counts, `87 - at * 5`: 87
 * for the first, 82 for the second and 27 for the thirteenth, so none falls below zero.
 */
const types = Object.keys(ENTRY_TYPE_COLORS);
/**
 * Pairs of name and excerpt. Two of them try the layout: the fourth has a very long name and the
 * last has an empty excerpt.
 */
const texts: readonly [string, string][] = [
  ["Hesper Sallow", "Keeper of the Ninth Bell, who was eleven the morning the sea went out."],
  ["The Chalk Office", "Licenses every yard of ground that the sea lends."],
  ["The Rope of Nine Hands", "Spliced from the bell ropes of the towers that fell. It pulls back."],
  ["Odile Reeve-of-the-Marsh, called the Patient, third of that name", "Governs by not answering letters."],
  ["Waders", ""],
];

export function LibraryPage() {
  // Holds a type, or "all" when no filter is pressed. Pressing the active filter again goes back
  // to "all".
  const [plate, setPlate] = useState("all");
  const [search, setSearch] = useState("");
  const [sort, setSort] = useState("Recently edited");
  // Holds positions in the grid and not names, because the five texts repeat: cards 1, 6 and 11
  // bear the same name but are chosen separately. While it is empty the cards get no selection and
  // the dock is absent. The Choose button starts with card 1, and unticking the last card ends the
  // selection.
  const [chosen, setChosen] = useState<ReadonlySet<number>>(new Set());
  const choose = (at: number, checked: boolean) => {
    // A copy, because React skips the update when it is handed the same object again. With {1}
    // chosen, ticking card 4 gives a new set {1, 4}, and unticking card 1 then gives {4}.
    const next = new Set(chosen);
    if (checked) next.add(at);
    else next.delete(at);
    setChosen(next);
  };
  return (
    <GalleryFrame start="Library">
      <Page flush>
        <HeroZone
          plateKey={plate}
          title="The Tessmark"
          subtitle="A country that the sea lends back, eleven days at a time."
        />
        <Toolbar
          label="Library tools"
          rows={[
            <>
              <SearchInput
                label="Search the library"
                placeholder="Search 312 entries"
                value={search}
                onChange={setSearch}
              />
              <Button look="quiet" icon="tag">
                Tags
              </Button>
              <Button look="quiet" icon="eye" onClick={() => setChosen(new Set([1]))}>
                Choose
              </Button>
              <span className="hvk-end hvk-note">Sort:</span>
              <Select
                aria-label="Sort the library"
                value={sort}
                onChange={setSort}
                options={["Recently edited", "Name"]}
                style={{ width: 142 }}
              />
              <Button look="primary" icon="plus">
                New entry
              </Button>
            </>,
            types.slice(0, 13).map((type, at) => (
              <FilterButton
                key={type}
                active={plate === type}
                entryType={type}
                count={87 - at * 5}
                onClick={() => setPlate(plate === type ? "all" : type)}
              >
                {humanizeLabel(type)}
              </FilterButton>
            )),
          ]}
        />
        <CardGrid>
          {Array.from({ length: 24 }, (_, at) => {
            // Steps of five spread the types over neighbouring cards, and the remainder keeps the
            // index within the list. If the list were empty, the remainder would be NaN and the
            // lookup undefined, hence the fallback.
            const type = types[(at * 5) % types.length] ?? "place";
            // Goes round the five texts: card 7 gives 7 % 5 = 2, the third pair.
            const [name, excerpt] = texts[at % texts.length] ?? ["", ""];
            return (
              <EntryCard
                key={at}
                arrive
                type={type}
                typeLabel={humanizeLabel(type)}
                name={name}
                excerpt={excerpt}
                href="#entry"
                selection={
                  chosen.size > 0
                    ? { checked: chosen.has(at), onChange: (checked) => choose(at, checked) }
                    : undefined
                }
              />
            );
          })}
        </CardGrid>
        {chosen.size > 0 && (
          <SelectionDock
            actions={
              <>
                <Button look="quiet" onClick={() => setChosen(new Set())}>
                  Clear selection
                </Button>
                <Button look="danger">Move to Bin</Button>
              </>
            }
          >
            {chosen.size} selected
          </SelectionDock>
        )}
      </Page>
    </GalleryFrame>
  );
}
