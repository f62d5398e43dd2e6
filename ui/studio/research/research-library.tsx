/*
 * Shows the sources as a searchable table and swaps it for a reader or an editor as the view state
 * says. Opening a title loads its text over the bridge and then shows the reader, which hands the
 * same source and text on to the editor. Closing either one leads back to the list. Opening a
 * source and adding one each take a new question, so a slow load that was overtaken cannot change
 * the view.
 */
import { foldForSearch } from "../../store/rules/folded-text.ts";
import "./research.css";
import { useState } from "react";

import type { SourcePedigreeMeta } from "../../../common/studio/research.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { useNewestQuestion } from "../../services/newest-question.ts";
import { useSourceLibraryStore } from "../../store/source-library-store.ts";
import { useLoaded } from "../../store/world-data.ts";
import { Button } from "../../widgets/button.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { RetryButton } from "../../widgets/retry-button.tsx";
import { SearchInput } from "../../widgets/search-input.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Skeleton } from "../../widgets/skeleton.tsx";
import { Table } from "../../widgets/table.tsx";
import { SourceEditor } from "./source-editor.tsx";
import { SOURCE_TYPE_NAMES } from "./source-form.ts";
import { SourceReader } from "./source-reader.tsx";

/**
 * The reader and the editor work on the source and text held here, as they were at opening. A null
 * text means that no content came back.
 */
type View =
  | { kind: "list" }
  | { kind: "new" }
  | { kind: "read" | "edit"; source: SourcePedigreeMeta; text: string | null };

/** The reference texts that drafts can draw on. One library serves every world and every pack of this computer. */
export function ResearchLibrary() {
  const status = useLoaded(useSourceLibraryStore);
  const library = useSourceLibraryStore();
  const [view, setView] = useState<View>({ kind: "list" });
  const [search, setSearch] = useState("");
  const [problem, setProblem] = useState<string>();
  const toList = () => setView({ kind: "list" });
  const ask = useNewestQuestion();
  function add(): void {
    // A source that is still being opened would take the place of what is typed.
    ask();
    setView({ kind: "new" });
  }

  async function open(source: SourcePedigreeMeta): Promise<void> {
    // Holds for this call until a later one asks. If A is clicked and then B, the late answer for
    // A is dropped, and so is its error.
    const isWanted = ask();
    setProblem(undefined);
    try {
      const loaded = await bridge().sourceLibraryLoadContent(source.id);
      // A source without content still opens, so that its details can be read and its text
      // supplied again.
      if (isWanted()) setView({ kind: "read", source, text: loaded?.content ?? null });
    } catch (error) {
      if (isWanted()) setProblem(`The source could not be opened. ${messageOf(error)}`);
    }
  }

  async function remove({ id, title }: SourcePedigreeMeta): Promise<void> {
    const question = {
      title: "Move source to the Bin",
      okLabel: "Move to Bin",
      cancelLabel: "Keep",
      danger: true,
    };
    const text = `Move "${title}" to the Bin?\n\nA pack whose entries cite it cannot be exported until you restore it.`;
    // Declining leaves the reader open and changes nothing.
    if (!(await confirmDialog(text, question))) return;
    // The failure is caught before the return to the list, because the list is where the problem
    // is shown.
    await library
      .remove(id)
      .catch((error: unknown) => setProblem(`The source was not removed. ${messageOf(error)}`));
    toList();
  }

  // These views come before the checks of the store's status, so a reload or an error of the
  // library does not take away an editor with unsaved text.
  if (view.kind === "new") return <SourceEditor source={undefined} text="" onClose={toList} />;
  if (view.kind === "edit") return <SourceEditor {...view} onClose={toList} />;
  if (view.kind === "read") {
    return (
      <SourceReader
        {...view}
        onEdit={() => setView({ ...view, kind: "edit" })}
        onRemove={() => void remove(view.source)}
        onClose={toList}
      />
    );
  }
  // Must come before the test for an empty library, where a failed load would look like one still
  // running.
  if (status === "error") {
    return (
      <SeverityNotice severity="danger" actions={<RetryButton onRetry={() => library.refresh()} />}>
        The research library could not be read. {library.error}
      </SeverityNotice>
    );
  }
  if (library.sources.length === 0) {
    // The placeholder appears only while there is nothing to show. Sources already held stay
    // visible during a reload.
    if (status !== "ready") return <Skeleton />;
    return (
      <EmptyState
        icon="book-open"
        title="No sources yet"
        body="Keep the texts that your drafts should draw on here. Paste one, or fetch it from a public text library."
        action={{ label: "Add a source", onClick: add }}
      />
    );
  }

  // The search and the fields go through the same folding, so that they are compared in one form.
  const wanted = foldForSearch(search.trim());
  // The fields are joined with spaces, so a search can run from one into the next: "Anonymous
  // 13th" finds the author "Anonymous" with the era "13th century".
  const rows = library.sources
    .filter(({ title, author, era, topics }) =>
      foldForSearch([title, author, era, ...topics].join(" ")).includes(wanted),
    )
    .toSorted((a, b) => a.title.localeCompare(b.title));
  return (
    <section className="research research--wide" aria-label="Research library">
      <div className="research__row research__row--apart">
        <SearchInput
          label="Search the sources"
          placeholder="Title, author or topic"
          value={search}
          onChange={setSearch}
        />
        <Button icon="plus" onClick={add}>
          Add a source
        </Button>
      </div>
      {problem && (
        <SeverityNotice severity="danger" live>
          {problem}
        </SeverityNotice>
      )}
      <Table
        label="Sources"
        rows={rows}
        rowKey={({ id }) => id}
        columns={[
          {
            key: "title",
            head: "Title",
            cell: (source) => (
              <Button look="link" onClick={() => void open(source)}>
                {source.title}
              </Button>
            ),
          },
          { key: "author", head: "Author", cell: ({ author }) => author },
          { key: "era", head: "Era", cell: ({ era }) => era },
          { key: "kind", head: "Kind", cell: ({ type }) => SOURCE_TYPE_NAMES[type] },
          { key: "topics", head: "Topics", cell: ({ topics }) => topics.join(", ") },
        ]}
      />
      {rows.length === 0 && <p className="research__quiet">No source matches “{search.trim()}”.</p>}
    </section>
  );
}
