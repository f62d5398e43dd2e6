import { useMemo, useState } from "react";

import type { ManuscriptFormat, ManuscriptSaveOutcome } from "../../../common/documents/manuscripts.ts";
import { isOneOf } from "../../../common/unknown-values.ts";
import type { SpoilerThreshold } from "../../store/rules/spoilers.ts";
import { textOrEmpty } from "../../store/rules/stored-values.ts";
import { isScreenplay } from "../books.ts";
import { pageSizeOf } from "../page-sizes.ts";
import { recall, remember } from "../remembered.ts";
import { exportDocument, type ExportLook } from "./export-document.ts";
import { exportableBook, planExport, type ExportSource } from "./export-plan.ts";

const PROSE_FORMATS = ["docx", "pdf", "md"] as const;
const SCREENPLAY_FORMATS = ["pdf", "fdx", "fountain"] as const;

interface ExportChoices extends ExportLook {
  format: ManuscriptFormat;
  scope: "document" | "book";
  threshold: SpoilerThreshold;
}

export function useExportPanel(source: ExportSource) {
  const isScript = isScreenplay(source.document);
  const formats: readonly ManuscriptFormat[] = isScript ? SCREENPLAY_FORMATS : PROSE_FORMATS;
  const key = isScript ? "halvek.desk.screenplay-export" : "halvek.desk.manuscript-export";
  const book = useMemo(() => exportableBook(source), [source]);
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
  const [progress, setProgress] = useState<ManuscriptSaveOutcome | "busy" | null>(null);
  const { scope, threshold } = choices;
  const plan = useMemo(() => planExport(source, scope, threshold), [source, scope, threshold]);

  return {
    isScript,
    formats,
    book,
    choices,
    plan,
    isBusy: progress === "busy",
    outcome: progress === "busy" ? null : progress,
    choose(change: Partial<ExportChoices>) {
      setChoices({ ...choices, ...change });
      setProgress((now) => (now === "busy" ? now : null));
    },
    async run() {
      const { format, titlePage, byline, pageSize } = choices;
      setProgress("busy");
      remember(localStorage, key, { format, titlePage, byline, pageSize });
      // The button shows that it is at work before the building begins.
      await new Promise((drawn) => setTimeout(drawn, 20));
      setProgress(await exportDocument(format, plan, { titlePage, byline, pageSize }));
    },
  };
}
