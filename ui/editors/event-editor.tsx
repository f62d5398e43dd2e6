/** An event: what, when and where; who was there; what came of it. */
import { RecurrencePicker } from "../editing/dates/recurrence-picker.tsx";
import { textOf } from "../editing/form/stored-shapes.ts";
import { useEventTypesStore } from "../store/event-types-store.ts";
import { useLoaded } from "../store/world-data.ts";
import { humanizeLabel } from "../widgets/labels.ts";
import { SelectField } from "../widgets/select-field.tsx";
import { editorOf } from "./frame/dedicated-editor.tsx";
import { useDraftKey } from "./frame/editor-context.ts";
import { aroundText, type FieldControlProps } from "./frame/editor-layout.ts";
import { namedElsewhere } from "./frame/named-elsewhere.tsx";
import { RecordRows, type RecordRowsProps } from "./frame/record-rows.tsx";

export const EventEditor = editorOf({
  tabs: [
    aroundText(
      "Event",
      {
        title: "What, when and where",
        fields: [{ id: "type", Control: EventTypeField }, "location", "date_start", "date_end"],
        Content: Recurrence,
        keys: ["recurrence"],
      },
      {
        title: "Who was there",
        fields: ["factions_involved", "places_involved", "artifacts_present", "hero_image"],
        Content: Participants,
        keys: ["participants"],
      },
      {
        title: "What came of it",
        fields: ["outcome", "casualties", "consequences"],
        Content: namedElsewhere({ label: "Follows from", type: "event", field: "consequences" }),
      },
    ),
  ],
});

function EventTypeField({ field, warning }: FieldControlProps) {
  const status = useLoaded(useEventTypesStore);
  const types = useEventTypesStore((state) => state.types);
  const [stored, setStored] = useDraftKey(field.id);
  const value = textOf(stored) ?? "";
  const options = types.map(({ id, name }) => ({ value: id, label: name || id }));
  const isUnknown = value !== "" && !types.some(({ id }) => id === value);
  const toList = <a href="#/event-types">Event types</a>;
  return (
    <SelectField
      label={field.name}
      fieldKey={field.id}
      optional={!field.required}
      hint={status === "ready" && types.length === 0 && <>This world has none yet. Make them in {toList}.</>}
      warning={
        warning ??
        (isUnknown && status === "ready" ? <>This type is not among the world’s {toList}.</> : undefined)
      }
      value={value}
      options={isUnknown ? [...options, { value, label: humanizeLabel(value) }] : options}
      onChange={setStored}
      data-testid="event-type"
    />
  );
}

function Recurrence() {
  const [rule, setRule] = useDraftKey("recurrence");
  const [start] = useDraftKey("date_start");
  return <RecurrencePicker value={rule} onChange={setRule} startDate={start} />;
}

const PARTICIPANT: RecordRowsProps["columns"] = [
  { id: "character", name: "Character", type: "link", target_type: "character", required: true },
  { id: "role", name: "Their part", type: "text", placeholder: "Witness" },
];

function Participants() {
  return (
    <RecordRows
      listKey="participants"
      label="Participants"
      addLabel="Add a participant"
      columns={PARTICIPANT}
    />
  );
}
