/** The lines of the class editor's lists: one opens at a time, and each can be moved or taken out. */
import type { ReactNode } from "react";

import { KeptValue } from "../../editing/form/fields/kept-value.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { Menu } from "../../widgets/menu.tsx";

export interface OpenableLineProps {
  /**
   * Held by the list and not by the line, which is how one line can close when another opens.
   */
  isOpen: boolean;
  onToggle: () => void;
  summary: ReactNode;
  /** Small buttons at the end of the line. */
  end: ReactNode;
  /** The fields, while it is open. */
  children: ReactNode;
}

/**
 * The fields are mounted only while the line is open, so state they keep for themselves is gone
 * once it closes.
 */
export function OpenableLine({ isOpen, onToggle, summary, end, children }: OpenableLineProps) {
  return (
    <li>
      <div className="editors-line">
        <button type="button" className="class-opener" aria-expanded={isOpen} onClick={onToggle}>
          <Icon name="chevron-right" className="hvk-chevron" />
          {summary}
        </button>
        <span className="editors-line__end">{end}</span>
      </div>
      {isOpen && <div className="hvk-fields class-details">{children}</div>}
    </li>
  );
}

/**
 * Leaves it to the caller whether clearing drops the row or empties its place.
 */
export function KeptLine({ value, label, onClear }: { value: unknown; label: string; onClear: () => void }) {
  return (
    <li className="class-details">
      <KeptValue label={label} value={value} onClear={onClear} />
    </li>
  );
}

export interface RowMenuProps {
  /** What the row is called, after "Move" and "Remove". */
  name: string;
  rows: readonly unknown[];
  position: number;
  onChange: (rows: unknown[]) => void;
  /**
   * Replaces both the words and the action of the last menu line, for a list that has to ask
   * before a row goes.
   */
  remove?: { label: string; onSelect: () => void };
}

/**
 * Works out the whole new list for a move or a removal and hands it to onChange; the rows it was
 * given are not altered.
 */
export function RowMenu({ name, rows, position, onChange, remove }: RowMenuProps) {
  // Serves the removal as it stands and is the base for both moves. Its length equals the last
  // position of the full list, which is how "Move down" is barred on the last row.
  const without = rows.toSpliced(position, 1);
  // The place counts in the shortened list, so no correction is needed. With a, b, c and b at 1,
  // the shortened list is a, c: place 2 gives a, c, b and place 0 gives b, a, c.
  const moveTo = (place: number) => () => onChange(without.toSpliced(place, 0, rows[position]));
  return (
    <Menu
      align="end"
      trigger={<IconButton small icon="ellipsis" label={`Move or remove ${name}`} />}
      lines={[
        { label: "Move up", icon: "arrow-up", disabled: position === 0, onSelect: moveTo(position - 1) },
        {
          label: "Move down",
          icon: "arrow-down",
          disabled: position === without.length,
          onSelect: moveTo(position + 1),
        },
        { kind: "rule" },
        {
          icon: "trash-2",
          danger: true,
          ...(remove ?? { label: "Remove", onSelect: () => onChange(without) }),
        },
      ]}
    />
  );
}
