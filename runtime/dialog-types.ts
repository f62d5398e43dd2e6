import type { AppWindow } from "./window-types.ts";

export interface MessageBoxOptions {
  readonly kind?: "info" | "question" | "warning" | "error";
  readonly title: string;
  readonly message: string;
  readonly detail?: string;
  /** From left to right. Without any there is one, "OK". */
  readonly buttons?: readonly string[];
  /** The button that has the focus at first. */
  readonly defaultIndex?: number;
  /** What Escape, and closing the box, answer. Without one it is the last button. */
  readonly cancelIndex?: number;
  /** Takes back a question that has a window of its own, as if it had been closed. */
  readonly stop?: AbortSignal;
}

export interface FileFilter {
  readonly name: string;
  /** Without the dot; "*" for every file. */
  readonly extensions: readonly string[];
}

export interface OpenDialogOptions {
  readonly title?: string;
  readonly choose: "file" | "folder";
  readonly many?: boolean;
  readonly filters?: readonly FileFilter[];
  /** Offer to make a new folder where the system can. */
  readonly canCreateFolder?: boolean;
  readonly startIn?: string;
}

export interface SaveDialogOptions {
  readonly title?: string;
  /** A name, or a whole path. */
  readonly proposedPath?: string;
  readonly filters?: readonly FileFilter[];
}

export interface Dialogs {
  /**
   * Asks over the page of the given window, which takes no input meanwhile. Without a window, or when its page does
   * not answer, the question gets a small window of its own. Answers the index of the pressed button.
   */
  showMessage(options: MessageBoxOptions, attachedTo?: AppWindow): Promise<number>;
  /** The chosen paths; none when the person gave up. */
  showOpen(options: OpenDialogOptions, attachedTo?: AppWindow): Promise<readonly string[]>;
  /** The chosen path, or null when the person gave up. */
  showSave(options: SaveDialogOptions, attachedTo?: AppWindow): Promise<string | null>;
}

/** The pickers of the operating system, which the runtime gets from outside. */
export interface FilePickers {
  showOpen(options: OpenDialogOptions): Promise<readonly string[]>;
  showSave(options: SaveDialogOptions): Promise<string | null>;
}
