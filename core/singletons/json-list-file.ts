// The two settings files that are a bare JSON list: event types and timeline anchors. They are edited as whole lists.
// A read for the screen shows what it can and says what it knows about the file; a save is good only over the bytes of
// such a read, and carries along what this version does not model.

import path from "node:path";

import type { ExpectedPrior } from "../../common/one-file.ts";
import { messageOf } from "../../common/unknown-values.ts";
import { isNotFound } from "../base/file-presence.ts";
import type { ReadAuthority, ReadTokenFamily } from "./read-tokens.ts";
import { parseEditedJson } from "../base/utf8-text.ts";
import { readPlainText } from "../base/plain-files.ts";
import { preserveUnknownContentJson } from "../formats/preserve-unknown-content.ts";
import { BARE_LIST_KEYS, singletonLabel, singletonPath } from "../formats/singleton-keys.ts";
import { saveSingleton, tokenOfExpectedPrior } from "../saving/singleton-save.ts";
import { refuseIfLossy, SingletonWriteRefused } from "../formats/singleton-write-gate.ts";

export interface ListFileFormat<Item> {
  family: ReadTokenFamily;
  isReadable: (element: unknown) => element is Item;
  /** An item with nothing but the fields that this version models. */
  modelled: (item: Item) => Item;
  /** Why a read could not be understood. */
  reasons: {
    notJson: string;
    notAList: string;
    /** Absent where a list without a readable item is a good one. */
    noItem?: string;
  };
  /** Why a save may not replace the file that is there. */
  unreadablePrior: string;
  /** The action of a save, in words, and who does it. */
  intent: string;
  subsystem: string;
}

/** `items` is null where the screen has to show something else. Never fails. */
export async function readListFile<Item>(
  root: string,
  format: ListFileFormat<Item>,
): Promise<{ items: Item[] | null; authority: ReadAuthority }> {
  const name = singletonPath(format.family);
  const withoutAuthority = (reason: string) =>
    ({ items: null, authority: { state: "no-authority", reason } }) as const;
  let bytes: string;
  try {
    bytes = await readPlainText(path.join(root, name));
  } catch (error) {
    if (isNotFound(error)) return { items: null, authority: { state: "absent" } };
    console.warn(`[devadidov] could not read ${name}:`, error);
    return withoutAuthority(messageOf(error));
  }
  let parsed: unknown;
  try {
    parsed = parseEditedJson(bytes);
  } catch (error) {
    console.warn(`[devadidov] could not parse ${name}:`, error);
    return withoutAuthority(format.reasons.notJson);
  }
  if (!Array.isArray(parsed)) return withoutAuthority(format.reasons.notAList);
  const items = parsed.filter(format.isReadable);
  if (items.length === 0 && format.reasons.noItem) return withoutAuthority(format.reasons.noItem);
  return { items, authority: { state: "authoritative", bytes } };
}

/** The list, or null unless every element is one that this version reads. */
export function parseListStrict<Item>(bytes: string, format: ListFileFormat<Item>): Item[] | null {
  const list = parseList(bytes);
  const items = list && readableItems(list, format);
  if (!items) return null;
  const key = BARE_LIST_KEYS[format.family];
  return refuseIfLossy({ [key]: list }, { [key]: items }) && items;
}

/** The text that a save of the list lands over the prior text. */
export function prepareListBytes<Item>(
  target: string,
  prior: string | null,
  items: readonly Item[],
  format: ListFileFormat<Item>,
): string {
  if (prior === null) return JSON.stringify(items, null, 2);
  const known = modelledPart(prior, format);
  if (!known) throw refusal(target, format.unreadablePrior, format);
  const key = BARE_LIST_KEYS[format.family];
  const anchors = [{ arrayPath: key, anchorKey: "id", keyIsStableIdentity: false }];
  const merged = preserveUnknownContentJson(prior, items, known, key, anchors);
  if (!merged.ok) throw refusal(target, merged.reason, format);
  return merged.bytes;
}

/**
 * An item that the reader leaves out is content that no later save can place, so it would lock its file. Judged as JSON
 * carries it: a year that is no number becomes null there.
 */
export function refuseUnreadableItems<Item>(
  target: string,
  items: readonly Item[],
  format: ListFileFormat<Item>,
): void {
  const place = (JSON.parse(JSON.stringify(items)) as unknown[]).findIndex(
    (item) => !format.isReadable(item),
  );
  if (place >= 0)
    throw refusal(target, `item ${place + 1} of the list is incomplete, and could not be read again`, format);
}

/** What this version can carry of a file; anything else in it is for the merge to place, or to refuse. */
function modelledPart<Item>(bytes: string, format: ListFileFormat<Item>): Item[] | null {
  const list = parseList(bytes);
  return (list && readableItems(list, format)?.map(format.modelled)) ?? null;
}

/** Answers the text that the file holds now. */
export async function writeListFile<Item>(
  root: string,
  expectedPrior: ExpectedPrior,
  format: ListFileFormat<Item>,
  plan: (prior: string | null) => string,
): Promise<string> {
  const { family, intent, subsystem } = format;
  let landed = "";
  await saveSingleton(root, {
    family,
    intent,
    subsystem,
    expected: tokenOfExpectedPrior(expectedPrior),
    prepare: (prior) => (landed = plan(prior)),
  });
  return landed;
}

function refusal<Item>(target: string, why: string, { family }: ListFileFormat<Item>): SingletonWriteRefused {
  return new SingletonWriteRefused(singletonLabel(family), target, why);
}

function parseList(bytes: string): unknown[] | null {
  try {
    const parsed: unknown = parseEditedJson(bytes);
    return Array.isArray(parsed) ? parsed : null;
  } catch {
    return null;
  }
}

function readableItems<Item>(
  list: readonly unknown[],
  { isReadable, reasons }: ListFileFormat<Item>,
): Item[] | null {
  const items = list.filter(isReadable);
  return items.length === 0 && reasons.noItem ? null : items;
}
