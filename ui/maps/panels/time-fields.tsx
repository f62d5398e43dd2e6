/*
 * Edits when things exist on the map and the dated outlines of a region. The two ends of a time
 * span are written to all given items in one commit, while the outlines belong to a single region
 * and go out through its change callback. Dates are kept as text, and the calendar serves to check
 * them, to word the examples and to turn a day into a date.
 */
import { useId } from "react";

import { DateField } from "../../editing/dates/date-field.tsx";
import { dateText } from "../../editing/dates/date-text.ts";
import { useCalendarMath } from "../../editing/dates/use-calendar-math.ts";
import { Button } from "../../widgets/button.tsx";
import { Field } from "../../widgets/field.tsx";
import { changeItems } from "../drawing/drawing-edits.ts";
import type { KnownItem, RegionItem, RegionShape } from "../drawing/drawing.ts";
import { useMapEditor } from "../maker/session-context.ts";
import type { FieldsProps } from "./item-fields.tsx";
import { LeftInput, PanelHead } from "./panel-fields.tsx";

export function TimeFields({ items }: { items: KnownItem[] }) {
  const { name, months, era_markers: eras } = useCalendarMath().calendar;
  // A calendar with more than two months gets the year 754 as its example, others 12. The trim
  // removes the space that is left when the era marker is empty.
  const example = `${months.length > 2 ? 754 : 12} ${eras.positive}`.trim();
  // Takes the third month, or the first if there are fewer, or nothing in a calendar without
  // months.
  const month = (months[2] ?? months[0])?.name ?? "";
  return (
    <>
      <PanelHead title="Time" />
      <p className="hvk-note">{`When this exists on the map. Leave an end empty for always. Dates are in the ${name} calendar, like ${example} or ${example}, ${month} 15.`}</p>
      <div className="map-pair">
        <TimeEnd label="From" end="from" items={items} />
        <TimeEnd label="To" end="to" items={items} />
      </div>
    </>
  );
}

function TimeEnd({ label, end, items }: { label: string; end: "from" | "to"; items: KnownItem[] }) {
  const editor = useMapEditor();
  const math = useCalendarMath();
  const id = useId();
  // A missing date counts as an empty text. Two items from "754" leave one distinct value, which
  // is shown; "754" and an open end leave two, and the field is empty with "mixed" as its
  // placeholder.
  const [first = "", ...others] = new Set(items.map((item) => item[end] ?? ""));
  const value = others.length > 0 ? "" : first;
  // This only warns. Text that the calendar cannot resolve is still committed as it was typed.
  const problem = math.resolve(value).state === "unresolved" && (
    <span title={`“${value}” is no date of the ${math.calendar.name} calendar.`}>not a date</span>
  );
  // An emptied field stores undefined, which leaves that end open. With mixed values the field
  // already counts as empty, so LeftInput commits nothing until there is real text, and differing
  // dates are not wiped by passing through.
  const commit = (text: string) =>
    editor.commit({
      drawing: changeItems(
        editor.get().drawing,
        items.map((item) => item.id),
        { [end]: text || undefined },
      ),
    });
  return (
    <Field label={label} htmlFor={id} warning={problem || undefined}>
      <LeftInput
        id={id}
        value={value}
        placeholder={others.length > 0 ? "mixed" : undefined}
        onCommit={commit}
      />
    </Field>
  );
}

/** Earlier and later borders of a region, noted with their days. */
export function DatedOutlines({ item, change }: FieldsProps<RegionItem>) {
  const editor = useMapEditor();
  const math = useCalendarMath();
  const { shapes = [] } = item;
  // An empty list is stored as undefined, so a region whose last outline is removed has no shapes
  // at all.
  const setShapes = (next: readonly RegionShape[]) => change({ shapes: next.length > 0 ? next : undefined });
  // The date for a new outline is the start of the region if it has one, otherwise the day the
  // editor is set to, and day 0 if there is none.
  const firstDate = () => item.from ?? dateText(math.dateOfDay(editor.get().day ?? 0), math.calendar);
  // Using an outline replaces the present points and leaves the list as it is, so the present
  // border survives only if it was noted before. A date that is cleared is ignored, and the
  // outline keeps its old one.
  return (
    <>
      <PanelHead title="Dated outlines" />
      <p className="hvk-note">
        Note how the border ran from a certain day on. The map shows the present outline.
      </p>
      {shapes.map((shape, place) => (
        <div key={place} className="hvk-stack">
          <DateField
            label={`Outline ${place + 1}, from`}
            value={shape.at}
            onChange={(at) => at?.trim() && setShapes(shapes.with(place, { ...shape, at }))}
          />
          <div className="map-row">
            <Button size="small" onClick={() => change({ points: shape.points })}>
              Use this outline
            </Button>
            <Button size="small" look="danger" onClick={() => setShapes(shapes.toSpliced(place, 1))}>
              Remove
            </Button>
          </div>
        </div>
      ))}
      <Button size="small" onClick={() => setShapes([...shapes, { at: firstDate(), points: item.points }])}>
        Note the present outline
      </Button>
    </>
  );
}
