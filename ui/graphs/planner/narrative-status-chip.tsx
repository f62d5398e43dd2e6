/**
 * Draws a status as words: `in-progress` reads "in progress", while `data-status` keeps the raw
 * value for styling.
 */
export const narrativeStatusLabel = (status: string): string => status.replace(/[-_]+/g, " ");

export function NarrativeStatusChip({ status }: { status: string }) {
  return (
    <span className="planner-status" data-status={status}>
      <span className="hvk-dot" />
      {narrativeStatusLabel(status)}
    </span>
  );
}
