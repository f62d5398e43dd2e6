/*
 * Rolls on one pick list and shows the values that came up. The list is settled anew on each
 * render from the person's choice, the address and the list rolled on last, so one that disappears
 * gives way to another. Rolling remembers the list and draws by the weights of its values. All
 * hooks stand above the early returns for errors and missing lists, because React needs the same
 * hooks on every render.
 */
import { useState } from "react";

import { useEnumListsStore } from "../../store/enum-lists-store.ts";
import { useLoaded } from "../../store/world-data.ts";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { RetryButton } from "../../widgets/retry-button.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Skeleton } from "../../widgets/skeleton.tsx";
import { chooseRollList, rememberedRollList, rememberRollList, rollListLabel } from "./random-tables.ts";
import { FIRST_OPTIONS, RollControls, RollResults } from "./roll-controls.tsx";
import { rollValues, weightedDraw } from "./weighted-draw.ts";

const PICK_LISTS = "#/schemas?tab=enums";

/** Rolls on one pick list of the world. `openedList` is the one that the address names. */
export function RandomTableRoller({ openedList }: { openedList: string | null }) {
  const status = useLoaded(useEnumListsStore);
  const lists = useEnumListsStore((state) => state.lists);
  const error = useEnumListsStore((state) => state.error);
  // Null until the person picks a list; from then on it goes before the one in the address.
  const [chosen, setChosen] = useState<string | null>(null);
  const [options, setOptions] = useState(FIRST_OPTIONS);
  const [results, setResults] = useState<readonly string[]>([]);

  if (status === "error") {
    return (
      <SeverityNotice
        severity="danger"
        actions={<RetryButton onRetry={useEnumListsStore.getState().refresh} />}
      >
        The pick lists could not be read. {error}
      </SeverityNotice>
    );
  }
  if (lists.length === 0) {
    // No lists means "none yet" only once loading is done. Lists that are already there stay on
    // screen while the status is something else than ready, apart from an error.
    if (status !== "ready") return <Skeleton widths={[40, 24]} />;
    return (
      <EmptyState
        icon="dices"
        title="No pick lists yet"
        body={
          <>
            Make one in <a href={PICK_LISTS}>Entry types › Pick lists</a>, and every value can come up here.
          </>
        }
      />
    );
  }
  const ids = lists.map(({ id }) => id);
  // Ids that the world does not have are passed over: with lists a and b, address x and remembered
  // b, the result is b. With none of them usable it is the first list.
  const current = chooseRollList(ids, chosen ?? openedList, rememberedRollList());
  const list = lists.find(({ id }) => id === current);
  const roll = () => {
    if (!list) return;
    // Remembered on a roll, not on choosing, so merely looking at a list does not change where the
    // next visit begins.
    rememberRollList(list.id);
    // Plain texts are kept, so results do not change when the list is edited afterwards.
    setResults(weightedDraw(rollValues(list), options.count, options).map(({ value }) => value));
  };
  return (
    <div className="random-roller">
      <div className="random-roller__choice">
        <SelectField
          label="Pick list"
          allowEmpty={false}
          value={current}
          options={lists.map((one) => ({ value: one.id, label: rollListLabel(one) }))}
          onChange={(id) => {
            setChosen(id ?? null);
            // The old results came from another list and would look like values of this one.
            setResults([]);
          }}
          data-testid="random-list"
        />
        <LinkButton look="quiet" icon="list" href={PICK_LISTS}>
          Edit pick lists
        </LinkButton>
      </div>
      {list?.values.length === 0 && (
        <SeverityNotice severity="info">
          This pick list has no values yet, so nothing can come up.
        </SeverityNotice>
      )}
      <RollControls
        options={options}
        onChange={setOptions}
        disabled={!list || list.values.length === 0}
        onRoll={roll}
      />
      <RollResults results={results.map((text) => ({ text }))} onClear={() => setResults([])} />
    </div>
  );
}
