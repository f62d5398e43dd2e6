import { useLayoutEffect } from "react";
import { useLocation, useNavigate } from "react-router";

import { useSettingsStore } from "../../store/settings-store.ts";
import { hasFormWithWords } from "../../services/close-guard.ts";
import { useDialogsStore } from "../../services/dialogs.tsx";
import { useUiStore } from "../../services/frame-state.ts";
import { goBack } from "../../entries/way-back.ts";
import { useNotificationStore } from "../../services/notifications.ts";
import { finishField, isForTyping } from "../../widgets/typing-target.ts";
import { screenAt } from "../routes.tsx";
import { rowWithKeys } from "./sidebar-rows.ts";
import { startEditing } from "../../editing/start-editing.ts";

export interface KeyPress {
  /** As the platform reports it: "k", "K", "Escape", "?". */
  key: string;
  /** Ctrl, or the Command key; the two count as one everywhere. */
  modifier: boolean;
  shiftKey: boolean;
  altKey: boolean;
  /** The press goes to a place where one types. */
  typingTarget: boolean;
}

type SimpleKind =
  | "command-palette"
  | "save"
  | "new-entry"
  | "edit-entry"
  | "cheatsheet"
  | "focus-search"
  | "focus-mode"
  | "entry-back";

export type ShortcutAction =
  | { kind: "none" }
  | { kind: "close-overlays" }
  | { kind: "navigate"; to: string }
  | { kind: SimpleKind };

const NONE: ShortcutAction = { kind: "none" };

/** What a key press means on the screen at this path. The first rule that fits decides, also when it is blocked. */
export function resolveShortcut(press: KeyPress, path: string): ShortcutAction {
  const { key, modifier: mod, shiftKey: shift, altKey: alt, typingTarget: isTyping } = press;
  if (key === "Escape") return { kind: "close-overlays" };
  // Nearly every press is a letter of somebody's text, which waits for all that follows.
  if (isTyping && !mod) return NONE;
  // Caps Lock makes no other key of it.
  const letter = key.toLowerCase();
  const isQuiet = screenAt(path)?.quiet === true;
  const isEntry = path.startsWith("/entries/");
  const unless = (isBlocked: boolean, kind: SimpleKind): ShortcutAction => (isBlocked ? NONE : { kind });
  const goTo = (keys: string, isBlocked: boolean): ShortcutAction => {
    const row = isBlocked ? undefined : rowWithKeys(keys);
    return row ? { kind: "navigate", to: row.to } : NONE;
  };

  if (mod) {
    if (letter === "k") return unless(isQuiet, "command-palette");
    if (letter === "s" && !shift) return unless(isQuiet, "save");
    if (letter === "n" && !shift && !alt) return unless(isQuiet, "new-entry");
    if (letter === "j" && !shift && !alt) return goTo("J", isQuiet);
    if (letter === "v" && shift && !alt) return goTo("Shift+V", isQuiet || isTyping);
    if (letter === "e" && !shift && !alt) return unless(isQuiet || isTyping || !isEntry, "edit-entry");
    if (/^[1-6]$/.test(key)) return goTo(key, isQuiet);
  }
  if (isTyping) return NONE;
  const hasWayBack = isEntry || path.startsWith("/documents/");
  if (key === "ArrowLeft" && alt && !mod && !shift && hasWayBack) return { kind: "entry-back" };
  if (key === "?") return unless(isQuiet, "cheatsheet");
  if (key === "/") return { kind: "focus-search" };
  if (letter === "f" && !shift && !alt && !mod) return unless(isQuiet, "focus-mode");
  return NONE;
}

/** Carries out the shortcuts of the whole window. The frame mounts it once. */
export function useKeyboardShortcuts(): void {
  const { pathname } = useLocation();
  const navigate = useNavigate();
  // Before the screen paints: a person who knows the keys presses them as soon as they see it.
  useLayoutEffect(() => {
    const act = (event: KeyboardEvent) => {
      const action = resolveShortcut(pressOf(event), pathname);
      if (action.kind === "none") return;
      if (action.kind === "close-overlays") return closeOverlays();
      if (isMeantForDialog(event)) return;
      event.preventDefault();
      // A question on screen waits for its answer, and a form for its words; nothing may move under them.
      if (useDialogsStore.getState().active || hasFormWithWords()) return;
      carryOut(action, pathname, (route) => void navigate(route));
    };
    document.addEventListener("keydown", act);
    return () => document.removeEventListener("keydown", act);
  }, [pathname, navigate]);
}

/** A dialog takes the keyboard a moment after it appears. The letters of a quick typist are no commands until then. */
function isMeantForDialog({ ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  if (ctrlKey || metaKey || altKey || useUiStore.getState().cheatsheetOpen) return false;
  // The tour's card lies over a window that stays in use.
  return document.querySelector("[role=dialog]:not(.shell-tour), [role=alertdialog]") !== null;
}

function pressOf(event: KeyboardEvent): KeyPress {
  const { key, ctrlKey, metaKey, shiftKey, altKey, target } = event;
  return { key, modifier: ctrlKey || metaKey, shiftKey, altKey, typingTarget: isForTyping(target) };
}

function closeOverlays(): void {
  const ui = useUiStore.getState();
  ui.closeCheatsheet();
  ui.closeAbout();
  ui.closeNamingPanel();
  ui.closeCommandPalette();
  ui.closeSidebarDrawer();
}

function carryOut(
  action: { kind: "navigate"; to: string } | { kind: SimpleKind },
  pathname: string,
  navigate: (route: string) => void,
): void {
  const ui = useUiStore.getState();
  switch (action.kind) {
    case "command-palette":
      return ui.toggleCommandPalette();
    case "save":
      return void afterField().then(() => useUiStore.getState().saveHandler?.());
    case "new-entry":
      return ui.startNewEntry();
    case "edit-entry":
      return startEditing();
    case "navigate":
      return void afterField().then(() => {
        leaveSidebar();
        navigate(action.to);
      });
    case "cheatsheet":
      return ui.toggleCheatsheet();
    case "focus-search":
      return document.querySelector<HTMLElement>('input[type="search"]')?.focus();
    case "focus-mode":
      return toggleFocusMode();
    case "entry-back":
      return void goBack(pathname, navigate);
    default:
      return action satisfies never;
  }
}

/** The keyboard goes on at the new screen, and not at the row of another one. */
function leaveSidebar(): void {
  const row = document.activeElement;
  if (row instanceof HTMLElement && row.closest(".hvk-sidebar")) row.blur();
}

/** A screen that had nothing to save until then says so with the next drawing. */
async function afterField(): Promise<void> {
  finishField();
  await new Promise((drawn) => setTimeout(drawn));
}

export function toggleFocusMode(): void {
  const { accessibility, update } = useSettingsStore.getState();
  update({ focusMode: !accessibility.focusMode }).catch(() =>
    useNotificationStore
      .getState()
      .push({ kind: "problem", message: "Focus mode was not changed: the setting could not be saved." }),
  );
}
