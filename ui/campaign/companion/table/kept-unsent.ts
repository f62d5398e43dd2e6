/**
 * What is not sent for certain outlives its page: a phone loads a tab again unasked, and a desktop player may look at
 * another screen.
 */
export interface Unsent {
  /** Empty for nothing. */
  read(name: string): string;
  write(name: string, text: string): void;
}

/**
 * In a browser, which others may use after them, for as long as the tab is open; in Tavro's own window also when that was
 * closed. A browser that offers no storage keeps it in the page alone.
 */
export function keptUnsent(sessionUid: string, accountUid: string, isInBrowser: boolean): Unsent {
  const storage = () => (isInBrowser ? sessionStorage : localStorage);
  const keyOf = (name: string) => `tavro-unsent ${sessionUid} ${accountUid} ${name}`;
  return {
    read(name) {
      try {
        return storage().getItem(keyOf(name)) ?? "";
      } catch {
        return "";
      }
    },
    write(name, text) {
      try {
        if (text === "") storage().removeItem(keyOf(name));
        else storage().setItem(keyOf(name), text);
      } catch {
        // The page still has it.
      }
    },
  };
}
