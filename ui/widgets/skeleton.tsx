/**
 * Grey bars in the place of text that comes within a second. `widths` in percent, one a line. What comes at once leaves
 * them no time to appear, or they would flicker.
 */
export function Skeleton({ widths = [92, 100, 64] }: { widths?: readonly number[] | undefined }) {
  return (
    <div className="hvk-skeletons hvk-arrive" style={{ animationDelay: "200ms" }} aria-hidden>
      {widths.map((width, line) => (
        <div key={line} className="hvk-skeleton" style={{ width: `${width}%` }} />
      ))}
    </div>
  );
}
