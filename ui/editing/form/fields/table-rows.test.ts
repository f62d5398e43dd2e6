/*
 * Checks that a huge number of fixed rows does not make a table too large to open, and that rows
 * already stored are all shown.
 */
import { expect, test } from "vitest";

import type { DataTableField } from "../../../../common/schemas.ts";
import { shownRows } from "./table-rows.ts";

test("a table of billions of rows can still be opened, and shows all that it holds", () => {
  const field: DataTableField = {
    id: "crew",
    name: "Crew",
    type: "data_table",
    columns: [],
    row_mode: "fixed",
    fixed_rows: 4_000_000_000,
  };
  expect(shownRows(field, []).length).toBeLessThan(10_000);
  // More rows than the limit on added empty ones, which must not cut off what is stored.
  const held = Array.from({ length: 20_000 }, () => ({ name: "Ann" }));
  expect(shownRows(field, held)).toEqual(held);
});
