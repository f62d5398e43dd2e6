/*
 * As a world opens, no two of its objects may go on with one identity unnoticed. Copies that the history can tell are
 * mended at once; the rest is put to the person, in the sentences below.
 */
import { resolve } from "node:path";

import { inWords } from "../../common/display-words.ts";
import type { IdentityAsk, IdentityResolutionReport } from "../../common/identity.ts";
import type { FolderMap } from "../formats/entry-file-format.ts";
import { currentTrackedPersistence } from "../saving/tracked-persistence.ts";
import { withWorldTransaction } from "../disk/world-transaction.ts";
import { lowerEntryFileEndings } from "../entries/entry-file-endings.ts";
import { persistenceRouteOf, readLineageActivation } from "../disk/lineage-fence.ts";
import { reservedIdentities } from "../formats/tombstone-store.ts";
import { copyOrderAmong, type UndecidableReason } from "./copy-order.ts";
import { type DuplicateAsk, resolveDuplicateIdentities } from "./duplicate-resolution.ts";
import { occupancyForProof } from "../world/occupancy/occupancy-index.ts";
import { identifyNewcomersLocked } from "./newcomers.ts";
import { reidentifySystem } from "./reidentify.ts";

export const SAVING_PAUSED_SENTENCE = "Saving in this world is paused until you confirm.";
export const BIN_CLASH_BUTTON = "Give it its own identity";

/** `expectedPath` is the world that the page is loading; only the open one is ever touched. */
export async function resolveIdentitiesOnLoad(
  expectedPath: string,
  currentRoot: () => string,
  maps: (root: string) => Promise<{ typeToFolder: FolderMap; folderToType: FolderMap }>,
): Promise<IdentityResolutionReport> {
  // The root is read once and used to the end, so a switch of worlds midway cannot mix two of
  // them. Both paths are resolved, so a trailing slash or a relative form makes no mismatch.
  const root = resolve(currentRoot());
  if (root !== resolve(expectedPath)) return nothingResolved("wrong-world");
  const history = await historyOf(root);
  // This must stay ahead of the steps below, since identifying newcomers and lowering file endings
  // both touch the world.
  if (history === "unavailable") return nothingResolved("skipped");

  // Before the page reads the files, so that it holds them as they are.
  if (history === "on") await withWorldTransaction(root, () => identifyNewcomersLocked(root));
  const { typeToFolder, folderToType } = await maps(root);
  // The answer to a question names the file as the question did, and the entries are read in between.
  await lowerEntryFileEndings(root, folderToType);
  // Each call opens a transaction of its own and asks for the occupancy again. Two answers can
  // therefore describe different moments, and nothing read in one call is guaranteed to hold in
  // the next.
  const occupancyNow = <Answer>(
    read: (occupancy: Awaited<ReturnType<typeof occupancyForProof>>) => Answer,
  ): Promise<Answer> =>
    withWorldTransaction(root, async () => read(await occupancyForProof(root, folderToType)));
  // Filled by `reservations`, then read by `liveHolders` and by `askOf`. If `liveHolders` ran
  // first, it would find no identities to look up and report no clash with the Bin.
  const binNames = new Map<string, string>();

  const { status, fixed, asks, refused } = await resolveDuplicateIdentities({
    // Null means that the scan had problems and the collisions are unknown. An empty list would
    // wrongly say that there are none.
    collisions: () =>
      occupancyNow(({ report }) =>
        report.scanProblems.length > 0
          ? null
          : report.collisions.map(({ objectUid, holders }) => ({
              objectUid,
              paths: holders.map(({ relativePath }) => relativePath),
            })),
      ),
    async reservations() {
      const paths = new Map<string, string>();
      for (const [uid, record] of await reservedIdentities(root)) {
        const { display_name: name, original_path: path } = record;
        paths.set(uid, path);
        // A name that is missing or only spaces gives way to the original path, so the sentence
        // always has something to call the item.
        binNames.set(uid, name?.trim() ? name : path);
      }
      return paths;
    },
    // Asks about every identity in the Bin, even one with a single live holder. Such a file
    // collides with no other live file, so `collisions` would not list it.
    liveHolders: () =>
      occupancyNow(
        ({ holdersOf }) =>
          new Map(
            [...binNames.keys()].map((uid) => [uid, holdersOf(uid).map(({ relativePath }) => relativePath)]),
          ),
      ),
    copyOrderAmong: (paths) => copyOrderAmong(root, paths),
    // Goes through the system variant, so the history files these changes under the automatic
    // name, apart from the person's own.
    reidentify: (request) => reidentifySystem(root, request, { typeToFolder }),
  });

  const historyOn = history === "on";
  // The pause is announced only when the history is on and a question is still open. In an
  // ordinary world the same questions come without it.
  return {
    status,
    historyOn,
    fixed: fixed.map((fix) => ({ ...fix, sentence: fixedSentence(fix) })),
    asks: asks.map((ask) => askOf(ask, binNames, historyOn)),
    refused,
    pausedSentence: historyOn && asks.length > 0 ? SAVING_PAUSED_SENTENCE : null,
  };
}

/**
 * `historyOn` is false for both statuses, although a skipped world is one whose route is not
 * ordinary. Read it together with `status`.
 */
export function nothingResolved(status: "wrong-world" | "skipped"): IdentityResolutionReport {
  return { status, historyOn: false, fixed: [], asks: [], refused: [], pausedSentence: null };
}

/** A history that this build cannot extend leaves the world as it is, identities included. */
async function historyOf(root: string): Promise<"off" | "on" | "unavailable"> {
  const { route } = persistenceRouteOf(await readLineageActivation(root));
  if (route === "ordinary") return "off";
  // A tracked world also needs tracked persistence at work in this process. Without it, or on a
  // route that is neither ordinary nor tracked, the answer is `unavailable` and the load changes
  // nothing.
  return route === "tracked" && currentTrackedPersistence() ? "on" : "unavailable";
}

function askOf(ask: DuplicateAsk, binNames: ReadonlyMap<string, string>, historyOn: boolean): IdentityAsk {
  const fromUid = ask.objectUid;
  if (ask.kind === "which-is-original") {
    const { kind, reason } = ask;
    const paths = [...ask.paths];
    return { kind, fromUid, paths, sentence: whichIsOriginalSentence(paths, reason) };
  }
  const { kind, livePath, binPath } = ask;
  // The sentence prefers the display name gathered from the Bin, while the returned `binPath`
  // stays the path. Code that needs the location must not take it from the sentence.
  const sentence = binClashSentence(livePath, binNames.get(fromUid) ?? binPath, historyOn);
  return { kind, fromUid, livePath, binPath, sentence, button: BIN_CLASH_BUTTON };
}

// ---- Sentences ---------------------------------------------------------------------------------------------

export function undecidableSentence(reason: UndecidableReason): string {
  // There is no default on purpose to keep: under strict checks, a reason added to the type
  // without a sentence here fails to compile.
  switch (reason) {
    case "same-commit":
      return "Both files were first saved at the same moment, so Tavro cannot tell which one came first.";
    case "no-common-line":
      return "The two files came from separate lines of history, so Tavro cannot tell which one came first.";
    case "unrecognised-rename":
      return "One of the files may have been renamed outside Tavro, so its history is not certain.";
    case "not-in-history":
      return "At least one of the files is not in this world’s history yet, so Tavro cannot tell which one came first.";
  }
}

/**
 * `holder-changed` is no verdict of the history, so it is answered here and not in
 * `undecidableSentence`. It stands for files that changed during the check.
 */
export function whichIsOriginalSentence(
  paths: readonly string[],
  reason: UndecidableReason | "holder-changed",
): string {
  const why =
    reason === "holder-changed"
      ? "The files changed while Tavro was checking them."
      : undecidableSentence(reason);
  // With two paths the ending speaks of "the other file"; with three it becomes "each of the other
  // files", since one original leaves two to be changed.
  const rest =
    paths.length > 2
      ? "each of the other files gets its own identity"
      : "the other file gets its own identity";
  return `${inWords(paths)} share one identity. ${why} Choose the original: it keeps everything shared or linked to it, and ${rest}.`;
}

export function fixedSentence({ copy, original }: { copy: string; original: string }): string {
  return `${copy} was a copy of ${original}, so Tavro gave it its own identity. ${original} keeps everything that was shared or linked to it.`;
}

/**
 * Without a history the text ends at "Nothing else in it changes."; with one, the pause sentence
 * follows after a space.
 */
export function binClashSentence(liveName: string, binName: string, historyOn: boolean): string {
  const sentence = `${liveName} has the same identity as ${binName}, which is in the Bin. Tavro will give ${liveName} its own identity. Nothing else in it changes.`;
  return historyOn ? `${sentence} ${SAVING_PAUSED_SENTENCE}` : sentence;
}
