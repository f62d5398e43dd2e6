/**
 * Files that claim the same identity, as found when the world was opened: what the core has mended by itself, and the
 * questions that only the person can answer.
 */
import { create } from "zustand";

import type { WorldSaves } from "../../common/bridge/devadidov.ts";
import type { PageCrossFamilyMember } from "../../common/cross-family.ts";
import type { IdentityAsk, IdentityResolutionReport, ReidentifyRequest } from "../../common/identity.ts";
import { wordPath } from "../../common/languages/vocabulary.ts";
import type { OneFileObjectAddress } from "../../common/one-file.ts";
import { NOT_RECORDABLE } from "../../common/persistence.ts";
import { isMapping, messageOf } from "../../common/unknown-values.ts";
import { bridge, savingBridge } from "../bridge/devadidov.ts";
import { markWorld } from "../services/newest-question.ts";
import { currentDraftWorld } from "./edit-drafts.ts";
import { resetWithWorld } from "./world-reset.ts";

export type { IdentityAsk };
export type IdentityReport = IdentityResolutionReport;

interface IdentityReportState {
  report: IdentityReport | undefined;
  /** One sentence for each file that was given a new identity, until it is dismissed. */
  notices: readonly string[];
  /** The question that is being answered. */
  busy: string | null;
  error: string | null;
  setReport(report: IdentityReport): void;
  /** For an opening that another one of the same world overtook: what was mended is still told. */
  tellFixes(report: IdentityReport): void;
  dismissNotice(index: number): void;
  dismissAllNotices(): void;
  /** Gives each file a new identity, in order, until one is refused. Answers whether all of them have one. */
  answer(askKey: string, paths: readonly string[], fromUid: string): Promise<boolean>;
  /**
   * Answers the questions about files whose identity is in the Bin too: there is only one answer to them. With paths, only
   * those about these files, and those of them that are copies get an identity of their own too.
   */
  endBinClashes(paths?: readonly string[]): Promise<boolean>;
  resetForWorld(): void;
}

let reloadWorld: () => Promise<void> = () => Promise.resolve();

/** Says how the open world is read again; the world store itself makes use of this one. */
export function setWorldReload(reload: () => Promise<void>): void {
  reloadWorld = reload;
}

/**
 * In a world that keeps a history, one copied file holds up every save until the copy has an identity of its own. Then the
 * save goes through; where only the person can tell the copy, the question is on screen now.
 */
export async function savePastCopies<Answer>(save: (core: WorldSaves) => Promise<Answer>): Promise<Answer> {
  const core = savingBridge(currentDraftWorld());
  const answer = save(core);
  const isHeldUp = await answer.then(
    (given) => isMapping(given) && given["status"] === "lineage-refused",
    (error: unknown) => messageOf(error).includes(NOT_RECORDABLE),
  );
  if (!isHeldUp) return answer;
  await reloadWorld();
  const { report } = useIdentityReportStore.getState();
  return report?.asks.length === 0 ? save(core) : answer;
}

/**
 * What one computer removed and another one changed is, after their sync, both here and in the Bin. With one identity for both
 * it could not be removed again. Answers the removals as they are once each has its own; null when that is not in their way.
 */
export async function removalsPastBin(
  members: readonly PageCrossFamilyMember[],
): Promise<PageCrossFamilyMember[] | null> {
  await reloadWorld();
  const { report, endBinClashes } = useIdentityReportStore.getState();
  const files = members.flatMap((member) =>
    member.family === "one-file-lifecycle" && member.address ? fileOf(member.address) : [],
  );
  const held = (report?.asks ?? []).flatMap((ask) => (ask.kind === "bin-clash" ? ask.livePath : ask.paths));
  const paths = held.filter((path) => files.some((file) => path.endsWith(file)));
  if (!(await endBinClashes(paths))) return null;
  return Promise.all(members.map(withNewToken));
}

/** The end of its path. */
const fileOf = ({ kind, id, scope = "" }: OneFileObjectAddress): string =>
  kind === "vocabulary" ? wordPath(scope, id) : `/${id}.yaml`;

/** For a file that has just been given another identity. */
export async function withNewToken<Member extends PageCrossFamilyMember>(member: Member): Promise<Member> {
  if (member.family !== "one-file-lifecycle" || !member.address) return member;
  const { kind, id, scope = "" } = member.address;
  const token =
    kind === "vocabulary"
      ? (await bridge().loadVocabularyEntry(scope, id))?.token
      : (await bridge().oneFileListWithTokens(kind)).tokens[id];
  return { ...member, expected: token ?? member.expected };
}

/** In place of a question's key, while they are answered together. */
export const ALL_BIN_CLASHES = "all-bin-clashes";

const NOTHING = { report: undefined, notices: [], busy: null, error: null };

export const useIdentityReportStore = create<IdentityReportState>()((set, get) => {
  const addNotices = (added: readonly string[]): void => {
    if (added.length > 0) set(({ notices }) => ({ notices: [...notices, ...added] }));
  };

  async function reidentify(askKey: string, requests: readonly ReidentifyRequest[]): Promise<boolean> {
    if (get().busy !== null || requests.length === 0) return false;
    set({ busy: askKey, error: null });
    const isSameWorld = markWorld();
    let done = 0;
    let error: string | null = null;
    for (const request of requests) {
      let isEnded = false;
      try {
        const result = await bridge().identityReidentify(request);
        // Once the other copies have their own, the last one shares it no longer.
        isEnded = !result.ok && result.status === "holder-changed" && askKey === ALL_BIN_CLASHES;
        if (!result.ok && !isEnded) error = result.detail;
      } catch (failure) {
        error = messageOf(failure);
      }
      if (!isSameWorld()) return false;
      if (error !== null) break;
      if (isEnded) continue;
      done += 1;
      addNotices([`${request.path} now has an identity of its own.`]);
    }
    set({ busy: null, error });
    // What needed no answer any more is no question either.
    if (done > 0 || error === null) await reloadWorld();
    return error === null;
  }

  return {
    ...NOTHING,
    setReport(report) {
      set({ report });
      addNotices(report.fixed.map((fix) => fix.sentence));
    },
    tellFixes(report) {
      addNotices(report.fixed.map((fix) => fix.sentence));
    },
    dismissNotice(index) {
      set(({ notices }) => ({ notices: notices.toSpliced(index, 1) }));
    },
    dismissAllNotices() {
      set({ notices: [] });
    },

    answer: (askKey, paths, fromUid) =>
      reidentify(
        askKey,
        paths.map((path) => ({ path, fromUid })),
      ),
    endBinClashes(paths) {
      const filesOf = (ask: IdentityAsk): readonly string[] => {
        // Of copies that share one identity, the first that was removed has taken it into the Bin.
        if (ask.kind === "which-is-original") return ask.paths.filter((path) => paths?.includes(path));
        const { livePath, binPath } = ask;
        return !paths || paths.includes(livePath) || paths.includes(binPath) ? [livePath] : [];
      };
      const requests = (get().report?.asks ?? []).flatMap((ask) =>
        filesOf(ask).map((path) => ({ path, fromUid: ask.fromUid })),
      );
      return reidentify(ALL_BIN_CLASHES, requests);
    },

    resetForWorld: () => set(NOTHING),
  };
});
resetWithWorld(() => useIdentityReportStore.getState().resetForWorld());

const noUids: ReadonlySet<string> = new Set();
const uidsOfReports = new WeakMap<IdentityReport, ReadonlySet<string>>();

/** The identities that several files claim. */
export function duplicateObjectUids(report: IdentityReport | undefined): ReadonlySet<string> {
  if (!report || report.asks.length === 0) return noUids;
  const known = uidsOfReports.get(report);
  if (known) return known;
  const uids = new Set(report.asks.map((ask) => ask.fromUid));
  uidsOfReports.set(report, uids);
  return uids;
}
