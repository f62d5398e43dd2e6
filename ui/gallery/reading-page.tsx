/*
 * Renders the brand drawings, the menu for new entries, an entry's formatted text and one step of
 * a wizard, all from fixed data. The schema store is filled when the module is loaded, before any
 * component here renders. Since the gallery imports this page at its start, the store is filled
 * even while another page is shown. The router keeps its location in memory, so following a route
 * inside it leaves the browser's address alone.
 */
import { MemoryRouter } from "react-router";

import { useSchemasStore } from "../store/schemas-store.ts";
import { BrandIcon } from "../widgets/brand-icon.tsx";
import { BrandMark } from "../widgets/brand-mark.tsx";
import { Button } from "../widgets/button.tsx";
import { ENTRY_TYPE_ICON_NAMES } from "../widgets/brand-art.ts";
import { EntryBody, EntryBodyLine } from "../entries/entry-body.tsx";
import { NewEntryMenu } from "../entries/new-entry-menu.tsx";
import { WizardPage } from "../widgets/page.tsx";
import { RadioList } from "../widgets/radio-list.tsx";
import { RouteHero } from "../widgets/route-hero.tsx";

const nothing = () => undefined;

/**
 * Has one sample of several kinds of markup: emphasis, a heading, a list, a quote, a table and a
 * link. In the link, the id stands before the bar and the words to show stand after it. The blank
 * lines part the blocks, so they matter.
 */
const TEXT = `The town stands on ships. Under every house lies a hull, *filled with chalk* and sunk where a **street** was wanted.

## The lending

- Eleven days after the bells, the sea gives the causeway back.
- Nobody who has crossed it twice asks [[ropewardens|what it costs]].

> Keep your boots where you can reach them.

| Bell | Hour |
| --- | --- |
| First | Ebb |
| Ninth | Flood |`;

/**
 * Each id becomes a small schema below; "place" gives the name "Place", the folder "place" and no
 * fields. The cast to `never` there switches off the type check, so a property that a reader of
 * the store comes to need has to be added by hand.
 */
const types = ["place", "character"].map((id) => ({ id, name: id === "place" ? "Place" : "Character" }));
// Without a core there is no world to read the types from.
useSchemasStore.setState({
  schemas: types.map((type) => ({ ...type, folder: type.id, fields: [] })) as never,
});

/** An entry's text as it is read, and what opens and asks on whole screens. */
export function ReadingPage() {
  return (
    <MemoryRouter>
      <main className="hvk-page">
        <div className="hvk-actions">
          <BrandMark />
          {Object.keys(ENTRY_TYPE_ICON_NAMES).map((type) => (
            <BrandIcon key={type} type={type} size={32} />
          ))}
          <NewEntryMenu />
        </div>
        <RouteHero eyebrow="The Tessmark" title="Merrowhythe" subtitle="The town on ships" size="large" />
        <EntryBody lead text={TEXT} />
        <p className="hvk-text">
          <EntryBodyLine text="One line of it: *slanted*, **heavy** and [[ropewardens|linked]]." />
        </p>
        <WizardPage
          progress="3 of 9"
          title="Who lives there?"
          why="A world is easier to begin with people in it."
          actions={
            <>
              <Button look="quiet">Back</Button>
              <Button look="quiet">Skip</Button>
              <Button look="primary">Next</Button>
            </>
          }
        >
          <RadioList
            label="Who lives there?"
            value="few"
            onChange={nothing}
            options={[
              { value: "few", label: "A few families" },
              { value: "many", label: "More than anybody has counted" },
            ]}
          />
        </WizardPage>
      </main>
    </MemoryRouter>
  );
}
