/*
 * Lets a reader save the library's current filters as a named set, apply one again or delete it.
 * The sets live in a shared store, which the list and the save dialog both read, while the filters
 * themselves belong to the library and come in as props. Applying turns a set back into search
 * text and filters and passes them to the library's two callbacks; saving goes the other way and
 * writes to the store.
 */
import { useState } from "react";

import { withReason } from "../../../common/display-words.ts";
import type { RandomFilterSet } from "../../../common/random-filter-sets.ts";
import { DEFAULT_SORT_KEY, readSortKey } from "../../entries/sort-keys.ts";
import { alertDialog, confirmDialog } from "../../services/dialogs.tsx";
import {
  browserFiltersToFilterSet,
  filterSetToBrowserFilters,
  type BrowserFilters,
} from "../../store/browser-filters.ts";
import { useRandomFilterSetsStore } from "../../store/random-filter-sets-store.ts";
import { useLoaded } from "../../store/world-data.ts";
import { Button } from "../../widgets/button.tsx";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Popover } from "../../widgets/popover.tsx";
import { RetryButton } from "../../widgets/retry-button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import type { Library } from "./use-library.ts";

type SavedFiltersProps = Pick<Library, "search" | "filters" | "changeSearch" | "changeFilters">;

/** Keeps the library's filters under a name, to come back to and for the random tables to roll on. */
export function SavedFilters({ search, filters, changeSearch, changeFilters }: SavedFiltersProps) {
  // One value for both, so the list and the form are never open together; `null` means neither is.
  const [shown, setShown] = useState<"list" | "form" | null>(null);
  const apply = (set: RandomFilterSet) => {
    // The library holds its search text apart from the other filters, while a set holds both, so
    // they are split here and joined again for the save dialog.
    const { search: text, ...narrowing } = filterSetToBrowserFilters(set.filters, readSortKey);
    changeSearch(text);
    // The default comes before the spread, so a sort key from the set wins, and a set that brings
    // none puts the library back to the default order.
    changeFilters({ sortKey: DEFAULT_SORT_KEY, ...narrowing });
    setShown(null);
  };
  return (
    <>
      <Popover
        label="Filter sets"
        open={shown === "list"}
        onOpenChange={(isOpen) => setShown((now) => (isOpen ? "list" : now === "list" ? null : now))}
        trigger={
          <Button look="quiet" icon="funnel" data-testid="browser-filter-sets">
            Sets
          </Button>
        }
      >
        <div className="hvk-filter-sets">
          <FilterSetList onApply={apply} />
          <Button icon="plus" onClick={() => setShown("form")}>
            Save these filters…
          </Button>
        </div>
      </Popover>
      {shown === "form" && (
        <SaveFiltersDialog filters={{ ...filters, search }} onClose={() => setShown(null)} />
      )}
    </>
  );
}

function FilterSetList({ onApply }: { onApply: (set: RandomFilterSet) => void }) {
  const status = useLoaded(useRandomFilterSetsStore);
  const { sets, error, refresh } = useRandomFilterSetsStore();
  if (status === "error") {
    return (
      <SeverityNotice severity="danger" actions={<RetryButton onRetry={refresh} />}>
        The filter sets could not be read. {error}
      </SeverityNotice>
    );
  }
  // Said only once loading is done: while the status is neither "error" nor "ready", the list
  // below is drawn with whatever sets there are.
  if (status === "ready" && sets.length === 0) {
    return (
      <p className="hvk-note">
        No filter sets yet. Save one to come back to it, or to roll on it in Random tables.
      </p>
    );
  }
  return (
    <ul>
      {sets.map((set) => (
        <li key={set.id}>
          <Button look="quiet" onClick={() => onApply(set)}>
            <span className="hvk-clip">{set.name}</span>
          </Button>
          <IconButton
            small
            icon="trash-2"
            label={`Delete ${set.name}`}
            onClick={() => void deleteFilterSet(set)}
          />
        </li>
      ))}
    </ul>
  );
}

/**
 * Its caller drops the promise, so a failed deletion has to be caught and told here.
 */
async function deleteFilterSet({ id, name }: RandomFilterSet): Promise<void> {
  const isSure = await confirmDialog("Only the set goes; its entries stay. It does not go to the Bin.", {
    title: `Delete the filter set “${name}”?`,
    okLabel: "Delete",
    cancelLabel: "Keep",
    danger: true,
  });
  if (!isSure) return;
  try {
    await useRandomFilterSetsStore.getState().deleteSet(id);
  } catch (error) {
    await alertDialog(withReason("The filter set was not deleted.", error));
  }
}

function SaveFiltersDialog({ filters, onClose }: { filters: BrowserFilters; onClose: () => void }) {
  const [typed, setTyped] = useState("");
  const [excludesStubs, setExcludesStubs] = useState(false);
  const name = typed.trim();
  // Upper and lower case count as the same, so "mine" finds "Mine" and the button offers to
  // replace it. A set just saved may also turn up here before the dialog closes, which is why the
  // warning is held back while busy.
  const namesake = useRandomFilterSetsStore(({ sets }) =>
    sets.find((set) => set.name.toLowerCase() === name.toLowerCase()),
  );
  async function save(): Promise<void> {
    const now = new Date().toISOString();
    // The order of the spread matters. What stands before it serves a new set only, as a namesake
    // brings its own `id` and `created_at`; what stands after it overwrites the old set. Saving
    // "mine" over "Mine" thus keeps the id but takes the new spelling, filters, tick and time.
    await useRandomFilterSetsStore.getState().upsertSet({
      id: "",
      created_at: now,
      ...namesake,
      name,
      filters: browserFiltersToFilterSet(filters),
      exclude_stubs: excludesStubs,
      updated_at: now,
    });
    // Reached only when the store's call succeeds; a failure leaves `save` as a rejection, with
    // the dialog still open and the typed name kept.
    onClose();
  }
  return (
    <FormDialog
      title="Save these filters"
      actLabel={namesake ? "Replace the set" : "Save the set"}
      busyLabel="Saving…"
      failure="The filter set was not saved."
      canAct={name !== ""}
      onAct={save}
      onDismiss={onClose}
      testId="filter-set"
    >
      {(isBusy) => (
        <>
          <TextField
            label="Name"
            placeholder="e.g. People of the harbour"
            hint={filters.search.trim() === "" ? undefined : "The search is kept with it."}
            warning={
              namesake && !isBusy
                ? "A set has this name already. These filters will take its place."
                : undefined
            }
            value={typed}
            onChange={setTyped}
            data-autofocus
          />
          <TickBox checked={excludesStubs} onChange={setExcludesStubs}>
            Leave placeholders out when rolling on it
          </TickBox>
        </>
      )}
    </FormDialog>
  );
}
