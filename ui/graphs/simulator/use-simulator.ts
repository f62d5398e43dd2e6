import { useState } from "react";

import { bridge } from "../../bridge/devadidov.ts";
import { useSimPresetsStore } from "../../store/sim-presets-store.ts";
import { useVariablesStore, type Variable } from "../../store/variables-store.ts";
import { useLoaded } from "../../store/world-data.ts";
import { playRun, shownPlace, startRun, stepRun, type RunWorld, type SimRun } from "./sim-run.ts";
import { initialSimState, withValue } from "./sim-state.ts";

export type Simulator = ReturnType<typeof useSimulator>;

interface RunSetting {
  /** Without one, a run begins at the first Start node. */
  fromNodeId?: string | undefined;
  presetId?: string | undefined;
  subjects: RunWorld["subjects"];
}

/** A run of the graph that is being edited. It lives on the screen alone. */
export function useSimulator(hostId: string, graphs: RunWorld["graphs"], onReach: (nodeId: string) => void) {
  useLoaded(useVariablesStore);
  useLoaded(useSimPresetsStore);
  const declared = useVariablesStore((state) => state.variables);
  const presets = useSimPresetsStore((state) => state.presets);
  const [setting, setSetting] = useState<RunSetting>({ subjects: {} });
  const [run, setRun] = useState<SimRun | null>(null);
  const variables = new Map(declared.map((variable) => [variable.name, variable]));
  const world: RunWorld = { graphs, variables, subjects: setting.subjects };

  function show(next: SimRun): void {
    setRun(next);
    const { graphId, nodeId } = shownPlace(next, world);
    if (graphId === hostId && nodeId !== null) onReach(nodeId);
    // It only counts towards an achievement, which is no reason to disturb anybody.
    if (next.last?.kind === "terminal")
      bridge()
        .simulationRunFinished(hostId)
        .catch(() => {});
  }
  function restart(change: Partial<RunSetting> = {}): void {
    const next = { ...setting, ...change };
    const first = next.fromNodeId ?? graphs.get(hostId)?.nodes.find(({ type }) => type === "start")?.id;
    setSetting(next);
    show(
      startRun(
        hostId,
        initialSimState(
          presets.find(({ id }) => id === next.presetId),
          first,
        ),
      ),
    );
  }

  return {
    hostId,
    run,
    world,
    presets,
    setting,
    restart,
    start: (fromNodeId?: string) => restart({ fromNodeId }),
    close: () => setRun(null),
    step: () => run && show(stepRun(run, world)),
    play: (choice?: string) => run && show(playRun(run, world, choice)),
    /** Without a value the variable stays unset, and is not asked for again. */
    answer(variable: Variable, value: unknown): void {
      if (!run) return;
      if (value === undefined) setRun({ ...run, leftUnset: [...run.leftUnset, variable.name] });
      else setRun({ ...run, state: withValue(run.state, variable, value, world) });
    },
  };
}
