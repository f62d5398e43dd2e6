/*
 * Mounts the naming panel on demand and runs the naming check on a timer while a world is ready
 * and the setting is on. Panel and check both come through dynamic imports, so neither is loaded
 * before it is wanted. The timer belongs to one effect, which is torn down and started anew when
 * the switch, the interval or the world's path changes.
 */
import { lazy, Suspense, useEffect } from "react";

import { bridge } from "../../bridge/devadidov.ts";
import { useUiStore } from "../../services/frame-state.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { useWorldStore } from "../../store/world-store.ts";

const NamingPanel = lazy(async () => ({ default: (await import("./naming-panel.tsx")).NamingPanel }));

/** The naming check as the frame carries it: its panel, and its timer for those who want one. */
export function NamingOverlay() {
  const isOpen = useUiStore((state) => state.namingPanelOpen);
  useBackgroundScan();
  return <Suspense>{isOpen && <NamingPanel />}</Suspense>;
}

function useBackgroundScan(): void {
  const { backgroundScanEnabled, backgroundScanIntervalMs } = useSettingsStore((settings) => settings.naming);
  const world = useWorldStore(({ status, path }) => (status === "ready" ? path : null));
  useEffect(() => {
    if (!backgroundScanEnabled || world === null) return undefined;
    let timer: ReturnType<typeof setInterval> | undefined;
    let isWanted = true;
    let checked: unknown = null;
    async function start(): Promise<void> {
      const [{ runNamingCheckIfIdle }, flags] = await Promise.all([
        import("./naming-check.ts"),
        bridge().getDevFlags(),
      ]);
      // The effect can be cleaned up while the import and the flags are awaited, when there is no
      // timer to clear yet. Without this test an interval would then start that nothing stops.
      if (!isWanted) return;
      const check = () => {
        // The comparison below is by reference, and `checked` begins as null, so the first call
        // after the start runs the check.
        const { entries } = useWorldStore.getState();
        // A world in which nothing was saved has nothing new to say.
        if (entries !== checked) void runNamingCheckIfIdle();
        checked = entries;
      };
      check();
      timer = setInterval(check, flags.namingBackgroundIntervalMs ?? backgroundScanIntervalMs);
    }
    start().catch((error: unknown) =>
      console.warn("[devadidov] the background naming check did not start:", error),
    );
    return () => {
      isWanted = false;
      clearInterval(timer);
    };
  }, [backgroundScanEnabled, backgroundScanIntervalMs, world]);
}
