// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";

import type { AgreementStatus } from "../../common/bridge/application.ts";
import type { Devadidov } from "../../common/bridge/devadidov.ts";
import { AgreementDialog } from "./agreement-dialog.tsx";
import { runAgreementGate } from "./agreement.ts";
import { DialogHost } from "../services/dialogs.tsx";

// Plays the agreement gate against a mocked core, with the real dialogs on the page. Each test
// hands in the answers of eulaStatus in order, presses buttons as the dialogs appear and then
// awaits the outcome. The gate runs on meanwhile, so a press first waits for its button.
afterEach(cleanup);

function startGate(...answers: (AgreementStatus | Error)[]) {
  const core = {
    eulaStatus: vi.fn<Devadidov["eulaStatus"]>(async () => {
      const answer = answers.shift();
      // A call beyond the list fails too. After the first call the gate does not catch this, so
      // asking too often rejects the outcome instead of looping.
      if (!answer || answer instanceof Error) throw answer ?? new Error("asked too often");
      return answer;
    }),
    eulaAccept: vi.fn<Devadidov["eulaAccept"]>(async (version) => version === "new"),
    eulaDecline: vi.fn<Devadidov["eulaDecline"]>(async () => undefined),
    cameToLife: vi.fn<Devadidov["cameToLife"]>(async () => undefined),
  };
  render(
    <>
      <AgreementDialog />
      <DialogHost />
    </>,
  );
  // The outcome is handed back still pending, since it may settle only after buttons are pressed.
  return { core, outcome: runAgreementGate(core) };
}
const press = async (name: string) => fireEvent.click(await screen.findByRole("button", { name }));
const required = (version: string): AgreementStatus => ({
  state: "required",
  version,
  text: `The ${version} text`,
});

test("lets people to their worlds when the question cannot be put", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  expect(await startGate(new Error("no answer")).outcome).toBe("not-needed");
  warn.mockRestore();
});

test("shows the new text when it changed while the old one was read, and counts only that answer", async () => {
  const { core, outcome } = startGate(required("old"), required("new"));
  await screen.findByText("The old text");
  await press("Accept and continue");
  await screen.findByText("The new text");
  await press("Accept and continue");
  expect(await outcome).toBe("accepted");
  // The mock refuses "old", so the gate reads the status again and asks anew with the second
  // answer.
  expect(core.eulaAccept.mock.calls).toEqual([["old"], ["new"]]);
});

test("goes back to the licence, or quits, when the person does not accept", async () => {
  const { core, outcome } = startGate(required("new"));
  await press("I do not accept");
  // Going back leaves the status as it was: the loop puts the same text again without another call
  // to eulaStatus, so one answer is enough here.
  await press("Back to the licence");
  await press("I do not accept");
  expect(core.eulaDecline).not.toHaveBeenCalled();
  await press("Quit Tavro");
  expect(await outcome).toBe("declined");
  expect(core.eulaDecline).toHaveBeenCalledOnce();
});
