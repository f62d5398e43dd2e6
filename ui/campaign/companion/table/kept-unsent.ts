/**
 * What is not sent for certain outlives its page: a phone loads a tab again unasked, and a desktop player may look at
 * another screen.
 */
export interface Unsent {
  /** Empty for nothing. */
  read(name: string): string;
  write(name: string, text: string): void;
}

/** For as long as the tab is open. A browser that offers no storage keeps it in the page alone. */
export function keptUnsent(sessionUid: string, accountUid: string): Unsent {
  const keyOf = (name: string) => `tavro-unsent ${sessionUid} ${accountUid} ${name}`;
  return {
    read(name) {
      try {
        return sessionStorage.getItem(keyOf(name)) ?? "";
      } catch {
        return "";
      }
    },
    write(name, text) {
      try {
        if (text === "") sessionStorage.removeItem(keyOf(name));
        else sessionStorage.setItem(keyOf(name), text);
      } catch {
        // The page still has it.
      }
    },
  };
}
