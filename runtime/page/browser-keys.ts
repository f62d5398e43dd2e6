/** The keys that would show the browser behind the window: its print sheet, find bar, history, a window of its own. */

const isMac = navigator.platform.startsWith("Mac");
/**
 * With Ctrl, or Command on a Mac, where H hides the program and Y is the history. Those that edit text are not among them,
 * nor those that reload, zoom or close.
 */
const LETTERS = new Set(isMac ? "dfgjklnopstuy," : "dfghjklnopstu");
/** With Shift as well. */
const SHIFTED_LETTERS = new Set("abdghmnopt");
const FUNCTION_KEYS = new Set(["F1", "F3", "F7", "F11"]);

function isBrowserKey(event: KeyboardEvent): boolean {
  if (FUNCTION_KEYS.has(event.key)) return true;
  // On a Mac, Ctrl with a letter moves the caret; on Windows, Ctrl with Alt types the third sign of a key.
  if (!(isMac ? event.metaKey : event.ctrlKey) || event.altKey) return false;
  if (event.shiftKey && event.key === "Delete" && !isMac) return true;
  // The browser knows its keys by their place where a keyboard has other letters.
  const letter = (/^[\x20-\x7e]$/.test(event.key) ? event.key : event.code.replace("Key", "")).toLowerCase();
  return (event.shiftKey ? SHIFTED_LETTERS : LETTERS).has(letter);
}

/** The page's own scripts hear such a key first and untouched: to them, a prevented key is one that is already used. */
export function silenceBrowserKeys(): void {
  const watch = (event: KeyboardEvent) => {
    if (!isBrowserKey(event)) return;
    const silence = () => event.preventDefault();
    addEventListener("keydown", silence, { once: true, signal: AbortSignal.timeout(0) });
    for (const name of ["stopPropagation", "stopImmediatePropagation"] as const) {
      const stop = event[name].bind(event);
      Object.defineProperty(event, name, {
        value() {
          silence();
          stop();
        },
      });
    }
  };
  addEventListener("keydown", watch, { capture: true });
}
