import { type ReactNode, useState } from "react";

import { counted } from "../../common/display-words.ts";
import { Button } from "./button.tsx";

const PORTION = 100;

/** A long list is drawn a portion at a time; what is selected or acted on is always the whole of it. */
export function usePortion<Row>(rows: readonly Row[]): {
  visible: readonly Row[];
  more: ReactNode;
  /** Draws the row at this place too. */
  reach: (index: number) => void;
} {
  const [count, setCount] = useState(PORTION);
  const more = rows.length > count && (
    <div className="hvk-actions">
      <Button size="small" onClick={() => setCount(count + PORTION)}>
        Show more
      </Button>
      <span className="hvk-note">{counted(rows.length - count, "more row")} below</span>
    </div>
  );
  const reach = (index: number) => setCount((now) => Math.max(now, index + 1));
  return { visible: rows.slice(0, count), more, reach };
}
