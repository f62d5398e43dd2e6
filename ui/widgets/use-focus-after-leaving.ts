import { useEffect, useRef } from "react";

/**
 * What was pressed to get to this screen may be gone with the one before. The keyboard then goes on at the new screen,
 * and neither at the top of the window nor at whatever happens to stand where the press was.
 */
export function useFocusAfterLeaving(screen: string | undefined): void {
  // The first screen comes after something else, too: another world, or the question which one to open.
  const last = useRef<string>(undefined);
  useEffect(() => {
    if (last.current !== screen && document.activeElement === document.body) {
      document.getElementById("main")?.focus({ preventScroll: true });
    }
    last.current = screen;
  }, [screen]);
}
