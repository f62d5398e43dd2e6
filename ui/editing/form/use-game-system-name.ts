import { useEffect, useState } from "react";

import { bridge } from "../../bridge/devadidov.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { onGameSystemChanged } from "../../store/game-system-signal.ts";

/** The name of the game system that the world was made for; asked for only where it is shown. */
export function useGameSystemName(isWanted: boolean): string | undefined {
  const world = useWorldStore((state) => state.path);
  const [name, setName] = useState<string>();
  useEffect(() => {
    if (!isWanted) return;
    let isCurrent = true;
    const read = () =>
      bridge()
        .gameSystemRead()
        .then(
          (system) => isCurrent && setName(system.template?.name.trim() || undefined),
          // The statistics do not need it.
          (error: unknown) => console.warn("[devadidov] the world's game system could not be read:", error),
        );
    void read();
    const stopListening = onGameSystemChanged(() => void read());
    return () => {
      isCurrent = false;
      stopListening();
    };
  }, [isWanted, world]);
  return name;
}
