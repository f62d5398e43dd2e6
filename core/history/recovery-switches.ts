// Four switches of the command line with which an operator undoes an old one-time migration of the world that opens at
// the start: what it made is moved aside, and the next listing makes it anew.
//
// A switch says which tool runs and nothing else. Each tool may move one registered path, never in a world that may have
// a history, and never while an interrupted save waits that could need the files.

import { codeOrMessage } from "../../common/unknown-values.ts";
import { lstat, rename } from "node:fs/promises";
import path from "node:path";

import { isNotFound } from "../base/file-presence.ts";
import { unresolvedRecoveryState } from "../disk/recovery-records.ts";
import { withWorldTransaction } from "../disk/world-transaction.ts";
import { restorePathProblem } from "../git/restore-path.ts";
import { signalIdentityFilesWritten } from "../disk/identity-write-signal.ts";
import { readLineageActivation } from "../disk/lineage-fence.ts";
import type { SystemWriterId } from "../disk/system-writers.ts";

export interface OperatorToolPolicy {
  policy: "disabled-after-activation";
  launchFlag: `--${string}`;
  /** What the tool may move, from the world's root. */
  folder: string;
  shape: "folder" | "file";
  /** The beginning of the backup's name, from the world's root. */
  backupStem: string;
  /** Whose migration makes anew what was moved. */
  rebuiltBy: SystemWriterId;
  /** Closes the refusal in a world with a history. */
  afterActivation: string;
}

export const OPERATOR_TOOL_POLICIES = {
  "recovery:calendars-pre-stage6-2a": {
    policy: "disabled-after-activation",
    launchFlag: "--restore-pre-stage6-2a-calendars",
    folder: "calendars/.do-not-delete-calendars-will-reset",
    shape: "file",
    backupStem: "calendars/.restored-",
    rebuiltBy: "calendars:defaults-migration",
    afterActivation:
      "Refused: an activated world never re-runs the historical calendar migration, and that migration does not run there either.",
  },
  "recovery:schemas-pre-stage32": {
    policy: "disabled-after-activation",
    launchFlag: "--restore-pre-stage32-schemas",
    folder: "_schemas",
    shape: "folder",
    backupStem: "_schemas.backup-",
    rebuiltBy: "schemas:defaults-migration",
    afterActivation:
      "Refused: an activated world never moves its schemas out of history, and the schema migration it would re-run does not run there either.",
  },
  "recovery:relationship-types-pre-stage7-2a": {
    policy: "disabled-after-activation",
    launchFlag: "--restore-pre-stage7-2a-relationship-types",
    folder: "relationships",
    shape: "folder",
    backupStem: "relationships.backup-",
    rebuiltBy: "rel-types:migration",
    afterActivation:
      "Refused: an activated world never moves its relationship types and edges out of history, and the types migration it would re-run does not run there either.",
  },
  "recovery:pack-registry-pre-migration": {
    policy: "disabled-after-activation",
    launchFlag: "--restore-pre-master-store-registry",
    folder: "_packs",
    shape: "folder",
    backupStem: "_packs.backup-",
    rebuiltBy: "pack-registry:migration",
    afterActivation:
      "Refused: an activated world never moves its pack registry and packs out of history, and the registry migration it would re-run does not run there either.",
  },
} as const satisfies Record<string, OperatorToolPolicy>;

export type OperatorToolId = keyof typeof OPERATOR_TOOL_POLICIES;

export const OPERATOR_TOOL_IDS = Object.keys(OPERATOR_TOOL_POLICIES) as readonly OperatorToolId[];

export type OperatorToolDecision =
  | { allowed: true }
  | { allowed: false; tool: string; policy: OperatorToolPolicy["policy"]; reason: string };

export type MoveAsideOutcome =
  | {
      outcome: "applied";
      /** Absolute. */ backupPath: string;
      /** From the world's root. */ backupRelative: string;
    }
  | { outcome: "nothing-to-restore" }
  | { outcome: "refused"; reason: string };

export interface OperatorRestoreResult {
  applied: boolean;
  /** Absolute; null when nothing was moved. */
  backupPath: string | null;
  /** Why not. Absent when there was nothing to move. */
  refused?: string;
}

const MOST_BACKUPS_OF_ONE_SECOND = 1000;

/** Never throws. */
export async function operatorToolAllowed(root: string, tool: OperatorToolId): Promise<OperatorToolDecision> {
  const refused = (reason: string): OperatorToolDecision => ({
    allowed: false,
    tool,
    policy: "disabled-after-activation",
    reason,
  });
  if (!Object.hasOwn(OPERATOR_TOOL_POLICIES, tool)) {
    return refused(`'${tool}' is not a registered operator recovery tool. Nothing was moved.`);
  }
  const activation = await readLineageActivation(root);
  if (activation.state === "not-activated") return { allowed: true };
  const { launchFlag, afterActivation } = OPERATOR_TOOL_POLICIES[tool];
  const why =
    activation.state === "activated"
      ? "world history tracking (revision lineage) is active for this world"
      : `Tavro could not confirm world history tracking is off for this world (${activation.detail})`;
  return refused(
    `${launchFlag} is a legacy recovery operation and is unavailable because ${why}. Nothing was moved. ${afterActivation}`,
  );
}

/**
 * `folder` is what the caller believes the tool moves. It must be the registered path, so that no other path is ever
 * moved than the one that the checks were written for.
 */
export function moveCanonicalFolderAside(
  root: string,
  tool: OperatorToolId,
  folder: string,
  now = new Date(),
): Promise<MoveAsideOutcome> {
  return withWorldTransaction(root, async () => {
    const decision = await operatorToolAllowed(root, tool);
    if (!decision.allowed) return refusal(decision.reason);
    const policy: OperatorToolPolicy = OPERATOR_TOOL_POLICIES[tool];
    const { launchFlag } = policy;
    if (folder !== policy.folder) {
      return refusal(`${tool} may only move its registered folder; nothing was moved`);
    }

    const source = await examineSource(root, policy);
    if (source.state === "missing") return { outcome: "nothing-to-restore" };
    const problem = source.problem ?? (await interruptedSaveProblem(root));
    if (problem !== null) return refusal(`${launchFlag}: ${problem}; nothing was moved`);

    const backup = await freeBackupName(root, policy.backupStem, now);
    if (!backup.ok) return refusal(`${launchFlag}: ${backup.problem}; nothing was moved`);
    const backupPath = path.join(root, backup.name);
    await rename(path.join(root, folder), backupPath);
    signalIdentityFilesWritten(root, `${launchFlag} moved ${folder}/ aside`);
    return { outcome: "applied", backupPath, backupRelative: backup.name };
  });
}

export function toRestoreResult(outcome: MoveAsideOutcome): OperatorRestoreResult {
  switch (outcome.outcome) {
    case "applied":
      return { applied: true, backupPath: outcome.backupPath };
    case "refused":
      return { applied: false, backupPath: null, refused: outcome.reason };
    case "nothing-to-restore":
      return { applied: false, backupPath: null };
  }
}

const refusal = (reason: string): MoveAsideOutcome => ({ outcome: "refused", reason });

async function examineSource(
  root: string,
  { folder, shape }: OperatorToolPolicy,
): Promise<
  { state: "missing" } | { state: "there"; /** Why it may not be moved. */ problem: string | null }
> {
  const there = (problem: string | null) => ({ state: "there", problem }) as const;
  // This refuses links too.
  const problem = await restorePathProblem(root, folder);
  if (problem !== null) return there(problem);
  try {
    const found = await lstat(path.join(root, folder));
    const isOfShape = shape === "folder" ? found.isDirectory() : found.isFile();
    return there(isOfShape ? null : `${folder} is not a ${shape}`);
  } catch (error) {
    if (isNotFound(error)) return { state: "missing" };
    return there(`${folder}/ could not be checked (${codeOrMessage(error)})`);
  }
}

async function interruptedSaveProblem(root: string): Promise<string | null> {
  const recovery = await unresolvedRecoveryState(root);
  const advice = "Open the world once so recovery can finish, then run the flag again";
  switch (recovery.state) {
    case "none":
      return null;
    case "pending":
      return `${recovery.count} interrupted save(s) are still waiting to be recovered. ${advice}`;
    case "unknown":
      return `Tavro could not check for interrupted saves (${recovery.detail}). ${advice}`;
  }
}

/** A name that holds nothing: an earlier backup is never written over. */
async function freeBackupName(
  root: string,
  stem: string,
  now: Date,
): Promise<{ ok: true; name: string } | { ok: false; problem: string }> {
  const base = stem + now.toISOString().slice(0, 19).replaceAll(":", "-");
  for (let attempt = 1; attempt <= MOST_BACKUPS_OF_ONE_SECOND; attempt += 1) {
    const name = attempt === 1 ? base : `${base}-${attempt}`;
    const problem = await restorePathProblem(root, name);
    if (problem !== null) return { ok: false, problem: `the backup name ${name} is unusable (${problem})` };
    try {
      await lstat(path.join(root, name));
    } catch (error) {
      if (isNotFound(error)) return { ok: true, name };
      throw error;
    }
  }
  return { ok: false, problem: "no free backup name" };
}
