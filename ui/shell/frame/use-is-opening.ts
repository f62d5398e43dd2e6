import { useContext, useEffect, useState } from "react";
import {
  UNSAFE_DataRouterContext as RouterContext,
  UNSAFE_DataRouterStateContext as ShownStateContext,
} from "react-router";

/** Most screens are there sooner, and then nothing flickers. */
const SHORT_WAIT_MS = 300;

/**
 * Whether the next screen keeps the person waiting. Until it is loaded and drawn, the one before it stays in view. The
 * router's own hook learns of a busy machine's wait only when it is over.
 */
export function useIsOpening(): boolean {
  const router = useContext(RouterContext)?.router;
  // The router's own object: `useLocation` answers a copy, which never equals what the router tells below.
  const shown = useContext(ShownStateContext)?.location;
  const [isOpening, setOpening] = useState(false);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    let hasEnded = false;
    const unsubscribe = router?.subscribe(({ navigation, location }) => {
      // A screen that is drawn at once ends this effect before the router tells it of the change.
      if (hasEnded || (navigation.state === "idle" && location === shown)) return;
      timer ??= setTimeout(() => setOpening(true), SHORT_WAIT_MS);
    });
    return () => {
      hasEnded = true;
      unsubscribe?.();
      clearTimeout(timer);
      setOpening(false);
    };
  }, [router, shown]);
  return isOpening;
}
