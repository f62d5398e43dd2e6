// @vitest-environment happy-dom
import { fireEvent, screen } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore, press } from "../../../test/page-on-core.ts";

// Pasting 300 lines into the one empty row replaces it, so 300 rows stand in the form: 100 are
// drawn and 200 are announced.
test("hundreds of pasted values are all there, and only as many are drawn as somebody can read", async () => {
  await using tavro = await pageOnCore({ route: "/schemas?tab=enums" });
  await press("New pick list");
  fireEvent.change(await screen.findByLabelText("Name"), { target: { value: "Birds" } });
  await press("Add a value");
  const birds = Array.from({ length: 300 }, (_, at) => `Bird ${at}`).join("\n");
  fireEvent.paste(screen.getByLabelText("Value 1"), { clipboardData: { getData: () => birds } });
  await screen.findByText(/^200 more rows/);
  expect(screen.queryByLabelText("Value 101")).toBeNull();

  // The new row goes behind the drawn ones, at index 100, not behind Bird 299. That is why Gull
  // comes before it in the saved file.
  await press("Add a value");
  await expect.poll(() => document.activeElement).toBe(screen.getByLabelText("Value 101"));
  fireEvent.change(screen.getByLabelText("Value 101"), { target: { value: "Gull" } });
  await press("Save");
  // Until the file exists the read fails and counts as empty text, so polling goes on.
  await expect.poll(() => tavro.read("_enums/birds.yaml").catch(() => "")).toMatch(/Gull[^]*Bird 299/);
});
