/*
 * Holds the state behind the history of one entry: the list of versions, the chosen one with its
 * text, the running action and the last notice. Opening it waits for pending commits, then asks
 * git for versions and drafts; the selection then triggers reading that version's file. Actions
 * that change the entry or its history go through act, which sets the busy state and shows
 * failures, and afterwards the list is read again. A list that is already there stays visible
 * meanwhile.
 */
import { useCallback, useEffect, useMemo, useState } from "react";

import { draftNameProblem, type FileHistoryVersion, type NamedDraft } from "../../common/git.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import { messageOf } from "../../common/unknown-values.ts";
import { bridge } from "../bridge/devadidov.ts";
import { alertDialog, promptDialog } from "../services/dialogs.tsx";
import { useGitStore } from "../store/git-store.ts";
import type { LoadedEntry } from "../store/loaded-entry.ts";
import { hiddenEntryFinder } from "../store/rules/names-hidden-entry.ts";
import { shownEntryName } from "../store/rules/visible-entries.ts";
import { useSpoilerThreshold } from "../store/use-visible-entries.ts";
import { keepAllInHistory } from "../store/world-commits.ts";
import { useWorldStore } from "../store/world-store.ts";
import { bringBack, commitsAreDone } from "./bring-back.ts";
import type { HistoricalEntry } from "./entry-comparison.ts";
import { historyDays, versionTime } from "./version-list.ts";

/**
 * Having no repository is a kind of its own and not a failure, because the screen then offers to
 * start a history.
 */
export type History =
  | { kind: "loading" }
  | { kind: "no-repository" }
  | { kind: "failed"; message: string }
  | { kind: "ready"; versions: readonly FileHistoryVersion[]; drafts: readonly NamedDraft[] };

/** An earlier version that has been read. */
export interface ReadVersion {
  version: FileHistoryVersion;
  /** Null when it cannot be shown. */
  entry: HistoricalEntry | null;
}

export type HistoryNotice =
  /** `replaced`: the commit that brings the entry back to what it was before. */
  | { kind: "brought-back"; time: string; replaced: string }
  | { kind: "undone" }
  | { kind: "named"; name: string };

const FIRST_VERSIONS = 50;
/** The core looks no further back. */
const MOST_VERSIONS = 500;

export function useEntryHistory(entry: LoadedEntry) {
  // Raising it reads the list anew from the start; versions are not added page by page.
  const [limit, setLimit] = useState(FIRST_VERSIONS);
  const { history, readAgain } = useHistory(entry, limit);
  // A hash and not the version object, so the choice outlives a new reading of the list.
  const [chosen, choose] = useState<string>();
  const [notice, setNotice] = useState<HistoryNotice | null>(null);
  const [busy, setBusy] = useState<"bringing-back" | "naming" | "starting" | null>(null);

  // Empty until the list is there. With three versions and none chosen the second is selected,
  // with a single version that one, and with none the selection is undefined and no file is read.
  const versions = history.kind === "ready" ? history.versions : [];
  // The newest version is most often what the entry is now; there is more to see in the one before.
  const selected = versions.find(({ hash }) => hash === chosen) ?? versions[1] ?? versions[0];
  const read = useReadVersion(selected);
  const threshold = useSpoilerThreshold();
  const days = useMemo(() => {
    if (history.kind !== "ready") return [];
    const { entries } = useWorldStore.getState();
    // Of an entry that is gone, nobody knows whether it was hidden.
    const nameOf = (id: string): string =>
      shownEntryName(entries, id, threshold) ?? (threshold === "all" ? id : "another entry");
    const namesHidden = hiddenEntryFinder(entries, threshold);
    return historyDays(history.versions, history.drafts, { nameOf, namesHidden });
  }, [history, threshold]);

  // The common frame of the actions: an old notice goes first, and a failure ends in a dialog
  // under the given title. The returned promise does not reject when the action fails, so callers
  // may drop it.
  async function act(
    what: NonNullable<typeof busy>,
    title: string,
    action: () => Promise<void>,
  ): Promise<void> {
    setBusy(what);
    setNotice(null);
    try {
      await action();
    } catch (error) {
      // Not awaited, so the busy state ends while the dialog is still open.
      void alertDialog(messageOf(error), { title });
    }
    setBusy(null);
  }

  // A refusal is thrown so that act shows its reason. When nothing had to change it returns
  // without a notice, as there would be nothing to undo.
  const replaceBy = async (commit: string, intent: string, done: (replaced: string) => HistoryNotice) => {
    const result = await bringBack(entry, commit, intent);
    if (!result.ok) throw new Error(result.reason);
    if (result.kind === "unchanged") return;
    setNotice(done(result.replaced));
    // The notice does not wait for the commit; the list is read again once the commit is done,
    // since before that it would lack the new version.
    void result.committed.then(readAgain);
  };

  // Earlier versions are offered when the list fills its limit: 50 versions at a limit of 50 may
  // have more behind them, 49 do not. One step leads to 500, and there the offer ends.
  return {
    history,
    days,
    selected,
    choose,
    read,
    notice,
    busy,
    readAgain,
    showEarlier:
      versions.length >= limit && limit < MOST_VERSIONS ? () => setLimit(MOST_VERSIONS) : undefined,

    bringBack: ({ hash, date }: FileHistoryVersion) =>
      act("bringing-back", "That version was not brought back", async () => {
        const time = versionTime(date);
        // Pins the version on screen. Without a choice the second in the list is taken, and that
        // would become another one when the new commit joins the list.
        choose(hash);
        await replaceBy(hash, `Brought back the version of ${time}`, (replaced) => ({
          kind: "brought-back",
          time,
          replaced,
        }));
      }),

    // Takes the same path as bringing back, with the replaced state as its target, but leaves the
    // selection alone.
    undo: (replaced: string) =>
      act("bringing-back", "The entry was left as it is", () =>
        replaceBy(replaced, "Undid bringing back an earlier version", () => ({ kind: "undone" })),
      ),

    async nameDraft() {
      const name = await promptDialog({
        title: "Name this draft",
        message: "The entry as it is now can then be found in its history under this name.",
        label: "Name",
        okLabel: "Keep as a draft",
        placeholder: "For the editor",
        validate: draftNameProblem,
      });
      // Cancelling ends here, before act, so an earlier notice with its Undo stays.
      if (name === null) return;
      await act("naming", "The draft has no name yet", async () => {
        // A save may still be on its way into the history, so the draft is marked after it.
        await commitsAreDone();
        const result = await bridge().gitMarkDraft(entry.relativePath, name);
        if (!result.ok)
          throw new Error("message" in result ? result.message : "Earlier versions are not kept.");
        setNotice({ kind: "named", name: name.trim() });
        readAgain();
      });
    },

    // The history is read again after a failure too, and the failure still reaches act for its
    // dialog.
    startHistory: () =>
      act("starting", "The history has no version yet", () => keepAllInHistory().finally(readAgain)),
  };
}

/**
 * Reads again when the file's path, its byte hash or the limit changes, or when turn is raised by
 * hand.
 */
function useHistory({ relativePath, byteHash }: LoadedEntry, limit: number) {
  const [history, setHistory] = useState<History>({ kind: "loading" });
  const [turn, setTurn] = useState(0);
  useEffect(() => {
    // Each run has its own flag, so a slow answer for an old path or limit cannot overwrite a
    // newer one.
    let isWanted = true;
    void readHistory(relativePath, limit).then((read) => isWanted && setHistory(read));
    return () => void (isWanted = false);
  }, [relativePath, byteHash, limit, turn]);
  const readAgain = useCallback(() => {
    // What was not there, or could not be read, may be by now.
    setHistory((before) => (before.kind === "ready" ? before : { kind: "loading" }));
    setTurn((before) => before + 1);
  }, []);
  return { history, readAgain };
}

/**
 * Failures become a value of kind "failed", so the effect that calls this needs no catch.
 */
async function readHistory(relativePath: string, limit: number): Promise<History> {
  try {
    // The save that led here may still be on its way into the history.
    await commitsAreDone();
    // Taken after the wait, so it is the status as it stands once the commits are through.
    const { status } = useGitStore.getState();
    if (!status) return { kind: "failed", message: "Git could not read this world." };
    if (!status.isRepo) return { kind: "no-repository" };
    const [versions, drafts] = await Promise.all([
      bridge().gitLogForFile(relativePath, limit),
      bridge().gitDraftsForFile(relativePath),
    ]);
    return { kind: "ready", versions, drafts };
  } catch (error) {
    return { kind: "failed", message: messageOf(error) };
  }
}

function historicalEntry(text: string): HistoricalEntry {
  const { data, content, parseErrors } = parseMarkdownUncached(text);
  return { frontmatter: data, body: content, parseErrors };
}

/** The version read last stays until the next one is there, so that nothing flickers on the way through the list. */
function useReadVersion(version: FileHistoryVersion | undefined): ReadVersion | undefined {
  const [read, setRead] = useState<ReadVersion>();
  const hash = version?.hash;
  useEffect(() => {
    if (!version) return;
    let isWanted = true;
    // Uses the path the file had at that commit, which may differ from today's. A missing file, a
    // failed call and a failed parse all end as a null entry, which the screen reports as a
    // version that cannot be shown.
    void bridge()
      .gitFileAtCommit(version.path, version.hash)
      .then((text) => (text === null ? null : historicalEntry(text)))
      .catch(() => null)
      .then((entry) => isWanted && setRead({ version, entry }));
    return () => void (isWanted = false);
    // oxlint-disable-next-line exhaustive-deps -- a version never changes
  }, [hash]);
  return read;
}
