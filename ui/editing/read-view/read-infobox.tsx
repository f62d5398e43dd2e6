/*
 * Turns rows into pairs of field name and value for Facts. A row that the reader chose not to see
 * gets the placeholder before its value is formatted.
 */
import { isHiddenLevel } from "../../store/rules/spoilers.ts";
import { Chip } from "../../widgets/chip.tsx";
import { Facts } from "../../widgets/facts.tsx";
import { formatReadValue, HiddenBySpoilerFilter } from "./field-value.tsx";
import type { InfoboxRow } from "./read-fields.ts";

/** The short facts of an entry, beside its text. */
export function ReadInfobox({ rows }: { rows: readonly InfoboxRow[] }) {
  return <Facts facts={rows.map((row) => [row.field.name, <InfoboxValue key={row.field.id} {...row} />])} />;
}

/**
 * `hidden` and `level` are separate: a row the reader does see can still have a hidden level, and
 * then carries the chip.
 */
function InfoboxValue({ field, value, level, hidden }: InfoboxRow) {
  if (hidden) return <HiddenBySpoilerFilter />;
  return (
    <>
      {formatReadValue(field, value)}
      {isHiddenLevel(level) && (
        <>
          {" "}
          <span title="Left out of safe-to-publish exports and kept from players in Campaign">
            <Chip>Hidden</Chip>
          </span>
        </>
      )}
    </>
  );
}
