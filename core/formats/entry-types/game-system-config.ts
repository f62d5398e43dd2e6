// `_config/game-system.yaml`, a world's choice of game system, and the entry types that choice stands for.
// A choice that cannot be resolved is never replaced by Default: that would write or reset the wrong types.

import path from "node:path";

import type { GameSystemConfig, GameSystemState } from "../../../common/schemas.ts";
import { isMapping, messageOf } from "../../../common/unknown-values.ts";
import { readTextIfPresent } from "../../base/files-if-present.ts";
import { yamlCompat } from "../../../common/yaml.ts";
import {
  DEFAULT_TEMPLATE,
  loadTemplate,
  resolveTemplateSchemaSet,
  summariseTemplate,
} from "./system-templates.ts";
import type { GameSystemTemplate, TemplateSchemaSet } from "./system-templates.ts";
import { TEMPLATE_ID_RE } from "./template-manifest.ts";

export const GAME_SYSTEM_CONFIG_DIRNAME = "_config";
export const GAME_SYSTEM_CONFIG_FILENAME = "game-system.yaml";

/**
 * Absent and invalid stay apart because they lead to opposite results: a missing file resolves to
 * the default template, a faulty one fails the resolution.
 */
export type GameSystemConfigRead =
  | { state: "absent" }
  | { state: "present"; config: GameSystemConfig }
  | { state: "invalid"; reason: string };

/**
 * When `ok` is true, `config` is present or absent but not invalid, so a caller can still tell a
 * recorded choice from the implicit default.
 */
export type ActiveTemplateResolution =
  | { ok: true; template: GameSystemTemplate; set: TemplateSchemaSet; config: GameSystemConfigRead }
  | { ok: false; reason: "invalid-config" | "unknown-template" | "invalid-template"; detail: string };

/** Answers a file's text, or null when there is no such file. */
export type ReadFileIfPresent = (file: string) => Promise<string | null>;

export function gameSystemConfigPath(root: string): string {
  return path.join(root, GAME_SYSTEM_CONFIG_DIRNAME, GAME_SYSTEM_CONFIG_FILENAME);
}

/**
 * Turns the text into a checked choice or the reason for the first check that fails. Keys other
 * than the three read here are dropped from the result.
 */
export function parseGameSystemConfig(
  text: string,
): { ok: true; config: GameSystemConfig } | { ok: false; reason: string } {
  const refuse = (reason: string): { ok: false; reason: string } => ({ ok: false, reason });
  let document: unknown;
  try {
    document = yamlCompat.load(text);
  } catch (error) {
    return refuse(`not valid YAML: ${messageOf(error)}`);
  }
  if (!isMapping(document)) return refuse("the file must be a mapping");
  const { template, template_version, applied } = document;
  // An unquoted id made of digits alone arrives as a number, so it is refused before the pattern
  // is tried.
  if (typeof template !== "string" || !TEMPLATE_ID_RE.test(template)) {
    return refuse("template must be a template id");
  }
  // 1 passes; 0, 1.5 and a quoted "1" are refused.
  if (typeof template_version !== "number" || !Number.isInteger(template_version) || template_version < 1) {
    return refuse("template_version must be a whole number of 1 or more");
  }
  const day = calendarDay(applied);
  if (day === null) return refuse("applied must be a date (YYYY-MM-DD)");
  return { ok: true, config: { template, template_version, applied: day } };
}

/** The file's exact text. Throws for a choice that the text would not give back. */
export function serialiseGameSystemConfig(config: GameSystemConfig): string {
  const { template, template_version, applied } = config;
  // The values go in unquoted, so YAML decides their types on the way back. The parse below
  // therefore refuses a template called `true`, which would return as a boolean.
  const text = `template: ${template}\ntemplate_version: ${template_version}\napplied: ${applied}\n`;
  const parsed = parseGameSystemConfig(text);
  if (!parsed.ok) throw new Error(`refusing to write an invalid game-system.yaml: ${parsed.reason}`);
  return text;
}

/** Never throws for the file itself: what cannot be read is `invalid`. */
export async function readGameSystemConfig(
  root: string,
  readIfPresent: ReadFileIfPresent = readTextIfPresent,
): Promise<GameSystemConfigRead> {
  let text: string | null;
  try {
    text = await readIfPresent(gameSystemConfigPath(root));
  } catch (error) {
    return { state: "invalid", reason: `could not be read: ${messageOf(error)}` };
  }
  // Compared with null on purpose: an empty file gives "", which must go on to the parser. A plain
  // falsy test would count it as absent and so select the default template.
  if (text === null) return { state: "absent" };
  const parsed = parseGameSystemConfig(text);
  return parsed.ok
    ? { state: "present", config: parsed.config }
    : { state: "invalid", reason: parsed.reason };
}

/**
 * Reads the choice first and loads a template only if one is recorded. Failures of either step
 * come back as `ok: false` with a detail fit for display.
 */
export async function resolveActiveTemplate(
  root: string,
  readIfPresent: ReadFileIfPresent = readTextIfPresent,
): Promise<ActiveTemplateResolution> {
  const config = await readGameSystemConfig(root, readIfPresent);
  if (config.state === "invalid") {
    const detail = `${GAME_SYSTEM_CONFIG_DIRNAME}/${GAME_SYSTEM_CONFIG_FILENAME}: ${config.reason}`;
    return { ok: false, reason: "invalid-config", detail };
  }
  if (config.state === "absent") {
    return { ok: true, template: DEFAULT_TEMPLATE, set: resolveTemplateSchemaSet(DEFAULT_TEMPLATE), config };
  }
  const templateId = config.config.template;
  // Only the id selects the template; the recorded version is handed on in `config` without being
  // compared here.
  const outcome = await loadTemplate(templateId);
  if (!outcome.ok) {
    const detail = `template "${templateId}": ${outcome.problems.join("; ")}`;
    return { ok: false, reason: outcome.reason, detail };
  }
  const { template } = outcome;
  return { ok: true, template, set: resolveTemplateSchemaSet(template), config };
}

/**
 * Flattens the resolution into one state for display: configured, default-implicit or invalid.
 */
export async function readGameSystemState(root: string): Promise<GameSystemState> {
  const active = await resolveActiveTemplate(root);
  if (active.ok) {
    const configured = active.config.state === "present" ? active.config.config : null;
    return {
      source: configured ? "configured" : "default-implicit",
      config: configured,
      template: summariseTemplate(active.template),
    };
  }
  // A world whose template does not load still shows what it recorded.
  const recorded = await readGameSystemConfig(root);
  // The failed resolution carries no config, hence the second read. An unknown template still
  // shows the recorded choice next to the problem, while an invalid file gives null.
  return {
    source: "invalid",
    config: recorded.state === "present" ? recorded.config : null,
    template: null,
    problem: active.detail,
  };
}

/** An unquoted date reaches us as a moment, a quoted one as text. */
function calendarDay(value: unknown): string | null {
  if (value instanceof Date) {
    // The validity check comes first because toISOString throws on an invalid date. The day is the
    // UTC one: 2024-05-06T23:00:00-05:00 becomes 2024-05-07.
    return Number.isNaN(value.getTime()) ? null : value.toISOString().slice(0, "YYYY-MM-DD".length);
  }
  // Text must have this exact shape, so "2024-5-6" and "2024-13-01" are both refused.
  const isDay =
    typeof value === "string" && /^[0-9]{4}-(0[1-9]|1[0-2])-(0[1-9]|[12][0-9]|3[01])$/.test(value);
  return isDay ? value : null;
}
