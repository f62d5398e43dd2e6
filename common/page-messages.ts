/** The messages between the core and a page, each one frame of the socket, encoded by `message-codec.ts`. */

export type PageToCore =
  | readonly ["request", id: number, channel: string, args: readonly unknown[]]
  | readonly ["send", channel: string, args: readonly unknown[]]
  | readonly ["new-window", address: string]
  | readonly ["navigation", address: string]
  | readonly ["context-menu", place: { editable: boolean; selection: string; word: string }]
  | readonly ["menu-chosen", row: number | null]
  | readonly ["question-shown"]
  | readonly ["question-answered", button: number]
  | readonly ["focus"]
  /** The page was asked to unload and is still there, and has dealt with all that the person did before. */
  | readonly ["stayed"]
  | readonly ["toggle-full-screen"]
  /** False while the window is minimised or wholly covered. */
  | readonly ["visible", boolean];

/** Stands over the page, and all input is its own until it is answered. */
export interface PageQuestion {
  /** Its buttons carry their number as `data-index`. */
  readonly html: string;
  readonly style: string;
  /** What Escape answers. */
  readonly cancelIndex: number;
}

export type CoreToPage =
  | readonly ["answer", id: number, value: unknown]
  /** Items of a long list, ahead of the answer that it belongs to. */
  | readonly ["portion", id: number, items: readonly unknown[]]
  /** The joined portions are the answer's field `key`; without one they are the whole answer. */
  | readonly ["answer-with-portions", id: number, value: unknown, key: string | null]
  | readonly ["error", id: number, message: string]
  | readonly ["push", channel: string, payload: unknown]
  | readonly [
      "menu",
      menu: {
        readonly rows: readonly ("separator" | { readonly label: string; readonly disabled?: boolean })[];
        readonly colours: Readonly<Record<string, string>>;
      },
    ]
  | readonly ["replace-word", text: string]
  /** Null takes it back. */
  | readonly ["question", PageQuestion | null]
  /** While a question waits in another window, the person's input means nothing here. */
  | readonly ["hold-input", boolean]
  /** Where the files lie that the page showed last; empty text for one that lies nowhere. */
  | readonly ["file-paths", paths: readonly string[]];
