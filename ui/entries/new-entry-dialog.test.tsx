// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";

import { installFakeBridge, type FakeBridge } from "../store/testing/fake-bridge.ts";
import { NewEntryDialog } from "./new-entry-dialog.tsx";

/**
 * Kept outside the test so that the clean-up can reach it even when an expectation fails.
 */
let core: FakeBridge;
afterEach(() => {
  // The dialog is unmounted first, while the bridge it calls is still installed.
  cleanup();
  core.uninstall();
});

test("a new language is offered a file name of its own where a deleted one left its words", async () => {
  core = installFakeBridge();
  // Only “low-tongue” has words left, so the search for a free name settles at “low-tongue-2”.
  core.answer("listVocabulary", () => async (id) => (id === "low-tongue" ? [{ id: "sea" } as never] : []));
  render(<NewEntryDialog type="language" onDismiss={() => {}} onConfirm={() => {}} />);
  fireEvent.change(screen.getByLabelText("Name"), { target: { value: "Low Tongue" } });
  const fileName = screen.getByLabelText("File name");
  // The plain “low-tongue” is suggested first and gives way once the lookup has answered.
  await waitFor(() => expect(fileName).toHaveProperty("value", "low-tongue-2"));

  // A name typed by hand stays as it is, so a warning takes the place of a new suggestion.
  fireEvent.change(fileName, { target: { value: "low-tongue" } });
  await screen.findByText("A deleted language had this file name. The new one gets its words.");
});
