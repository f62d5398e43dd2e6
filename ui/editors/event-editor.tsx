/** An event: what, when and where; who was there; what came of it. */
import { RecurrencePicker } from "../editing/dates/recurrence-picker.tsx";
import { EventTypeField } from "../editing/form/fields/event-type-field.tsx";
import { textOf } from "../store/rules/stored-shapes.ts";
import { editorOf } from "./frame/dedicated-editor.tsx";
import { useDraftKey } from "./frame/editor-context.ts";
import { aroundText, type FieldControlProps } from "./frame/editor-layout.ts";
import { namedElsewhere } from "./frame/named-elsewhere.tsx";
import { RecordRows, type RecordRowsProps } from "./frame/record-rows.tsx";

/**
 * Fields named by a string get their standard control, and type has a control of its own.
 * Recurrence and Participants edit the draft themselves, so the keys they write are named beside
 * them; a Content that starts writing another key needs it added there.
 */
export const EventEditor = editorOf({
  tabs: [
    aroundText(
      "Event",
      {
        title: "What, when and where",
        fields: [
          { id: "type", Control: EventType },
          "location",
          { id: "date_start", isNeeded: true },
          "date_end",
        ],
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

/**
 * Reads and writes the draft under the field's own id. A stored value that gives no text is shown
 * as an empty choice and is replaced only when the user picks something.
 */
function EventType({ field, warning }: FieldControlProps) {
  const [stored, setStored] = useDraftKey(field.id);
  return (
    <EventTypeField
      label={field.name}
      fieldKey={field.id}
      optional={!field.required}
      warning={warning}
      value={textOf(stored) ?? ""}
      onChange={setStored}
    />
  );
}

function Recurrence() {
  const [rule, setRule] = useDraftKey("recurrence");
  // Taken from the draft and not from the saved entry, so the picker follows a start date that was
  // changed but not yet saved. It is only read here.
  const [start] = useDraftKey("date_start");
  return <RecurrencePicker value={rule} onChange={setRule} startDate={start} />;
}

/**
 * Stands outside the component so that each render passes the same array. The character is
 * required; the part played is free text.
 */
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
