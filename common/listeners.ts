export interface Listeners<Args extends readonly unknown[]> {
  /** Answers the function that takes this one registration back. */
  readonly add: (listener: (...args: Args) => void) => () => void;
  /** In order of registration. Whoever comes or goes meanwhile counts from the next time. */
  readonly tell: (...args: Args) => void;
  readonly clear: () => void;
}

/** Without `onError`, what a listener throws reaches whoever told it. */
export function createListeners<Args extends readonly unknown[] = []>(
  onError?: (error: unknown) => void,
): Listeners<Args> {
  let registered: readonly { readonly listener: (...args: Args) => void }[] = [];
  return {
    add(listener) {
      const registration = { listener };
      registered = [...registered, registration];
      return () => {
        registered = registered.filter((other) => other !== registration);
      };
    },
    tell(...args) {
      for (const { listener } of registered) {
        try {
          listener(...args);
        } catch (error) {
          if (!onError) throw error;
          onError(error);
        }
      }
    },
    clear() {
      registered = [];
    },
  };
}

/** For a listener, or a promise, whose failure concerns nobody. */
export const ignoreFailure = (): undefined => undefined;
