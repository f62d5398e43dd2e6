import { useEffect, useState } from "react";

import { bridge } from "../../bridge/devadidov.ts";

export interface GameSystems {
  /** The templates that this build knows, by id. */
  names: ReadonlyMap<string, string>;
  /** The open world's; null while it is not known. */
  world: { id: string; name: string } | null;
}

/** Until they are read, and if they cannot be, packs are shown without a word on game systems. */
export function useGameSystems(): GameSystems {
  const [systems, setSystems] = useState<GameSystems>({ names: new Map(), world: null });
  useEffect(() => {
    let isWanted = true;
    Promise.all([bridge().gameSystemListTemplates(), bridge().gameSystemRead()]).then(
      ([templates, { template: world }]) =>
        isWanted && setSystems({ names: new Map(templates.map(({ id, name }) => [id, name])), world }),
      (error: unknown) => console.warn("[devadidov] the game systems could not be read:", error),
    );
    return () => {
      isWanted = false;
    };
  }, []);
  return systems;
}
