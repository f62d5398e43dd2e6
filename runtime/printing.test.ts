import { expect, test } from "vitest";

import { printToPdf } from "./printing.ts";

test("a browser that was removed since the start is named, not a system's error", async () => {
  const options = { executable: "/nowhere/browser" } as Parameters<typeof printToPdf>[0];
  await expect(printToPdf(options, "<p>", {})).rejects.toThrow("no longer at /nowhere/browser");
});
