/*
 * Exercises the drafts store end to end, mostly through `prepared`, which prepares a bundle, reads
 * its kept text back and parses it. Clocks are passed in as functions, so generated times and
 * expiry do not depend on real time. The cases cover the exact bytes, the filtering and trimming
 * of log lines, the validation of fields, and how drafts leave the store.
 */
import { expect, test } from "vitest";

import {
  DIAGNOSTICS_MAX_BYTES,
  validateDiagnosticsBundle,
} from "../../common/community/diagnostics-bundle.ts";
import { sha256OfBytes } from "../disk/file-content-hash.ts";
import { createDiagnosticsDrafts } from "./diagnostics-drafts.ts";

const RUNTIME = {
  version: "1.4.2-beta.3",
  installed: true,
  platform: "linux",
  processor: "x64",
  runtimeVersion: "131.0.6778.85",
} as const;
const line = (text: string) => `2026-03-01T18:00:00.000Z WARN main ${text}`;

/**
 * Each call gets its own store with the clock stuck at 0, unless a test passes a store in to let
 * drafts pile up.
 */
function prepared(lines: string[], drafts = createDiagnosticsDrafts(RUNTIME, () => 0)) {
  const answer = drafts.prepare(lines);
  if (answer.kind !== "ok") throw new Error("nothing was prepared");
  const text = drafts.find(answer.preview.draftId) ?? "";
  return { ...answer.preview, text, bundle: JSON.parse(text) as { appLog: string[] } };
}

test("the kept bytes are those that the preview describes, and hold only lines in the log's own form", () => {
  const { text, digest, byteLength, rows } = prepared([
    line('a "quoted" …'),
    "a stray sentence",
    line("a\ttab"),
    line("x".repeat(601)),
  ]);
  // Of four lines one survives: the stray sentence lacks the log form, and the lines with a tab
  // and with 601 characters of text are dropped too.
  expect(text).toBe(
    `{"schemaVersion":2,"generatedAt":"1970-01-01T00:00:00.000Z","appVersion":"1.4.2-beta.3","packaged":true,"platform":"linux","arch":"x64","desktopRuntimeVersion":"1.4.2-beta.3","webEngineVersion":"131.0.6778.85","coreRuntimeVersion":"${process.versions.node}","appLog":["${line('a \\"quoted\\" …')}"]}`,
  );
  // The "…" is one UTF-16 unit but three bytes in UTF-8, hence the 2 added to the string length.
  expect([digest, byteLength]).toEqual([sha256OfBytes(Buffer.from(text)), text.length + 2]);
  expect(rows.at(-1)).toEqual({
    field: "appLog",
    label: "App log (newest 1 line)",
    value: line('a "quoted" …'),
  });
});

test("no name of a person's file leaves with the log", () => {
  expect(prepared([line("kept old-marl.md aside")]).bundle.appLog).toEqual([line("kept <file> aside")]);
});

test("the oldest lines give way to the limits", () => {
  const many = Array.from({ length: 250 }, (_, number) => line(String(number)));
  // The newest 200 of 250 lines stay.
  expect(prepared(many).bundle.appLog).toEqual(many.slice(50));
  const heavy = many.map((start) => start + "…".repeat(590));
  const { byteLength, bundle } = prepared(heavy);
  // A heavy line takes roughly 1,810 bytes, 1,770 of them from 590 three-byte characters, so less
  // than 1,900 to spare means that about one more line would not have fitted.
  expect(DIAGNOSTICS_MAX_BYTES - byteLength).toSatisfy((room: number) => room >= 0 && room < 1900);
  expect(bundle.appLog.at(-1)).toBe(heavy.at(-1));
});

test("nothing can ride along in a bundle", () => {
  const { bundle } = prepared([]);
  // The empty change at the end is the control: the same bundle passes when nothing is altered.
  const reasons = [{ world: "x" }, { schemaVersion: "2" }, { arch: "a sentence" }, {}].map((fault) =>
    validateDiagnosticsBundle({ ...bundle, ...fault }),
  );
  expect(reasons).toMatchObject([
    { reason: "unknown-field" },
    { reason: "bad-schema-version" },
    { reason: "bad-value" },
    { ok: true },
  ]);
  expect(createDiagnosticsDrafts({ ...RUNTIME, runtimeVersion: "Ada's laptop" }).prepare([])).toEqual({
    kind: "unavailable",
  });
});

test("a draft lasts half an hour, and the ninth pushes out the first", () => {
  let now = 0;
  const drafts = createDiagnosticsDrafts(RUNTIME, () => now);
  const [first = "", second = ""] = Array.from({ length: 9 }, () => prepared([], drafts).draftId);
  now = 1_799_999;
  // One millisecond before the limit the second draft is still there, so the first is gone because
  // of the count of eight, not its age.
  expect([drafts.find(first), drafts.find(second)]).toEqual([null, expect.any(String)]);
  now++;
  expect(drafts.find(second)).toBeNull();
});
