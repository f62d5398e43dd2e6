import { useEffect, useLayoutEffect, useRef } from "react";
import type { CloseRequest } from "../../common/bridge/application.ts";
import { bridgeIfPresent, type ScreenBridge } from "../bridge/devadidov.ts";
import { choiceDialog, isDialogOpen } from "./dialogs.tsx";

/**
 * Keeps unsaved work from being lost when a person leaves a screen, reloads, or closes the window.
 *
 * Editors push leave guards; the last one decides. Screens with editable content mount
 * `useWindowCloseGuard`. The core asks the question before a close and sends Save or Discard back here, so it
 * must always know whether anything is unsaved, and whether the current guard would save it.
 */

export interface LeaveGuard {
  /** Asks the person; true when they may leave. */
  confirmLeave: () => Promise<boolean>;
  /** True when everything was saved. */
  save: () => Promise<boolean>;
  discard: () => unknown;
}

export interface ScreenHandlers {
  save: () => Promise<boolean>;
  discard: () => unknown;
}

export interface CloseGuardOptions {
  /** The screen's changes can be saved when the core asks for it. */
  canSave?: boolean | undefined;
  save?: (() => Promise<boolean>) | undefined;
  discard?: (() => unknown) | undefined;
  /** True when the person may leave; without it they are asked what becomes of the changes. */
  confirmLeave?: (() => Promise<boolean>) | undefined;
}

interface Screen {
  dirty: boolean;
  canSave: boolean;
  /** The guard that the screen's own save and discard make. */
  guard: LeaveGuard | null;
}

let guards: readonly { guard: LeaveGuard }[] = [];
const screens = new Set<Screen>();
const currentGuard = (): LeaveGuard | null => guards.at(-1)?.guard ?? null;

export function pushLeaveGuard(guard: LeaveGuard): () => void {
  const entry = { guard };
  guards = [...guards, entry];
  scheduleReport();
  return () => {
    guards = guards.filter((other) => other !== entry);
    scheduleReport();
  };
}

export const hasLeaveGuard = (): boolean => currentGuard() !== null;

export async function confirmLeave(): Promise<boolean> {
  return (await currentGuard()?.confirmLeave()) ?? true;
}

/** What is unsaved on any screen, for a step that ends them all and brings its own question. */
export function unsavedWork() {
  return {
    ...currentState(),
    /** True when nothing is unsaved afterwards. */
    save: () => finish("save"),
    discard: () => finish("discard"),
  };
}

/* What the core is told ------------------------------------------------------------------------- */

let told: { dirty: boolean; canSave: boolean } | null = null;
let reportScheduled = false;
let stopListening: (() => void) | null = null;
let holdingUnload = false;
/** The core can be started without its close guard; then the page must not hold a reload either. */
let guardSwitchedOff = false;

/** One report for all that changes in a step: a screen that re-renders must not seem clean in between. */
function scheduleReport(): void {
  if (reportScheduled) return;
  reportScheduled = true;
  queueMicrotask(() => {
    reportScheduled = false;
    report();
  });
}

function currentState() {
  const dirty = [...screens].filter((screen) => screen.dirty);
  const [only] = dirty;
  const guard = currentGuard();
  const savedByAnother = [...screens].some((screen) => screen !== only && screen.guard === guard);
  // With two dirty screens, or a guard that belongs to another one, Save would leave work behind.
  const canSave = dirty.length === 1 && only?.canSave === true && guard !== null && !savedByAnother;
  return { dirty: dirty.length > 0, canSave };
}

let hasLongRuns = false;

/** Runs that would end with the page hold it as unsaved work does, but nothing of them can be saved. */
export function holdForLongRuns(isRunning: boolean): void {
  hasLongRuns = isRunning;
  scheduleReport();
}

function report(): void {
  const state = currentState();
  holdUnload(state.dirty || hasLongRuns);
  if (told?.dirty === state.dirty && told.canSave === state.canSave) return;
  told = state;
  const core = bridgeIfPresent();
  if (!core) return;
  listenToCloseRequests(state.canSave ? core : null);
  core.setHasUnsavedChanges(state.dirty, state.canSave).then(
    (switchedOff) => {
      guardSwitchedOff = switchedOff;
    },
    (error: unknown) => {
      told = null;
      console.warn("[devadidov] Tavro was not told about unsaved changes:", error);
    },
  );
}

function listenToCloseRequests(core: ScreenBridge | null): void {
  if (core) {
    stopListening ??= core.onCloseRequest((request) => void answerCloseRequest(request));
  } else {
    stopListening?.();
    stopListening = null;
  }
}

function holdUnload(hold: boolean): void {
  if (hold === holdingUnload) return;
  holdingUnload = hold;
  if (hold) window.addEventListener("beforeunload", askBeforeUnload);
  else window.removeEventListener("beforeunload", askBeforeUnload);
}

function askBeforeUnload(event: BeforeUnloadEvent): void {
  if (!guardSwitchedOff) event.preventDefault();
}

async function answerCloseRequest({ id, choice }: CloseRequest): Promise<void> {
  let ok = false;
  try {
    ok = await finish(choice);
  } catch (error) {
    console.warn("[devadidov] the changes could not be finished before closing:", error);
    ok = choice === "discard";
  }
  await bridgeIfPresent()?.answerCloseRequest(id, ok);
}

async function finish(choice: "save" | "discard" | "keep"): Promise<boolean> {
  const guard = currentGuard();
  if (choice === "keep") return false;
  if (choice === "discard") {
    await guard?.discard();
    return true;
  }
  // The guard may have gone since the core asked. Then only a clean window may close.
  return guard ? guard.save() : !currentState().dirty;
}

/** For a store whose unsaved work outlives its screen. The answer takes whether there is any. */
export function watchUnsavedWork(): (dirty: boolean) => void {
  const store: Screen = { dirty: false, canSave: false, guard: null };
  screens.add(store);
  return (dirty) => {
    if (dirty === store.dirty) return;
    store.dirty = dirty;
    scheduleReport();
  };
}

/* What a screen mounts --------------------------------------------------------------------------- */

let registerWithFrame: (handlers: ScreenHandlers) => () => void = () => () => undefined;

/** The frame hands in where the current screen's handlers go, for its Save shortcut. */
export function connectScreenHandlers(register: typeof registerWithFrame): void {
  registerWithFrame = register;
}

export function useWindowCloseGuard(dirty: boolean, options: CloseGuardOptions = {}): void {
  const { canSave = false } = options;
  const latest = useRef(options);
  useLayoutEffect(() => {
    latest.current = options;
  });
  const own = useRef<Screen>({ dirty: false, canSave: false, guard: null });

  useEffect(() => {
    const screen = own.current;
    screens.add(screen);
    return () => {
      screens.delete(screen);
      scheduleReport();
    };
  }, []);

  useEffect(() => {
    Object.assign(own.current, { dirty, canSave });
    scheduleReport();
  }, [dirty, canSave]);

  const guarded = dirty && options.save !== undefined && options.discard !== undefined;
  useEffect(() => {
    if (!guarded) return;
    const screen = own.current;
    const handlers: ScreenHandlers = {
      save: async () => (await latest.current.save?.()) ?? false,
      discard: () => latest.current.discard?.(),
    };
    const confirmLeaving = () => latest.current.confirmLeave?.() ?? askToLeave(handlers);
    screen.guard = { ...handlers, confirmLeave: confirmLeaving };
    const removeGuard = pushLeaveGuard(screen.guard);
    const unregister = registerWithFrame(handlers);
    return () => {
      screen.guard = null;
      removeGuard();
      unregister();
    };
  }, [guarded]);
}

const LEAVE_QUESTION = "You have changes that are not saved yet.";

async function askToLeave({ save, discard }: ScreenHandlers): Promise<boolean> {
  // Back, or a shortcut, can come while the question stands. A second one would outlive the screen that it is about.
  if (isDialogOpen(LEAVE_QUESTION)) return false;
  const choice = await choiceDialog(LEAVE_QUESTION, {
    title: "Save your changes?",
    choices: [
      { id: "keep", label: "Keep editing" },
      { id: "discard", label: "Discard", danger: true },
      { id: "save", label: "Save", primary: true },
    ],
    cancelId: "keep",
  });
  if (choice === "save") return save();
  if (choice === "discard") await discard();
  return choice === "discard";
}
