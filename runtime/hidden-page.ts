/*
 * Fills a browser target with a given HTML text and returns a handle for calling functions in it.
 * Calls go through `evaluate`, which refuses once the page is marked as gone. `markGone` is
 * returned beside the handle, for the caller to use when the target has ended; `close` is passed
 * on as it came and does not mark anything by itself.
 */
import type { Target } from "./browser.ts";
import type { HiddenPage } from "./window-types.ts";

interface Evaluation {
  readonly result: { readonly value?: unknown };
  readonly exceptionDetails?: {
    readonly text: string;
    readonly exception?: { readonly description?: string; readonly value?: unknown };
  };
}

/** Resolves once the page has loaded all that its text asks for. */
export async function createHiddenPage(
  target: Target,
  html: string,
  close: () => void,
): Promise<{ page: HiddenPage; markGone: () => void }> {
  const { session } = target;
  let isGone = false;
  const listeners = new Set<() => void>();

  const evaluate = async (expression: string): Promise<unknown> => {
    if (isGone) throw new Error("The hidden page is closed.");
    // A promise in the page is waited for, and its result comes back as a plain copy, not as a
    // reference into the page.
    const answer = await session.send("Runtime.evaluate", {
      expression,
      awaitPromise: true,
      returnByValue: true,
    });
    const { result, exceptionDetails } = answer as unknown as Evaluation;
    if (exceptionDetails) throw new Error(messageOf(exceptionDetails));
    return result.value;
  };

  // Sent before the target runs but awaited after, so a target that answers only once it runs
  // cannot block the start.
  const enabled = session.send("Page.enable");
  await target.run();
  await enabled;
  await session.send("Page.setDocumentContent", { frameId: target.id, html });
  // Text may still change its measure after "load", so the fonts are awaited too. The last `then`
  // drops their object, which nobody needs here.
  await evaluate(`new Promise((done) =>
    document.readyState === "complete" ? done() : addEventListener("load", () => done()))
    .then(() => document.fonts.ready).then(() => undefined)`);

  const page: HiddenPage = {
    // `call("draw", [1, "a"])` evaluates `draw(...[1,"a"])`, so the arguments must survive JSON.
    call: (functionName, args) => evaluate(`${functionName}(...${JSON.stringify(args)})`),
    isDestroyed: () => isGone,
    onClosed: (listener) => {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    close,
  };
  const markGone = () => {
    if (isGone) return;
    // Set before the listeners run, so they already find `isDestroyed()` true; a second call tells
    // nobody again.
    isGone = true;
    for (const listener of listeners) listener();
  };
  return { page, markGone };
}

/** What the page threw, without the trace that the browser adds to it. */
function messageOf({ text, exception }: NonNullable<Evaluation["exceptionDetails"]>): string {
  // "Error: no room", followed by its trace, becomes "no room". A thrown value without a
  // description is shown as JSON, and if there is no value either, the browser's own text is used.
  const [first = text] = (exception?.description ?? JSON.stringify(exception?.value) ?? text).split(
    "\n    at ",
  );
  return first.replace(/^(?:Uncaught )?\w*(?:Error|Exception): /, "");
}
