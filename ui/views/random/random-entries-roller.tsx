/*
 * Draws random entries from a scope the person picks: all entries, one type or a saved filter set.
 * The scope, the saved sets and the follow-up tick go into `entryRollPool`, and the pool that
 * comes back feeds the count line, the roll button and the draw. A roll puts the drawn rows into
 * state, and they are shown as links to their entries. With an empty pool the roll controls are
 * disabled.
 */
import { useMemo, useState } from "react";

import { entryRoute } from "../../store/entry-route.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { useRandomFilterSetsStore } from "../../store/random-filter-sets-store.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useShownEntries } from "../../store/use-visible-entries.ts";
import { useLoaded } from "../../store/world-data.ts";
import { EntryTypeIcon } from "../../widgets/entry-type-icon.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { entryRollPool, rollDisplayName, type EntryScope } from "./random-tables.ts";
import { FIRST_OPTIONS, RollControls, RollResults } from "./roll-controls.tsx";
import { weightedDraw } from "./weighted-draw.ts";

/** Picks entries at random, each as likely as any other. */
export function RandomEntriesRoller() {
  useLoaded(useRandomFilterSetsStore);
  const entries = useShownEntries();
  const schemas = useSchemasStore((state) => state.schemas);
  const sets = useRandomFilterSetsStore((state) => state.sets);
  // The scope stays as chosen when its filter set is deleted; the pool is then empty instead of
  // falling back to all entries. `all` itself leaves out rows of type `asset`.
  const [scope, setScope] = useState<EntryScope>("all");
  const [leaveOutFollowUps, setLeaveOut] = useState(false);
  const [options, setOptions] = useState(FIRST_OPTIONS);
  // Rows of the last roll. A new scope or tick does not clear them, so they can include entries
  // that the present pool no longer holds.
  const [results, setResults] = useState<readonly AnyEntry[]>([]);
  const pool = useMemo(
    () => entryRollPool(entries, scope, sets, { leaveOutFollowUps }),
    [entries, scope, sets, leaveOutFollowUps],
  );
  // True when the chosen set itself excludes follow-ups. The box is then ticked and locked, while
  // the person's own tick stays in `leaveOutFollowUps` for the next scope. Scope `set:a` matches
  // the set with id `a`; `all` and `type:…` match none.
  const setLeavesOut = sets.some(({ id, exclude_stubs }) => `set:${id}` === scope && exclude_stubs);

  const roll = () => {
    // Equal weights give every row the same chance: in a pool of 4, each has 1 in 4 on the first
    // draw.
    const items = pool.map((row) => ({ item: row, weight: 1 }));
    setResults(weightedDraw(items, options.count, options));
  };
  return (
    <div className="random-roller">
      <div className="random-roller__choice">
        <SelectField
          label="Pick from"
          allowEmpty={false}
          value={scope}
          options={[
            { value: "all", label: "All entries" },
            {
              group: "One type",
              choices: schemas.map(({ id, name, plural_name }) => ({
                value: `type:${id}`,
                label: plural_name ?? name,
              })),
            },
            ...(sets.length > 0
              ? [
                  {
                    group: "Saved filters",
                    choices: sets.map(({ id, name }) => ({ value: `set:${id}`, label: name })),
                  },
                ]
              : []),
          ]}
          onChange={(chosen) => setScope((chosen as EntryScope | undefined) ?? "all")}
          data-testid="random-scope"
        />
        <TickBox
          checked={leaveOutFollowUps || setLeavesOut}
          disabled={setLeavesOut}
          onChange={setLeaveOut}
          data-testid="random-no-follow-ups"
        >
          Leave out entries that need a follow-up
        </TickBox>
      </div>
      <p className="hvk-note" data-testid="random-pool">
        {pool.length === 1
          ? "1 entry can come up."
          : `${pool.length.toLocaleString("en-GB")} entries can come up.`}
      </p>
      <RollControls options={options} onChange={setOptions} disabled={pool.length === 0} onRoll={roll} />
      <RollResults
        results={results.map((row) => ({
          text: rollDisplayName(row),
          shown: (
            <a className="random-entry" href={`#${entryRoute(row.entry.id, row.type)}`}>
              <EntryTypeIcon type={row.type} />
              {rollDisplayName(row)}
            </a>
          ),
        }))}
        onClear={() => setResults([])}
      />
    </div>
  );
}
