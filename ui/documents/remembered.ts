/** Small things that the desk remembers on this computer. Losing them loses no work. */
import { isMapping } from "../../common/unknown-values.ts";

export type DeskStorage = Pick<Storage, "getItem" | "setItem"> | undefined;

/** What cannot be read is as good as nothing. */
export function recall(storage: DeskStorage, key: string): Record<string, unknown> {
  try {
    const stored: unknown = JSON.parse(storage?.getItem(key) ?? "{}");
    return isMapping(stored) ? stored : {};
  } catch {
    return {};
  }
}

export function remember(storage: DeskStorage, key: string, record: object): void {
  try {
    storage?.setItem(key, JSON.stringify(record));
  } catch (error) {
    console.warn(`[devadidov] ${key} was not kept:`, error);
  }
}
