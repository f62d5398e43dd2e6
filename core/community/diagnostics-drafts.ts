/** Bundles that a person has been shown. They are collected only on request and kept only in memory. */
import { randomUUID } from "node:crypto";

import type { DiagnosticsPreparation } from "../../common/community/feedback.ts";
import type { Desktop } from "../../runtime/index.ts";
import { sha256OfBytes } from "../disk/file-content-hash.ts";
import {
  buildCommunityDiagnosticBundle,
  canonicalDiagnosticsJson,
  DIAGNOSTICS_SCHEMA_VERSION,
  diagnosticsPreviewRows,
  type SafeDiagnosticInputs,
} from "./diagnostics-bundle.ts";

const DIAGNOSTICS_DRAFT_TTL_MS = 30 * 60_000;
const DIAGNOSTICS_MAX_DRAFTS = 8;

type RuntimeFacts = Pick<
  Desktop["application"],
  "version" | "installed" | "platform" | "processor" | "runtimeVersion"
>;

export interface DiagnosticsDrafts {
  prepare(appLogLines: readonly string[]): DiagnosticsPreparation;
  /** The bytes that were shown, or null when the draft is gone. Looking does not remove it. */
  find(draftId: string): string | null;
  discard(draftId: string): boolean;
}

export function createDiagnosticsDrafts(runtime: RuntimeFacts, now = Date.now): DiagnosticsDrafts {
  const drafts = new Map<string, { canonicalJson: string; expiresAtMs: number }>();

  function dropExpired(): void {
    for (const [draftId, { expiresAtMs }] of drafts) if (expiresAtMs <= now()) drafts.delete(draftId);
  }

  return {
    prepare(appLogLines) {
      const built = buildCommunityDiagnosticBundle(collectSafeDiagnosticInputs(runtime, appLogLines, now()));
      if (!built.ok) return { kind: "unavailable" };
      const canonicalJson = canonicalDiagnosticsJson(built.bundle);
      dropExpired();
      const [oldest] = drafts.keys();
      if (oldest && drafts.size >= DIAGNOSTICS_MAX_DRAFTS) drafts.delete(oldest);
      const draftId = randomUUID();
      drafts.set(draftId, { canonicalJson, expiresAtMs: now() + DIAGNOSTICS_DRAFT_TTL_MS });
      const bytes = Buffer.from(canonicalJson);
      const rows = diagnosticsPreviewRows(built.bundle);
      return {
        kind: "ok",
        preview: {
          draftId,
          schemaVersion: DIAGNOSTICS_SCHEMA_VERSION,
          byteLength: bytes.length,
          digest: sha256OfBytes(bytes),
          rows,
        },
      };
    },
    find(draftId) {
      dropExpired();
      return drafts.get(draftId)?.canonicalJson ?? null;
    },
    discard: (draftId) => drafts.delete(draftId),
  };
}

/** Each fact by name, so that a new one can only arrive by a new line here. */
function collectSafeDiagnosticInputs(
  runtime: RuntimeFacts,
  appLogLines: readonly string[],
  nowMs: number,
): SafeDiagnosticInputs {
  return {
    appVersion: runtime.version,
    packaged: runtime.installed,
    platform: runtime.platform,
    arch: runtime.processor,
    // The desktop layer is ours and is released with the application.
    desktopRuntimeVersion: runtime.version,
    webEngineVersion: runtime.runtimeVersion,
    coreRuntimeVersion: process.versions.node,
    appLogLines: appLogLines.map(withoutFileNames),
    nowMs,
  };
}

const FILE_ENDING = String.raw`\.(?:md|ya?ml|json|csv|txt|docx|xlsx|pdf|png|jpe?g|webp|gif|svg|halvekpack)\b`;
const FILE_NAMES: readonly (readonly [RegExp, string])[] = [
  [new RegExp(String.raw`\([^()]*(?:<path>|${FILE_ENDING})[^()]*\)`, "gi"), "(<file>)"],
  // The log takes a path to end at its first blank, which leaves the rest of "My Worlds/Saltmarsh".
  [/<path>[^:;()"]*[\\/][^:;()"]*/g, "<path>"],
  // A path inside the world. Blanks and all, it runs to the end of its clause: an attachment may have any ending.
  [/(?<=^|[\s(])(?![a-z]+:\/\/)[^\s/\\()":<]+[/\\][^:;()"]*/gi, "<file>"],
  [new RegExp(String.raw`[^\s()"]+${FILE_ENDING}`, "gi"), "<file>"],
];

/** On this computer the log may say which file was at fault. But a world's files are named after what is in them. */
function withoutFileNames(line: string): string {
  return FILE_NAMES.reduce((text, [pattern, replacement]) => text.replace(pattern, replacement), line);
}
