import { slugify } from "../../../common/new-ids.ts";
import { useUiStore } from "../../services/frame-state.ts";
import { shownEntries, type ShownEntry, wasHidden } from "../../store/rules/visible-entries.ts";
import { extractWikiLinks } from "../../store/rules/wiki-links.ts";
import { useReader } from "../../store/use-visible-entries.ts";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { Page } from "../../widgets/page.tsx";

/** The page of a link whose entry is gone, or was never written: people link first and write later. */
export function EntryMissing({ id }: { id: string }) {
  const startNewEntry = useUiStore((state) => state.startNewEntry);
  const reader = useReader();
  const make = () => {
    const name = nameForMissing(id, shownEntries(reader));
    startNewEntry({ name, linkedAs: id });
  };
  // Its file name tells its name.
  const isUnnamed = wasHidden(id, reader.threshold);
  return (
    <Page>
      <EmptyState
        icon="search"
        title="This entry is not here"
        body={
          <>
            {!isUnnamed && `No entry of this world has the file name “${id}”. `}
            It may have been renamed or moved to <a href="#/trash">the Bin</a>, or nobody has written it yet.{" "}
            <a href="#/browser">Look in the library</a>
          </>
        }
        action={
          isUnnamed
            ? undefined
            : { label: "Write this entry", onClick: make, "data-testid": "entry-missing-make" }
        }
      />
    </Page>
  );
}

/** What the links to it call it, if that is its name and not only words that suit their sentence. */
function nameForMissing(id: string, entries: readonly ShownEntry[]): string {
  for (const { body } of entries) {
    if (!body.includes(`[[${id}|`)) continue;
    const named = extractWikiLinks(body).find((link) => link.id === id && slugify(link.display ?? "") === id);
    if (named?.display) return named.display;
  }
  return id
    .split("-")
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
    .join(" ");
}
