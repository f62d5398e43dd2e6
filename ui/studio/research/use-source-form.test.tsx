// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";

import type { PedigreeResult } from "../../../common/ai/proposals/studio-calls.ts";
import { DialogHost } from "../../services/dialogs.tsx";
import { installFakeBridge, type FakeBridge } from "../../store/testing/fake-bridge.ts";
import { SourceEditor } from "./source-editor.tsx";

/**
 * Assigned at the start of the test and uninstalled after it, so a test has to install its bridge
 * before it renders.
 */
let core: FakeBridge;
// Unmounts first, while the bridge that the components call is still there.
afterEach(() => {
  cleanup();
  core.uninstall();
});

/**
 * Waits for the button, since those of the dialog appear only after an earlier click has been
 * handled.
 */
const press = async (name: string) => fireEvent.click(await screen.findByRole("button", { name }));
/**
 * Matches the start of the label, so further words in it do no harm. The name goes into the
 * pattern unescaped.
 */
const field = (name: string) => screen.getByLabelText<HTMLInputElement>(new RegExp(`^${name}`));
const type = (name: string, value: string) => fireEvent.change(field(name), { target: { value } });

test("a proposal for a fetched text is not filled in once another address is there; a pasted one may get its address", async () => {
  core = installFakeBridge();
  core.answer("scrapersScrapeUrl", () => async (canonical_url) => ({
    ok: true,
    site: "gutenberg",
    rawText: "Once there was a mill.",
    metadata: { canonical_url, suggested_id: "mill", suggested_type: "primary", license_uncertain: false },
  }));
  // Holds the resolver of the latest request. Each press of the propose button replaces it, so the
  // press must come before the answer.
  let answer = (_result: PedigreeResult) => {};
  core.answer("pedigreePropose", () => () => new Promise((resolve) => (answer = resolve)));
  render(
    <>
      <SourceEditor source={undefined} text={null} onClose={() => {}} />
      <DialogHost />
    </>,
  );

  // This text was pasted, so nothing has been fetched yet and the late proposal is accepted
  // although the address changed.
  type("Text", "A tale of a weir.");
  await press("Propose a pedigree");
  type("Web address", "https://library.test/weir");
  answer({ ok: true, proposal: { era: "1700" } });
  await screen.findByText(/proposal is filled in/);
  expect(field("Era").value).toBe("1700");

  // What one has typed as the text is not replaced unasked.
  await press("Fetch the text");
  // Declining ends the attempt before anything is scraped.
  await press("Keep mine");
  expect(field("Text").value).toBe("A tale of a weir.");
  await press("Fetch the text");
  await press("Replace it");
  await screen.findByText(/The text is here/);
  await press("Propose a pedigree");
  type("Web address", "https://library.test/ford");
  answer({ ok: true, proposal: { era: "1898" } });
  await screen.findByText("You changed the address, so no proposal was filled in.");
  // Still the era of the first proposal, as 1898 was dropped.
  expect(field("Era").value).toBe("1700");
});
