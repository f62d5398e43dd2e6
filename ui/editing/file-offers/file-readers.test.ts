import { utils, write } from "@e965/xlsx";
import { afterEach, expect, test, vi } from "vitest";

import { docx } from "../../../test/word-file.ts";
import { parseCsvText } from "./csv-table.ts";
import { parseDocx } from "./document-text.ts";
import { parseXlsx } from "./xlsx-table.ts";

afterEach(() => vi.restoreAllMocks());

test.each<[string, string, string[], Record<string, string>[]]>([
  [
    "rows that are too short, too long or blank",
    " Name , Region \n\n  \nOda,North\nTam\nUrsa,South,left over\n",
    ["Name", "Region"],
    [{ Name: "Oda", Region: "North" }, { Name: "Tam" }, { Name: "Ursa", Region: "South" }],
  ],
  [
    "quoted cells",
    'Name,Note\n"Sallow, Oda","says ""no""\ntwice"\n',
    ["Name", "Note"],
    [{ Name: "Sallow, Oda", Note: 'says "no"\ntwice' }],
  ],
  [
    "semicolons, as many countries write them",
    "Name;Price\nBell;1,50\n",
    ["Name", "Price"],
    [{ Name: "Bell", Price: "1,50" }],
  ],
  [
    "a list in one column",
    "Name\nOda; the elder\nTam; the younger\n",
    ["Name"],
    [{ Name: "Oda; the elder" }, { Name: "Tam; the younger" }],
  ],
])("reads a CSV file with %s", (_what, text, columns, rows) => {
  expect(parseCsvText(text)).toEqual({ ok: true, content: { columns, rows } });
});

test("a CSV file without a header is refused", () => {
  expect(parseCsvText(" \n\n")).toEqual({
    ok: false,
    error: "We couldn't find any columns in this file. A CSV needs a first row that names each column.",
  });
});

function workbook(cells: unknown[][]): Uint8Array {
  const sheet = utils.aoa_to_sheet(cells);
  const book = { SheetNames: ["People"], Sheets: { People: sheet } };
  return new Uint8Array(write(book, { type: "array", bookType: "xlsx" }) as ArrayBuffer);
}

test("reads the first sheet of a workbook as text", async () => {
  const bytes = workbook([[" Name ", "Name", "Age"], ["Oda", "Sallow", 41], ["", " ", null], ["Tam"]]);
  expect(await parseXlsx(bytes)).toEqual({
    ok: true,
    content: {
      columns: ["Name", "Name_1", "Age"],
      rows: [
        { Name: "Oda", Name_1: "Sallow", Age: "41" },
        { Name: "Tam", Name_1: "", Age: "" },
      ],
    },
  });
});

test("refuses a workbook that is empty or none", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const damaged = "We couldn't read this spreadsheet. It might be a damaged or unsupported file.";
  expect(await parseXlsx(new TextEncoder().encode("Name,Age"))).toEqual({ ok: false, error: damaged });
  expect(await parseXlsx(workbook([["Name"]]).slice(0, 200))).toEqual({ ok: false, error: damaged });
  expect(await parseXlsx(workbook([]))).toMatchObject({ error: expect.stringContaining("any columns") });
});

test("reads the text of a document, and says when there is none", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  expect(await parseDocx(docx(["It rang.", "Once."]))).toEqual({ ok: true, content: "It rang.\n\nOnce." });
  expect(await parseDocx(docx([" ", ""]))).toEqual({
    ok: false,
    error: "This document appears to be empty.",
  });
  expect(await parseDocx(new Uint8Array([1, 2, 3]))).toMatchObject({
    ok: false,
    error: expect.stringContaining("damaged"),
  });
});
