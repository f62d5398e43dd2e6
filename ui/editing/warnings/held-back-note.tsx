import { counted } from "../../../common/display-words.ts";

/** Without it, a page with no findings would look as if there were none. It draws nothing when none is held back. */
export function HeldBackNote({ count }: { count: number }) {
  if (count === 0) return null;
  return (
    <p className="hvk-note" data-testid="held-back-findings">
      The spoiler filter holds back {counted(count, "finding")} that may tell what is hidden.
    </p>
  );
}
