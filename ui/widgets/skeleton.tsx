/** Grey bars in the place of text that comes within a second. `widths` in percent, one a line. */
export function Skeleton({ widths = [92, 100, 64] }: { widths?: readonly number[] | undefined }) {
  return (
    <div className="hvk-skeletons" aria-hidden>
      {widths.map((width, line) => (
        <div key={line} className="hvk-skeleton" style={{ width: `${width}%` }} />
      ))}
    </div>
  );
}
