import type { FileReading, ParsedTable } from "./parsed-table.ts";

/** What an office program wrote, and what it is read as. */
export interface OfficeReadings {
  spreadsheet: ParsedTable;
  document: string;
}

export interface ToOfficeWorker {
  kind: keyof OfficeReadings;
  bytes: Uint8Array;
}

/** Nobody waits longer for a file of their own. */
const LONGEST_MS = 60_000;

export const tooLarge = (kind: keyof OfficeReadings) =>
  ({
    ok: false,
    error: `This ${kind} is too large for Tavro to read. Divide it into smaller ones.`,
  }) as const;

/** Has a file read by a thread of its own: the window would stand still meanwhile, for good if the file is made for it. */
export async function readApart<Kind extends keyof OfficeReadings>(
  kind: Kind,
  bytes: Uint8Array,
): Promise<FileReading<OfficeReadings[Kind]>> {
  const worker = new Worker(new URL("office-worker.js", document.baseURI));
  try {
    return await new Promise((resolve) => {
      worker.onmessage = ({ data }: MessageEvent<FileReading<OfficeReadings[Kind]>>) => resolve(data);
      // The thread ran out of memory, or out of time.
      worker.onerror = () => resolve(tooLarge(kind));
      setTimeout(() => resolve(tooLarge(kind)), LONGEST_MS);
      worker.postMessage({ kind, bytes } satisfies ToOfficeWorker);
    });
  } finally {
    worker.terminate();
  }
}
