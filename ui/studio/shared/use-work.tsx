/** One action at a time, and the line that says how it ended. */
import { useRef, useState } from "react";
import { matchPath, useLocation } from "react-router";

import { mayYetBeSaved } from "../../../common/display-words.ts";
import type { PackSummary } from "../../../common/studio/registry.ts";
import { isText, messageOf, textsOf } from "../../../common/unknown-values.ts";
import { type NoticeKind, sayIfElsewhere } from "../../services/notifications.ts";
import { Button } from "../../widgets/button.tsx";
import { type Severity, SeverityNotice } from "../../widgets/severity-notice.tsx";
import { ShowInFolder } from "../../widgets/show-in-folder.tsx";
import { studioPackRoute } from "../studio-routes.ts";
import { packTitleOf } from "./pack-saves.ts";
import type { Answer } from "./use-answer.ts";

export interface WorkNote {
  text: string;
  severity: Severity;
  undo?: () => void;
  /** The file that it tells of. */
  path?: string;
}

export const failure = (text: string): WorkNote => ({ text, severity: "danger" });

/** `notDone` says what did not happen, which is untrue of a save that may yet be finished. */
export const failureOf = (error: unknown, notDone: string): WorkNote =>
  failure(mayYetBeSaved(error) ? messageOf(error) : notDone);

/** AI runs take minutes, and only the pack's own page shows them, at each of its tabs. */
export function tellOfRun(pack: PackSummary, message: string, kind: NoticeKind = "product"): void {
  const to = studioPackRoute(pack.pack_id);
  const [path = ""] = location.hash.slice(1).split("?");
  if (matchPath(`${to}/:tab?`, path)) return;
  sayIfElsewhere({ kind, message: `${packTitleOf(pack)}: ${message}`, to });
}

export function useWork(opening?: string) {
  const [isBusy, setBusy] = useState(false);
  const isAtWork = useRef(false);
  const [note, setNote] = useState<WorkNote | null>(opening ? { text: opening, severity: "info" } : null);

  /** A text that the work answers tells of its success. What it throws is shown, in the words of `failed` if given. */
  async function run(
    work: () => Promise<WorkNote | string | void>,
    failed = (reason: string) => reason,
  ): Promise<void> {
    if (isAtWork.current) return;
    isAtWork.current = true;
    setBusy(true);
    setNote(null);
    const to = location.hash.slice(1);
    const ending = await work().catch((error: unknown) => failureOf(error, failed(messageOf(error))));
    const said = isText(ending) ? ({ text: ending, severity: "ok" } as const) : ending;
    if (said) {
      setNote(said);
      const kind = said.severity === "ok" || said.severity === "info" ? "product" : "problem";
      sayIfElsewhere({ kind, message: said.text, to });
    }
    isAtWork.current = false;
    setBusy(false);
  }

  return { isBusy, note, setNote, start: (...how: Parameters<typeof run>) => void run(...how) };
}

export type Work = ReturnType<typeof useWork>;

export function WorkNotice({ work: { note, isBusy } }: { work: Work }) {
  if (!note) return null;
  const actions = note.undo ? (
    <Button size="small" disabled={isBusy} onClick={note.undo}>
      Undo
    </Button>
  ) : (
    note.path && <ShowInFolder path={note.path} />
  );
  return (
    <SeverityNotice severity={note.severity} actions={actions} live data-testid="cs-notice">
      {note.text}
    </SeverityNotice>
  );
}

export function ReadProblem({ of }: { of: readonly Pick<Answer<unknown>, "problem" | "reload">[] }) {
  const failed = of.find(({ problem }) => problem !== null);
  if (!failed) return null;
  return (
    <SeverityNotice
      severity="danger"
      actions={
        <Button size="small" onClick={failed.reload}>
          Try again
        </Button>
      }
    >
      {failed.problem}
    </SeverityNotice>
  );
}

/** What the screen before this one has to tell. */
export function useArrivalNote(): string {
  return textsOf(useLocation().state, "importNote").importNote;
}
