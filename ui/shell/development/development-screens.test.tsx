// @vitest-environment happy-dom
import { act, fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";

import { pageOnCore, press } from "../../../test/page-on-core.ts";
import { useUiStore } from "../../services/frame-state.ts";

/**
 * The result is the value of a text area, not text in the page, so it has to be read from the
 * field.
 */
const result = () => screen.getByLabelText<HTMLTextAreaElement>("Result").value;

test("a development screen is there, and in Jump to, only while its own switch is on", async () => {
  // Only the switch of the condition screen is on, so the crash screen's address must end at "not
  // found" although its route exists.
  await using tavro = await pageOnCore({ env: { DEVADIDOV_DEV_EXPRESSION_HARNESS: "1" } });
  await tavro.go("/dev/crash");
  await screen.findByTestId("not-found");

  act(() => useUiStore.setState({ commandPaletteOpen: true }));
  fireEvent.change(await screen.findByRole("combobox"), { target: { value: "harness" } });
  const listed = await screen.findByRole("option", { name: /Condition harness/ });
  // The option for the conditions has been found by now, so the list is filled and a missing crash
  // option means something.
  expect(screen.queryByRole("option", { name: /Crash harness/ })).toBeNull();
  fireEvent.click(listed);
  await press("+ Add condition");
  expect(JSON.parse(result())).toHaveProperty("op");
});

test("the other parts work on their own, and the screen that fails shows the crash panel", async () => {
  // Each name becomes a variable, as BROKER becomes DEVADIDOV_DEV_BROKER_HARNESS.
  const parts = ["BROKER", "RICH_TEXT", "ENTRY_GRAPH", "CRASH"];
  await using tavro = await pageOnCore({
    env: Object.fromEntries(parts.map((part) => [`DEVADIDOV_DEV_${part}_HARNESS`, "1"])),
  });
  await tavro.go("/dev/broker");
  await press("Ask for the status");
  await waitFor(() => expect(result()).toContain('"kind"'));

  await tavro.go("/dev/rich-text");
  // The sample text holds **bold**, so a strong element shows that the Markdown was rendered and
  // not just printed.
  await screen.findByText("bold", { selector: "strong" });

  await tavro.go("/dev/entry-graph");
  await press("+ Add node");
  // Compares the named fields only; whatever else the node carries is left open.
  expect(JSON.parse(result())).toMatchObject({ nodes: [{ type: "start" }] });

  // React reports a failed render on the console, and here the failure is wanted. The spy is taken
  // away when the test finishes, also when it fails.
  const logged = vi.spyOn(console, "error").mockImplementation(() => undefined);
  onTestFinished(() => logged.mockRestore());
  await tavro.go("/dev/crash");
  await screen.findByTestId("screen-crash");
});
