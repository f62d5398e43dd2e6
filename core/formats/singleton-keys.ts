// The world files that exist at most once. Everything else reaches them through their reserved keys, so no path of
// theirs ever comes from a caller.

import { SINGLETON_FAMILY_NAMES, SINGLETON_LOCATIONS } from "../../common/one-file.ts";
import type { SingletonFamily, SingletonKey } from "../../common/one-file.ts";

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
  return typeof value === "string" && Object.hasOwn(SINGLETON_LOCATIONS, value);
}

export function isSingletonFamily(value: unknown): value is SingletonFamily {
  return typeof value === "string" && Object.hasOwn(SINGLETON_FAMILIES, value);
}

export function singletonPath(family: SingletonFamily): string {
  return SINGLETON_LOCATIONS[SINGLETON_FAMILIES[family]];
}
