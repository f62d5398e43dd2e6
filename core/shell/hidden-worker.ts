/** A page that nobody sees and that can reach nothing, for work that only a browser can do. Its process may die of it. */
import type { HiddenPage, Windows } from "../../runtime/index.ts";

/** Calls a function of the page, after all that was asked for before. Rejects when it throws, or its page ends. */
export type HiddenWorker = (functionName: string, args: readonly unknown[]) => Promise<unknown>;

/** Work that takes longer than `patience` says, in milliseconds, fails, and its page ends; `onLate` hears of it. */
export function createHiddenWorker(
  windows: Pick<Windows, "createHiddenPage">,
  html: string,
  patience?: () => number,
  onLate?: () => void,
): HiddenWorker {
  let page: Promise<HiddenPage> | undefined;
  /** Ends when everything asked for so far has ended. */
  let queue: Promise<unknown> = Promise.resolve();

  function openPage(): Promise<HiddenPage> {
    if (page) return page;
    const opening = windows.createHiddenPage({ html });
    page = opening;
    const forget = () => {
      if (page === opening) page = undefined;
    };
    // The next work makes a new one.
    opening.then((made) => made.onClosed(forget), forget);
    return opening;
  }

  async function work(...[functionName, args]: Parameters<HiddenWorker>): Promise<unknown> {
    const worker = await openPage();
    const stop = () => {
      onLate?.();
      worker.close();
    };
    const late = patience && setTimeout(stop, patience());
    return whileOpen(worker, worker.call(functionName, args)).finally(() => clearTimeout(late));
  }

  return (functionName, args) => {
    const done = queue.then(() => work(functionName, args));
    queue = done.catch(() => undefined);
    return done;
  };
}

/** A page that closes at work never answers, and everything behind it in the queue would wait for ever. */
async function whileOpen<Answer>(page: HiddenPage, answer: Promise<Answer>): Promise<Answer> {
  let stopListening: (() => void) | undefined;
  const closed = new Promise<never>((_resolve, reject) => {
    stopListening = page.onClosed(() => reject(new Error("The hidden page was closed.")));
  });
  try {
    return await Promise.race([answer, closed]);
  } finally {
    stopListening?.();
  }
}
