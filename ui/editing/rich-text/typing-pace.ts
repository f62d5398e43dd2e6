/**
 * When a text that is being typed is handed on. The first letter goes on at once, so that the form knows of something to
 * save. In a long text the next ones wait for a moment: working through all of it at every key makes typing lag.
 */
const LONG_TEXT = 20_000;
const HAND_ON_EVERY_MS = 250;

export class TypingPace {
  readonly #handOn: () => void;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #hasNews = false;
  /** Only plain typing waits; a command may be a save, or be followed by one at once. */
  #isTyping = false;

  constructor(handOn: () => void) {
    this.#handOn = handOn;
  }

  /** For the element that holds the text. */
  readonly domEvents = {
    keydown: (_view: unknown, { ctrlKey, metaKey, altKey }: KeyboardEvent): void => {
      if (ctrlKey || metaKey || altKey) return this.flush();
      this.#isTyping = true;
      // A press on Save leaves the caret in the text.
      window.addEventListener("mousedown", this.#flushAtPress, { capture: true, once: true });
    },
    blur: (): void => this.flush(),
  };
  readonly #flushAtPress = (): void => this.flush();

  /** The text, now of this length, was edited. */
  edited(length: number): void {
    this.#hasNews = true;
    if (this.#timer === undefined) this.#handOnAndWait(length);
  }

  #handOnAndWait(length: number): void {
    const waits = this.#hasNews && this.#isTyping && length > LONG_TEXT;
    this.#timer = waits ? setTimeout(() => this.#handOnAndWait(length), HAND_ON_EVERY_MS) : undefined;
    this.#handOnNews();
  }

  /** Hands on what waited: before a command, and when the text is left. */
  flush(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#isTyping = false;
    this.#handOnNews();
  }

  #handOnNews(): void {
    if (!this.#hasNews) return;
    this.#hasNews = false;
    this.#handOn();
  }
}
