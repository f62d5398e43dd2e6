/*
 * Shows the event type settings in two stages: a skeleton or an error until the store has read the
 * list, then a form over a working copy of it. The form takes its state and actions from
 * `useEventTypeList` and hands the same save and discard on to `useKeptForm`. The table's cells
 * change the working copy by row index, and the world's list stays as it is until a save goes
 * through. The event counts come from the entries in the world store.
 */
import { useMemo } from "react";

import { useEventTypesStore } from "../../store/event-types-store.ts";
import { useKeptForm } from "../../store/kept-form.ts";
import { useReadAnew } from "../../store/world-data.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { followMovedRow } from "../../widgets/follow-moved-row.ts";
import { Icon } from "../../widgets/icon.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Page } from "../../widgets/page.tsx";
import { RetryButton } from "../../widgets/retry-button.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Skeleton } from "../../widgets/skeleton.tsx";
import { Table, type TableColumn } from "../../widgets/table.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { ColourInput } from "./colour-input.tsx";
import { eventsOfType } from "./event-type-list.ts";
import { useEventTypeList } from "./use-event-type-list.ts";

/** The world's kinds of event: their names, colours and order. */
export function EventTypesScreen() {
  const isRead = useReadAnew(useEventTypesStore);
  const { status, error, token } = useEventTypesStore();
  // The form's hook copies list and token into its own state on the first render. Mounted any
  // earlier, it would start from what the store held before this read.
  if (isRead && token !== null) return <EventTypesForm />;
  return (
    <Page narrow className="hvk-event-types">
      <RouteHero eyebrow="Settings" title="Event types" />
      {status === "error" ? (
        <SeverityNotice
          severity="danger"
          actions={<RetryButton onRetry={useEventTypesStore.getState().refresh} />}
        >
          The event types could not be read. {error}
        </SeverityNotice>
      ) : (
        <Skeleton widths={[70, 70, 70]} />
      )}
    </Page>
  );
}

function EventTypesForm() {
  const list = useEventTypeList();
  const { types, isDirty, isBusy, refusal, save, startAgain } = list;
  useKeptForm({
    address: "/event-types",
    unsaved: list.unsaved,
    bringBack: list.bringBack,
    canSave: true,
    isSaving: isBusy,
    save,
    discard: startAgain,
  });

  // A problem can stand beside a list that is shown: the built-in types are in use then, and the
  // Save button is off so that they do not replace the file that could not be read.
  const problem = useEventTypesStore((state) => state.problem);
  const entries = useWorldStore((world) => world.entries);
  // Counted for the keys of the working list, so a type just added shows 0 and a removed one loses
  // its row along with its count. Each type goes through all entries, so the result is kept until
  // the entries or the types change.
  const counts = useMemo(
    () => new Map(types.map(({ id }) => [id, eventsOfType(entries, id).length])),
    [entries, types],
  );
  // The position goes along with each type, because the cells edit, move and remove by index and
  // not by key.
  const rows = types.map((type, index) => ({ type, index }));
  // Save needs a changed list and a file that could be read. Reset only puts the defaults into the
  // working list, so that list is unsaved until Save is pressed.
  const footer = (
    <>
      <Button
        look="primary"
        busy={isBusy}
        busyLabel="Saving…"
        disabled={!isDirty || problem !== null}
        onClick={() => void save()}
      >
        Save
      </Button>
      <Button look="quiet" disabled={isBusy} onClick={() => void list.resetToDefaults()}>
        Reset to defaults
      </Button>
      {isDirty && <span className="hvk-note hvk-end">Unsaved changes</span>}
    </>
  );
  return (
    <Page narrow foot={footer} className="hvk-event-types">
      <RouteHero
        eyebrow="Settings"
        title="Event types"
        subtitle="The kinds of event in this world. Timeline and calendar draw each in its own colours."
        actions={
          <Button onClick={() => void list.add()}>
            <Icon name="plus" size={15} />
            Add a type
          </Button>
        }
      />
      {problem !== null && (
        <SeverityNotice
          severity="warn"
          actions={
            <RetryButton
              onRetry={async () => {
                // Must finish first, since `startAgain` takes whatever list and token the store
                // holds at that moment.
                await useEventTypesStore.getState().refresh();
                // A form without edits takes over the list just read. With edits it is left alone,
                // because `startAgain` would discard them.
                if (!isDirty) startAgain();
              }}
            />
          }
        >
          This world’s event types could not be read: {problem}. Until event-types.json is mended, or moved
          out of the world’s folder, Tavro uses its built-in ones, and nothing can be saved here.
        </SeverityNotice>
      )}
      {refusal && (
        <SeverityNotice
          severity="danger"
          live
          actions={
            <>
              <Button size="small" onClick={startAgain}>
                Show the saved list
              </Button>
              <Button size="small" onClick={list.keepMine}>
                Keep mine
              </Button>
            </>
          }
        >
          Nothing was saved. {refusal}
        </SeverityNotice>
      )}
      <Table
        label="Event types"
        rows={rows}
        rowKey={({ index }) => String(index)}
        columns={columnsOf(list, counts)}
      />
      <p className="hvk-note">
        Events keep their type when you rename it; those whose type is no longer in the list show up as
        Unspecified.
      </p>
    </Page>
  );
}

/**
 * Derived from what the hook returns, so the row type follows any change to the list's own type.
 */
type ListRow = { type: ReturnType<typeof useEventTypeList>["types"][number]; index: number };

/** As wide as what is in the column, at any size of text; the names get the rest. */
const FITTED = "1%";

/**
 * Called anew on each render, because the handlers close over the list of their render: an `edit`
 * from an earlier one would write that older list back.
 */
function columnsOf(
  { types, edit, swap, remove }: ReturnType<typeof useEventTypeList>,
  counts: ReadonlyMap<string, number>,
): TableColumn<ListRow>[] {
  return [
    {
      key: "name",
      head: "Name",
      // Label and title show the key, which stays the same while the name is typed. A "battle"
      // renamed to "Fights" is still labelled "Name of battle".
      cell: ({ type, index }) => (
        <span className="hvk-event-types__name">
          <i className="hvk-event-mark" style={{ background: type.fill, borderColor: type.stroke }} />
          <TextInput
            aria-label={`Name of ${type.id}`}
            title={`Events refer to it as “${type.id}”`}
            value={type.name}
            onChange={(name) => edit(index, { name })}
          />
        </span>
      ),
    },
    {
      key: "fill",
      head: "Fill",
      width: FITTED,
      // Half-typed text goes into the working list as it is, so the field can show it.
      // `listProblem` stops it at saving.
      cell: ({ type, index }) => (
        <ColourInput
          label={`Fill of ${type.name}`}
          value={type.fill}
          onChange={(fill) => edit(index, { fill })}
        />
      ),
    },
    {
      key: "stroke",
      head: "Outline",
      width: FITTED,
      cell: ({ type, index }) => (
        <ColourInput
          label={`Outline of ${type.name}`}
          value={type.stroke}
          onChange={(stroke) => edit(index, { stroke })}
        />
      ),
    },
    {
      key: "events",
      head: "Events",
      number: true,
      width: FITTED,
      // `counts` is made from the same list, so each key is found; the zero only settles the type
      // of a Map lookup.
      cell: ({ type }) => counts.get(type.id) ?? 0,
    },
    {
      key: "tools",
      head: <span className="hvk-hidden">Order</span>,
      width: FITTED,
      // The disabled ends keep `swap` inside the list. At index 0, `swap(0, -1)` would find no
      // type at -1 and put undefined in the first row; past the end, `with` throws a RangeError.
      // Remove stays enabled for a single row, where the hook answers with a dialog instead of
      // removing it.
      cell: ({ type, index }) => (
        <span className="hvk-rows__tools">
          <IconButton
            small
            icon="arrow-up"
            label={`Move ${type.name} up`}
            disabled={index === 0}
            onClick={(press) => {
              swap(index, index - 1);
              // The table keys its rows by index, so after the swap the pressed button belongs to
              // the neighbouring type. The press and the step are passed on so that the moved row
              // can be followed.
              followMovedRow(press, -1);
            }}
          />
          <IconButton
            small
            icon="arrow-down"
            label={`Move ${type.name} down`}
            disabled={index === types.length - 1}
            onClick={(press) => {
              swap(index, index + 1);
              followMovedRow(press, 1);
            }}
          />
          <IconButton small icon="x" label={`Remove ${type.name}`} onClick={() => void remove(index)} />
        </span>
      ),
    },
  ];
}
