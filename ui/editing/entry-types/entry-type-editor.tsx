/*
 * Shows one entry type for editing: its name, its fields, its stat grids, a side rail and a bar
 * for saving. The route's id is first opened asynchronously, and the form appears only once that
 * has yielded a type. From then on a single `editing` object from `useEntryTypeEditor` holds the
 * draft, the saved version and the status, and the parts of the page read from it and change the
 * draft through it. The form is also registered with `useKeptForm`, which receives its unsaved
 * state and the ways to save, discard or bring it back.
 */
import { useEffect, useMemo, useRef, useState } from "react";
import { useNavigate, useParams } from "react-router";

import { messageOf } from "../../../common/unknown-values.ts";
import { useKeptForm } from "../../store/kept-form.ts";
import { Button } from "../../widgets/button.tsx";
import { ChangedElsewhere } from "../../widgets/changed-elsewhere.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { EntryTypeLabel } from "../../widgets/entry-type-label.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { Menu, type MenuLine } from "../../widgets/menu.tsx";
import { Page, SplitPage } from "../../widgets/page.tsx";
import { RetryButton } from "../../widgets/retry-button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Skeleton } from "../../widgets/skeleton.tsx";
import { ClassesRemovalDialog } from "./classes-removal-dialog.tsx";
import { FieldRow, type FieldDrag } from "./field-row.tsx";
import { FIELD_KINDS, OFFERED_TYPES } from "../../entries/field-kinds.ts";
import { openEntryType, type OpenedEntryType } from "./open-entry-type.ts";
import { ENTRY_TYPES_ROUTE, entryTypeRoute } from "./routes.ts";
import { StatGrids } from "./stat-grids.tsx";
import { TypeRail } from "./type-rail.tsx";
import { useEntryTypeEditor, type EntryTypeEditing } from "./use-entry-type-editor.ts";

/** The screen of one entry type. */
export function EntryTypeEditorScreen() {
  const { id = "" } = useParams();
  // The key makes React mount everything below afresh when the id changes, so the draft and the
  // loading state of one type are not carried over to the next.
  return <OpeningEntryType key={id} id={id} />;
}

/**
 * "ready" with null means that the reading worked but there is no such type, which is shown
 * differently from a reading that failed.
 */
type Opening =
  | { kind: "loading" }
  | { kind: "failed"; message: string }
  | { kind: "ready"; opened: OpenedEntryType | null };

function OpeningEntryType({ id }: { id: string }) {
  const navigate = useNavigate();
  const [opening, setOpening] = useState<Opening>({ kind: "loading" });
  // Raised by the retry button only to rerun the effect. `opening` is not reset, so the failure
  // notice stays until the new answer arrives.
  const [attempt, setAttempt] = useState(0);
  useEffect(() => {
    // An answer that comes after the screen has gone, or after a retry has begun, belongs to an
    // earlier run and is ignored.
    let isCurrent = true;
    openEntryType(id).then(
      (opened) => isCurrent && setOpening({ kind: "ready", opened }),
      (error: unknown) => isCurrent && setOpening({ kind: "failed", message: messageOf(error) }),
    );
    return () => {
      isCurrent = false;
    };
  }, [id, attempt]);

  // Returns before the page below, so the "ready" case there is reached only when `opened` is
  // null.
  if (opening.kind === "ready" && opening.opened) return <EntryTypeEditor opened={opening.opened} />;
  return (
    <Page narrow>
      {opening.kind === "loading" && <Skeleton widths={[40, 70, 70, 70]} />}
      {opening.kind === "failed" && (
        <SeverityNotice
          severity="danger"
          actions={<RetryButton onRetry={() => setAttempt((before) => before + 1)} />}
        >
          The entry type could not be read. {opening.message}
        </SeverityNotice>
      )}
      {opening.kind === "ready" && (
        <EmptyState
          icon="shapes"
          title="No such entry type"
          body="It may have been moved to the Bin."
          action={{ label: "Show all entry types", onClick: () => void navigate(ENTRY_TYPES_ROUTE) }}
        />
      )}
    </Page>
  );
}

/**
 * The part that exists only once a type has been opened, so its hooks can count on `opened` being
 * there.
 */
function EntryTypeEditor({ opened }: { opened: OpenedEntryType }) {
  const navigate = useNavigate();
  // Set by the callback given to `useEntryTypeEditor` and acted on by the effect below, not
  // navigated on directly.
  const [isLeaving, setLeaving] = useState(false);
  const editing = useEntryTypeEditor(opened, () => setLeaving(true));
  const { draft, status, save, discard, classesToRemove } = editing;
  useKeptForm({
    address: entryTypeRoute(draft.id),
    unsaved: editing.unsaved,
    bringBack: editing.bringBack,
    canSave: true,
    isSaving: editing.isBusy,
    save,
    discard,
  });
  // One step later, so that the guard already knows that nothing is unsaved.
  useEffect(() => {
    if (isLeaving) void navigate(ENTRY_TYPES_ROUTE);
  }, [isLeaving, navigate]);

  return (
    <>
      <Page className="entry-types" foot={<SaveBar editing={editing} />}>
        <SplitPage rail={<TypeRail editing={editing} />}>
          <div className="entry-types__main">
            <header>
              <EntryTypeLabel type={draft.id} label="Entry type" />
              <input
                className="hvk-input hvk-input--title"
                aria-label="Name"
                placeholder="Name of the type"
                spellCheck={false}
                value={draft.name}
                onChange={(event) => {
                  // The name is read from the event before the updater is made, so the updater
                  // does not depend on what the input holds when it runs. Spreading `before` keeps
                  // the rest of the draft as it is.
                  const name = event.target.value;
                  editing.change((before) => ({ ...before, name }));
                }}
              />
            </header>
            {status.kind === "error" && status.isChangedElsewhere && (
              <ChangedElsewhere
                what="This entry type"
                onShowSaved={() => void editing.showSaved()}
                onKeepMine={() => void editing.keepMine()}
              />
            )}
            <Fields editing={editing} />
            <StatGrids editing={editing} />
          </div>
        </SplitPage>
      </Page>
      {classesToRemove && <ClassesRemovalDialog editing={editing} removal={classesToRemove} />}
    </>
  );
}

/**
 * Lists the fields in the order of the draft and hands each row its saved counterpart, its grid
 * and any error. A new field gets no saved counterpart, even if its id equals that of a saved one.
 * Rows are keyed by `_uid` and not by `id`, so a row keeps its identity when its field moves.
 */
function Fields({ editing }: { editing: EntryTypeEditing }) {
  const { draft, saved, rows, status, openField, toName } = editing;
  const { fields, stat_grids } = draft;
  const { dragged, drag } = useFieldDrag(rows.moveFieldTo);
  // Only an error that carries the `uid` of a field marks a row. An error without one appears in
  // the save bar alone.
  const wrong = status.kind === "error" ? status : undefined;
  return (
    <section className="entry-types__part">
      <header className="hvk-group-head">
        <h2 className="hvk-heading">Fields</h2>
        <AddField editing={editing} />
      </header>
      {fields.length === 0 && (
        <p className="hvk-text">
          Every entry has a name, a text, tags and pictures. Add what else this type is to ask for.
        </p>
      )}
      <ol className="entry-types__fields">
        {fields.map((field, index) => (
          <FieldRow
            key={field._uid}
            field={field}
            saved={field.isNew ? undefined : saved.schema?.fields.find(({ id }) => id === field.id)}
            actions={rows}
            isOpen={openField === field._uid}
            isNext={toName === field._uid}
            isFirst={index === 0}
            isLast={index === fields.length - 1}
            gridTitle={stat_grids.find((grid) => grid.field_ids.includes(field.id))?.title}
            error={wrong?.uid === field._uid ? wrong.message : undefined}
            isDeadEnd={field.type === "relationship_list" && !draft.supports_relationships}
            isDragged={dragged === field._uid}
            drag={drag}
          />
        ))}
      </ol>
    </section>
  );
}

/**
 * Tracks which field is being dragged and moves it while it passes over the others. The uid is
 * kept twice: the ref gives the handlers the current value at once, and the state makes the list
 * render the dragged row differently.
 */
function useFieldDrag(moveTo: (uid: string, other: string) => void): {
  dragged: string | null;
  drag: FieldDrag;
} {
  const [dragged, setDragged] = useState<string | null>(null);
  const current = useRef<string | null>(null);
  // Stays the same object for as long as `moveTo` does. Its functions read the ref, so they need
  // not be rebuilt when a drag starts or ends.
  const drag = useMemo((): FieldDrag => {
    const set = (uid: string | null) => {
      current.current = uid;
      setDragged(uid);
    };
    return {
      isOn: () => current.current !== null,
      start: set,
      // Does nothing outside a drag. Dragging "a" over "b" and then over "c" calls `moveTo("a",
      // "b")` and `moveTo("a", "c")`: the dragged uid stays the same until `end`.
      over: (uid) => current.current !== null && moveTo(current.current, uid),
      end: () => set(null),
    };
  }, [moveTo]);
  return { dragged, drag };
}

/**
 * Builds the menu from `OFFERED_TYPES`, in that order, with labels and icons from `FIELD_KINDS`.
 */
function AddField({ editing }: { editing: EntryTypeEditing }) {
  const { id, fields } = editing.draft;
  // Once the type has a classes field, the line for it stays visible but disabled, so this menu
  // can't add a second one.
  const hasClasses = fields.some((field) => field.type === "classes");
  // Only a character's form can fill them in.
  const offered = OFFERED_TYPES.filter((type) => type !== "classes" || id === "character");
  // A type that opens a group yields two lines, a rule and its own, which is why this is a
  // `flatMap`. A type filtered out above takes its rule along with it.
  const lines = offered.flatMap((type): MenuLine[] => {
    const { label, icon, opensGroup } = FIELD_KINDS[type];
    const disabled = type === "classes" && hasClasses;
    const line = { label, icon, disabled, onSelect: () => editing.addField(type) };
    return opensGroup ? [{ kind: "rule" }, line] : [line];
  });
  return (
    <Menu
      align="end"
      lines={lines}
      data-testid="schema-add-field-menu"
      trigger={
        <Button data-testid="schema-add-field">
          <Icon name="plus" size={15} />
          Add a field
        </Button>
      }
    />
  );
}

/**
 * A type that is not yet in this world has no `saved.schema`. It can be added without any change,
 * whereas a saved type needs one before the button works. In the status text an error comes before
 * "Unsaved changes", and "Saved ✓" shows only while the draft is unchanged.
 */
function SaveBar({ editing }: { editing: EntryTypeEditing }) {
  const { status, isDirty, isBusy, saved } = editing;
  return (
    <div className="entry-types__foot">
      <Button
        look="primary"
        busy={status.kind === "saving"}
        busyLabel="Saving…"
        disabled={isBusy || (!isDirty && saved.schema !== null)}
        onClick={() => void editing.save()}
        data-testid="schema-save"
      >
        {saved.schema ? "Save" : "Add to this world"}
      </Button>
      <Button look="quiet" disabled={!isDirty || isBusy} onClick={editing.discard}>
        Undo changes
      </Button>
      <span role="status" className="hvk-note hvk-end" data-testid="schema-status">
        {status.kind === "error" ? (
          <span className="hvk-field__warning hvk-field__warning--error">
            <Icon name="octagon-alert" />
            {status.message}
          </span>
        ) : isDirty ? (
          "Unsaved changes"
        ) : (
          status.kind === "saved" && "Saved ✓"
        )}
      </span>
    </div>
  );
}
