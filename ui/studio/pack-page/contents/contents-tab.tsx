/*
 * Lists a pack's entries by category and lets the user search, select and change them. useContents
 * joins the world, the stored facts, the artwork check and the writing proposals into rows, which
 * are then filtered by the search, grouped under headings and cut into portions. The selection is
 * held as entry keys apart from the rows, so it outlasts a search. Changes to facts take over the
 * answer they get back, while changes to the members clear the selection and read the facts again.
 */
import { memo, useCallback, useMemo, useState } from "react";
import { Link } from "react-router";

import { counted } from "../../../../common/display-words.ts";
import { type EntryFact, WRITING_STATUSES } from "../../../../common/studio/entry-facts.ts";
import type { PackSummary } from "../../../../common/studio/registry.ts";
import { hasText } from "../../../../common/unknown-values.ts";
import { bridge } from "../../../bridge/devadidov.ts";
import { countedEntries } from "../../../packs/pack-words.ts";
import { foldForSearch } from "../../../store/rules/folded-text.ts";
import { withDateAsText } from "../../../store/rules/stored-values.ts";
import { useSchemasStore } from "../../../store/schemas-store.ts";
import { useWorldStore } from "../../../store/world-store.ts";
import { Button } from "../../../widgets/button.tsx";
import { Chip } from "../../../widgets/chip.tsx";
import { EmptyState } from "../../../widgets/empty-state.tsx";
import { Menu, type MenuLine } from "../../../widgets/menu.tsx";
import { relativeTimeText } from "../../../widgets/relative-time.ts";
import { SearchInput } from "../../../widgets/search-input.tsx";
import { SelectionDock } from "../../../widgets/selection-dock.tsx";
import { usePortion } from "../../../widgets/portion.tsx";
import { TickBox } from "../../../widgets/tick.tsx";
import { useDraftRunStep } from "../../draft-run/draft-run-card.tsx";
import { isRunning, useDraftRun } from "../../draft-run/draft-run-store.ts";
import { PackProgressBar, withWrittenEntries, writingCounts } from "../../shared/pack-progress.tsx";
import { isWritten } from "../../shared/pack-saves.ts";
import { membersIn, typeNameOf } from "../../shared/studio-entries.ts";
import { useKeySet, WRITING_WORDS, WritingChip } from "../../shared/studio-parts.tsx";
import { useAnswer, usePackAnswer } from "../../shared/use-answer.ts";
import { ReadProblem, useWork, WorkNotice } from "../../shared/use-work.tsx";
import { studioEntryRoute } from "../../studio-routes.ts";
import { FillDialog } from "../fill/fill-dialog.tsx";
import { useFillRunStep } from "../fill/fill-runs.tsx";
import {
  type ContentsRow,
  duplicateEntries,
  moveEntriesToBin,
  packContentsRows,
  takeOutOfPack,
} from "./contents-actions.ts";
import { AddEntryDialog, CategoryDialog } from "./contents-dialogs.tsx";

/**
 * Gathers the rows from four sources that arrive at different times. The facts are the one that
 * must be there; artwork and suggestions are filled in when their answers come.
 */
function useContents({ pack_id: packId, entry_ids: members }: PackSummary) {
  const entries = useWorldStore((world) => world.entries);
  // Joins member count and run step into one string, which is compared by value. A change in
  // either gives a new string and so a new reading of the facts.
  const step = `${members.length} ${useDraftRunStep()}`;
  const facts = usePackAnswer("entryFactsRead", packId, step);
  // A trial export keeps the core busy: so only once the rows can be drawn, and not after each entry of a run.
  const isDrawn = facts.value !== undefined;
  // Answers undefined without calling the bridge until the facts are there. It depends on the yes
  // or no of isDrawn, not on the facts, so later changes to the facts do not make a new function
  // and another check.
  const check = useCallback(
    async () => (isDrawn ? bridge().packEntryChecks(packId) : undefined),
    [isDrawn, packId],
  );
  // Stays at true for the whole of a run, however many entries it adds, and turns into the member
  // count afterwards. A pack that grows from 12 to 15 in a run goes 12, true, 15: it is not
  // checked at 13 or 14.
  const report = useAnswer(check, useDraftRun(isRunning) || members.length).value;
  const writing = usePackAnswer("writingRead", packId, useFillRunStep()).value;
  // Undefined until the facts are read. The stored facts are combined with the loaded entries, so
  // it is worked out again when either changes.
  const known = useMemo(
    () => facts.value && withWrittenEntries(facts.value, membersIn(entries, members)),
    [facts.value, entries, members],
  );
  const rows = useMemo(() => {
    // A check that is not ready or did not end in "ok" counts as no pairs, and unread writing as
    // no proposals. The rows still show, only without those marks.
    const [pairs, proposals] = [report?.kind === "ok" ? report.pairs : [], writing?.proposals ?? []];
    return known ? packContentsRows(members, entries, { facts: known, pairs, proposals }) : [];
  }, [members, entries, known, report, writing]);
  // Hands out both versions: facts to reload or replace the stored answer, known for display.
  return { facts, known, rows };
}

/**
 * Either an entry or a heading. Only headings have a title, and the table tells the two apart by
 * that.
 */
type Line = ContentsRow | { key: string; title: string; count: number };

/** By category; the entries without one come first, under no heading. */
function groupedLines(
  rows: readonly ContentsRow[],
  categories: readonly string[],
  folded: ReadonlySet<string>,
): Line[] {
  return [null, ...categories].flatMap((title): Line[] => {
    const own = rows.filter(({ category }) => category === title);
    // Entries without a category need no heading, and a category with no rows gets none. During a
    // search, headings without a hit therefore disappear.
    if (title === null || own.length === 0) return own;
    // A folded heading keeps its count, so four hidden entries still show as 4. The "#" in front
    // keeps its key apart from the entry keys.
    return [{ key: `#${title}`, title, count: own.length }, ...(folded.has(title) ? [] : own)];
  });
}

export function ContentsTab({ pack }: { pack: PackSummary }) {
  const packId = pack.pack_id;
  const { facts, known, rows } = useContents(pack);
  const work = useWork();
  // The first set holds entry keys, the second category titles.
  const [selection, folded] = [useKeySet(), useKeySet()];
  const [search, setSearch] = useState("");
  const [dialog, setDialog] = useState<"add" | "category" | "fill" | null>(null);
  const close = () => setDialog(null);
  // Taken from the stored answer, so the headings follow its order. Until it arrives there are
  // none.
  const categories = facts.value?.categories ?? [];
  // Both sides are folded the same way before they are compared. An empty search finds everything,
  // since every text contains the empty one.
  const found = useMemo(() => {
    const wanted = foldForSearch(search.trim());
    return rows.filter(({ name }) => foldForSearch(name).includes(wanted));
  }, [rows, search]);
  // Grouping comes before the cut into portions, so headings count as lines too.
  const { visible, more } = usePortion(groupedLines(found, categories, folded.keys));
  // Picked from all rows, not from the found ones: an entry selected before a search stays
  // selected while hidden and is included in every action. A key whose entry has left the pack
  // matches nothing and drops out.
  const chosen = rows.filter(({ key }) => selection.keys.has(key));
  // Leaves out entries that the world does not have.
  const loaded = (of: readonly ContentsRow[]) => of.flatMap(({ row }) => row ?? []);

  // Sends only the fields it is given. A change of writing leaves the category alone, while a
  // category of null clears it. The selection stays, so several changes can follow one another on
  // the same entries.
  function setFacts(change: Partial<EntryFact>, ending: string): void {
    close();
    work.start(async () => {
      // The update answers with the new facts, which are taken over directly, so no second reading
      // is needed.
      facts.take(
        await bridge().entryFactsUpdate(
          { kind: "set", keys: chosen.map(({ key }) => key), ...change },
          packId,
        ),
      );
      return `${countedEntries(chosen.length)} ${ending}.`;
    });
  }
  // For actions that change which entries the pack holds. The text in failed is shown if the
  // action throws.
  function changeMembers(action: () => Promise<string>, failed: string): void {
    const act = async () => {
      // Clearing and reloading wait for success. If the action throws, neither runs and the
      // selection is still there for another try.
      const ending = await action();
      selection.clear();
      facts.reload();
      return ending;
    };
    work.start(act, () => failed);
  }
  // Duplicating and binning need at least one loaded entry. With some missing and some loaded both
  // stay available and skip the missing ones.
  const isOff = work.isBusy || loaded(chosen).length === 0;
  const lines: MenuLine[] = [
    {
      label: "Duplicate",
      icon: "copy",
      disabled: isOff,
      onSelect: () =>
        changeMembers(() => duplicateEntries(packId, chosen), "Nothing was duplicated. Try again."),
    },
    {
      label: "Take out of the pack",
      icon: "list-x",
      // Has no disabled rule of its own, because this is also how missing entries are taken off
      // the pack's list. While work is busy the menu button itself is disabled.
      onSelect: () => changeMembers(() => takeOutOfPack(packId, chosen), "Nothing was taken out. Try again."),
    },
    { kind: "rule" },
    {
      label: "Move to Bin",
      icon: "trash-2",
      danger: true,
      disabled: isOff,
      onSelect: () =>
        changeMembers(() => moveEntriesToBin(packId, chosen), "Nothing was moved to the Bin. Try again."),
    },
  ];
  // The box in the table head selects everything found, including entries in folded categories and
  // those beyond the visible portion. It shows as ticked only when all of them are selected. The
  // fill dialog gets the selected entries, or everything found when none is selected, and in both
  // cases only the loaded ones.
  return (
    <>
      <div className="studio-row">
        <div className="hvk-actions">
          <SearchInput
            label="Search the pack"
            placeholder="Search the pack"
            value={search}
            onChange={setSearch}
          />
          {known && rows.length > 0 && (
            <PackProgressBar legend counts={writingCounts(pack.entry_ids, known)} />
          )}
        </div>
        <div className="hvk-actions">
          <Button icon="sparkles" disabled={rows.length === 0} onClick={() => setDialog("fill")}>
            Fill with AI…
          </Button>
          <Button icon="plus" onClick={() => setDialog("add")}>
            Add entry…
          </Button>
        </div>
      </div>
      <ReadProblem of={[facts]} />
      <WorkNotice work={work} />
      {pack.entry_ids.length === 0 && (
        <EmptyState
          icon="package-open"
          title="No entries yet"
          body="Add one, import a file, or let the Wizard plan and draft them."
        />
      )}
      {rows.length > 0 && found.length === 0 && (
        <EmptyState
          icon="search"
          title="No entry has that name"
          action={{ label: "Clear the search", onClick: () => setSearch("") }}
        />
      )}
      {found.length > 0 && (
        <div className="hvk-folds">
          <table className="hvk-table studio-table" aria-label="Contents" data-testid="cs-contents">
            <thead>
              <tr>
                <th scope="col" className="studio-tick">
                  <TickBox
                    aria-label="Select all"
                    checked={found.every(({ key }) => selection.keys.has(key))}
                    onChange={(on) =>
                      selection.set(
                        found.map(({ key }) => key),
                        on,
                      )
                    }
                  />
                </th>
                {["Name", "Type", "Writing", "Artwork", "Edited"].map((head) => (
                  <th key={head} scope="col">
                    {head}
                  </th>
                ))}
              </tr>
            </thead>
            <tbody>
              {visible.map((line) =>
                "title" in line ? (
                  <tr key={line.key}>
                    <td colSpan={6}>
                      <Button
                        look="quiet"
                        size="small"
                        aria-expanded={!folded.keys.has(line.title)}
                        onClick={() => folded.set([line.title], !folded.keys.has(line.title))}
                      >
                        {folded.keys.has(line.title) ? "▸" : "▾"} {line.title}{" "}
                        <span className="hvk-note">{line.count}</span>
                      </Button>
                    </td>
                  </tr>
                ) : (
                  <EntryLine
                    key={line.key}
                    packId={packId}
                    line={line}
                    isSelected={selection.keys.has(line.key)}
                    onSelect={selection.set}
                  />
                ),
              )}
            </tbody>
          </table>
        </div>
      )}
      {more}
      {chosen.length > 0 && (
        <SelectionDock
          actions={
            <>
              <Menu
                side="top"
                trigger={
                  <Button size="small" disabled={work.isBusy}>
                    Mark as
                  </Button>
                }
                lines={WRITING_STATUSES.map((writing) => ({
                  label: WRITING_WORDS[writing].label,
                  disabled: writing === "empty" && loaded(chosen).some(isWritten),
                  // Reached for "empty" only when none of the loaded entries selected counts as
                  // written, since the line is disabled otherwise.
                  onSelect: () => setFacts({ writing }, `marked as ${WRITING_WORDS[writing].label}`),
                }))}
              />
              <Button size="small" disabled={work.isBusy} onClick={() => setDialog("category")}>
                Category…
              </Button>
              <Menu
                side="top"
                lines={lines}
                trigger={
                  <Button size="small" disabled={work.isBusy}>
                    More
                  </Button>
                }
              />
              <Button size="small" look="quiet" onClick={selection.clear}>
                Clear
              </Button>
            </>
          }
        >
          {countedEntries(chosen.length)} selected
        </SelectionDock>
      )}
      {dialog === "add" && <AddEntryDialog pack={pack} categories={categories} onClose={close} />}
      {dialog === "fill" && (
        <FillDialog pack={pack} entries={loaded(chosen.length > 0 ? chosen : found)} onClose={close} />
      )}
      {dialog === "category" && (
        <CategoryDialog
          packId={packId}
          categories={categories}
          onClose={close}
          onChoose={(category) =>
            setFacts({ category }, category ? `moved to ${category}` : "left without a category")
          }
        />
      )}
    </>
  );
}

/**
 * Memoized so that ticking one box need not redraw the whole table. This works only while the
 * props keep their identity: the line objects come from the memoized rows, and onSelect is handed
 * over as it is, not wrapped in a new function for each row.
 */
const EntryLine = memo(function EntryLine(props: {
  packId: string;
  line: ContentsRow;
  isSelected: boolean;
  onSelect: (keys: string[], on: boolean) => void;
}) {
  const { packId, line, isSelected, onSelect } = props;
  // Selects the finished name, a plain text, so a change in the schemas redraws the line only if
  // this type's name changes.
  const typeName = useSchemasStore(({ schemas }) => typeNameOf(schemas, line.type));
  // A missing entry has no date, and its cell stays blank.
  const edited = withDateAsText(line.row?.entry["updated"]);
  return (
    <tr aria-selected={isSelected || undefined}>
      <td className="studio-tick">
        <TickBox
          aria-label={`Select ${line.name}`}
          checked={isSelected}
          onChange={(on) => onSelect([line.key], on)}
        />
      </td>
      <td>
        <Link className="studio-name" to={studioEntryRoute(packId, line)}>
          {line.name}
        </Link>{" "}
        {!line.row && <Chip tone="danger">Missing</Chip>}
        {line.suggestions > 0 && <Chip tone="info">{counted(line.suggestions, "suggestion")}</Chip>}
      </td>
      <td data-entry-type={line.type}>
        <span className="hvk-actions">
          <span className="hvk-dot" />
          {typeName}
        </span>
      </td>
      <td>{line.type !== "asset" && <WritingChip status={line.writing} />}</td>
      <td className="hvk-note">
        {{ none: "", waiting: "Waits for approval", approved: "Approved" }[line.artwork]}
      </td>
      <td className="hvk-note">{hasText(edited) && relativeTimeText(edited)}</td>
    </tr>
  );
});
