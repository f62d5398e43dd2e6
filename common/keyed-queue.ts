/** Lines of work, one for each key: a file's path, a world's root, a draft. Lines of different keys never wait. */
export interface KeyedQueue {
  /**
   * Runs `work` once all earlier work of the key has settled, whether or not it succeeded. Not re-entrant: work that
   * waits for more work of its own key waits for ever.
   */
  run<Result>(key: string, work: () => Result | Promise<Result>): Promise<Result>;
  /** Resolves when all that waits now under the key has settled. Never rejects. */
  settled(key: string): Promise<void>;
  /** The same for all keys; null when nothing is under way. */
  allSettled(): Promise<void> | null;
}

export function createKeyedQueue(): KeyedQueue {
  const ends = new Map<string, Promise<void>>();
  const settled = (key: string) => ends.get(key) ?? Promise.resolve();
  return {
    settled,
    allSettled: () => (ends.size === 0 ? null : Promise.all(ends.values()).then(() => undefined)),
    run(key, work) {
      const result = settled(key).then(work);
      const forget = () => {
        if (ends.get(key) === end) ends.delete(key);
      };
      const end = result.then(forget, forget);
      ends.set(key, end);
      return result;
    },
  };
}
