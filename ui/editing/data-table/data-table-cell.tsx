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

/** What one cell shows of its value. */
export function DataTableCell({ field, value }: { field: TableField; value: unknown }) {
  const content = cellContent(field, value);
  switch (content.kind) {
    case "empty":
      return null;
    case "text":
    case "number":
      return <span className="hvk-clip">{content.text}</span>;
    case "yes-no":
      return (
        <span className="data-table-yes" data-yes={content.yes}>
          <span className="hvk-dot" />
          {content.yes ? "Yes" : "No"}
        </span>
      );
    case "choices":
      return (
        <>
          {content.choices.map(({ text, place }) => (
            <span
              key={text}
              className="data-table-choice hvk-clip"
              data-entry-type={CHOICE_COLOURS[place % CHOICE_COLOURS.length]}
            >
              {text}
            </span>
          ))}
          <More count={content.more} />
        </>
      );
    case "chips":
      return (
        <>
          {content.texts.map((text, position) => (
            <span key={position} className="hvk-tag">
              <span className="hvk-clip">{text}</span>
            </span>
          ))}
          <More count={content.more} />
        </>
      );
    default:
      return content satisfies never;
  }
}

const More = ({ count }: { count: number }) =>
  count > 0 ? <span className="hvk-count">+{count}</span> : null;
