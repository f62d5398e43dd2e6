/** An unsent note outlives its page: a phone loads a tab again unasked, and a desktop player may look at another screen. */
export interface KeptNote {
  read(): string;
  write(note: string): void;
}

/** For as long as the tab is open. A browser that offers no storage keeps the note in the page alone. */
export function keptNote(sessionUid: string, accountUid: string): KeptNote {
  const key = `tavro-unsent-note ${sessionUid} ${accountUid}`;
  return {
    read() {
      try {
        return sessionStorage.getItem(key) ?? "";
      } catch {
        return "";
      }
    },
    write(note) {
      try {
        if (note === "") sessionStorage.removeItem(key);
        else sessionStorage.setItem(key, note);
      } catch {
        // It is still in the box.
      }
    },
  };
}
