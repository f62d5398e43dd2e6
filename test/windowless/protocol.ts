/** What a test and its windowless core say to each other. */

/** Something that the core asked of the person or of the system. */
export interface DesktopCall {
  what: "showMessage" | "showOpen" | "showSave" | "openAddress" | "openFile" | "showInFolder" | "moveToTrash";
  with: unknown;
}

export type ToCore =
  | { kind: "request"; id: number; channel: string; args: readonly unknown[] }
  | { kind: "send"; channel: string; args: readonly unknown[] }
  /** A button's text for the next message box, or the paths for the next picker. */
  | { kind: "choose"; choice: readonly string[] }
  /** As if the person had dropped the file or folder on the window. */
  | { kind: "drop"; path: string }
  | { kind: "link"; url: string };

export type FromCore =
  | { kind: "ready"; readonly channels: readonly string[]; facts: unknown }
  | { kind: "answer"; id: number; value: unknown }
  | { kind: "error"; id: number; message: string }
  /** One that nothing in the core has caught. */
  | { kind: "failure"; stack: string }
  | { kind: "push"; channel: string; payload: unknown }
  | { kind: "call"; call: DesktopCall };
