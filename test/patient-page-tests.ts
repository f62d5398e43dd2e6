/** What holds for every test that has a page. */
import processConsole from "node:console";

import { afterAll, afterEach } from "vitest";

import { PATIENCE_MS } from "./patience.ts";

if (typeof document !== "undefined") {
  // It lasts as long as the worker, and with it what an earlier file has stored.
  for (const storage of [localStorage, sessionStorage]) storage.clear();
  // The page's stand-in tells of each refused request on the process's own console, which no green test silences.
  processConsole.error = console.error;
  const { cleanup, configure, getConfig, prettyDOM } = await import("@testing-library/react");
  const { useDialogsStore } = await import("../ui/services/dialogs.tsx");

  /** Whoever waits looks many times, and printing the whole page takes long: only the last look in vain does it. */
  function elementError(message: string | null, container: Element): Error {
    const { _disableExpensiveErrorDiagnostics: willLookAgain } = getConfig() as ReturnType<
      typeof getConfig
    > & { _disableExpensiveErrorDiagnostics?: boolean };
    const error = new Error(willLookAgain ? (message ?? "") : `${message}\n\n${prettyDOM(container)}`);
    error.name = "TestingLibraryElementError";
    // The report shows the line of the test.
    Error.captureStackTrace(error, elementError);
    return error;
  }
  // A test that waits for something on its page gives up after a second, which a busy machine can need.
  configure({ asyncUtilTimeout: PATIENCE_MS, getElementError: elementError });
  // A worker's files share one window, and what a store left unsaved in one would hold back every reload in the next.
  const { addEventListener } = window;
  const unloadListeners: EventListenerOrEventListenerObject[] = [];
  window.addEventListener = (
    type: string,
    listener: EventListenerOrEventListenerObject,
    options?: AddEventListenerOptions | boolean,
  ) => {
    if (type === "beforeunload") unloadListeners.push(listener);
    addEventListener.call(window, type, listener, options);
  };
  afterAll(() => {
    window.addEventListener = addEventListener;
    for (const listener of unloadListeners) window.removeEventListener("beforeunload", listener);
  });
  // What one test leaves on the page, such as an open question, would cover the screen of the next.
  afterEach(() => {
    cleanup();
    document.body.replaceChildren();
    useDialogsStore.setState(useDialogsStore.getInitialState());
  });
}
