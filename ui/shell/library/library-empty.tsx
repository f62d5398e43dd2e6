import { counted } from "../../../common/display-words.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { Button } from "../../widgets/button.tsx";
import { Icon } from "../../widgets/icon.tsx";

/** A world without entries. */
export function HomeEmptyState() {
  const hasTypes = useSchemasStore(({ schemas }) => schemas.length > 0);
  if (!hasTypes) return <NoEntryTypes />;
  return (
    <div className="hvk-empty" data-testid="home-empty" data-empty-kind="doverodiz">
      <span className="hvk-rune" aria-hidden data-testid="home-empty-glyph">
        ᛝ
      </span>
      <h2 className="hvk-title">The shelves are bare.</h2>
      <p className="hvk-text">
        Every character, place and legend you write gathers here. Begin with a single entry. Use + New entry
        above to begin.
      </p>
      {/* A folder of plain notes can be opened as a world, and shows none of them. */}
      <p className="hvk-note">
        Do you have notes already, in this folder or in another program? <a href="#/import">Import</a> makes
        them entries.
      </p>
    </div>
  );
}

/** A world lacks its types when they were not copied with it and its template record cannot be read. */
function NoEntryTypes() {
  return (
    <div className="hvk-empty" role="status">
      <h2 className="hvk-title">Tavro cannot show what this world holds</h2>
      <p className="hvk-text">
        Its entry types are missing. Whatever was written is safe in the world’s folder. To see it again,
        choose the template under <a href="#/settings?topic=world">Settings › World</a>.
      </p>
    </div>
  );
}

/** Says that there is more, and where one chooses to see it. */
export function HiddenEntries({ count }: { count: number }) {
  return (
    <p className="hvk-note" data-testid="browser-hidden-entries">
      The <a href="#/settings?topic=world&part=spoilers">spoiler filter</a> hides{" "}
      {counted(count, "entry", "entries")}. Tick a level under Spoilers to find them here.
    </p>
  );
}

/** The world has entries, and the search or the filters hide them all. */
export function NothingMatches({ search, onClear }: { search: string; onClear: () => void }) {
  const wanted = search.trim();
  return (
    <div className="hvk-empty" data-testid="browser-nothing-matches">
      <Icon name="search" size={22} />
      <h2 className="hvk-heading">{wanted ? `Nothing is called “${wanted}”` : "Nothing matches"}</h2>
      <p className="hvk-text">
        The search looks at names, other names and tags, within the filters you chose.
      </p>
      <div className="hvk-actions">
        <Button onClick={onClear}>Show all entries</Button>
      </div>
    </div>
  );
}
