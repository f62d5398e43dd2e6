/**
 * Draws labelled counts as a list of horizontal bars, each sized against the largest count. A
 * row's label is also its React key, so labels must differ within one chart.
 */
export interface BarChartRow {
  label: string;
  count: number;
  /** A state's colour, or an entry type's. */
  tone: "neutral" | "ok" | "info" | "warn" | { entryType: string };
}

export function BarChart({ label, rows }: { label: string; rows: readonly BarChartRow[] }) {
  // The floor of 1 avoids dividing by zero when there are no rows or all counts are 0. Counts of 3
  // and 8 give widths of 38% and 100%.
  const largest = Math.max(1, ...rows.map(({ count }) => count));
  return (
    <ul className="packs-bars" aria-label={label}>
      {rows.map(({ label: words, count, tone }) => (
        <li
          key={words}
          {...(typeof tone === "string" ? { "data-bar": tone } : { "data-entry-type": tone.entryType })}
        >
          <span className="packs-bars__dot" />
          <span>{words}</span>
          <span className="packs-bars__track" aria-hidden>
            <span style={{ width: `${Math.round((100 * count) / largest)}%` }} />
          </span>
          <span className="hvk-count">{count.toLocaleString("en-GB")}</span>
        </li>
      ))}
    </ul>
  );
}
