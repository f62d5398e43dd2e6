/** Bundles that a person has been shown. They are collected only on request and kept only in memory. */
import { randomUUID } from "node:crypto";

import {
  buildCommunityDiagnosticBundle,
  canonicalDiagnosticsJson,
  DIAGNOSTICS_SCHEMA_VERSION,
  diagnosticsPreviewRows,
  type SafeDiagnosticInputs,
} from "../../common/community/diagnostics-bundle.ts";
import type { DiagnosticsPreparation } from "../../common/community/feedback.ts";
import type { Desktop } from "../../runtime/index.ts";
import { withoutNames } from "../base/log-without-names.ts";
import { sha256OfBytes } from "../disk/file-content-hash.ts";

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
    appLogLines: appLogLines.map(withoutNames),
    nowMs,
  };
}
