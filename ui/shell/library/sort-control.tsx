/*
 * Draws the menu that sets the order of the library. It offers the common orders and, when the
 * entries share one type, that type's fields in a group of their own. The current choice is read
 * from the filters and a new one goes out through the callback, so nothing is kept here.
 */
import type { Schema } from "../../../common/schemas.ts";
import type { Narrowing } from "../../entries/apply-filters.ts";
import {
  COMMON_SORT_OPTIONS,
  fieldSortOptions,
  usableSortKey,
  type SortOption,
} from "../../entries/sort-keys.ts";
import { chooseByKey } from "../../widgets/select.tsx";

interface BrowserSortControlProps {
  filters: Narrowing;
  /** The type of all entries on show, when they are of one type. */
  schema: Schema | undefined;
  /**
   * Gets the sort key alone, so the other filters stay as they are.
   */
  onChange: (change: Pick<Narrowing, "sortKey">) => void;
}

export function BrowserSortControl({ filters, schema, onChange }: BrowserSortControlProps) {
  // Without a type, or with one that offers no fields to sort by, the group is left out.
  const fields = schema ? fieldSortOptions(schema) : [];
  return (
    <label className="hvk-end hvk-note hvk-sort" data-testid="browser-sort">
      <span>Sort:</span>
      <select
        onKeyDown={chooseByKey}
        className="hvk-input"
        aria-label="Sort the library"
        data-testid="browser-sort-dropdown"
        value={usableSortKey(filters.sortKey, schema)}
        onChange={(event) => onChange({ sortKey: event.target.value })}
      >
        {COMMON_SORT_OPTIONS.map(drawOption)}
        {schema && fields.length > 0 && (
          <optgroup label={`${schema.name} fields`}>{fields.map(drawOption)}</optgroup>
        )}
      </select>
    </label>
  );
}

const drawOption = ({ value, label }: SortOption) => (
  <option key={value} value={value} data-testid={`browser-sort-option-${value}`}>
    {label}
  </option>
);
