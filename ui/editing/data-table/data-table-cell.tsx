/*
 * Draws one cell for reading. The value comes from the entry that `useShownEntry` gives for the
 * row, and `cellContent` sorts it into a kind that decides the markup. Chips of a link field then
 * show the name of their target where one is found.
 */
import { isLinkField, linkedTypes } from "../../../common/schemas.ts";
import { ownValue } from "../../../common/unknown-values.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { HIDDEN_BY_FILTER } from "../../store/rules/visible-entries.ts";
import { useReader, useShownEntry } from "../../store/use-visible-entries.ts";
import { optionLabel } from "../../widgets/labels.ts";
import { useLinkTargets } from "../../widgets/link-targets.ts";
import { EventTypeName, isEventTypeField } from "../form/fields/event-type-field.tsx";
import { cellContent } from "./cell-content.ts";
import type { TableField } from "./table-fields.ts";

/** The colours that tell a field's options apart: those of the entry types, which every theme has. */
const CHOICE_COLOURS = [
  "place",
  "character",
  "spell",
  "culture",
  "artifact",
  "species",
  "faction",
  "language",
];

/** What one cell shows of its value. Whoever opens it to write sees all of it. */
export function DataTableCell({ field, row }: { field: TableField; row: LoadedEntry }) {
  const targets = useLinkTargets();
  const reader = useReader();
  const { entry, withheld } = useShownEntry(row);
  // From the shown entry, not from `row.entry`, or the cell would pass by what the reader is not
  // to see.
  const value = ownValue(entry, field.id);
  // Comes before the content is worked out, so that a withheld field says so and does not look
  // empty.
  if (withheld?.includes(field.id)) return <span className="hvk-spoiler">{HIDDEN_BY_FILTER}</span>;
  const content = cellContent(field, value, reader);
  const isLink = isLinkField(field);
  // The text itself stands when the field is no link, the target is not found or its name is
  // empty.
  const shownChip = (text: string) => (isLink && targets.get(text, linkedTypes(field))?.name) || text;
  switch (content.kind) {
    case "empty":
      return null;
    case "text":
      return (
        <span className="hvk-clip">
          {isEventTypeField(row.type, field.id) ? <EventTypeName id={content.text} /> : content.text}
        </span>
      );
    case "yes-no":
      return (
        <span className="data-table-yes" data-yes={content.yes}>
          <span className="hvk-dot" />
          {content.yes ? "Yes" : "No"}
        </span>
      );
    // Options share eight colours in turn: place 9 gives 9 % 8 = 1, "character". Place -1 stays
    // -1, finds no colour and leaves the attribute out.
    case "choices":
      return (
        <>
          {content.choices.map(({ text, place }) => (
            <span
              key={text}
              className="data-table-choice hvk-clip"
              data-entry-type={CHOICE_COLOURS[place % CHOICE_COLOURS.length]}
            >
              {optionLabel(text)}
            </span>
          ))}
          <More count={content.more} />
        </>
      );
    // Keyed by position, for a list may hold the same text twice.
    case "chips":
      return (
        <>
          {content.texts.map((text, position) => (
            <span key={position} className="hvk-tag">
              <span className="hvk-clip">{shownChip(text)}</span>
            </span>
          ))}
          <More count={content.more} />
        </>
      );
    default:
      // Fails to compile when a kind of content is added without a case here.
      return content satisfies never;
  }
}

/**
 * Of five values two are drawn and this says +3; with nothing left over it draws nothing.
 */
const More = ({ count }: { count: number }) =>
  count > 0 ? <span className="hvk-count">+{count}</span> : null;
