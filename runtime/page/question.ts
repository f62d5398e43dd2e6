/** Draws a question of the core over the page, out of reach of the page's styles, and hears the answer. */
import type { CoreToPage, PageQuestion, PageToCore } from "../../common/page-messages.ts";
import { inputGate } from "./input-gate.ts";

const STYLE = `
  :host { all: initial; }
  dialog { box-sizing: border-box; width: 460px; max-width: calc(100vw - 32px); max-height: calc(100vh - 32px); padding: 0;
    overflow: auto; border: 1px solid var(--line); border-radius: 7px; box-shadow: 0 16px 48px rgb(0 0 0 / 45%); }
  dialog::backdrop { background: rgb(0 0 0 / 50%); }
`;

export function questions(
  post: (message: PageToCore) => void,
): (question: Extract<CoreToPage, readonly ["question", unknown]>[1]) => void {
  let asked: { readonly dialog: HTMLDialogElement; readonly question: PageQuestion } | undefined;

  const takeBack = () => {
    hold(false);
    // Closed first, it gives the focus back.
    asked?.dialog.close();
    (asked?.dialog.getRootNode() as ShadowRoot | undefined)?.host.remove();
    asked = undefined;
  };
  const answer = (button: number) => {
    takeBack();
    post(["question-answered", button]);
  };
  const hold = inputGate((event) => {
    if (!asked) return;
    const { dialog, question } = asked;
    const buttons = [...dialog.querySelectorAll("button")];
    const focused = buttons.findIndex((button) => button.matches(":focus"));
    const press = (button: HTMLButtonElement | undefined) =>
      button && answer(Number(button.dataset["index"]));
    if (event.type === "click") press(buttons.find((button) => event.composedPath().includes(button)));
    if (!(event instanceof KeyboardEvent) || event.type !== "keydown" || event.repeat) return;
    const { key, shiftKey } = event;
    // The first button stands at the right.
    const step = { ArrowLeft: 1, ArrowRight: -1, Tab: shiftKey ? -1 : 1 }[key];
    if (step) buttons[(focused + step + buttons.length) % buttons.length]?.focus();
    else if (key === "Escape") answer(question.cancelIndex);
    else if (key === "Enter" || key === " ") press(buttons[focused]);
  });

  return (question) => {
    takeBack();
    if (!question) return;
    const host = document.createElement("div");
    const root = host.attachShadow({ mode: "open" });
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(question.style + STYLE);
    root.adoptedStyleSheets = [sheet];
    const dialog = document.createElement("dialog");
    dialog.innerHTML = question.html;
    root.append(dialog);
    document.documentElement.append(host);
    dialog.showModal();
    asked = { dialog, question };
    hold(true);
    post(["question-shown"]);
  };
}
