import { useContext, useEffect, useState } from "react";
import { UNSAFE_DataRouterContext as RouterContext, useLocation } from "react-router";

/** Most screens are there sooner, and then nothing flickers. */
const SHORT_WAIT_MS = 300;

/**
 * Whether the next screen keeps the person waiting. Until it is loaded and drawn, the one before it stays in view. The
 * router's own hook learns of a busy machine's wait only when it is over.
 */
export function useIsOpening(): boolean {
  const router = useContext(RouterContext)?.router;
  const shown = useLocation();
  const [isOpening, setOpening] = useState(false);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const unsubscribe = router?.subscribe(({ navigation, location }) => {
      if (navigation.state === "idle" && location === shown) return;
      timer ??= setTimeout(() => setOpening(true), SHORT_WAIT_MS);
    });
    return () => {
      unsubscribe?.();
      clearTimeout(timer);
      setOpening(false);
    };
  }, [router, shown]);
  return isOpening;
}
