import type { WorldSaves } from "../../common/bridge/devadidov.ts";
import type { GitCommitResult, GitStatus } from "../../common/git.ts";
import { SETTINGS_FILE_PLACES, type SingletonFamily } from "../../common/one-file.ts";
import { isSafetyCopy } from "../../common/safety-copies.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { bridge } from "../bridge/devadidov.ts";
import { asLongRun } from "../services/long-runs.ts";
import { useNotificationStore } from "../services/notifications.ts";
import { currentDraftWorld, type EditDraft } from "./edit-drafts.ts";
import { useGitStore } from "./git-store.ts";
import { savePastCopies } from "./identity-report.ts";
import { useSettingsStore } from "./settings-store.ts";

/** Settles with all commits so far. */
let lastCommit: Promise<void> = Promise.resolve();
/** What is saved while a history begins is committed after that. */
let historyBegins: Promise<void> = Promise.resolve();

/**
 * Commits what a save has written, when the world is a repository and the person wants it. The save is done by then:
 * nothing here can fail it or hold it up.
 */
export function commitWorldPaths(
  paths: readonly string[],
  message: string,
  world: { isStillOpen(): boolean },
): Promise<void> {
  const wasKnownAsNoRepository = useGitStore.getState().status?.isRepo === false;
  // Never behind an earlier commit: the window may close, or another world open, before that is done.
  const committed = historyBegins.then(async () => {
    await Promise.all([useGitStore.getState().loadPromise, useSettingsStore.getState().load()]);
    // The core commits in whichever world is open now.
    if (!world.isStillOpen()) return;
    await commit(paths, message, wasKnownAsNoRepository);
    await useGitStore.getState().refresh();
  });
  lastCommit = Promise.all([lastCommit, committed]).then(() => undefined);
  return lastCommit;
}

/** What changed together with something that is saved next. */
const changedAlong = new Set<string>();

/** For a file that no save names, because it only follows from another change: the next commit takes it along. */
export function commitAlong(path: string): void {
  changedAlong.add(path);
}

/**
 * Saves what has a file of its own, such as an entry type or a pick list, and then commits it. Entries are saved through
 * the store of the world, which does the same.
 */
export async function saveInWorld<Answer>(
  paths: readonly string[],
  message: string,
  save: (core: WorldSaves) => Promise<Answer>,
): Promise<Answer> {
  const world = currentDraftWorld();
  const answer = await savePastCopies(save);
  const isRefused = isMapping(answer) && answer["ok"] === false;
  if (!isRefused) commitSavedFiles(paths, message, { world });
  return answer;
}

/** The same for one of the world's settings files. */
export function saveSettingsFile<Answer>(
  family: SingletonFamily,
  message: string,
  save: (core: WorldSaves) => Promise<Answer>,
): Promise<Answer> {
  return saveInWorld([SETTINGS_FILE_PLACES[family]], message, save);
}

/** Commits what was saved in that world. Another one may have been opened while the core wrote. */
export function commitSavedFiles(
  paths: readonly string[],
  message: string,
  { world }: Pick<EditDraft, "world">,
): void {
  void commitWorldPaths(paths, message, { isStillOpen: () => currentDraftWorld() === world });
}

/**
 * Neither Tavro's own records and backups, nor what a scan found and finds again, nor the World Builder's sessions and
 * pictures, which no save puts into the history.
 */
const WRITTEN = /^(?!\.|_world\/(?:[a-z-]+-findings\.|world-builder\/sessions\/)).*\.(?:md|ya?ml|json)$/;

/** What no version holds as it is now: the next save would replace it for good. */
export function textsWithoutVersion(status: GitStatus): string[] {
  return withoutVersion(status).filter((file) => WRITTEN.test(file) && !isSafetyCopy(file));
}

/** They say that a world has its entry types. To a clone without them the built-in ones would be given anew. */
function marksWithoutVersion(status: GitStatus): string[] {
  return withoutVersion(status).filter((file) => /^[^/]+\/\.do-not-delete-[a-z-]+$/.test(file));
}

/** Where Tavro ended in the middle of a large commit, everything is staged. */
function withoutVersion({ notAdded, modified, staged, deleted }: GitStatus): string[] {
  const gone = new Set(deleted);
  return [...new Set([...notAdded, ...modified, ...staged])].filter((file) => !gone.has(file));
}

const BEGINNING = {
  name: "Keeping the first versions of a world",
  remedy: "If any are missing, “Keep them now” in Settings completes them.",
};

/** Makes the open world a repository unless it is one, and gives each text that has none its first version. */
export function keepAllInHistory(): Promise<void> {
  const world = currentDraftWorld();
  const isStillOpen = () => currentDraftWorld() === world;
  const keeping = lastCommit.then(async () => {
    if (!isStillOpen()) return;
    const status = await bridge().gitInitRepo();
    if (!isStillOpen()) return;
    const kept = await bridge().gitCommitPaths(
      [...textsWithoutVersion(status), ...marksWithoutVersion(status)],
      "As it was when its history began",
    );
    await useGitStore.getState().refresh();
    if (!kept.ok) throw new Error(kept.reason);
  });
  historyBegins = asLongRun(BEGINNING, () => keeping).catch(() => {});
  lastCommit = historyBegins;
  return keeping;
}

async function commit(
  paths: readonly string[],
  message: string,
  wasKnownAsNoRepository: boolean,
): Promise<void> {
  const { status } = useGitStore.getState();
  if (!useSettingsStore.getState().git.autoCommit || !status?.isRepo || paths.length === 0) return;
  if (wasKnownAsNoRepository) {
    console.debug(
      "[devadidov] git auto-commit race-dodge: gitStore was still loading; awaited before commit",
    );
  }
  const along = [...changedAlong];
  changedAlong.clear();
  try {
    const result = (await bridge().gitCommitPaths(
      [...paths, ...along, ...marksWithoutVersion(status)],
      message,
    )) as GitCommitResult;
    if (result.committed) console.log(`[devadidov] git: ${message} (${result.commitHash.slice(0, 7)})`);
    else console.log(`[devadidov] git: ${message} skipped — ${result.reason}`);
    if (!result.ok) sayThatNothingIsKept(result.reason);
  } catch (error) {
    console.warn("[devadidov] git auto-commit failed:", error);
  }
}

/** Once: until it is mended, it is so after every save. */
function sayThatNothingIsKept(reason: string): void {
  const [why = ""] = reason.replace(/^git \w+ failed: /, "").split("\n");
  useNotificationStore.getState().push({
    kind: "problem",
    message: `What you write is saved, but no earlier versions of it are kept at the moment. Git says: ${why}`,
    dedupeKey: "no-earlier-versions",
  });
}
