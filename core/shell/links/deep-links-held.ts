/** What links brought while nobody was listening. The oldest gives way: the newest is the one just pressed. */
export interface HeldDeliveries<Item> {
  readonly deliver: (item: Item) => void;
  /** Replaces the receiver, and hands it everything that waits, oldest first. Without one, what comes next waits. */
  readonly attach: (receiver: ((item: Item) => void) | null) => void;
}

export function holdDeliveries<Item>(most: number): HeldDeliveries<Item> {
  const waiting: Item[] = [];
  let receive: ((item: Item) => void) | null = null;
  return {
    deliver(item) {
      if (receive) return receive(item);
      if (waiting.length === most) waiting.shift();
      waiting.push(item);
    },
    attach(receiver) {
      receive = receiver;
      if (receiver) for (const item of waiting.splice(0)) receiver(item);
    },
  };
}
