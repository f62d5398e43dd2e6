/*
 * Offers to read the CSV or XLSX file behind an entry, and once it is read shows the form that
 * makes entries of its rows. The hook keeps the state: the offer's button starts it, it passes the
 * entry's path to readSpreadsheet, and what comes back is either a table for the form or a
 * sentence shown as the problem. Nothing is read before the button is used.
 */
import { decodedText } from "../../../common/decoded-text.ts";
import { bridge } from "../../bridge/devadidov.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { fileExtension } from "../assets/asset-kinds.ts";
import { FileOffer } from "./file-offer.tsx";
import type { FileReading, ParsedTable } from "./parsed-table.ts";
import { SpreadsheetToEntries } from "./spreadsheet-to-entries.tsx";
import { entryFileName, useFileReading } from "./use-file-reading.ts";

/** On the page of a spreadsheet: offers to make an entry of each row. */
export function SpreadsheetOffer({ entry }: { entry: AnyEntry }) {
  const { state, start } = useFileReading(
    entry,
    "This spreadsheet could not be found on disk.",
    readSpreadsheet,
  );
  // Has to stay below the hook, which React needs to run on every render.
  if (![".csv", ".xlsx"].includes(fileExtension(entryFileName(entry)))) return null;
  return (
    <FileOffer
      title="Turn this spreadsheet into entries?"
      description="Each row can become a draft entry you can flesh out later. This is optional - you can leave the file as it is."
      action="Turn it into entries"
      busyLabel="Reading..."
      isBusy={state.kind === "reading"}
      problem={state.kind === "idle" ? state.problem : null}
      onStart={start}
      data-testid="spreadsheet-offer"
    >
      {state.kind === "read" && <SpreadsheetToEntries table={state.content} />}
    </FileOffer>
  );
}

const UNREADABLE = { ok: false, error: "This spreadsheet could not be read." } as const;

/** The readers are large, and few evenings need them. */
async function readSpreadsheet(path: string): Promise<FileReading<ParsedTable>> {
  const bytes = await bridge().readAttachmentBytes(path);
  if (bytes === null) return UNREADABLE;
  // Workbooks are parsed in a worker, CSV text right here in the window.
  if (fileExtension(path) === ".xlsx") {
    const { parseXlsx } = await import("./xlsx-table.ts");
    return parseXlsx(bytes);
  }
  const { parseCsvText } = await import("./csv-table.ts");
  return parseCsvText(decodedText(bytes));
}
