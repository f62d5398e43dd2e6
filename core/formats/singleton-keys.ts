// The world files that exist at most once. Everything else reaches them through their reserved keys, so no path of
// theirs ever comes from a caller.

import { SETTINGS_FILE_PLACES } from "../../common/one-file.ts";
import type { SingletonFamily, SingletonKey } from "../../common/one-file.ts";

/** The files that are a bare list: the key under which a merge and a hash take that list. */
export const BARE_LIST_KEYS: Readonly<
  Record<"event-types" | "timeline-anchors", string> & Partial<Record<SingletonFamily, string>>
> = { "event-types": "types", "timeline-anchors": "anchors" };

export function isSingletonKey(value: unknown): value is SingletonKey {
  if (typeof value !== "string" || !value.startsWith("world:")) return false;
  return value === "world:readme" || isSingletonFamily(value.slice("world:".length));
}

export function isSingletonFamily(value: unknown): value is SingletonFamily {
  return typeof value === "string" && Object.hasOwn(SETTINGS_FILE_PLACES, value);
}

export function singletonPath(family: SingletonFamily): string {
  return SETTINGS_FILE_PLACES[family];
}

export function singletonFamilyAt(path: string): SingletonFamily | undefined {
  const families = Object.keys(SETTINGS_FILE_PLACES) as SingletonFamily[];
  return families.find((family) => singletonPath(family) === path);
}

/** The short name of a family's file in refusals: "sim presets", "naming ignores". */
export function singletonLabel(family: SingletonFamily): string {
  const [kind, check] = family.split(":") as [string, string?];
  return check === undefined ? kind.replaceAll("-", " ") : `${check} ${kind}`;
}
