/*
 * Shows the first step of an import, where the person chooses what to bring in, or a spinner with
 * a way to cancel while an export is read. Exports of the known tools go through `chooseExport` to
 * the import store, whose step decides which of the two is shown. A spreadsheet takes another
 * path: it is read here, kept in local state and handed to `SpreadsheetToEntries`. Word documents
 * and screenplays only get directions and a link to Documents.
 */
import { useRef, useState, type ReactNode } from "react";

import { decodedText } from "../../../common/decoded-text.ts";
import {
  MIGRATION_TOOL_LABELS,
  MIGRATION_TOOLS,
  type MigrationTool,
} from "../../../common/documents/migration.ts";
import { parseCsvText } from "../../editing/file-offers/csv-table.ts";
import type { FileReading, ParsedTable } from "../../editing/file-offers/parsed-table.ts";
import { SpreadsheetToEntries } from "../../editing/file-offers/spreadsheet-to-entries.tsx";
import { useNewestQuestion } from "../../services/newest-question.ts";
import { Button } from "../../widgets/button.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { chooseExport, startOver, type ImportStep } from "./import-store.ts";

/**
 * As a `Record` over `MigrationTool`, this fails to type-check when a tool is added without its
 * directions.
 */
const HOW_TO: Record<MigrationTool, string> = {
  obsidian:
    "Choose the folder of your vault or of any notes in Markdown or plain text, or a zip of it. Properties, links and pictures come along.",
  notion: "In Notion, export as “Markdown & CSV” with subpages, and choose the zip as you downloaded it.",
  "world-anvil":
    "Export your world there and choose the zip or JSON file. Secrets and private articles stay hidden.",
};

export function SourceChoice({ step }: { step: Extract<ImportStep, { kind: "choosing" | "reading" }> }) {
  if (step.kind === "reading") {
    return (
      <div className="hvk-actions" role="status">
        <Spinner />
        {`Reading your ${MIGRATION_TOOL_LABELS[step.tool]} export…`}
        <Button look="quiet" onClick={startOver}>
          Cancel
        </Button>
      </div>
    );
  }
  return (
    <>
      {step.problem !== undefined && (
        <SeverityNotice severity="warn" live>
          {step.problem}
        </SeverityNotice>
      )}
      {MIGRATION_TOOLS.map((tool) => (
        <Source key={tool} name={MIGRATION_TOOL_LABELS[tool]} howTo={HOW_TO[tool]}>
          <Button icon="folder-open" look="quiet" onClick={() => void chooseExport(tool, "folder")}>
            Choose a folder…
          </Button>
          <Button icon="file-up" onClick={() => void chooseExport(tool, "file")}>
            Choose a file…
          </Button>
        </Source>
      ))}
      <Spreadsheet />
      <Source
        name="Word document"
        howTo="Copy its text, and paste it into a new document or any entry. Headings, lists and tables come along."
      >
        <LinkButton icon="scroll-text" href="#/documents">
          Open Documents
        </LinkButton>
      </Source>
      <Source
        name="Screenplay"
        howTo="Save it as Fountain in the program that you wrote it in, and open that file in Documents."
      >
        <LinkButton icon="clapperboard" href="#/documents">
          Open Documents
        </LinkButton>
      </Source>
    </>
  );
}

function Source({ name, howTo, children }: { name: string; howTo: string; children: ReactNode }) {
  return (
    <section className="import-source" aria-label={name}>
      <div>
        <h2>{name}</h2>
        <p className="hvk-note">{howTo}</p>
      </div>
      <div className="hvk-actions">{children}</div>
    </section>
  );
}

/**
 * The file input is hidden and the button clicks it through the ref. What was read stays in this
 * component, apart from the import store, and is lost when it unmounts, as it does while an export
 * is being read.
 */
function Spreadsheet() {
  const input = useRef<HTMLInputElement>(null);
  // The key is new for each file read, so React mounts `SpreadsheetToEntries` afresh and nothing
  // set for the former table carries over to the next.
  const [read, setRead] = useState<{ key: string; reading: FileReading<ParsedTable> } | null>(null);
  const ask = useNewestQuestion();
  async function take(file: File | undefined): Promise<void> {
    // No file was chosen, so the former table or error stays.
    if (!file) return;
    // Asked before the reading starts, so that a large file that was chosen first and finishes
    // last does not replace the one chosen after it.
    const isWanted = ask();
    // Whatever throws, be it reading the bytes, loading the Excel reader or parsing, becomes a
    // failed reading like those the parsers return, and is shown in the same notice.
    const reading = await readSpreadsheet(file).catch(
      () => ({ ok: false, error: "This spreadsheet could not be read." }) as const,
    );
    if (isWanted()) setRead({ key: crypto.randomUUID(), reading });
  }
  return (
    <>
      <Source
        name="Spreadsheet"
        howTo="A CSV or Excel file whose first row names the columns. Each further row becomes a draft entry."
      >
        <Button icon="file-up" onClick={() => input.current?.click()}>
          Choose a file…
        </Button>
        <input
          ref={input}
          hidden
          type="file"
          accept=".csv,.xlsx"
          onChange={({ target }) => {
            void take(target.files?.[0]);
            // An input reports no change when the same file is chosen twice. Emptying it lets a
            // person correct a file and choose it again. The `File` is already in the hands of
            // `take`.
            target.value = "";
          }}
        />
      </Source>
      {read?.reading.ok === true && <SpreadsheetToEntries key={read.key} table={read.reading.content} />}
      {read?.reading.ok === false && (
        <SeverityNotice severity="warn" live>
          {read.reading.error}
        </SeverityNotice>
      )}
    </>
  );
}

async function readSpreadsheet(file: File): Promise<FileReading<ParsedTable>> {
  const bytes = new Uint8Array(await file.arrayBuffer());
  // The name alone decides: "Prices.XLSX" is read as Excel, and whatever does not end in .xlsx as
  // CSV text.
  if (!/\.xlsx$/i.test(file.name)) return parseCsvText(decodedText(bytes));
  // Loaded on demand, so the Excel reader costs nothing until such a file is chosen.
  const { parseXlsx } = await import("../../editing/file-offers/xlsx-table.ts");
  return parseXlsx(bytes);
}
