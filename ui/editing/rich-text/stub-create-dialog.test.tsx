// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterEach, beforeEach, expect, test } from "vitest";

import { resetWorldStores } from "../../store/world-reset.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { installFakeBridge, type FakeBridge } from "../../store/testing/fake-bridge.ts";
import { StubCreateDialog } from "./stub-create-dialog.tsx";

let core: FakeBridge;
beforeEach(async () => {
  core = installFakeBridge({ entries: [{ type: "character", fields: { id: "anna", name: "Anna" } }] });
  await useWorldStore.getState().loadInto(core.settings.doverodizPath!);
});
// The dialog is unmounted first, so that closing the world and resetting the stores do not render
// it again.
afterEach(async () => {
  cleanup();
  await useWorldStore.getState().closeWorld();
  resetWorldStores();
});

// “Анна” has no Latin letters, so the type stands in and the file is `character`. “Low Tongue”
// gives `low-tongue`: no entry has it, but words are still kept under it, so the file becomes
// `low-tongue-2`.
test.each([
  ["in another alphabet", "character", "Анна", "character"],
  ["that a deleted language had, whose words are still there", "language", "Low Tongue", "low-tongue-2"],
])("a name %s gets a free file name", async (_which, type, name, fileName) => {
  core.answer("listVocabulary", () => async (id) => (id === "low-tongue" ? [{ id: "sea" } as never] : []));
  render(
    <StubCreateDialog initialName={name} defaultType={type} onDismiss={() => {}} onCreated={() => {}} />,
  );
  // The button makes the entry under the id that the dialog holds at that moment, so the test
  // waits for the expected path first.
  await screen.findByText(new RegExp(`${fileName}\\.md$`));
  fireEvent.click(screen.getByRole("button", { name: "Make the entry" }));
  await waitFor(() => expect(core.file(type, fileName)?.frontmatter).toMatchObject({ name }));
});
