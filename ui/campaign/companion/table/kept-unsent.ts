/**
 * What is not sent for certain outlives its page: a phone closes a tab or loads it again unasked, and a desktop player may
 * look at another screen.
 */
export interface Unsent {
  /** Empty for nothing. */
  read(name: string): string;
  write(name: string, text: string): void;
}

const PREFIX = "tavro-unsent ";

/** A browser that offers no storage keeps it in the page alone. */
export function keptUnsent(sessionUid: string, accountUid: string): Unsent {
  const keyOf = (name: string) => `${PREFIX}${sessionUid} ${accountUid} ${name}`;
  return {
    read(name) {
      try {
        return localStorage.getItem(keyOf(name)) ?? sessionStorage.getItem(keyOf(name)) ?? "";
      } catch {
        return "";
      }
    },
    write(name, text) {
      try {
        sessionStorage.removeItem(keyOf(name));
        if (text === "") localStorage.removeItem(keyOf(name));
        else localStorage.setItem(keyOf(name), text);
      } catch {
        // The page still has it.
      }
    },
  };
}

/** After a sign-out, others may use the browser: what is left goes with its tab. */
export function leaveUnsentToTab(): void {
  try {
    for (const [key, text] of Object.entries<string>(localStorage)) {
      if (!key.startsWith(PREFIX)) continue;
      sessionStorage.setItem(key, text);
      localStorage.removeItem(key);
    }
  } catch {
    // Then nothing was kept either.
  }
}
