// The world files that exist at most once. Everything else reaches them through their reserved keys, so no path of
// theirs ever comes from a caller.

import { SINGLETON_FAMILY_NAMES } from "../../common/one-file.ts";
import type { SingletonFamily, SingletonKey } from "../../common/one-file.ts";

const LOCATIONS: Record<SingletonKey, string> = {
  "world:readme": "README.md",
  "world:variables": "_world/variables.yaml",
  "world:timeline-anchors": "anchors.json",
  "world:event-types": "event-types.json",
  "world:active-calendar": "calendars/_config.json",
  "world:ignores:crossref": "_config/crossref-ignores.yaml",
  "world:ignores:naming": "_config/naming-ignores.yaml",
  "world:ignores:lore-review": "_config/lore-review-ignores.yaml",
  "world:ignores:rule-integrity": "_config/rule-integrity-ignores.yaml",
  "world:pack-registry": "_packs/registry.yaml",
  "world:relationship-types": "relationships/types.yaml",
  "world:sim-presets": "_world/sim-presets.yaml",
  "world:installed-packs": "_config/installed-packs.yaml",
  "world:name-patterns": "_world/name-patterns.yaml",
  "world:world-profile": "_config/world-profile.yaml",
};

export const SINGLETON_FAMILIES = Object.fromEntries(
  SINGLETON_FAMILY_NAMES.map((family) => [family, `world:${family}`]),
) as Readonly<Record<SingletonFamily, SingletonKey>>;

/** The short name of a family's file in refusals. The pack registry's are worded by its own errors. */
export const SINGLETON_LABELS: Readonly<Record<Exclude<SingletonFamily, "pack-registry">, string>> = {
  variables: "variables",
  "sim-presets": "sim presets",
  "event-types": "event types",
  "relationship-types": "relationship types",
  "active-calendar": "active calendar",
  "timeline-anchors": "timeline anchors",
  "ignores:crossref": "crossref ignores",
  "ignores:naming": "naming ignores",
  "ignores:lore-review": "lore-review ignores",
  "ignores:rule-integrity": "rule-integrity ignores",
  "installed-packs": "installed packs",
  "name-patterns": "name patterns",
  "world-profile": "world profile",
};

export function isSingletonKey(value: unknown): value is SingletonKey {
  return typeof value === "string" && Object.hasOwn(LOCATIONS, value);
}

export function isSingletonFamily(value: unknown): value is SingletonFamily {
  return typeof value === "string" && Object.hasOwn(SINGLETON_FAMILIES, value);
}

export function singletonPath(family: SingletonFamily): string {
  return LOCATIONS[SINGLETON_FAMILIES[family]];
}
