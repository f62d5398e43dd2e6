// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { CloseRequest } from "../../common/bridge/application.ts";
import type { Devadidov } from "../../common/bridge/devadidov.ts";
import { AppDialog } from "../widgets/app-dialog.tsx";
import { Popover } from "../widgets/popover.tsx";
import { ToastPlace } from "../widgets/toast.tsx";
import { confirmDialog, DialogHost, useDialogsStore } from "./dialogs.tsx";
import {
  closeAfter,
  confirmLeave,
  confirmLeaveForms,
  confirmLeaveScreen,
  confirmLeaveWorld,
  leaveForms,
  pushLeaveGuard,
  useWindowCloseGuard,
  type CloseGuardOptions,
} from "./close-guard.ts";

/** The core's side: what it was told last, and a close request with its answer. */
let told: [dirty: boolean, canSave: boolean | undefined];
/**
 * The listener that the guard registers. It stays null until a state that can be saved has been
 * reported.
 */
let ask: ((request: CloseRequest) => void) | null;
let answers: Map<number, boolean>;
let guardSwitchedOff: boolean;

beforeEach(() => {
  // Matches what the guard last reported once the test before has been cleaned up. The guard does
  // not repeat an unchanged state, so a test that changes nothing reads this value.
  [told, ask, answers, guardSwitchedOff] = [[false, false], null, new Map(), false];
  // A new object for each test: the guard does not register twice with the same core, so a shared
  // one would leave `ask` null after the reset.
  const core: Partial<Devadidov> = {
    setHasUnsavedChanges: async (dirty, canSave) => {
      told = [dirty, canSave];
      return guardSwitchedOff;
    },
    onCloseRequest: (listener) => {
      ask = listener;
      return () => (ask = null);
    },
    answerCloseRequest: async (id, ok) => void answers.set(id, ok),
    setAwaited: async () => {},
  };
  globalThis.devadidov = core as Devadidov;
});
// The guard keeps its state in the module, across tests. Unmounting takes the screens' work out of
// it, and the wait lets that last report go out before the next test begins.
afterEach(async () => {
  vi.restoreAllMocks();
  cleanup();
  await settled();
});

/**
 * A timer runs after the microtask that reports, and after the zero timer that `finish` set
 * earlier. When this returns, the report or the answer is in, unless a save is still being waited
 * for.
 */
const settled = () => act(async () => new Promise((done) => setTimeout(done, 0)));

/**
 * A screen reduced to its guard. Whatever is not `dirty` goes to the hook as its options.
 */
function Editor({ dirty, ...options }: { dirty: boolean } & CloseGuardOptions) {
  useWindowCloseGuard(dirty, options);
  return null;
}

/**
 * Undefined means that no answer has come yet. The id is the same each time, so an earlier answer
 * would still be found unless `answers` is cleared.
 */
async function answerTo(choice: "save" | "discard"): Promise<boolean | undefined> {
  ask?.({ id: 1, choice });
  await settled();
  return answers.get(1);
}

/**
 * dispatchEvent returns false when a listener prevented the default, which needs a cancelable
 * event.
 */
const unloadIsHeld = () => !window.dispatchEvent(new Event("beforeunload", { cancelable: true }));
/**
 * The discard does nothing but has to be there: without both handlers the hook reports that the
 * changes cannot be saved.
 */
const saving = (save: () => Promise<boolean>) => ({ canSave: true, save, discard: () => undefined });

test("a request to save runs the screen's own save, and its failure keeps the window open", async () => {
  const save = vi.fn<() => Promise<boolean>>(async () => true);
  const { rerender } = render(<Editor dirty {...saving(save)} />);
  await settled();
  expect(told).toEqual([true, true]);
  expect(await answerTo("save")).toBe(true);
  expect(save).toHaveBeenCalledOnce();

  const warn = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  // `dirty` is unchanged, so the guard is not registered anew. It finds this save through the ref
  // that each render refreshes. The rejection is caught, warned about and answered with false.
  rerender(<Editor dirty {...saving(async () => Promise.reject(new Error("disk full")))} />);
  expect(await answerTo("save")).toBe(false);
  expect(warn).toHaveBeenCalledOnce();
});

test("Save closes the window, too, when all was saved before the person answered", async () => {
  const { rerender } = render(<Editor dirty {...saving(async () => true)} />);
  await settled();
  rerender(<Editor dirty={false} />);
  await settled();
  expect(told).toEqual([false, false]);
  // The listener outlives the unsaved work. With nothing left to save, no guard is asked and the
  // answer is true.
  expect(await answerTo("save")).toBe(true);
});

test("a clean screen that comes or goes does not hide another's unsaved changes", async () => {
  // The key keeps this the same instance through the rerenders, so its guard is not taken down and
  // put up again.
  const editor = <Editor key="editor" dirty {...saving(async () => true)} />;
  const { rerender } = render(<>{editor}</>);
  rerender(
    <>
      {editor}
      <Editor key="panel" dirty={false} />
    </>,
  );
  await settled();
  expect(told).toEqual([true, true]);
  rerender(<>{editor}</>);
  await settled();
  expect(told).toEqual([true, true]);
  rerender(<></>);
  await settled();
  expect(told).toEqual([false, false]);
});

test("Save is not offered when it would leave another screen's work behind", async () => {
  render(
    <>
      <Editor dirty {...saving(async () => true)} />
      <Editor dirty />
    </>,
  );
  await settled();
  expect(told).toEqual([true, false]);
  // Listening starts with the first state that can be saved, and here there was none.
  expect(ask).toBeNull();
});

test("a reload is held while work is unsaved, unless the core has its guard switched off", async () => {
  const { rerender } = render(<Editor dirty />);
  await settled();
  expect(unloadIsHeld()).toBe(true);
  rerender(<Editor dirty={false} />);
  await settled();
  expect(unloadIsHeld()).toBe(false);
  // The guard learns this from the reply to a report, so it is set while the screen is clean. The
  // next dirty render is then a change that gets reported.
  guardSwitchedOff = true;
  rerender(<Editor dirty />);
  await settled();
  expect(unloadIsHeld()).toBe(false);
});

test("the guard pushed last decides, also when it was pushed twice and removed once", async () => {
  const guard = (may: boolean) => ({
    confirmLeave: async () => may,
    save: async () => may,
    discard: () => undefined,
  });
  const [outer, inner] = [guard(true), guard(false)];
  // Each push makes an entry of its own, even for the same guard. Calling one remover twice takes
  // away one entry, so the first push of `inner` still decides.
  const removers = [pushLeaveGuard(outer), pushLeaveGuard(inner), pushLeaveGuard(inner)];
  removers[2]?.();
  removers[2]?.();
  expect(await confirmLeave()).toBe(false);
  removers[1]?.();
  expect(await confirmLeave()).toBe(true);
  removers[0]?.();
  // With no guard left, nothing objects to leaving.
  expect(await confirmLeave()).toBe(true);
});

test("whoever wants to leave while the question stands is told to stay, and no second question follows", async () => {
  render(<Editor dirty {...saving(async () => true)} />);
  await settled();
  const first = confirmLeave();
  expect(await confirmLeave()).toBe(false);
  // No DialogHost is mounted, so the question is read and answered in the store. An empty
  // `waiting` shows that the second attempt did not queue another.
  const { active, waiting } = useDialogsStore.getState();
  expect(waiting).toEqual([]);
  if (active?.kind === "choice") active.resolve("save");
  expect(await first).toBe(true);
});

test("Save waits for the save that is under way, and then saves what was typed since", async () => {
  const save = vi.fn<() => Promise<boolean>>(async () => true);
  // This save returns false, so a true answer later proves that it was not the one used.
  const underWay = { ...saving(async () => false), isSaving: true };
  const { rerender } = render(<Editor dirty {...underWay} />);
  await settled();
  expect(await answerTo("save")).toBeUndefined();
  rerender(<Editor dirty {...saving(save)} />);
  await settled();
  expect([answers.get(1), save.mock.calls.length]).toEqual([true, 1]);

  // The true from the first half would otherwise be read again under the same id.
  answers.clear();
  rerender(<Editor dirty {...underWay} />);
  await answerTo("save");
  // Forms that close when they are saved take their guard with them.
  rerender(<></>);
  await settled();
  expect([answers.get(1), save.mock.calls.length]).toEqual([true, 1]);
});

test("whoever leaves a screen is asked about each unsaved piece on it", async () => {
  const save = vi.fn<() => Promise<boolean>>(async () => true);
  render(
    <>
      <Editor dirty {...saving(save)} />
      <Editor dirty confirmLeave={async () => true} />
    </>,
  );
  // Asks from the top down. The second editor agrees by its own confirmLeave, and then the first
  // one puts up the question. confirmLeave alone would have asked only the second.
  const leaving = confirmLeaveScreen();
  await settled();
  const { active } = useDialogsStore.getState();
  if (active?.kind === "choice") active.resolve("save");
  expect(await leaving).toBe(true);
  expect(save).toHaveBeenCalledOnce();
});

test("what is discarded on the way out is still there when something else keeps the person", async () => {
  const discard = vi.fn<() => void>();
  let mayGo = false;
  render(<Editor dirty {...saving(async () => true)} discard={discard} />);
  for (const isLeaving of [false, true]) {
    const leaving = confirmLeaveWorld(async () => mayGo);
    await settled();
    const { active } = useDialogsStore.getState();
    if (active?.kind === "choice") active.resolve("discard");
    // The first round gives [false, 0]: the discard was collected, but `mayGo` then kept the
    // person. The second gives [true, 1], and not 2, although the guard is held both for the
    // screen and as unsaved work.
    expect([await leaving, discard.mock.calls.length]).toEqual([isLeaving, isLeaving ? 1 : 0]);
    mayGo = true;
  }
});

test("another world waits for what is on its way to the players, unless the person does not", async () => {
  const leaveWhileOnItsWay = async () => {
    closeAfter("They may still see it.");
    const leaving = confirmLeaveWorld();
    // The question comes only after a quiet wait of 500 ms, so this polls for it.
    await vi.waitFor(() => expect(useDialogsStore.getState().active).not.toBeNull());
    // Wrapped in an object, because an async function that returned the bare promise would wait
    // for it, and nobody has answered the question yet.
    return { leaving };
  };
  const first = await leaveWhileOnItsWay();
  const { active } = useDialogsStore.getState();
  if (active?.kind === "choice") active.resolve("stay");
  expect(await first.leaving).toBe(false);

  // Staying did not end the wait: the same sentence is still awaited, and setting it again changes
  // nothing.
  const second = await leaveWhileOnItsWay();
  // The arrival settles the race in place of an answer, and the open question is withdrawn.
  closeAfter(null);
  expect(await second.leaving).toBe(true);
  expect(useDialogsStore.getState().active).toBeNull();
});

/**
 * One input event carries the whole value, after the field has taken the focus.
 */
function type(label: string, value: string): void {
  const field = screen.getByLabelText(label);
  act(() => field.focus());
  fireEvent.input(field, { target: { value } });
}

test("words typed into a form over the window stay until the person lets them go", async () => {
  // A mock that closes nothing, so the dialog stays mounted and the test can go on after the first
  // close.
  const onClose = vi.fn<() => void>();
  render(
    <>
      <AppDialog title="Brief" onClose={onClose}>
        <input type="search" aria-label="Find" />
        <textarea aria-label="Text" />
      </AppDialog>
      <DialogHost />
    </>,
  );
  // Without an answer no button is looked for. With one, a missing question fails the test, since
  // getByRole throws.
  const lookAway = async (answer?: string) => {
    fireEvent.keyDown(screen.getByLabelText("Text"), { key: "Escape" });
    await settled();
    if (answer) fireEvent.click(screen.getByRole("button", { name: answer }));
    await settled();
  };
  type("Find", "elves");
  await lookAway();
  expect(onClose).toHaveBeenCalledOnce();

  type("Text", "The tide turns.");
  await settled();
  // Words in a form count as unsaved, but the window's Save cannot save them.
  expect(told).toEqual([true, false]);
  await lookAway("Keep editing");
  expect(onClose).toHaveBeenCalledOnce();
  // Awaited only after the click, because it stays pending until the question is answered.
  const goingBack = confirmLeaveForms();
  await settled();
  fireEvent.click(screen.getByRole("button", { name: "Keep editing" }));
  expect(await goingBack).toBe(false);
  await lookAway("Discard");
  expect(onClose).toHaveBeenCalledTimes(2);
});

test("a small form asks about the words in it as a dialog does, and then leaves nothing behind", async () => {
  const onOpenChange = vi.fn<(opens: boolean) => void>();
  const form = (open: boolean) => (
    <>
      <Popover modal open={open} onOpenChange={onOpenChange} label="Relate" trigger={<button>Relate</button>}>
        <textarea aria-label="Notes" />
      </Popover>
      <DialogHost />
    </>
  );
  const { rerender } = render(form(true));
  await settled();
  type("Notes", "Since the flood.");
  await settled();
  for (const choice of ["Keep editing", "Discard"]) {
    // Checked at the start of both rounds: the second time it shows that "Keep editing" neither
    // closed the form nor let go of its words.
    expect([onOpenChange.mock.calls, told]).toEqual([[], [true, false]]);
    fireEvent.keyDown(screen.getByLabelText("Notes"), { key: "Escape" });
    await settled();
    fireEvent.click(screen.getByText(choice));
    await settled();
  }
  expect(onOpenChange.mock.calls).toEqual([[false]]);
  // The popover is open as long as its prop says so. Closing it here is what releases the words it
  // held.
  rerender(form(false));
  await settled();
  expect(told).toEqual([false, false]);
});

test("what lies over a small form can be answered, and leads away only once its words may go", async () => {
  const go = vi.fn<() => void>();
  render(
    <>
      <Popover modal open onOpenChange={() => {}} label="Relate" trigger={<button>Relate</button>}>
        <textarea aria-label="Notes" />
      </Popover>
      <ToastPlace>
        <button>Undo</button>
      </ToastPlace>
      <DialogHost />
    </>,
  );
  await settled();
  type("Notes", "Since the flood.");
  const press = async (name: string) => {
    fireEvent.click(screen.getByText(name));
    await settled();
    // This title belongs to the question for work that cannot be saved, so finding it means that
    // the form's words were asked about.
    return screen.queryByText("Discard your changes?") !== null;
  };
  void confirmDialog("Dictation uses a speech model.", { okLabel: "Open Settings" });
  await settled();
  expect([await press("Undo"), await press("Open Settings")]).toEqual([false, false]);
  // The counts are running totals: `go` has not run after "Keep editing", and has run once after
  // "Discard".
  for (const [choice, times] of [
    ["Keep editing", 0],
    ["Discard", 1],
  ] as const) {
    leaveForms(go);
    await settled();
    await press(choice);
    expect(go).toHaveBeenCalledTimes(times);
  }
});
