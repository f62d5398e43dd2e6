import { useEffect, useLayoutEffect, useRef } from "react";
import type { CloseRequest } from "../../common/bridge/application.ts";
import { bridgeIfPresent, type ScreenBridge } from "../bridge/devadidov.ts";
import { writeOn } from "../widgets/keyboard-place.ts";
import { connectTypedWords } from "../widgets/typed-words.ts";
import { finishField } from "../widgets/typing-target.ts";
import { choiceDialog, isDialogOpen, withdrawChoice } from "./dialogs.tsx";

/**
 * Keeps unsaved work from being lost when a person leaves a screen or the world, reloads, or closes the window.
 *
 * Screens with editable content mount `useWindowCloseGuard`; the last one that is dirty decides whether the person may
 * leave. Stores whose work outlives their screen take `watchUnsavedWork`. The core asks the question before a close and
 * sends Save or Discard back here, so it must always know whether anything is unsaved, and whether all of it can be
 * saved.
 */

type Discard = () => unknown;

export interface LeaveGuard {
  /** Asks the person; true when they may leave. `letGo` takes what they discard, for something else may yet keep them. */
  confirmLeave: (letGo?: (discard: Discard) => unknown) => Promise<boolean>;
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
  /** A save is under way. The next one waits for it, and then saves what was typed meanwhile. */
  isSaving?: boolean | undefined;
  discard?: (() => unknown) | undefined;
  /** What cannot be saved now is kept, and found again: the person may leave without a question. */
  isKept?: (() => Promise<boolean>) | undefined;
  /** True when the person may leave; without it they are asked what becomes of the changes. */
  confirmLeave?: LeaveGuard["confirmLeave"] | undefined;
}

interface UnsavedWork {
  canSave: boolean;
  /** Null when it only keeps the window open. */
  guard: LeaveGuard | null;
}

let guards: readonly { guard: LeaveGuard }[] = [];
const unsaved = new Set<UnsavedWork>();
const currentGuard = (): LeaveGuard | null => guards.at(-1)?.guard ?? null;

export function pushLeaveGuard(guard: LeaveGuard): () => void {
  const entry = { guard };
  guards = [...guards, entry];
  return () => {
    guards = guards.filter((other) => other !== entry);
  };
}

export const hasLeaveGuard = (): boolean => currentGuard() !== null;

/** Before a part of the screen gives way to another: whoever took over last decides. */
export async function confirmLeave(): Promise<boolean> {
  return (await currentGuard()?.confirmLeave()) ?? true;
}

const guardsOnScreen = () => guards.map(({ guard }) => guard).toReversed();
const guardsOfWork = () => [...unsaved].flatMap(({ guard }) => guard ?? []);

/** Before the whole screen goes, with a form and what stands over it. */
export const confirmLeaveScreen = (): Promise<boolean> => allLetGo(guardsOnScreen());

/** Before the world goes, with what its stores have kept from screen to screen. `isReady` is the last that can keep it open. */
export const confirmLeaveWorld = (isReady = async () => true): Promise<boolean> =>
  allLetGo([...guardsOnScreen(), ...guardsOfWork()], async () => (await mayGoWithoutAwaited()) && isReady());

/** Nothing is discarded before it is certain that the person leaves. */
async function allLetGo(asked: readonly LeaveGuard[], isReady = async () => true): Promise<boolean> {
  const discards: Discard[] = [];
  for (const guard of new Set(asked))
    if (!(await guard.confirmLeave((discard) => discards.push(discard)))) return false;
  if (!(await isReady())) return false;
  for (const discard of discards) await discard();
  return true;
}

/** All that is unsaved, for a step that ends it and brings its own question. */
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
let listeningTo: ScreenBridge | null = null;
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
  // If one piece cannot be saved, Save would leave it behind.
  return { dirty: unsaved.size > 0, canSave: unsaved.size > 0 && [...unsaved].every((work) => work.canSave) };
}

let hasLongRuns = false;

/** Runs that would end with the page hold it as unsaved work does, but nothing of them can be saved. */
export function holdForLongRuns(isRunning: boolean): void {
  hasLongRuns = isRunning;
  scheduleReport();
}

let awaited: string | null = null;
let hasArrived = () => {};

/** What is on its way and ends by itself, as a sentence: closing the window or the world waits for it. Null once it has arrived. */
export function closeAfter(what: string | null): void {
  if (what === awaited) return;
  awaited = what;
  if (what === null) hasArrived();
  bridgeIfPresent()
    ?.setAwaited(what)
    .catch((error: unknown) => console.warn("[devadidov] Tavro was not told what closing waits for:", error));
}

/** Most of it has arrived before anybody could read a question. */
const QUIET_WAIT_MS = 500;

/** True when it has arrived, or the person does not wait for it: from another world nothing more of it is sent. */
async function mayGoWithoutAwaited(): Promise<boolean> {
  if (awaited === null) return true;
  const arrival = new Promise<string>((resolve) => (hasArrived = () => resolve("leave")));
  await Promise.race([arrival, new Promise((resolve) => setTimeout(resolve, QUIET_WAIT_MS))]);
  if (awaited === null) return true;
  const question = `${awaited} Tavro waits for it, and then goes on by itself.`;
  const answer = choiceDialog(question, {
    title: "Tavro is about to leave this world",
    choices: [
      { id: "leave", label: "Leave now" },
      { id: "stay", label: "Stay here", primary: true },
    ],
    cancelId: "stay",
  });
  const choice = await Promise.race([arrival, answer]);
  withdrawChoice(question);
  return choice === "leave";
}

function report(): void {
  const state = currentState();
  holdUnload(state.dirty || hasLongRuns);
  if (told?.dirty === state.dirty && told.canSave === state.canSave) return;
  told = state;
  const core = bridgeIfPresent();
  if (!core) return;
  if (state.canSave) listenToCloseRequests(core);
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

/** To the end of the page: what saves by itself can be done before the person answers, and the core still waits for us. */
function listenToCloseRequests(core: ScreenBridge): void {
  if (core === listeningTo) return;
  listeningTo = core;
  core.onCloseRequest((request) => void answerCloseRequest(request));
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

/** Leaving its box made it a change of the form, which asks and saves for itself. */
const TAKEN_OVER_FIRST: LeaveGuard = {
  save: async () => true,
  discard: () => undefined,
  confirmLeave: async () => true,
};

async function finish(choice: "save" | "discard" | "keep"): Promise<boolean> {
  if (choice === "keep") return false;
  finishField();
  // The form hears of the word, and then there is something to save.
  await new Promise((heard) => setTimeout(heard));
  const canSaveAll = [...unsaved].every(({ guard }) => guard !== null);
  for (const guard of new Set([...guardsOnScreen(), ...guardsOfWork()])) {
    if (choice === "discard") await guard.discard();
    else if (!(await guard.save())) return false;
  }
  return choice === "discard" || canSaveAll;
}

/**
 * For a store whose unsaved work outlives its screen. The answer takes whether there is any, and whether it can be saved.
 * The person is asked before another world is opened, too.
 */
export function watchUnsavedWork(guard: LeaveGuard): (dirty: boolean, canSave?: boolean) => void {
  const work: UnsavedWork = { canSave: false, guard };
  return (dirty, canSave = false) => {
    work.canSave = canSave;
    if (dirty) unsaved.add(work);
    else unsaved.delete(work);
    scheduleReport();
  };
}

/* What a screen mounts --------------------------------------------------------------------------- */

let registerWithFrame: (handlers: ScreenHandlers) => () => void = () => () => undefined;

/** The frame hands in where the current screen's handlers go, for its Save shortcut. */
export function connectScreenHandlers(register: typeof registerWithFrame): void {
  registerWithFrame = register;
}

/** Keeps the screen and the window until the answer is called. */
function holdScreen(guard: LeaveGuard, canSave: boolean): () => void {
  const work = { guard, canSave };
  unsaved.add(work);
  const removeGuard = pushLeaveGuard(guard);
  scheduleReport();
  return () => {
    unsaved.delete(work);
    removeGuard();
    scheduleReport();
  };
}

export function useWindowCloseGuard(dirty: boolean, options: CloseGuardOptions = {}): void {
  const { canSave = false, isSaving = false } = options;
  const latest = useRef({ dirty, options });
  useLayoutEffect(() => {
    latest.current = { dirty, options };
    // A form that closes when it is saved has nothing left to save.
    return () => void (latest.current.dirty = false);
  });
  const running = useRef<Promise<void>>(undefined);
  useEffect(() => {
    let end = () => {};
    if (isSaving) running.current = new Promise((resolve) => (end = resolve));
    return () => end();
  }, [isSaving]);

  const hasHandlers = options.save !== undefined && options.discard !== undefined;
  useEffect(() => {
    if (!dirty) return;
    const handlers: ScreenHandlers = {
      async save() {
        await running.current;
        const { current } = latest;
        if (!current.dirty || (await current.options.save?.())) return true;
        return (await current.options.isKept?.()) ?? false;
      },
      discard: () => latest.current.options.discard?.(),
    };
    const letGo = holdScreen(
      {
        ...handlers,
        async confirmLeave(letGo) {
          const { options } = latest.current;
          if (await options.isKept?.()) return true;
          return options.confirmLeave?.(letGo) ?? askToLeave(handlers, { canSave: hasHandlers, letGo });
        },
      },
      canSave && hasHandlers,
    );
    const unregister = hasHandlers ? registerWithFrame(handlers) : undefined;
    return () => {
      letGo();
      unregister?.();
    };
  }, [dirty, canSave, hasHandlers]);
}

const LEAVE_QUESTION = "You have changes that are not saved yet.";

/** The screen was left by another way, or what it was about is gone. */
export const withdrawLeaveQuestion = (): void => withdrawChoice(LEAVE_QUESTION);

async function askToLeave(
  { save, discard }: ScreenHandlers,
  {
    canSave,
    letGo = (now) => now(),
  }: { canSave: boolean; letGo?: Parameters<LeaveGuard["confirmLeave"]>[0] },
): Promise<boolean> {
  // Back, or a shortcut, can come while the question stands. A second one would outlive the screen that it is about.
  if (isDialogOpen(LEAVE_QUESTION)) return false;
  const choice = await choiceDialog(LEAVE_QUESTION, {
    title: canSave ? "Save your changes?" : "Discard your changes?",
    choices: [
      { id: "keep", label: "Keep editing", primary: !canSave },
      { id: "discard", label: "Discard", danger: true },
      ...(canSave ? [{ id: "save", label: "Save", primary: true }] : []),
    ],
    cancelId: "keep",
  });
  if (choice === "save") return save();
  if (choice === "discard") await letGo(discard);
  else writeOn();
  return choice === "discard";
}

/** For work that is gone once the person has agreed to leave it. */
export const LOST_WITH_IT: LeaveGuard = {
  save: async () => false,
  discard: () => undefined,
  confirmLeave: () => askToLeave(LOST_WITH_IT, { canSave: false }),
};

/* Words in a form over the screen ---------------------------------------------------------------- */

let formsWithWords = 0;

/** Whether the way back, which no button of the form took, may pass over what was typed there. */
export const confirmLeaveForms = async (): Promise<boolean> =>
  formsWithWords === 0 || LOST_WITH_IT.confirmLeave();

/**
 * For every way to another screen that is open over a form, and is not what the form itself ends with: a link, a toast, a
 * question's button. The screen's own unsaved work, the frame asks about.
 */
export function leaveForms(go: () => unknown): void {
  if (formsWithWords === 0) go();
  else void LOST_WITH_IT.confirmLeave().then((mayGo) => mayGo && go());
}

export const hasFormWithWords = (): boolean => formsWithWords > 0;

connectTypedWords({
  hold() {
    const work = { canSave: false, guard: null };
    unsaved.add(work);
    formsWithWords += 1;
    scheduleReport();
    return () => {
      unsaved.delete(work);
      formsWithWords -= 1;
      scheduleReport();
    };
  },
  mayDiscard: LOST_WITH_IT.confirmLeave,
  holdWord() {
    const work = { canSave: true, guard: TAKEN_OVER_FIRST };
    unsaved.add(work);
    scheduleReport();
    return () => {
      unsaved.delete(work);
      scheduleReport();
    };
  },
});
