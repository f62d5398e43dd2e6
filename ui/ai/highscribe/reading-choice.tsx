/*
 * Lets the person pick what a reading run takes: hand-picked entries, all of one type, or
 * everything readable. The select's `scope` decides which of three row lists becomes the targets,
 * and these go to `RunControls` with the shared run from `useReadingRun`. The hand-picked ids are
 * kept while another scope is selected, so switching back restores them.
 */
import { useMemo, useState } from "react";

import { counted } from "../../../common/display-words.ts";
import { useLoreReviewFindingsStore } from "../../editing/warnings/finding-stores.ts";
import { entryIndexOf, findEntryById } from "../../store/entry-index.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useShownEntries } from "../../store/use-visible-entries.ts";
import { SelectField } from "../../widgets/select-field.tsx";
import { Tag } from "../../widgets/tag.tsx";
import { EntryPicker } from "../entry-picker.tsx";
import { isMeantByScans, isReadByScans } from "../read-by-ai.ts";
import { RunControls } from "./run-controls.tsx";
import { useReadingRun } from "./scan-runs.ts";

/**
 * Both values share the select with the schema ids, so neither may equal the id of an entry type.
 */
const CHOSEN = "chosen entries";
const EVERYTHING = "every entry";

/** Which entries the next reading takes. */
export function ReadingChoice({ aboutId, canScan }: { aboutId: string | null; canScan: boolean }) {
  const visible = useShownEntries();
  const schemas = useSchemasStore((state) => state.schemas);
  const hasFindings = useLoreReviewFindingsStore((state) => state.findings.length > 0);
  const run = useReadingRun();
  /** One of the two above, or an entry type. */
  const [scope, setScope] = useState(CHOSEN);
  // `aboutId` only seeds the list on mount; afterwards the person's own additions and removals
  // decide.
  const [chosenIds, setChosenIds] = useState<readonly string[]>(aboutId ? [aboutId] : []);

  // Each row is judged against the full visible list, and assets are left out. The picker, the
  // counts in the options and the two broader scopes all draw on this result.
  const readable = useMemo(
    () => visible.filter((row) => isMeantByScans(row, visible) && row.type !== "asset"),
    [visible],
  );
  const { byType } = entryIndexOf(readable);
  // An id whose entry is no longer visible yields no tag and no target, yet stays in `chosenIds`.
  // If the entry becomes visible again, its tag returns.
  const chosen = useMemo(
    () => chosenIds.flatMap((id) => findEntryById(visible, id) ?? []).filter(isReadByScans),
    [chosenIds, visible],
  );
  const targets = useMemo(() => {
    // A selected type can lose its last readable entry while the screen is open. The fallback then
    // gives no targets, which disables the start button.
    const rows = scope === CHOSEN ? chosen : scope === EVERYTHING ? readable : (byType.get(scope) ?? []);
    return rows.map(({ entry: { id, name } }) => ({ entryId: id, entryName: name }));
  }, [scope, chosen, readable, byType]);

  return (
    <section className="highscribe__part" aria-label="What to read">
      <SelectField
        label="Entries to read"
        hint="Each entry’s text is held against its own fields and the entries it links to. Entries of your own types are not read."
        allowEmpty={false}
        value={scope}
        onChange={(value) => setScope(value ?? CHOSEN)}
        options={[
          { value: CHOSEN, label: "Entries that I choose" },
          ...schemas
            .filter(({ id }) => byType.has(id))
            .map(({ id, name, plural_name = name }) => ({
              value: id,
              label: `${plural_name} (${byType.get(id)?.length})`,
            })),
          { value: EVERYTHING, label: `The whole world (${readable.length})` },
        ]}
      />
      {scope === CHOSEN && (
        <div className="highscribe__chosen">
          {chosen.map(({ entry: { id, name } }) => (
            <Tag key={id} onRemove={() => setChosenIds(chosenIds.filter((other) => other !== id))}>
              {name}
            </Tag>
          ))}
          <EntryPicker
            label="Add an entry"
            among={readable}
            takenIds={chosenIds}
            onPick={(id) => setChosenIds([...chosenIds, id])}
          />
        </div>
      )}
      <RunControls
        run={run}
        targets={targets}
        canScan={canScan}
        hasFindings={hasFindings}
        startLabel={targets.length === 0 ? "Read" : `Read ${counted(targets.length, "entry", "entries")}`}
        doing="Reading"
        testId="highscribe-reading"
      />
    </section>
  );
}
