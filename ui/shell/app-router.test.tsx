// @vitest-environment happy-dom
import { screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";

import { pageOnCore } from "../../test/page-on-core.ts";

// Makes the import of the Bin's screen reject, so the route has to fall back on the crash panel.
vi.mock("./bin/bin-screen.tsx", () => Promise.reject(new Error("The file is gone.")));

test("a screen whose code cannot be loaded says so at every visit, and offers a reload", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  await using tavro = await pageOnCore();
  // Two visits, because the panel must come again the second time. Going elsewhere in between must
  // take it away.
  for (const _visit of ["first", "second"]) {
    await tavro.go("/trash");
    await screen.findByRole("button", { name: "Reload Tavro" });
    await tavro.go("/browser");
    expect(screen.queryByTestId("screen-crash")).toBeNull();
  }
});
