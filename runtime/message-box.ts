/** The page of a message box. It is plain HTML: what it shows is text, and it can reach nothing. */
import { escapeMarkup } from "../common/markup-text.ts";
import type { MessageBoxOptions } from "./dialog-types.ts";

export const MESSAGE_BOX_SIZE = { width: 460, height: 220 };
export const MESSAGE_BOX_POLICY = "default-src 'none'; style-src 'unsafe-inline'; img-src 'self'";

/** Colours of the application's theme, for boxes that belong to it. */
export interface BoxColours {
  readonly background: string;
  readonly text: string;
  readonly quietText: string;
  readonly line: string;
  readonly accent: string;
  readonly textOnAccent: string;
}

const DARK: BoxColours = {
  background: "#1f1a15",
  text: "#f3e9d8",
  quietText: "#c9bba5",
  line: "#4a3f33",
  accent: "#d9a441",
  textOnAccent: "#1d1409",
};

const LIGHT: BoxColours = {
  background: "#fbf6ec",
  text: "#2a2118",
  quietText: "#5d5040",
  line: "#cbbda6",
  accent: "#8a5a12",
  textOnAccent: "#fffaf0",
};

const STYLE = `
  :root, dialog { color-scheme: light dark; font: 14px/1.5 "Inter Variable", "Inter", system-ui, sans-serif; }
  body { margin: 0; }
  body, dialog { background: var(--background); color: var(--text); }
  main { display: flow-root; padding: 20px 24px; }
  h1 { font-size: 16px; line-height: 1.4; margin: 0 0 8px; font-weight: 600; }
  p { margin: 0 0 20px; color: var(--quiet-text); white-space: pre-wrap; overflow-wrap: anywhere; }
  footer { display: flex; gap: 8px; flex-direction: row-reverse; }
  footer.many button:last-child { margin-right: auto; }
  button { font: inherit; font-weight: 500; min-height: 32px; padding: 4px 14px; border-radius: 4px; cursor: default;
    border: 1px solid var(--line); background: transparent; color: var(--text); }
  button:first-child { background: var(--accent); border-color: var(--accent); color: var(--text-on-accent); }
  button:focus-visible, button:focus { outline: 2px solid var(--text); outline-offset: 2px; }
`;

export function buttonsOf(options: MessageBoxOptions): readonly string[] {
  return options.buttons?.length ? options.buttons : ["OK"];
}

export function cancelIndexOf(options: MessageBoxOptions): number {
  return options.cancelIndex ?? buttonsOf(options).length - 1;
}

export function messageBoxPage(options: MessageBoxOptions, colours?: BoxColours): string {
  return `${boxHead(options.title, colours)}
${messageBoxBody(options)}</html>`;
}

/** The first button is the main one and stands at the right; with three, the last stands alone at the left. */
export function messageBoxBody(options: MessageBoxOptions): string {
  const buttons = buttonsOf(options);
  const rows = buttons.map(
    (label, index) =>
      `<button data-index="${index}"${index === (options.defaultIndex ?? 0) ? " autofocus" : ""}>${escapeMarkup(label)}</button>`,
  );
  return `<main role="alertdialog" aria-labelledby="message" aria-describedby="detail">
<h1 id="message">${escapeMarkup(options.message)}</h1><p id="detail">${escapeMarkup(options.detail ?? "")}</p>
<footer class="${buttons.length > 2 ? "many" : ""}">${rows.join("")}</footer></main>`;
}

/** How the page of each of our small windows begins. */
export function boxHead(title: string, colours: BoxColours | undefined, ownStyle = ""): string {
  return `<!doctype html><html lang="en"><meta charset="utf-8"><title>${escapeMarkup(title)}</title>
<style>${boxStyle(colours)}${ownStyle}</style>`;
}

/** For a page of its own, and for a dialog in another one. */
export function boxStyle(colours: BoxColours | undefined): string {
  const scheme = colours
    ? `:root, dialog { ${variables(colours)} }`
    : `:root, dialog { ${variables(LIGHT)} } @media (prefers-color-scheme: dark) { :root, dialog { ${variables(DARK)} } }`;
  return scheme + STYLE;
}

/** Tells over the pipe which button was pressed; "cancel" for Escape. */
export function messageBoxScript(pipeName: string): string {
  return `(() => {
    const answer = globalThis[${JSON.stringify(pipeName)}];
    addEventListener("click", ({ target }) => target.dataset?.index && answer(target.dataset.index));
    addEventListener("keydown", (event) => {
      if (event.key === "Escape") answer("cancel");
      const step = { ArrowLeft: 1, ArrowRight: -1 }[event.key];
      const buttons = [...document.querySelectorAll("button")];
      const next = buttons.indexOf(document.activeElement) + step;
      if (step) buttons[(next + buttons.length) % buttons.length].focus();
    });
  })()`;
}

/** The colours by the names that the style sheets know them by, without the leading dashes. */
export function colourVariables(colours: BoxColours): Record<string, string> {
  const cssName = (name: string) => name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`);
  return Object.fromEntries(Object.entries(colours).map(([name, value]) => [cssName(name), String(value)]));
}

function variables(colours: BoxColours): string {
  return Object.entries(colourVariables(colours))
    .map(([name, value]) => `--${name}: ${value};`)
    .join(" ");
}
