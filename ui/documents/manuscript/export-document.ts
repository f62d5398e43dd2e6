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

export interface ExportLook {
  titlePage: boolean;
  byline: string;
  pageSize: PageSize;
}

/** With its extension, or the core would take the "5" of "Draft 1.5" for one. A slash would cut the title short. */
function fileName(title: string, format: ManuscriptFormat): string {
  return `${title.replace(/[/\\]/g, " ")}.${MANUSCRIPT_FORMATS[format].extension}`;
}

export async function exportDocument(
  format: ManuscriptFormat,
  plan: ExportPlan,
  look: ExportLook,
): Promise<ManuscriptSaveOutcome> {
  try {
    return await (isScreenplay(plan.document) && !plan.book ? exportScript : exportProse)(format, plan, look);
  } catch (error) {
    return { ok: false, reason: "write-failed", message: messageOf(error) };
  }
}

function exportScript(
  format: ManuscriptFormat,
  { document, nameOf }: ExportPlan,
  { titlePage, pageSize }: ExportLook,
) {
  const title = nameOfDocument(document);
  const options = { title, nameOf, titlePage, pageSize };
  const filename = fileName(title, format);
  if (format === "pdf")
    return bridge().manuscriptSavePdf({
      filename,
      html: scriptPrintHtml(document.body, options),
      scriptFonts: true,
    });
  if (format === "fdx")
    return bridge().manuscriptSave({ filename, format, data: scriptFinalDraftXml(document.body, options) });
  return bridge().manuscriptSave({
    filename,
    format: "fountain",
    data: scriptFountainText(document.body, title, nameOf),
  });
}

async function exportProse(
  format: ManuscriptFormat,
  plan: ExportPlan,
  { pageSize, ...front }: ExportLook,
): Promise<ManuscriptSaveOutcome> {
  const { document, book, chapters, nameOf, isPicture } = plan;
  const manuscript = buildManuscript(document, book, chapters, {
    scope: book ? "book" : "document",
    nameOf,
    isPicture,
    ...front,
  });
  const filename = fileName(manuscript.title, format);
  if (format === "pdf")
    return bridge().manuscriptSavePdf({
      filename,
      html: manuscriptPageHtml(manuscript, markdownForPrint, pageSize),
    });
  if (format === "md")
    return bridge().manuscriptSave({ filename, format, data: manuscriptMarkdown(manuscript) });
  if (format !== "docx")
    return { ok: false, reason: "bad-request", message: "That format is for screenplays." };
  const { wordDocumentBytes } = await import("./word-document.ts");
  return bridge().manuscriptSave({ filename, format, data: await wordDocumentBytes(manuscript, pageSize) });
}
