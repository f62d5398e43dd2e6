/*
 * Gathers what a screen needs to group a pack's statistics by game system. The world's own system
 * and the templates are read first; only then are the fields of the pack's other systems asked
 * for. Both answers, the schemas and the types of the pack's members then go into
 * `statisticsProfiles`.
 */
import { useCallback, useMemo } from "react";

import type { SystemStatFields } from "../../../common/packs/game-systems.ts";
import { packGameSystemIds } from "../../../common/packs/manifest.ts";
import type { PackSummary } from "../../../common/studio/registry.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { statisticsProfiles } from "./field-groups.ts";
import { useAnswer } from "./use-answer.ts";

/**
 * Each call catches its own failure, so one can fail without losing the other's answer. Defined
 * outside the hook, the function stays the same, and `useAnswer` does not ask again at each
 * render.
 */
const readSystems = () =>
  Promise.all([
    bridge()
      .gameSystemRead()
      .catch(() => null),
    bridge()
      .gameSystemListTemplates()
      .catch(() => []),
  ]);

export function useGameSystems() {
  const { value } = useAnswer(readSystems);
  return useMemo(() => {
    const [state, templates = []] = value ?? [];
    const names = new Map(templates.map(({ id, name }) => [id, name]));
    return {
      ready: value !== undefined,
      worldSystem: state?.config?.template ?? "default",
      templates,
      names,
    };
  }, [value]);
}

/** A pack's game systems, and which fields are the statistics of each. */
export function usePackProfiles({ manifest, entry_ids: members }: PackSummary) {
  const world = useGameSystems();
  const schemas = useSchemasStore((state) => state.schemas);
  const systems = useMemo(() => packGameSystemIds(manifest), [manifest]);
  // Joined into a text because equal texts compare as equal, while a new array would start another
  // read. It stays empty until the world's system is known, and an empty text asks for nothing.
  const others = world.ready ? systems.filter((id) => id !== world.worldSystem).join() : "";
  const readFields = useCallback(
    async (): Promise<SystemStatFields> => (others ? bridge().packSystemFields(others.split(",")) : {}),
    [others],
  );
  const fields = useAnswer(readFields).value;
  return useMemo(() => {
    const otherFields = fields ?? {};
    const types = [...new Set(members.map(({ type }) => type))].filter((type) => type !== "asset").toSorted();
    return {
      ...world,
      systems,
      otherFields,
      types,
      groups: statisticsProfiles({ ...world, types, schemas, systems, otherFields }),
    };
  }, [world, systems, fields, members, schemas]);
}
