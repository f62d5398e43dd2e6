// @vitest-environment happy-dom
import { createEvent, cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import {
  alertDialog,
  choiceDialog,
  confirmDialog,
  DialogHost,
  promptDialog,
  useDialogsStore,
} from "./dialogs.tsx";

beforeEach(() => {
  // The store outlives each test. A question left in it would stay active and make the next test's
  // question wait unseen.
  useDialogsStore.setState({ active: null, waiting: [] });
  render(<DialogHost />);
});
afterEach(cleanup);

/**
 * The click carries no detail, so it counts as 0, unlike the numbered presses of the double-press
 * test.
 */
const press = async (label: string) => fireEvent.click(await screen.findByRole("button", { name: label }));
const escape = async () => fireEvent.keyDown(await screen.findByTestId("app-dialog"), { key: "Escape" });

test("a question asked while another is open waits for its turn, and both callers get their answer", async () => {
  const first = confirmDialog("Move it?", { okLabel: "Move" });
  const second = confirmDialog("Delete it?", { okLabel: "Delete", danger: true });
  expect(screen.queryByText("Delete it?")).toBeNull();
  // Answering dismisses first and settles after, so the waiting question is already active when
  // the first promise resolves.
  await press("Move");
  await expect(first).resolves.toBe(true);
  await press("Not now");
  await expect(second).resolves.toBe(false);
  // With nothing waiting, dismissing falls back to null.
  expect(useDialogsStore.getState().active).toBeNull();
});

test("a second press answers no question that the first one brought up, however slow the machine is", async () => {
  // Taken before either question exists, so an event with this time is older than the dialog it
  // lands on.
  const beforeThem = performance.now();
  const answers = [confirmDialog("Move it?"), confirmDialog("Delete it?")];
  fireEvent.click(await screen.findByRole("button", { name: "Continue" }), { detail: 1 });
  // Both questions have a button named Continue; waiting for the second message makes sure the
  // button found next is the second one's.
  await screen.findByText("Delete it?");
  const second = await screen.findByRole("button", { name: "Continue" });
  // A detail of 2 marks the second click of a double click.
  fireEvent.click(second, { detail: 2 });
  // Here the detail looks like a fresh single click and only the early time gives it away. An
  // event's timeStamp is read-only, hence the defined property.
  const heldUp = createEvent.click(second, { detail: 1 });
  fireEvent(second, Object.defineProperty(heldUp, "timeStamp", { value: beforeThem }));
  expect(screen.getByText("Delete it?")).toBeTruthy();
  await press("Not now");
  await expect(Promise.all(answers)).resolves.toEqual([true, false]);
});

test("an alert is off the screen when its caller goes on", async () => {
  // The store is read in the first continuation, so this fails if the promise settles before the
  // dialog is dismissed.
  const closed = alertDialog("Nothing was deleted.").then(() => useDialogsStore.getState().active);
  await press("Close");
  await expect(closed).resolves.toBeNull();
});

test("closing a question without a button answers with its refusal", async () => {
  const yes = confirmDialog("Move it?");
  await escape();
  await expect(yes).resolves.toBe(false);

  const choices = [
    { id: "keep", label: "Keep editing" },
    { id: "save", label: "Save", primary: true },
  ];
  const choice = choiceDialog("Leave?", { choices, cancelId: "keep" });
  await escape();
  await expect(choice).resolves.toBe("keep");

  // Without dismissible there is no onClose, so Escape leaves the question standing and only a
  // button settles it.
  const mustAnswer = choiceDialog("Accept?", { choices, cancelId: "keep", dismissible: false });
  await escape();
  expect(screen.getByText("Accept?")).toBeTruthy();
  await press("Save");
  await expect(mustAnswer).resolves.toBe("save");
});

test("the focus is on the button that loses nothing", async () => {
  // No defaultFocus is given: danger alone moves the focus from the confirming button to the
  // refusing one.
  const answer = confirmDialog("Delete it?", { cancelLabel: "Keep", okLabel: "Delete", danger: true });
  const keep = await screen.findByRole("button", { name: "Keep" });
  await waitFor(() => expect(document.activeElement).toBe(keep));
  fireEvent.click(keep);
  await answer;
});

test("what is typed before the window draws again goes into the question's field", async () => {
  // Frame callbacks never run here, so focus that waited for one would never reach the field.
  vi.stubGlobal("requestAnimationFrame", () => 0);
  onTestFinished(() => void vi.unstubAllGlobals());
  // Left unanswered on purpose; the reset before the next test clears it from the store.
  void promptDialog({ title: "Name the preset" });
  const field = await screen.findByRole("textbox");
  await waitFor(() => expect(document.activeElement).toBe(field));
});

test("a prompt holds back a text that its caller refuses", async () => {
  const name = promptDialog({
    title: "Name the preset",
    okLabel: "Save preset",
    validate: (text) => (text.trim() ? null : "Give the preset a name."),
  });
  const field = await screen.findByRole("textbox", { name: "Name the preset" });
  const submit = () => fireEvent.submit(field.closest("form") as HTMLFormElement);
  // The empty text fails validation: the error appears only now that a submit was tried, and the
  // promise stays pending for the second submit.
  submit();
  expect(screen.getByText("Give the preset a name.")).toBeTruthy();
  fireEvent.change(field, { target: { value: "Spring tide" } });
  submit();
  await expect(name).resolves.toBe("Spring tide");
});
