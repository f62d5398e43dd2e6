/** Both sides have a console, and their warnings reach the same log. */
declare const console: { warn(...words: unknown[]): void };
