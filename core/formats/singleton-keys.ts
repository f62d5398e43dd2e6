// The world files that exist at most once. Everything else reaches them through their reserved keys, so no path of
// theirs ever comes from a caller.

import { SETTINGS_FILE_PLACES } from "../../common/one-file.ts";
import type { SingletonFamily, SingletonKey, SingletonRef } from "../../common/one-file.ts";
import { isOneOf } from "../../common/unknown-values.ts";

/** Under these names they are saved. Nothing saves the README so. */
export const SINGLETON_FAMILIES = Object.keys(SETTINGS_FILE_PLACES) as SingletonFamily[];
export const SINGLETON_KEYS: readonly SingletonKey[] = [
  "world:readme",
  ...SINGLETON_FAMILIES.map((family) => `world:${family}` as const),
];

/** The files that are a bare list: the key under which a merge and a hash take that list. */
export const BARE_LIST_KEYS: Readonly<
  Record<"event-types" | "timeline-anchors", string> & Partial<Record<SingletonFamily, string>>
> = { "event-types": "types", "timeline-anchors": "anchors" };

export function isSingletonKey(value: unknown): value is SingletonKey {
  return isOneOf(SINGLETON_KEYS, value);
}

export function isSingletonFamily(value: unknown): value is SingletonFamily {
  return isOneOf(SINGLETON_FAMILIES, value);
}

/** What names such a file in the world's history. Whether it exists makes no difference. */
export function resolveSingletonRef(worldUid: string, key: SingletonKey): SingletonRef {
  const family = SINGLETON_FAMILIES.find((one) => key === `world:${one}`);
  const location = family ? singletonPath(family) : "README.md";
  return { world_uid: worldUid, object_kind: "config-file", logical_key: key, location };
}

export function singletonPath(family: SingletonFamily): string {
  return SETTINGS_FILE_PLACES[family];
}

export function singletonFamilyAt(path: string): SingletonFamily | undefined {
  return SINGLETON_FAMILIES.find((family) => singletonPath(family) === path);
}

/** The short name of a family's file in refusals: "sim presets", "naming ignores". */
export function singletonLabel(family: SingletonFamily): string {
  const [kind, check] = family.split(":") as [string, string?];
  return check === undefined ? kind.replaceAll("-", " ") : `${check} ${kind}`;
}
