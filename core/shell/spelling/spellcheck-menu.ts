/** The right-click menu of the window: suggestions for a marked word, and the commands of a text field. */
import type { AppWindow, EditCommand, MenuRow, Spelling, WindowEvents } from "../../../runtime/index.ts";
import type { JudgeWord } from "./spellcheck-suggestions.ts";

const languageNames = new Intl.DisplayNames(["en-GB"], { type: "language" });

export const SPELL_MENU_LABELS = {
  noSuggestions: "No suggestions",
  add: (word: string) => `Add "${word}" to dictionary`,
  checkAs: (language: string) => `Check as ${languageNames.of(language)}`,
  cut: "Cut",
  copy: "Copy",
  paste: "Paste",
  selectAll: "Select all",
} as const;
const MAX_SUGGESTIONS = 5;

export type SpellMenuItem =
  | { readonly kind: "suggestion"; readonly text: string }
  | { readonly kind: "no-suggestions" }
  | { readonly kind: "add"; readonly word: string }
  | { readonly kind: "check-as"; readonly language: string }
  | { readonly kind: "separator" }
  | { readonly kind: "edit"; readonly command: EditCommand };

export interface SpellMenuRequest {
  /** Empty when the word under the pointer is right, or there is none. */
  readonly misspelledWord: string;
  /** Undefined where nothing can be suggested, and the word may be right. */
  readonly suggestions: readonly string[] | undefined;
  /** Another language to check in, where the word is right. */
  readonly rightIn?: string | undefined;
  readonly editable: boolean;
  readonly selection: string;
}

/** Nothing in it means that no menu is shown. */
export function spellMenuTemplate(request: SpellMenuRequest): SpellMenuItem[] {
  const { suggestions, rightIn, editable, selection } = request;
  const word = request.misspelledWord.trim();
  const separator = { kind: "separator" } as const;
  const edit = (command: EditCommand) => ({ kind: "edit", command }) as const;
  const items: SpellMenuItem[] = [];

  if (word !== "") {
    const offered = (suggestions ?? []).filter((text) => text.trim() !== "").slice(0, MAX_SUGGESTIONS);
    if (suggestions && offered.length === 0) items.push({ kind: "no-suggestions" });
    items.push(...offered.map((text) => ({ kind: "suggestion", text }) as const));
    items.push({ kind: "add", word });
    if (rightIn !== undefined) items.push({ kind: "check-as", language: rightIn });
    items.push(separator);
  }
  if (editable) items.push(edit("cut"), edit("copy"), edit("paste"), separator, edit("selectAll"));
  else if (selection.trim() !== "") items.push(edit("copy"));
  while (items.at(-1)?.kind === "separator") items.pop();
  return items;
}

/** What the menu needs of its window. */
export type MenuWindow = Pick<AppWindow, "on" | "showMenu" | "edit" | "replaceWord">;

export interface SpellMenuServices {
  readonly spelling: Pick<Spelling, "words" | "addWord">;
  /** Undefined while nothing is checked; then the menu only edits. */
  readonly language: () => string | undefined;
  readonly judge: JudgeWord;
  /** Undefined where the system's own settings decide. */
  readonly chooseLanguage?: ((language: string) => void) | undefined;
}

/** Returns its undo. */
export function attachSpellcheckContextMenu(window: MenuWindow, services: SpellMenuServices): () => void {
  const { spelling, language, judge, chooseLanguage } = services;

  async function open({ word, editable, selection }: WindowEvents["context-menu"]): Promise<void> {
    const isKnown = word === "" || (await spelling.words()).includes(word);
    const verdict = isKnown ? undefined : await judge(word, language()).catch(reportJudge);
    const items = spellMenuTemplate({
      misspelledWord: verdict?.misspelled ? word : "",
      suggestions: verdict?.suggestions,
      rightIn: chooseLanguage && verdict?.rightIn,
      editable,
      selection,
    });
    if (items.length === 0) return;

    const chosen = items[(await window.showMenu(items.map(rowOf))) ?? -1];
    if (chosen?.kind === "suggestion") window.replaceWord(chosen.text);
    if (chosen?.kind === "add") await spelling.addWord(chosen.word);
    if (chosen?.kind === "check-as") chooseLanguage?.(chosen.language);
    if (chosen?.kind === "edit") window.edit(chosen.command);
  }

  return window.on("context-menu", (request) => {
    open(request).catch((error: unknown) => {
      console.warn("[devadidov] spelling: the right-click menu failed", error);
    });
  });
}

/** Without the word lists there is still a menu to cut and paste with. */
function reportJudge(error: unknown): undefined {
  console.warn("[devadidov] spelling: no suggestions could be found", error);
}

function rowOf(item: SpellMenuItem): MenuRow {
  switch (item.kind) {
    case "separator":
      return "separator";
    case "no-suggestions":
      return { label: SPELL_MENU_LABELS.noSuggestions, disabled: true };
    case "suggestion":
      return { label: item.text };
    case "add":
      return { label: SPELL_MENU_LABELS.add(item.word) };
    case "check-as":
      return { label: SPELL_MENU_LABELS.checkAs(item.language) };
    case "edit":
      return { label: SPELL_MENU_LABELS[item.command] };
    default:
      return item satisfies never;
  }
}
