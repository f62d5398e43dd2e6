import type { AppWindow } from "./window-types.ts";

/** Who sent a message. Only the top frame of the application's own page can send at all. */
export interface MessageSender {
  readonly window: AppWindow;
  readonly isTopFrame: boolean;
  /** The address of the page that sent. */
  readonly address: string;
  /**
   * For one long list in the answer to a request: each portion goes to the page as it comes, and the core keeps none.
   * What this answers stands for the list, as the handler's answer or as a field of it; the page finds the list there.
   */
  readonly sendAhead?: <Item>(portions: AsyncIterable<readonly Item[]>) => Promise<Item[]>;
}

export type RequestHandler = (sender: MessageSender, ...args: unknown[]) => unknown;
export type SendListener = (sender: MessageSender, ...args: unknown[]) => void;

/**
 * Messages between the core and the pages of its windows. What crosses is copied: plain data, dates,
 * byte and number arrays, undefined, NaN. What one side sends, the other gets in the same order.
 */
export interface Messages {
  /**
   * Answers the requests of a channel. A second handler for one channel is an error. What the handler
   * throws reaches the caller as an error with the same message and nothing else.
   */
  handle(channel: string, handler: RequestHandler): () => void;
  /** Hears the one-way sends of a channel. A channel may have several listeners. */
  listen(channel: string, listener: SendListener): () => void;
  /** Pushes to every main window. */
  sendToAll(channel: string, payload?: unknown): void;
}
