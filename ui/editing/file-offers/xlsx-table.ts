import type { FileReading, ParsedTable } from "./parsed-table.ts";

const UNREADABLE = "We couldn't read this spreadsheet. It might be a damaged or unsupported file.";

/** Reads the first sheet of a workbook, whose first row names the columns. */
export async function parseXlsx(bytes: Uint8Array): Promise<FileReading<ParsedTable>> {
  // The reader would take any text for a sheet; a workbook is a ZIP archive.
  if (bytes[0] !== 0x50 || bytes[1] !== 0x4b) return { ok: false, error: UNREADABLE };
  let cells: string[][];
  try {
    const { read, utils } = await import("@e965/xlsx");
    const { SheetNames, Sheets } = read(bytes, { type: "array" });
    const sheet = Sheets[SheetNames[0] ?? ""];
    if (!sheet) return { ok: false, error: "This spreadsheet has no sheets we can read." };
    cells = utils.sheet_to_json<string[]>(sheet, { header: 1, raw: false, defval: "" });
  } catch (error) {
    console.warn("[devadidov] a spreadsheet could not be read:", error);
    return { ok: false, error: UNREADABLE };
  }
  const [head = [], ...others] = cells;
  if (head.every((name) => name.trim() === "")) {
    return {
      ok: false,
      error: "We couldn't find any columns in this spreadsheet. It needs a first row that names each column.",
    };
  }
  const columns = uniqueNames(head.map((name) => name.trim()));
  const rows = others
    .filter((row) => row.some((cell) => cell.trim() !== ""))
    .map((row) => Object.fromEntries(columns.map((name, index) => [name, row[index] ?? ""])));
  return { ok: true, content: { columns, rows } };
}

/** A name that comes again gets a number, so that no column hides another. */
function uniqueNames(names: readonly string[]): string[] {
  const uses = new Map<string, number>();
  const taken = new Set(names);
  return names.map((name) => {
    let use = uses.get(name) ?? 0;
    let unique = name;
    if (use > 0) {
      while (taken.has(`${name}_${use}`)) use += 1;
      unique = `${name}_${use}`;
    }
    uses.set(name, use + 1);
    taken.add(unique);
    return unique;
  });
}
