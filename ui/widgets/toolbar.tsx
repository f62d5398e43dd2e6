import type { ReactNode } from "react";

/** Search, filters and the main action of a list; stays in view while the list scrolls. One row a child. */
export function Toolbar({ rows, label }: { rows: readonly ReactNode[]; label: string }) {
  return (
    <div className="hvk-toolbar" role="group" aria-label={label}>
      {rows.map((row, position) => (row ? <div key={position}>{row}</div> : null))}
    </div>
  );
}
