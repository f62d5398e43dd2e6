// A world's event types: `event-types.json`. The timeline always needs some to draw with, so the built-in ones show
// whenever the file is missing or damaged. They are never written over a damaged file.

import path from "node:path";

import type { ExpectedPrior } from "../../common/one-file.ts";
import { DEFAULT_EVENT_TYPES } from "../../common/world-settings.ts";
import type { EventTypeConfig } from "../../common/world-settings.ts";
import { isMapping } from "../../common/unknown-values.ts";
import type { ReadAuthority } from "./read-tokens.ts";
import {
  parseListStrict,
  prepareListBytes,
  readListFile,
  refuseUnreadableItems,
  writeListFile,
} from "./json-list-file.ts";
import type { ListFileFormat } from "./json-list-file.ts";
import { singletonPath } from "../formats/singleton-keys.ts";
import { SingletonWriteRefused } from "../formats/singleton-write-gate.ts";

const FORMAT: ListFileFormat<EventTypeConfig> = {
  family: "event-types",
  isReadable: isEventType,
  modelled: ({ id, name, fill, stroke }) => ({ id, name, fill, stroke }),
  reasons: {
    notJson: "the file is not valid JSON",
    notAList: "the file is not a list of event types",
    noItem: "the file holds no readable event type",
  },
  unreadablePrior: "the existing file could not be read as an event-type list",
  intent: "Save event types",
  subsystem: "eventTypes:write",
};

export function isEventType(value: unknown): value is EventTypeConfig {
  return (
    isMapping(value) &&
    typeof value["id"] === "string" &&
    value["id"] !== "" &&
    ["name", "fill", "stroke"].every((key) => typeof value[key] === "string")
  );
}

/** The list to show, and what a save may build on. Never fails. */
export async function readEventTypesWithBytes(
  root: string,
): Promise<{ types: EventTypeConfig[]; authority: ReadAuthority }> {
  const { items, authority } = await readListFile(root, FORMAT);
  return { types: items ?? structuredClone([...DEFAULT_EVENT_TYPES]), authority };
}

/** Null when no list can be saved over the text. */
export function parseEventTypesStrict(bytes: string): EventTypeConfig[] | null {
  return parseListStrict(bytes, FORMAT);
}

/** Answers the text that the file holds now. */
export async function writeEventTypes(
  root: string,
  types: readonly EventTypeConfig[],
  expectedPrior: ExpectedPrior,
): Promise<string> {
  refuseEmptyList(root, types);
  return writeListFile(root, expectedPrior, FORMAT, (prior) => planEventTypesWrite(root, prior, types));
}

export function planEventTypesWrite(
  root: string,
  prior: string | null,
  types: readonly EventTypeConfig[],
): string {
  refuseEmptyList(root, types);
  refuseUnreadableItems(targetOf(root), types, FORMAT);
  return prepareEventTypesBytes(targetOf(root), prior, types);
}

export function prepareEventTypesBytes(
  target: string,
  prior: string | null,
  types: readonly EventTypeConfig[],
): string {
  return prepareListBytes(target, prior, types, FORMAT);
}

function refuseEmptyList(root: string, types: readonly EventTypeConfig[]): void {
  if (types.length > 0) return;
  throw new SingletonWriteRefused(
    "event types",
    targetOf(root),
    "at least one event type must remain, because an empty list is the state the reader cannot tell from unset, so it is refused rather than written",
  );
}

function targetOf(root: string): string {
  return path.join(root, singletonPath("event-types"));
}
