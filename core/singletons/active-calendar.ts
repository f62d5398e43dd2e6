// Which of a world's calendars is the active one: `calendars/_config.json`.
//
// Two readers judge the file. The lenient one keeps dates working whatever the file holds. The strict one alone lets a
// person's choice rewrite it. A read that finds the chosen calendar gone repoints the choice, and it may write only over
// the very bytes it decided from.

import path from "node:path";

import type { ExpectedPrior } from "../../common/one-file.ts";
import type { ByteToken, IntentOrigin } from "../../common/persistence.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { isNotFound } from "../base/file-presence.ts";
import { withSystemWriteSlot } from "../disk/system-write-quiesce.ts";
import { systemWriteAllowed } from "../disk/system-writers.ts";
import { parseEditedJson } from "../base/utf8-text.ts";
import { isHeld } from "../base/patient-rename.ts";
import { readPlainText } from "../base/plain-files.ts";
import { entryFileExists, readEntryFile } from "../disk/world-file-access.ts";
import { parseCalendarYaml } from "../formats/calendar-format.ts";
import { oneFileObjectPath } from "../formats/one-file-address.ts";
import { mergeUnknownContentTrees } from "../formats/preserve-unknown-content.ts";
import { requirePriorOfDecision, saveSingleton, tokenOfExpectedPrior } from "../saving/singleton-save.ts";
import {
  expectedPriorFrom,
  expectedPriorFromBytes,
  SingletonWriteRefused,
  writablePriorFromBytes,
} from "../formats/singleton-write-gate.ts";
import {
  ACTIVE_CALENDAR_CONFIG_FILENAME,
  CALENDARS_DIRNAME,
  DEFAULT_ACTIVE_CALENDAR_ID,
} from "../formats/calendar-names.ts";

const LABEL = "active calendar";
const SELF_REPAIR = "calendars:active-self-repair";

export interface ActiveCalendarConfig {
  /** Need not name a calendar that exists. */
  active_calendar_id: string;
  [unknownKey: string]: unknown;
}

interface ActiveConfigSnapshot {
  config: ActiveCalendarConfig;
  /** The bytes this was read from; null when the read failed, and then no repair may write. */
  expected: ExpectedPrior | null;
}

const DEFAULT_CONFIG: ActiveCalendarConfig = { active_calendar_id: DEFAULT_ACTIVE_CALENDAR_ID };

function configPath(root: string): string {
  return path.join(root, CALENDARS_DIRNAME, ACTIVE_CALENDAR_CONFIG_FILENAME);
}

// ---- Reading -----------------------------------------------------------------------------------------------

/** For a change that removes calendars: it must know whether it removes the active one. */
export async function readActiveCalendarChoice(
  root: string,
): Promise<{ ok: true; id: string } | { ok: false; detail: string }> {
  const { config, expected } = await readActiveConfigSnapshot(root);
  return expected
    ? { ok: true, id: config.active_calendar_id }
    : { ok: false, detail: "the active-calendar setting could not be read" };
}

async function readActiveConfigSnapshot(root: string): Promise<ActiveConfigSnapshot> {
  const file = configPath(root);
  let bytes: string;
  try {
    bytes = await readPlainText(file);
  } catch (error) {
    if (isNotFound(error)) return { config: DEFAULT_CONFIG, expected: { kind: "absent" } };
    console.warn(`[calendars] active-config read failed (${file}):`, error);
    return { config: DEFAULT_CONFIG, expected: null };
  }
  const expected = expectedPriorFromBytes(bytes);
  let parsed: unknown;
  try {
    parsed = parseEditedJson(bytes);
  } catch (error) {
    console.warn("[calendars] active-config JSON parse failed; using default:", error);
    return { config: DEFAULT_CONFIG, expected };
  }
  if (isActiveCalendarConfig(parsed)) return { config: parsed, expected };
  console.warn("[calendars] active-config wrong shape; using default");
  return { config: DEFAULT_CONFIG, expected };
}

/** Answers null for what a choice may not rewrite. Keys of a newer version are no obstacle: the writer keeps them. */
export function parseActiveCalendarStrict(bytes: string): ActiveCalendarConfig | null {
  let parsed: unknown;
  try {
    parsed = parseEditedJson(bytes);
  } catch {
    return null;
  }
  return isActiveCalendarConfig(parsed) ? { active_calendar_id: parsed.active_calendar_id } : null;
}

function isActiveCalendarConfig(value: unknown): value is ActiveCalendarConfig {
  return isMapping(value) && typeof value["active_calendar_id"] === "string";
}

/**
 * The id of the active calendar among those of `listCalendars`; empty when there is none. A choice whose calendar is gone
 * moves to the first by name, on disk too where that is allowed. One whose file another program holds for now stays.
 */
export function getActiveCalendar(root: string, calendars: readonly { id: string }[]): Promise<string> {
  return withSystemWriteSlot(root, async () => {
    const { config, expected } = await readActiveConfigSnapshot(root);
    const wanted = config.active_calendar_id;
    if (calendars.some(({ id }) => id === wanted) || (await isHeldBack(root, wanted))) return wanted;

    const fallback = calendars[0]?.id;
    if (fallback === undefined) {
      console.warn(
        "[calendars] getActiveCalendar: no calendars exist; returning '' (post-migration this should not happen)",
      );
      return "";
    }
    if (await hasCalendarFile(root, wanted)) {
      console.warn(
        `[calendars] active calendar '${wanted}' could not be read; '${fallback}' used in memory only`,
      );
      return fallback;
    }
    console.warn(
      `[calendars] active calendar '${wanted}' not found; falling back to '${fallback}' and self-correcting on disk`,
    );
    if (!expected) {
      console.warn(
        `[calendars] active-config could not be read as a source snapshot; self-correction skipped and '${fallback}' used in memory only`,
      );
      return fallback;
    }
    const decision = await systemWriteAllowed(root, SELF_REPAIR);
    if (!decision.allowed) {
      console.warn(`[calendars] ${decision.reason}`);
      return fallback;
    }
    const repaired = { active_calendar_id: fallback };
    await writeActiveCalendarConfig(root, repaired, "skip", expected, {
      kind: "system",
      writer: SELF_REPAIR,
    });
    return fallback;
  });
}

/** A calendar that was damaged by a slip of the hand is not gone, and is the active one again once it is mended. */
async function hasCalendarFile(root: string, id: string): Promise<boolean> {
  try {
    return await entryFileExists(root, oneFileObjectPath({ kind: "calendar", id }));
  } catch {
    return false;
  }
}

/** Whether another program that has the file open is all that keeps the calendar from the list, or was until now. */
async function isHeldBack(root: string, id: string): Promise<boolean> {
  try {
    const text = await readEntryFile(root, oneFileObjectPath({ kind: "calendar", id }));
    return text !== null && parseCalendarYaml(text)?.id === id;
  } catch (error) {
    return isHeld(error);
  }
}

// ---- Writing -----------------------------------------------------------------------------------------------

/** A person's choice. Throws on any refusal. `expected` is the token of the file that the choice was made from. */
export async function setActiveCalendar(root: string, id: string, expected?: ByteToken): Promise<void> {
  const target = configPath(root);
  refuseUnlessText(id, target);
  const prior = await requirePriorOfDecision(root, "active-calendar", parseActiveCalendarStrict, expected);
  const chosen = { active_calendar_id: id };
  await writeActiveCalendarConfig(root, chosen, "refuse", expectedPriorFrom(prior), { kind: "user" });
}

/** The same choice as part of a larger change, whose caller has read the file and compared its token. */
export function planActiveCalendarSet(root: string, prior: string | null, id: string): string {
  const target = configPath(root);
  refuseUnlessText(id, target);
  writablePriorFromBytes(prior, target, LABEL, parseActiveCalendarStrict);
  return prepareActiveCalendarBytes(target, prior, { active_calendar_id: id });
}

/** Anything but text would be saved, and from then on every choice would be refused. */
function refuseUnlessText(id: unknown, target: string): void {
  if (typeof id !== "string") throw new SingletonWriteRefused(LABEL, target, "no calendar was named");
}

/** `skip` is for the repair alone: a person's choice that was not saved must say so. */
export async function writeActiveCalendarConfig(
  root: string,
  config: ActiveCalendarConfig,
  onRefusal: "skip" | "refuse",
  expected: ExpectedPrior,
  origin: IntentOrigin,
): Promise<void> {
  const isRepair = origin.kind === "system";
  await saveSingleton(root, {
    family: "active-calendar",
    intent: isRepair
      ? "Correct the active calendar"
      : `Set the active calendar to ${config.active_calendar_id}`,
    subsystem: isRepair ? SELF_REPAIR : "calendars-config:set-active",
    origin,
    onRefusal,
    expected: tokenOfExpectedPrior(expected),
    prepare: (prior) => prepareActiveCalendarBytes(configPath(root), prior, config),
  });
}

/** The new text, with every key of the prior that this version does not know. */
export function prepareActiveCalendarBytes(
  target: string,
  prior: string | null,
  config: ActiveCalendarConfig,
): string {
  if (prior === null) return fileText(config);
  let existing: unknown;
  try {
    existing = parseEditedJson(prior);
  } catch {
    const why = "the calendar settings file already there cannot be read, so nothing can be kept from it";
    throw new SingletonWriteRefused(LABEL, target, why);
  }
  if (!isMapping(existing)) {
    throw new SingletonWriteRefused(
      LABEL,
      target,
      "the calendar settings file already there is not laid out the way Tavro reads it, so nothing can be kept from it",
    );
  }
  const known = { active_calendar_id: existing["active_calendar_id"] };
  const merged = mergeUnknownContentTrees(existing, config, known, []);
  if (merged.ok) return fileText(merged.tree);
  throw new SingletonWriteRefused(
    LABEL,
    target,
    `the calendar settings file already there holds something this version cannot place (${merged.reason})`,
  );
}

function fileText(config: Record<string, unknown>): string {
  return `${JSON.stringify(config, null, 2)}\n`;
}
