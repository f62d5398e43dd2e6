/**
 * What a person may attach to a report. That it carries nothing of theirs follows from its form: the keys are a closed
 * list, every value but the log is too narrow to hold a sentence, and the log was scrubbed as it was written.
 */
import { counted } from "../display-words.ts";
import type { DiagnosticsPreviewRow } from "./feedback.ts";
import { flag, listOf, matching, oneOf, type ReadBy, rowsOrNone, where } from "../readers.ts";
import { isMapping } from "../unknown-values.ts";

// Both processes have it, though neither's types are known here.
declare const TextEncoder: new () => { encode(text: string): Uint8Array };

export const DIAGNOSTICS_SCHEMA_VERSION = 2;
/**
 * 163,840 bytes, measured on the UTF-8 form of the canonical JSON and not on the length of a
 * string.
 */
export const DIAGNOSTICS_MAX_BYTES = 160 * 1024;
const DIAGNOSTIC_LOG_MAX_LINES = 200;

/**
 * One to four groups of digits, then an optional "-" part and an optional "+" part, as in
 * 1.2.3-beta.1+abc. The digit groups have no limit of their own, hence the cap of 40 characters on
 * `version`.
 */
const VERSION_PATTERN = /^[0-9]+(\.[0-9]+){0,3}(-[0-9A-Za-z.]{1,20})?(\+[0-9A-Za-z.]{1,20})?$/;
const ISO_UTC_PATTERN = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2}\.\d{3}Z$/;
/**
 * The message is 1 to 600 code points without control characters. No line can thus hold a "\n",
 * and joining the lines with one in the preview keeps them apart.
 */
const LOG_LINE_PATTERN =
  // oxlint-disable-next-line no-control-regex
  /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2}\.\d{3}Z (INFO|WARN|ERROR) (main|window) [^\u0000-\u001f\u007f]{1,600}$/u;

const version = where(matching(VERSION_PATTERN), ({ length }) => length <= 40);
const logLine = matching(LOG_LINE_PATTERN);

/** In the order of the canonical form. */
const FIELDS = {
  schemaVersion: { label: "Diagnostics format", read: oneOf(DIAGNOSTICS_SCHEMA_VERSION) },
  generatedAt: {
    label: "Prepared at",
    read: where(matching(ISO_UTC_PATTERN), (stamp) => !Number.isNaN(Date.parse(stamp))),
  },
  appVersion: { label: "Tavro version", read: version },
  packaged: { label: "Packaged build", read: flag },
  platform: { label: "Operating system", read: oneOf("darwin", "win32", "linux") },
  arch: { label: "Architecture", read: oneOf("x64", "arm64", "ia32", "arm") },
  desktopRuntimeVersion: { label: "Tavro desktop runtime", read: version },
  webEngineVersion: { label: "Chromium", read: version },
  coreRuntimeVersion: { label: "Node.js", read: version },
  appLog: { label: "App log", read: listOf(logLine, { most: DIAGNOSTIC_LOG_MAX_LINES }) },
};

type Field = keyof typeof FIELDS;
/**
 * Object.keys follows the order of declaration here. The canonical JSON, the preview rows and the
 * choice of which failing field is named all rest on it, so moving a member of FIELDS changes the
 * bytes of every bundle.
 */
const DIAGNOSTIC_FIELDS = Object.keys(FIELDS) as Field[];

export type CommunityDiagnosticBundle = { [Name in Field]: ReadBy<(typeof FIELDS)[Name]["read"]> };

/**
 * Platform and architecture are plain strings at this point. Reading narrows them, so "freebsd"
 * ends as invalid input with the field "platform".
 */
export interface SafeDiagnosticInputs {
  appVersion: string;
  packaged: boolean;
  platform: string;
  arch: string;
  desktopRuntimeVersion: string;
  webEngineVersion: string;
  coreRuntimeVersion: string;
  /** Oldest first. */
  appLogLines: readonly string[];
  nowMs: number;
}

type Built = { ok: true; bundle: CommunityDiagnosticBundle };

export function buildCommunityDiagnosticBundle(
  inputs: SafeDiagnosticInputs,
): Built | { ok: false; reason: "invalid-input"; field: Field } {
  // The spread also brings in `appLogLines`, which readFields passes over because it looks up
  // listed fields only. toJSON gives null for an invalid date, where toISOString would throw. The
  // slice takes from the end: of 250 lines that read, the newest 200 stay.
  const read = readFields({
    ...inputs,
    schemaVersion: DIAGNOSTICS_SCHEMA_VERSION,
    generatedAt: new Date(inputs.nowMs).toJSON(),
    appLog: rowsOrNone(logLine)(inputs.appLogLines).slice(-DIAGNOSTIC_LOG_MAX_LINES),
  });
  if (!read.ok) return { ...read, reason: "invalid-input" };
  // Drops the oldest line and measures again until the bundle fits or the log is empty. 200 full
  // lines of plain letters take about 128,000 bytes and fit; 600 emoji a line, at four bytes each,
  // would make about 488,000.
  while (read.bundle.appLog.length > 0 && isTooLarge(read.bundle)) read.bundle.appLog.shift();
  return read;
}

/** A key outside the list is refused, never ignored, so that nothing can ride along under an accepted bundle. */
export function validateDiagnosticsBundle(value: unknown): Built | { ok: false; reason: string } {
  if (!isMapping(value)) return { ok: false, reason: "not-an-object" };
  // hasOwn and not `in`, as `in` would also accept inherited names such as "toString".
  if (Object.keys(value).some((key) => !Object.hasOwn(FIELDS, key)))
    return { ok: false, reason: "unknown-field" };
  if (DIAGNOSTIC_FIELDS.some((field) => !Object.hasOwn(value, field)))
    return { ok: false, reason: "missing-field" };
  const read = readFields(value);
  // The version is the first field read, so a bundle of another version is reported as that even
  // when later fields fail as well.
  if (!read.ok)
    return { ok: false, reason: read.field === "schemaVersion" ? "bad-schema-version" : "bad-value" };
  // Nothing is trimmed here, unlike in the builder: a bundle over the limit is refused as it
  // stands.
  return isTooLarge(read.bundle) ? { ok: false, reason: "too-large" } : read;
}

/**
 * Takes the order from the field list and not from the object, so equal values give equal text
 * however the bundle was put together.
 */
export function canonicalDiagnosticsJson(bundle: CommunityDiagnosticBundle): string {
  return `{${DIAGNOSTIC_FIELDS.map((field) => `"${field}":${JSON.stringify(bundle[field])}`).join(",")}}`;
}

export function diagnosticsPreviewRows(bundle: CommunityDiagnosticBundle): DiagnosticsPreviewRow[] {
  return DIAGNOSTIC_FIELDS.map((field) => {
    const { label } = FIELDS[field];
    if (field !== "appLog") return { field, label, value: String(bundle[field]) };
    const { length } = bundle.appLog;
    if (length === 0) return { field, label, value: "No warnings or errors logged" };
    return {
      field,
      label: `${label} (newest ${counted(length, "line")})`,
      value: bundle.appLog.join("\n"),
    };
  });
}

/**
 * Readers signal failure with undefined, so a `packaged` of false is a good value. A missing key
 * also reaches its reader as undefined.
 */
function readFields(values: Record<string, unknown>): Built | { ok: false; field: Field } {
  const members = DIAGNOSTIC_FIELDS.map((field) => [field, FIELDS[field].read(values[field])] as const);
  // Without a failing member the empty array leaves `field` undefined, and that selects the
  // successful result.
  const [field] = members.find(([, value]) => value === undefined) ?? [];
  return field
    ? { ok: false, field }
    : { ok: true, bundle: Object.fromEntries(members) as CommunityDiagnosticBundle };
}

function isTooLarge(bundle: CommunityDiagnosticBundle): boolean {
  return new TextEncoder().encode(canonicalDiagnosticsJson(bundle)).length > DIAGNOSTICS_MAX_BYTES;
}
