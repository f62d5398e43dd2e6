/**
 * The menu under the right mouse button. The browser's own one offers a search on the web and the page's
 * source; so the core says what stands in ours, and it is drawn here, out of reach of the page's styles
 * and scripts. The focus stays where it is, for the menu is about what is selected there.
 */
import type { CoreToPage, PageToCore } from "../../common/page-messages.ts";

type Menu = Extract<CoreToPage, readonly ["menu", ...unknown[]]>[1];

const STYLE = `
  :host { all: initial; position: fixed; inset: 0; border: 0; padding: 0; background: none; overflow: visible; }
  [role=menu] { position: fixed; min-width: 180px; max-width: 320px; padding: 4px; border-radius: 7px;
    font: 13px/1.4 "Inter Variable", "Inter", system-ui, sans-serif; color: var(--text, CanvasText);
    background: var(--background, Canvas); border: 1px solid var(--line, GrayText);
    box-shadow: 0 8px 24px rgb(0 0 0 / 35%); cursor: default; user-select: none; }
  [role=menuitem] { padding: 5px 12px; border-radius: 4px; overflow: hidden; text-overflow: ellipsis; }
  [aria-disabled=true] { color: var(--quiet-text, GrayText); }
  [data-current] { background: var(--accent, Highlight); color: var(--text-on-accent, HighlightText); }
  [role=separator] { height: 1px; margin: 4px 8px; background: var(--line, GrayText); }
  [aria-live] { position: fixed; width: 1px; height: 1px; overflow: hidden; clip-path: inset(50%); }
`;

export interface ContextMenus {
  show(menu: Menu): void;
  /** Puts text in the place of the word that the last menu was asked for. */
  replaceWord(text: string): void;
}

export function contextMenus(post: (message: PageToCore) => void): ContextMenus {
  const place = { x: 0, y: 0 };
  let word: Word | undefined;
  let close = () => {};

  addEventListener("contextmenu", (event) => {
    // A place with a menu of its own has answered already.
    if (event.defaultPrevented) return;
    event.preventDefault();
    Object.assign(place, { x: event.clientX, y: event.clientY });
    const editable = isEditable(event.composedPath()[0]);
    word = editable ? wordAt(place) : undefined;
    post(["context-menu", { editable, selection: selectedText(), word: word?.text ?? "" }]);
  });

  return {
    show: (menu) => {
      close();
      close = show(menu, place, (row) => post(["menu-chosen", row]));
    },
    replaceWord: (text) => {
      word?.select();
      // Outdated, but the only way to change text so that the person can undo it.
      document.execCommand("insertText", false, text);
    },
  };
}

interface Word {
  readonly text: string;
  select(): void;
}

function wordAt({ x, y }: { x: number; y: number }): Word | undefined {
  const caret = document.caretPositionFromPoint(x, y);
  if (!caret) return undefined;
  const { offsetNode: node, offset } = caret;
  const field = node instanceof HTMLTextAreaElement || node instanceof HTMLInputElement ? node : undefined;
  if (field?.type === "password" || (!field && !(node instanceof Text))) return undefined;
  for (const found of (field?.value ?? (node as Text).data).matchAll(
    /[\p{L}\p{M}\p{N}]+(?:['’][\p{L}\p{M}]+)*/gu,
  )) {
    const end = found.index + found[0].length;
    if (offset < found.index || offset > end) continue;
    const select = () => {
      if (field) return field.setSelectionRange(found.index, end);
      getSelection()?.setBaseAndExtent(node, found.index, node, end);
    };
    return { text: found[0], select };
  }
  return undefined;
}

/** Calls `choose` once: with the number of the row, or null. Answers how to close the menu. */
function show(menu: Menu, at: { x: number; y: number }, choose: (row: number | null) => void): () => void {
  const host = document.createElement("div");
  host.popover = "manual";
  const root = host.attachShadow({ mode: "closed" });
  const style = new CSSStyleSheet();
  style.replaceSync(STYLE);
  root.adoptedStyleSheets = [style];
  const list = document.createElement("div");
  list.role = "menu";
  for (const [name, colour] of Object.entries(menu.colours)) list.style.setProperty(`--${name}`, colour);
  const rows = menu.rows.map((content) => {
    const row = document.createElement("div");
    row.role = content === "separator" ? "separator" : "menuitem";
    if (content !== "separator") {
      row.textContent = content.label;
      if (content.disabled) row.ariaDisabled = "true";
    }
    return row;
  });
  list.append(...rows);
  // A screen reader follows the focus, which is elsewhere: it is told each row that the arrows come to.
  const spoken = document.createElement("div");
  spoken.ariaLive = "assertive";
  root.append(list, spoken);
  document.documentElement.append(host);
  host.showPopover();
  const { width, height } = list.getBoundingClientRect();
  list.style.left = `${Math.max(0, Math.min(at.x, innerWidth - width - 4))}px`;
  list.style.top = `${Math.max(0, at.y + height > innerHeight ? at.y - height : at.y)}px`;

  const usable = rows.filter((row) => row.role === "menuitem" && row.ariaDisabled !== "true");
  let current: HTMLDivElement | undefined;
  const point = (row: HTMLDivElement | undefined) => {
    current?.removeAttribute("data-current");
    current = row && usable.includes(row) ? row : undefined;
    current?.setAttribute("data-current", "");
    spoken.textContent = current?.textContent ?? "";
  };
  const finish = (row?: HTMLDivElement) => {
    watch.abort();
    host.remove();
    choose(row ? rows.indexOf(row) : null);
  };
  const rowAt = (event: MouseEvent) => {
    const found = root.elementFromPoint(event.clientX, event.clientY);
    return rows.find((row) => row === found);
  };

  // While the menu is open, pointer and keys belong to it.
  const watch = new AbortController();
  const listen = <Type extends keyof WindowEventMap>(
    type: Type,
    hear: (event: WindowEventMap[Type]) => void,
  ) =>
    addEventListener(
      type,
      (event) => {
        event.stopImmediatePropagation();
        event.preventDefault();
        hear(event);
      },
      { capture: true, signal: watch.signal },
    );
  listen("pointermove", (event) => point(rowAt(event)));
  listen("pointerdown", (event) => !root.elementFromPoint(event.clientX, event.clientY) && finish());
  for (const type of ["mousedown", "mouseup", "pointerup", "contextmenu"] as const) listen(type, () => {});
  listen("click", (event) => {
    const row = rowAt(event);
    if (row && usable.includes(row)) finish(row);
  });
  listen("keydown", ({ key }) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[key];
    const from = current ? usable.indexOf(current) : step === 1 ? -1 : 0;
    if (step) point(usable[(from + step + usable.length) % usable.length]);
    else if (key === "Enter" && current) finish(current);
    else if (key === "Escape" || key === "Tab") finish();
  });
  addEventListener("blur", () => finish(), { signal: watch.signal });
  addEventListener("resize", () => finish(), { signal: watch.signal });
  return () => !watch.signal.aborted && finish();
}

function isEditable(place: EventTarget | undefined): boolean {
  if (place instanceof HTMLTextAreaElement || place instanceof HTMLInputElement) {
    return !place.readOnly && !place.disabled && place.selectionStart !== null;
  }
  return place instanceof HTMLElement && place.isContentEditable;
}

/** The browser keeps the selection inside a field apart from that of the page. */
function selectedText(): string {
  const field = document.activeElement;
  if (field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement) {
    return field.type === "password"
      ? ""
      : field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0);
  }
  return String(getSelection());
}
