/*
 * Holds the choices of the export panel, plans the export from them and runs it. A changed source,
 * scope or spoiler level gives a new plan, and a run hands the plan of its moment to the exporter,
 * whose steps and outcome come back as state. Runs are also kept in a set outside the component,
 * so they outlive the panel and can be aborted when the world changes. An outcome that finds the
 * panel gone becomes a notification.
 */
import { useEffect, useMemo, useRef, useState } from "react";

import { withReason } from "../../../common/display-words.ts";
import type { ManuscriptFormat, ManuscriptSaveOutcome } from "../../../common/documents/manuscripts.ts";
import { isOneOf, textOrEmpty } from "../../../common/unknown-values.ts";
import { asLongRun } from "../../services/long-runs.ts";
import { useNotificationStore } from "../../services/notifications.ts";
import { deskRoute } from "../../store/entry-route.ts";
import type { SpoilerThreshold } from "../../store/rules/spoilers.ts";
import { resetWithWorld } from "../../store/world-reset.ts";
import { isScreenplay, nameOfDocument } from "../books.ts";
import { pageSizeOf } from "../page-sizes.ts";
import { recall, remember } from "../remembered.ts";
import { exportDocument, type ExportLook, type ExportStep } from "./export-document.ts";
import { exportableBook, planExport, type ExportPlan, type ExportSource } from "./export-plan.ts";

/**
 * The first of each list is the default when no format, or one from outside the list, was
 * remembered.
 */
const PROSE_FORMATS = ["docx", "pdf", "md"] as const;
const SCREENPLAY_FORMATS = ["pdf", "fdx", "fountain"] as const;

const EXPORT = { name: "The export of a document", remedy: "Export it again to get the file." };

interface ExportChoices extends ExportLook {
  format: ManuscriptFormat;
  scope: "document" | "book";
  threshold: SpoilerThreshold;
}

/**
 * A failed export, or one where no place was chosen, is "ended" too; "stopped" is kept for an
 * aborted run that left no file.
 */
type ExportState =
  | { kind: "choosing" }
  | { kind: "working"; step: ExportStep }
  | { kind: "stopped" }
  | { kind: "ended"; outcome: ManuscriptSaveOutcome };

/** They go on when their desk is left. */
const underWay = new Set<AbortController>();
// The pictures would come from whichever world is open by then.
resetWithWorld(() => underWay.forEach((run) => run.abort()));

export function useExportPanel(source: ExportSource) {
  const isScript = isScreenplay(source.document);
  const formats: readonly ManuscriptFormat[] = isScript ? SCREENPLAY_FORMATS : PROSE_FORMATS;
  // Two keys, so that a screenplay's format and page do not overwrite those of prose.
  const key = isScript ? "halvek.desk.screenplay-export" : "halvek.desk.manuscript-export";
  const book = useMemo(() => exportableBook(source), [source]);
  // Worked out once, when the panel mounts; a later source does not reset it. A document that is
  // itself the book starts with the whole book, a chapter with itself alone.
  const [choices, setChoices] = useState((): ExportChoices => {
    const last = recall(localStorage, key);
    return {
      format: isOneOf(formats, last["format"]) ? last["format"] : formats[0]!,
      titlePage: last["titlePage"] !== false,
      byline: textOrEmpty(last["byline"]),
      // A screenplay's page is its own: the desk has drawn the page breaks by it.
      pageSize: pageSizeOf(isScript ? source.document.entry["page_size"] : (last["pageSize"] ?? "a4")),
      scope: book === source.document ? "book" : "document",
      // Never remembered: secrets leave only when the person says so this time.
      threshold: "public",
    };
  });
  const [state, setState] = useState<ExportState>({ kind: "choosing" });
  const running = useRef<AbortController | null>(null);
  // A ref, because a run that is still waiting must see the present value, not that of the render
  // it began in.
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => void (isShown.current = false);
  }, []);
  const { scope, threshold } = choices;
  const plan = useMemo(() => planExport(source, scope, threshold), [source, scope, threshold]);

  return {
    isScript,
    formats,
    book,
    choices,
    plan,
    state,
    // This just gives the signal; the state changes when the exporter returns.
    stop: () => running.current?.abort(),
    choose(change: Partial<ExportChoices>) {
      setChoices({ ...choices, ...change });
      // A change during a run is kept for the next one. The run goes on with the plan and look it
      // started with.
      setState((now) => (now.kind === "working" ? now : { kind: "choosing" }));
    },
    async run() {
      const { format, titlePage, byline, pageSize } = choices;
      // Stored before the work begins, so the choices last even if the export fails or is stopped.
      remember(localStorage, key, { format, titlePage, byline, pageSize });
      const run = (running.current = new AbortController());
      const { signal } = run;
      const onStep = (step: ExportStep) => setState({ kind: "working", step });
      const look = { titlePage, byline, pageSize };
      underWay.add(run);
      const outcome = await asLongRun(EXPORT, () => exportDocument(format, plan, look, { onStep, signal }));
      underWay.delete(run);
      if (!isShown.current) tellOutcome(plan, outcome);
      // A Stop that came too late must not deny a file that is there.
      setState(signal.aborted && !outcome.ok ? { kind: "stopped" } : { kind: "ended", outcome });
    },
  };
}

/** For whoever has left the desk. Nobody needs to hear that they chose no place. */
function tellOutcome({ document }: ExportPlan, outcome: ManuscriptSaveOutcome): void {
  if (!outcome.ok && outcome.reason === "cancelled") return;
  // The plan's document is the book when a book was exported, so the message names the book and
  // leads there.
  const name = `“${nameOfDocument(document)}”`;
  useNotificationStore.getState().push({
    kind: outcome.ok ? "product" : "problem",
    message: outcome.ok
      ? `${name} was exported to ${outcome.path}`
      : withReason(`${name} was not exported.`, outcome.message),
    to: deskRoute(document.entry.id),
  });
}
