import type { MouseEvent } from "react";

/** Both presses of a double click mean what stood there before the first, not what it has put in its place. */
export const firstPress =
  (act: () => unknown) =>
  ({ detail }: MouseEvent): void => {
    if (detail < 2) act();
  };
