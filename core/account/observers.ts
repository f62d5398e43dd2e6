export interface Observers {
  /** Answers the function that takes this registration back. */
  readonly add: (observer: () => void) => () => void;
  /** Calls each in order of registration. One that throws stops nobody. */
  readonly tell: () => void;
}

/** The name is for the log. */
export function createObservers(name: string): Observers {
  let registered: readonly { readonly observer: () => void }[] = [];
  return {
    add(observer) {
      const registration = { observer };
      registered = [...registered, registration];
      return () => {
        registered = registered.filter((other) => other !== registration);
      };
    },
    tell() {
      // The list is replaced, never changed, so an observer that leaves meanwhile cannot make us skip another.
      for (const { observer } of registered) {
        try {
          observer();
        } catch (error) {
          console.warn(`[halvek] ${name} observer threw:`, error);
        }
      }
    },
  };
}
