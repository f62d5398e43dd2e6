/**
 * What the desktop runtime hands to the one trusted script of a page, and to nothing else in it.
 * That script publishes what the page may use and keeps the port itself out of reach.
 */
export interface PagePort {
  /** Sends a request; rejects with exactly the message of the error that the handler threw. */
  invoke(channel: string, args: readonly unknown[]): Promise<unknown>;
  /** Sends without an answer. Sends and requests arrive in the order in which they were made. */
  send(channel: string, args: readonly unknown[]): void;
  /** Hears the pushes of a channel. Returns its own undo, which may be called twice. */
  on(channel: string, listener: (payload: unknown) => void): () => void;
  /** Values that the core fixed before this page loaded, readable at once. */
  readonly facts: unknown;
  /** The path of a file that the person dropped or chose; empty text when there is none. */
  pathOfFile(file: unknown): string;
}
