/** Builds the file of an export and hands it to the core, which asks where it goes. */
import {
  MANUSCRIPT_FORMATS,
  type ManuscriptFormat,
  type ManuscriptSaveOutcome,
} from "../../../common/documents/manuscripts.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { isScreenplay, nameOfDocument } from "../books.ts";
import type { PageSize } from "../page-sizes.ts";
import { scriptFinalDraftXml } from "../screenplay/final-draft.ts";
import { scriptPrintHtml } from "../screenplay/print-page.ts";
import { scriptFountainText } from "../screenplay/script-export.ts";
import type { ExportPlan } from "./export-plan.ts";
import { manuscriptPageHtml, markdownForPrint } from "./manuscript-page.ts";
import { buildManuscript, manuscriptMarkdown } from "./manuscript.ts";

/**
 * A screenplay's export takes only the title page and the page size from here; the byline is for
 * prose.
 */
export interface ExportLook {
  titlePage: boolean;
  byline: string;
  pageSize: PageSize;
}

/** With its extension, or the core would take the "5" of "Draft 1.5" for one. A slash would cut the title short. */
function fileName(title: string, format: ManuscriptFormat): string {
  return `${title.replace(/[/\\]/g, " ")}.${MANUSCRIPT_FORMATS[format].extension}`;
}

export interface ExportStep {
  words: string;
  /** From 0 to 1. */
  done: number;
}

export interface ExportWatcher {
  onStep: (step: ExportStep) => void;
  signal: AbortSignal;
}

/** Shows the step, lets the window draw, and throws when the person has stopped the export meanwhile. */
type Reach = (words: string, done: number) => Promise<void>;

const PRINTING = "Setting the pages. A long book takes a minute.";
const SAVING = "Saving the file";

/**
 * Failures come back as outcomes and are not thrown, so a caller has one result to look at. The
 * choice of writer and every step run inside the try for that reason.
 */
export async function exportDocument(
  format: ManuscriptFormat,
  plan: ExportPlan,
  look: ExportLook,
  { onStep, signal }: ExportWatcher,
): Promise<ManuscriptSaveOutcome> {
  // The order matters: the step is announced, the timer gives the window a turn to draw it and to
  // take a click on Stop, and only then is the signal looked at. Without the pause a long export
  // would run through with no chance to stop it.
  const reach: Reach = async (words, done) => {
    onStep({ words, done });
    await new Promise((drawn) => setTimeout(drawn, 10));
    signal.throwIfAborted();
  };
  // The signal is looked at only between steps, so the printing that the core is busy with has to
  // be stopped by a call of its own.
  const stopPrinting = () => void bridge().manuscriptStopPdf();
  signal.addEventListener("abort", stopPrinting);
  try {
    await reach("Gathering the text", 0.05);
    // A screenplay exported as part of a whole book takes the prose way with the other chapters.
    const write = isScreenplay(plan.document) && !plan.book ? exportScript : exportProse;
    // The await keeps a rejection inside this try and the abort listener in place until the file
    // is done.
    return await write(format, plan, look, reach);
  } catch (error) {
    // throwIfAborted throws the signal's own reason, so the same object here means a stop and
    // anything else a failure.
    if (error === signal.reason) return { ok: false, reason: "cancelled" };
    return { ok: false, reason: "write-failed", message: messageOf(error) };
  } finally {
    signal.removeEventListener("abort", stopPrinting);
  }
}

async function exportScript(
  format: ManuscriptFormat,
  { document, nameOf }: ExportPlan,
  { titlePage, pageSize }: ExportLook,
  reach: Reach,
): Promise<ManuscriptSaveOutcome> {
  const title = nameOfDocument(document);
  const options = { title, nameOf, titlePage, pageSize };
  const filename = fileName(title, format);
  if (format === "pdf") {
    const html = scriptPrintHtml(document.body, options);
    await reach(PRINTING, 0.6);
    return bridge().manuscriptSavePdf({ filename, html, scriptFonts: true });
  }
  const data =
    format === "fdx"
      ? scriptFinalDraftXml(document.body, options)
      : scriptFountainText(document.body, title, nameOf);
  await reach(SAVING, 0.9);
  // What is neither PDF nor Final Draft is saved as Fountain, matching the data made above.
  return bridge().manuscriptSave({ filename, format: format === "fdx" ? format : "fountain", data });
}

async function exportProse(
  format: ManuscriptFormat,
  plan: ExportPlan,
  { pageSize, ...front }: ExportLook,
  reach: Reach,
): Promise<ManuscriptSaveOutcome> {
  const { document, book, chapters, nameOf, isPicture } = plan;
  const manuscript = buildManuscript(document, book, chapters, {
    scope: book ? "book" : "document",
    nameOf,
    isPicture,
    ...front,
  });
  const filename = fileName(manuscript.title, format);
  const count = manuscript.chapters.length;
  // Chapters fill the bar from 0.1 to 0.6, where printing takes over: after the second of four it
  // stands at 0.35.
  const afterChapter = (done: number) =>
    reach(count === 1 ? "Setting the text" : `Chapter ${done} of ${count}`, 0.1 + (0.5 * done) / count);
  if (format === "pdf") {
    // Each chapter is rendered ahead, with a pause after it, so that progress shows and a stop can
    // take hold. The page then looks the results up by their markdown, which must therefore reach
    // it unchanged. Chapters with the same text share one result.
    const rendered = new Map<string, string>();
    for (const [index, { markdown }] of manuscript.chapters.entries()) {
      rendered.set(markdown, markdownForPrint(markdown));
      await afterChapter(index + 1);
    }
    const html = manuscriptPageHtml(manuscript, (markdown) => rendered.get(markdown)!, pageSize);
    await reach(PRINTING, 0.6);
    return bridge().manuscriptSavePdf({ filename, html });
  }
  // Also narrows the type, so that below only Markdown and Word are left.
  if (format !== "md" && format !== "docx")
    return { ok: false, reason: "bad-request", message: "That format is for screenplays." };
  // The Word writer is loaded only when that format is chosen, and reports its own chapters
  // through afterChapter.
  const data =
    format === "md"
      ? manuscriptMarkdown(manuscript)
      : await (await import("./word-document.ts")).wordDocumentBytes(manuscript, pageSize, afterChapter);
  await reach(SAVING, 0.9);
  return bridge().manuscriptSave({ filename, format, data });
}
