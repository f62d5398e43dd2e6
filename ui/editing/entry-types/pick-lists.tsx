/*
 * Puts all pick lists beside a single editing form and decides what that form holds. A list named
 * in the address is opened once the store has been read; after that a click, a new list or an
 * import replaces it. Replacements go through `show`, which raises the opening number that serves
 * as the form's React key, so the form is mounted anew with its own state. Clicks ask
 * `confirmLeave` first and change nothing when it answers no.
 */
import { useState } from "react";
import { useSearchParams } from "react-router";

import type { EnumList } from "../../../common/one-file.ts";
import { confirmLeave } from "../../services/close-guard.ts";
import { newDraft } from "../../store/edit-drafts.ts";
import { useEnumListsStore } from "../../store/enum-lists-store.ts";
import { useReadAnew } from "../../store/world-data.ts";
import { Button } from "../../widgets/button.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { RetryButton } from "../../widgets/retry-button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { PickListForm } from "./pick-list-form.tsx";
import { PickListImportDialog } from "./pick-list-import-dialog.tsx";
import type { OpenedPickList } from "./use-pick-list-form.ts";

/** The form on screen. Its number changes with every new opening, so that nothing of the form before stays. */
interface Shown {
  opening: number;
  /** Null while a new list has not been saved. */
  id: string | null;
  /**
   * What the form was given when it opened. A save changes only `id` beside it, and the key stays
   * the same, so saving does not remount the form.
   */
  opened: OpenedPickList;
}

const newList = (): OpenedPickList => ({ list: null, draft: newDraft() });

/** The world's pick lists: at the left all of them, beside them the one that is being edited. */
export function PickLists() {
  const isRead = useReadAnew(useEnumListsStore);
  const status = useEnumListsStore((state) => state.status);
  const error = useEnumListsStore((state) => state.error);
  const lists = useEnumListsStore((state) => state.lists);
  const [shown, setShown] = useState<Shown | null>(null);
  const [isImporting, setImporting] = useState(false);
  /** What the address names, until the lists are read. An empty id is a list that was never saved. */
  const [named, setNamed] = useState(useSearchParams()[0].get("list"));

  // Counts on from the form before: the first opening is 1, the next 2. Null clears the form and
  // brings back the empty state.
  const show = (opened: OpenedPickList | null) =>
    setShown(
      (before) => opened && { opening: (before?.opening ?? 0) + 1, id: opened.list?.id ?? null, opened },
    );
  // Sets state during render, which React answers by rendering again at once. `named` must become
  // null in the same pass, or the condition would hold on every render and never settle.
  if (isRead && named !== null) {
    setNamed(null);
    // A form that was opened before the read ended wins over the address. `?list=` gives an empty
    // text and so a new list, `?list=ranks` opens the draft of `ranks`.
    if (!shown) show(named === "" ? newList() : useEnumListsStore.getState().openDraft(named));
  }
  const open = async (id: string) => {
    // The list already on screen is left alone before any question is asked. An unsaved new list
    // has the id null, so no button matches it.
    if (id === shown?.id || !(await confirmLeave())) return;
    show(useEnumListsStore.getState().openDraft(id));
  };
  const begin = async () => {
    if (await confirmLeave()) show(newList());
  };
  // The question comes before the dialog, because a finished import replaces the form without
  // asking again.
  const startImport = async () => {
    if (await confirmLeave()) setImporting(true);
  };

  return (
    <div className="entry-types__lists">
      <nav aria-label="Pick lists">
        {lists.map((list) => (
          <ListButton
            key={list.id}
            list={list}
            isShown={list.id === shown?.id}
            onOpen={() => void open(list.id)}
          />
        ))}
        <div className="entry-types__list-tools">
          <Button size="small" onClick={() => void begin()} data-testid="pick-list-new">
            <Icon name="plus" />
            New pick list
          </Button>
          <Button size="small" look="quiet" onClick={() => void startImport()}>
            From a file…
          </Button>
        </div>
      </nav>
      <div>
        {status === "error" && (
          <SeverityNotice
            severity="danger"
            actions={<RetryButton onRetry={useEnumListsStore.getState().refresh} />}
          >
            The pick lists could not be read. {error}
          </SeverityNotice>
        )}
        {shown ? (
          <PickListForm
            key={shown.opening}
            opened={shown.opened}
            onSaved={(id) => setShown((before) => before && { ...before, id })}
            onGone={() => setShown(null)}
          />
        ) : (
          isRead &&
          status !== "error" && (
            <EmptyState
              icon="list"
              title={lists.length > 0 ? "Choose a pick list" : "No pick lists yet"}
              body="A pick list holds the values that fields of several entry types offer, such as biomes or ranks."
            />
          )
        )}
      </div>
      {isImporting && (
        <PickListImportDialog
          lists={lists}
          listId={shown?.id ?? null}
          onClose={() => setImporting(false)}
          onImported={(id) => {
            setImporting(false);
            // Importing into the list on screen keeps its id, but the new opening number still
            // remounts the form with the imported values.
            show(useEnumListsStore.getState().openDraft(id));
          }}
        />
      )}
    </div>
  );
}

function ListButton({ list, isShown, onOpen }: { list: EnumList; isShown: boolean; onOpen: () => void }) {
  return (
    <button type="button" aria-current={isShown || undefined} onClick={onOpen}>
      <span className="hvk-clip">{list.name}</span>
      <span className="hvk-count">{list.values.length}</span>
    </button>
  );
}
