/** Saving a manuscript or a screenplay outside the world, and opening a script from there. */
import { basename, join } from "node:path";

import { documentCalls as calls } from "../../common/bridge/documents.ts";
import {
  MANUSCRIPT_FORMATS,
  TEXT_FORMATS,
  type ManuscriptFormat,
  type ManuscriptSaveOutcome,
  type ManuscriptSaveRequest,
} from "../../common/documents/manuscripts.ts";
import { hasText, isMapping, isOneOf, messageOf } from "../../common/unknown-values.ts";
import type { Dialogs, MessageSender, Windows } from "../../runtime/index.ts";
import { testSwitch } from "../base/development-switches.ts";
import {
  readFountainFile,
  safeManuscriptFileName,
  saveManuscriptFile,
} from "../documents/manuscript/manuscript-files.ts";
import { htmlToPdf, inlineScriptFonts, scriptFontCss } from "../documents/manuscript/print-to-pdf.ts";
import type { BridgeRegistry } from "./registry.ts";

export interface ManuscriptChannelServices {
  dialogs: Pick<Dialogs, "showOpen" | "showSave">;
  windows: Pick<Windows, "printToPdf">;
  worldRoot: () => string | null;
  /** Where the script font is looked for, in this order. */
  fontDirs: readonly string[];
}

const CANCELLED = { ok: false, reason: "cancelled" } as const;
const badRequest = (message: string): ManuscriptSaveOutcome => ({
  ok: false,
  reason: "bad-request",
  message,
});

export function registerManuscriptExportIpc(
  registry: BridgeRegistry,
  { dialogs, windows, worldRoot, fontDirs }: ManuscriptChannelServices,
): void {
  // Settles the target for both the plain save and the PDF. The suggested name comes from the page
  // as an unknown value, so it goes through safeManuscriptFileName before anything is built on it.
  // With the folder switch set no dialog is shown; both callers take a falsy result as a cancel.
  async function chooseTarget(
    sender: MessageSender,
    suggested: unknown,
    format: ManuscriptFormat,
  ): Promise<string | null> {
    const name = safeManuscriptFileName(suggested, format);
    const folder = testSwitch("DEVADIDOV_MANUSCRIPT_EXPORT_DIR");
    // Only the last part of the name is joined on, so the file lands directly in the folder:
    // x/y.pdf would end up there as y.pdf.
    if (hasText(folder)) return join(folder, basename(name));
    const { label, extension } = MANUSCRIPT_FORMATS[format];
    const filters = [{ name: label, extensions: [extension] }];
    return dialogs.showSave({ title: "Export the manuscript", proposedPath: name, filters }, sender.window);
  }

  registry.handleFrom(calls.manuscriptSave, async (sender, payload) => {
    const problem = manuscriptPayloadProblem(payload);
    if (problem !== null) return badRequest(problem);
    // The cast leans on the check above, which covers format and data only; filename is still
    // unjudged and is dealt with in chooseTarget.
    const { filename, format, data } = payload as ManuscriptSaveRequest;
    const target = await chooseTarget(sender, filename, format);
    return target ? saveManuscriptFile(worldRoot(), target, data) : CANCELLED;
  });

  // PDF exports under way, keyed by controller and not by window, since one window may have
  // several running at once.
  const printing = new Map<AbortController, MessageSender["window"]>();

  registry.handleFrom(calls.manuscriptSavePdf, async (sender, payload): Promise<ManuscriptSaveOutcome> => {
    const { html, filename, scriptFonts } = isMapping(payload) ? payload : {};
    if (!hasText(html)) return badRequest("no page to print");
    const stop = new AbortController();
    // Entered before the dialog opens, so a stop that comes while the user is still choosing marks
    // the signal that htmlToPdf is handed later.
    printing.set(stop, sender.window);
    try {
      const target = await chooseTarget(sender, filename, "pdf");
      if (!target) return CANCELLED;
      const page = scriptFonts === true ? inlineScriptFonts(html, await scriptFontCss(fontDirs)) : html;
      const pdf = await htmlToPdf(windows, page, stop.signal);
      // The await keeps a failed save inside this try; a bare return would let the rejection pass
      // the catch and would drop the entry before the write had ended.
      return await saveManuscriptFile(worldRoot(), target, pdf);
    } catch (error) {
      // The signal decides, not the kind of error: whatever fails after a stop is told as
      // cancelled, and print-failed is kept for the rest.
      return stop.signal.aborted
        ? CANCELLED
        : { ok: false, reason: "print-failed", message: messageOf(error) };
    } finally {
      printing.delete(stop);
    }
  });

  registry.handleFrom(calls.manuscriptStopPdf, (sender) => {
    // Stops every export of the asking window and leaves those of other windows running.
    for (const [stop, window] of printing) if (window === sender.window) stop.abort();
  });

  registry.handleFrom(calls.manuscriptOpenFountain, async (sender) => {
    const preset = testSwitch("DEVADIDOV_FOUNTAIN_IMPORT_PATH");
    if (hasText(preset)) return readFountainFile(preset);
    const filters = [
      { name: "Fountain", extensions: ["fountain", "spmd", "txt"] },
      { name: "All files", extensions: ["*"] },
    ];
    const [path] = await dialogs.showOpen(
      { title: "Open a Fountain script", choose: "file", filters },
      sender.window,
    );
    return path ? readFountainFile(path) : CANCELLED;
  });
}

/**
 * Gives the first problem found, or null when the payload may be saved. Only own keys count as
 * formats, so "toString" is unknown although objects inherit it. Empty text passes, while zero
 * bytes do not.
 */
function manuscriptPayloadProblem(payload: unknown): string | null {
  if (!isMapping(payload)) return "nothing to save";
  const { format, data } = payload;
  if (typeof format !== "string" || !Object.hasOwn(MANUSCRIPT_FORMATS, format)) return "unknown format";
  if (isOneOf(TEXT_FORMATS, format)) return typeof data === "string" ? null : "a plain text file needs text";
  return data instanceof Uint8Array && data.length > 0 ? null : "a file needs bytes";
}
