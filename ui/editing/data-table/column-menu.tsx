/*
 * Draws a column's heading as the trigger of a menu that sorts by the column or removes it. It
 * keeps no state: the parent says whether the menu is open and which sort is on, and gets every
 * wish through a callback.
 */
import { Icon } from "../../widgets/icon.tsx";
import { Menu } from "../../widgets/menu.tsx";
import { fieldColumnLabel, type TableField } from "./table-fields.ts";
import type { TableSort } from "./table-order.ts";

export interface ColumnMenuProps {
  field: TableField;
  sort: TableSort | undefined;
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** Gets nothing for the order by name. */
  onSort: (sort: TableSort | undefined) => void;
  onRemove: (fieldId: string) => void;
}

/** The head of a column, with what can be done to it. */
export function ColumnMenu({ field, sort, open, onOpenChange, onSort, onRemove }: ColumnMenuProps) {
  const label = fieldColumnLabel(field);
  // Undefined while the table is sorted by another field or by name; then the heading has no arrow
  // and either line starts a sort.
  const current = sort?.fieldId === field.id ? sort.direction : undefined;
  // With "asc" on, choosing ascending again calls `onSort(undefined)`, while descending passes
  // this field's id with "desc".
  const sortLine = (direction: TableSort["direction"], words: string) => ({
    label: words,
    icon: direction === "asc" ? ("arrow-up" as const) : ("arrow-down" as const),
    shortcut: current === direction ? "on" : undefined,
    // The order that is on is left the way it was taken.
    onSelect: () => onSort(current === direction ? undefined : { fieldId: field.id, direction }),
    "data-testid": `sort-${direction}`,
  });
  return (
    <Menu
      open={open}
      onOpenChange={onOpenChange}
      align={field.type === "number" ? "end" : "start"}
      trigger={
        <button type="button" tabIndex={-1} className="data-table__heading" data-testid={`head-${field.id}`}>
          <span className="hvk-clip">{label}</span>
          {current && <Icon name={current === "asc" ? "arrow-up" : "arrow-down"} size={12} />}
        </button>
      }
      lines={[
        sortLine("asc", "Sort ascending"),
        sortLine("desc", "Sort descending"),
        { kind: "rule" },
        { label: "Remove column", icon: "x", onSelect: () => onRemove(field.id) },
      ]}
    />
  );
}
