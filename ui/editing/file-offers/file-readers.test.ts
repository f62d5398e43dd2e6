/*
 * Checks the readers of CSV files, workbooks and word-processor documents on small files built in
 * memory. CSV text goes straight to `parseCsvText`, while the bytes of office files go to
 * `readOfficeFile` along with their kind. Each reader answers with the content or with a sentence
 * saying why there is none, and the tests compare that answer.
 */
import { utils, write } from "@e965/xlsx";
import { buffer } from "node:stream/consumers";
import { afterEach, expect, test, vi } from "vitest";
import { ZipFile } from "yazl";

import { docx } from "../../../test/word-file.ts";
import { parseCsvText } from "./csv-table.ts";
import { readOfficeFile } from "./office-file.ts";

afterEach(() => vi.restoreAllMocks());

const parseXlsx = (bytes: Uint8Array) => readOfficeFile({ kind: "spreadsheet", bytes });
const parseDocx = (bytes: Uint8Array) => readOfficeFile({ kind: "document", bytes });

// The delimiter is judged by the header first. For "Name;Born, or made" both signs give two
// columns, but the row "Oda;1204" is two wide only with semicolons, so these win by 2 rows to 1.
// In the list in one column no sign parts the header, all score 0, and the comma, first in line,
// leaves the semicolons in the cells.
test.each<[string, string, string[], Record<string, string>[]]>([
  ["the delimiter in a line of its own", "sep=;\r\nName\r\nOda", ["Name"], [{ Name: "Oda" }]],
  [
    "a comma in a column's name between semicolons",
    "Name;Born, or made\nOda;1204",
    ["Name", "Born, or made"],
    [{ Name: "Oda", "Born, or made": "1204" }],
  ],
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
  // Blank lines are skipped, which leaves no named column. `every` is also true of an empty list,
  // so a table without columns is refused the same way.
  expect(parseCsvText(" \n\n")).toEqual({
    ok: false,
    error: "We couldn't find any columns in this file. A CSV needs a first row that names each column.",
  });
});

async function archive(files: Readonly<Record<string, string | Buffer>>): Promise<Uint8Array> {
  const zip = new ZipFile();
  for (const [path, content] of Object.entries(files)) zip.addBuffer(Buffer.from(content), path);
  // Without `end` the output stream would never close, and `buffer` would wait for it forever.
  zip.end();
  return new Uint8Array(await buffer(zip.outputStream));
}

function workbook(cells: unknown[][]): Uint8Array {
  const sheet = utils.aoa_to_sheet(cells);
  const book = { SheetNames: ["People"], Sheets: { People: sheet } };
  return new Uint8Array(write(book, { type: "array", bookType: "xlsx" }) as ArrayBuffer);
}

test("reads the first sheet of a workbook as text", async () => {
  // Covers several rules at once: headers are trimmed, a second "Name" becomes "Name_1", the
  // number 41 becomes text, and the row with only blank cells is dropped.
  const bytes = workbook([[" Name ", "Name", "Age"], ["Oda", "Sallow", 41], ["", " ", null], ["Tam"]]);
  expect(await parseXlsx(bytes)).toEqual({
    ok: true,
    content: {
      columns: ["Name", "Name_1", "Age"],
      rows: [{ Name: "Oda", Name_1: "Sallow", Age: "41" }, { Name: "Tam" }],
    },
  });
});

test("a sheet that reaches to its last possible cell is as large as what is in it", async () => {
  // The row number is what is left of the address without its letters: "A9" gives row 9.
  const cell = (address: string, text: string) =>
    `<row r="${address.replace(/\D/g, "")}"><c r="${address}" t="str"><v>${text}</v></c></row>`;
  const type = "application/vnd.openxmlformats-officedocument.spreadsheetml";
  // The stated range has 16,384 columns and 1,048,576 rows, about 17 billion cells, of which three
  // are filled. The hyperlink spans it as well. Walking through the range cell by cell would not
  // end in reasonable time, so the reader has to go by the cells that exist.
  const bytes = await archive({
    "[Content_Types].xml": `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types"><Override PartName="/xl/workbook.xml" ContentType="${type}.sheet.main+xml"/><Override PartName="/xl/worksheets/sheet1.xml" ContentType="${type}.worksheet+xml"/></Types>`,
    "xl/workbook.xml": `<workbook xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"><sheets><sheet name="People" sheetId="1"/></sheets></workbook>`,
    "xl/worksheets/sheet1.xml": `<worksheet xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"><dimension ref="A1:XFD1048576"/><sheetData>${cell("A1", "Name")}${cell("A9", "Oda")}${cell("XFD1048576", "far")}</sheetData><hyperlinks><hyperlink ref="A1:XFD1048576" location="People!A1"/></hyperlinks></worksheet>`,
  });
  // The last cell stands in a column without a header, which is therefore called by the empty
  // string.
  expect(await parseXlsx(bytes)).toEqual({
    ok: true,
    content: {
      columns: ["Name", ""],
      rows: [{ Name: "Oda" }, { "": "far" }],
    },
  });
});

test("a file that unpacks to hundreds of times its size is not read, however it hides that", async () => {
  // Forty million bytes of one repeated tag pack into less than 200,000, a ratio above 200.
  const bytes = await archive({ "word/document.xml": Buffer.alloc(40_000_000, "<w:p/>") });
  expect(bytes.length).toBeLessThan(200_000);
  // Two bytes in front shift everything, so the offsets noted inside the archive no longer fit.
  const moved = Buffer.concat([Buffer.from("PK"), bytes]);
  const saidToBePlain = Buffer.from(bytes);
  // Bytes 8 and 9 of a ZIP entry's local header hold its compression method, and 0 means stored
  // without compression. `Buffer.from` made a copy, so `bytes` itself stays unchanged.
  saidToBePlain.writeUInt16LE(0, 8);
  for (const file of [bytes, moved, saidToBePlain])
    expect(await parseDocx(file)).toMatchObject({ ok: false, error: expect.stringContaining("too large") });
});

test("refuses a workbook that is empty or none", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const damaged = "We couldn't read this spreadsheet. It might be a damaged or unsupported file.";
  expect(await parseXlsx(new TextEncoder().encode("Name,Age"))).toEqual({ ok: false, error: damaged });
  // A ZIP archive keeps its directory at the end, so the first 200 bytes alone cannot be opened.
  // The empty workbook below does open, and gets the sentence about missing columns instead.
  expect(await parseXlsx(workbook([["Name"]]).slice(0, 200))).toEqual({ ok: false, error: damaged });
  expect(await parseXlsx(workbook([]))).toMatchObject({ error: expect.stringContaining("any columns") });
});

test("reads the text of a document, and says when there is none", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  expect(await parseDocx(docx(["It rang.", "Once."]))).toEqual({ ok: true, content: "It rang.\n\nOnce." });
  // Of the parts between the bars only the first, third and fifth reach the text: "It rang", ",
  // once" and ".".
  expect(await parseDocx(docx(["It rang| for the dead|, once| a year|."]))).toMatchObject({
    content: "It rang, once.",
  });
  // Paragraphs of nothing but blanks leave no text after trimming, which counts as empty and not
  // as damaged.
  expect(await parseDocx(docx([" ", ""]))).toEqual({
    ok: false,
    error: "This document appears to be empty.",
  });
  expect(await parseDocx(new Uint8Array([1, 2, 3]))).toMatchObject({
    ok: false,
    error: expect.stringContaining("damaged"),
  });
});
