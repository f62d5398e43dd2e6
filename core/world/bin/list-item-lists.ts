/** The settings files whose items go to the Bin one by one, and what one item of them is. Pure but for one read. */
import { join } from "node:path";

import type { ListItemList, SingletonAction } from "../../../common/cross-family.ts";
import { LIST_ITEM_LISTS } from "../../../common/cross-family.ts";
import { ABSENT, type ByteToken } from "../../../common/persistence.ts";
import { DEFAULT_EVENT_TYPES } from "../../../common/world-settings.ts";
import { codeOrMessage, isMapping } from "../../../common/unknown-values.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import { parseEventTypesStrict } from "../../singletons/event-types.ts";
import { readPriorBytes } from "../../disk/prior-bytes.ts";
import { singletonPath } from "../../formats/singleton-keys.ts";
import { variablesFile } from "../../singletons/variables.ts";
import type { ListItemKind } from "../../formats/tombstone-record.ts";

export interface ListItem {
  key: string;
  name: string;
  value: object;
}

/** A kept item, with the place that it had in its list. */
export interface ListItemPayload {
  list: ListItemList;
  position: number;
  item: object;
}

interface ListFormat {
  objectKind: ListItemKind;
  /** What an item is called in a sentence, and what tells two of them apart. */
  word: string;
  keyWord: "id" | "name";
  /** Null unless this version understands the whole text. */
  read: (text: string | null) => ListItem[] | null;
  /** A list of this one item. */
  textOfOne: (item: object) => string;
  /** The list's own change that puts an item back. */
  restoreAction: (items: readonly ListItem[], payload: ListItemPayload) => SingletonAction;
}

const FORMATS: Readonly<Record<ListItemList, ListFormat>> = {
  "event-types": {
    objectKind: "event_type",
    word: "event type",
    keyWord: "id",
    read(text) {
      // A world that never saved its event types shows the built-in ones, and one of those can be removed.
      const types = text === null ? DEFAULT_EVENT_TYPES : parseEventTypesStrict(text);
      return (
        types?.map(({ id, name, fill, stroke }) => ({ key: id, name, value: { id, name, fill, stroke } })) ??
        null
      );
    },
    textOfOne: (item) => JSON.stringify([item]),
    restoreAction: (items, { item, position }) => ({
      family: "event-types",
      types: listWithItemRestored(items, item, position),
    }),
  },
  variables: {
    objectKind: "variable",
    word: "variable",
    keyWord: "name",
    read(text) {
      const variables = text === null ? [] : variablesFile.parseStrict(text);
      return (
        variables?.map((variable) => ({ key: variable.name, name: variable.name, value: variable })) ?? null
      );
    },
    textOfOne: (item) => `version: 1\nvariables:\n  - ${JSON.stringify(item)}\n`,
    restoreAction: (_items, { item, position }) => ({
      family: "variables",
      action: { kind: "insert", variable: item, position },
    }),
  },
};

export function listFormat(list: ListItemList): ListFormat {
  return FORMATS[list];
}

export function listOfKind(kind: ListItemKind): ListItemList {
  return LIST_ITEM_LISTS.find((list) => FORMATS[list].objectKind === kind)!;
}

export function listItemListPath(list: ListItemList): string {
  return singletonPath(list);
}

/** The items in the file's order; null for a text that this version cannot read whole. */
export function listItemsFromBytes(list: ListItemList, text: string | null): ListItem[] | null {
  return FORMATS[list].read(text);
}

export type ListReading =
  | { ok: true; raw: string | null; token: ByteToken; items: ListItem[] }
  | { ok: false; detail: string };

export async function readListItems(root: string, list: ListItemList): Promise<ListReading> {
  const path = listItemListPath(list);
  let raw: string | null;
  try {
    raw = await readPriorBytes(join(root, path));
  } catch (error) {
    return { ok: false, detail: `${path} could not be read (${codeOrMessage(error)})` };
  }
  const items = listItemsFromBytes(list, raw);
  if (!items) return { ok: false, detail: `${path} is not a list this version of Tavro can read` };
  return { ok: true, raw, token: raw === null ? ABSENT : entryByteHash(raw), items };
}

/** The position counts in the list as it was before the removal; a list that has become shorter gets the item last. */
export function listWithItemRestored(items: readonly ListItem[], value: object, position: number): object[] {
  const place = Math.min(Math.max(position, 0), items.length);
  return items.map((item) => item.value).toSpliced(place, 0, value);
}

export function restoreSingletonAction(
  items: readonly ListItem[],
  payload: ListItemPayload,
): SingletonAction {
  return FORMATS[payload.list].restoreAction(items, payload);
}

// ---- The kept item -----------------------------------------------------------------------------------------

export function serialiseListItemPayload({ list, position, item }: ListItemPayload): string {
  return `${JSON.stringify({ list, position, item }, null, 2)}\n`;
}

/** Null for a text that this version would not have written for that item. */
export function parseListItemPayload(text: string, list: ListItemList, key: string): ListItemPayload | null {
  let parsed: unknown;
  try {
    parsed = JSON.parse(text);
  } catch {
    return null;
  }
  if (!isMapping(parsed)) return null;
  const { list: named, position, item, ...others } = parsed;
  if (Object.keys(others).length > 0 || named !== list) return null;
  if (!Number.isInteger(position) || (position as number) < 0 || !isMapping(item)) return null;
  // Its list must still be able to hold it.
  const read = listItemsFromBytes(list, FORMATS[list].textOfOne(item));
  return read?.length === 1 && read[0]!.key === key ? { list, position: position as number, item } : null;
}

/** Whether two plain values say the same, in whatever order their keys stand. */
export function sameValue(a: unknown, b: unknown): boolean {
  return JSON.stringify(normalForm(a)) === JSON.stringify(normalForm(b));
}

function normalForm(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(normalForm);
  if (!isMapping(value)) return value;
  const keys = Object.keys(value).sort();
  return Object.fromEntries(keys.map((key) => [key, normalForm(value[key])]));
}
