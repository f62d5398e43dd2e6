import type { Audible } from "./events.ts";
import type { FilePickers } from "./dialog-types.ts";

/**
 * What only the operating system can do, each in its own module under `runtime/system/`. The runtime
 * is given one of these, so tests and other systems can bring their own.
 */
export interface SystemServices extends Audible<SystemEvents> {
  /** Undefined where the runtime's own chooser serves better. */
  readonly filePickers: FilePickers | undefined;
  /** Opens an address in the person's browser or mail program; answers whether that worked. */
  openAddress(address: string): Promise<boolean>;
  /** Opens a file with its program. Empty text, or what went wrong. */
  openFile(path: string): Promise<string>;
  /** Shows the file, selected, in the folder it lies in. */
  showInFolder(path: string): void;
  /** Moves a file or folder to the system's trash; rejects when it is still where it was. */
  moveToTrash(path: string): Promise<void>;
  readonly secureStrings: SecureStrings;
  /** Makes the system hand addresses such as `halvek://…` to this application. */
  registerProtocol(registration: ProtocolRegistration): Promise<boolean>;
}

export interface SystemEvents {
  /** The computer woke from sleep. */
  resume: Record<string, never>;
}

export interface ProtocolRegistration {
  /** Without the colon. */
  readonly scheme: string;
  readonly applicationName: string;
  readonly executable: string;
  /** Come before the address on the command line. */
  readonly args: readonly string[];
  /** The path of a picture. With it the application also gets a place in the menu, on Linux. */
  readonly icon?: string;
}

/** Encrypts with a key that only the system's keyring holds. */
export interface SecureStrings {
  isAvailable(): Promise<boolean>;
  /** Rejects when there is no keyring. */
  encrypt(text: string): Promise<Uint8Array>;
  /** Rejects for bytes that this machine's key did not write. */
  decrypt(bytes: Uint8Array): Promise<string>;
}

/** The browser's own spell checker. */
export interface Spelling {
  /** Where the checker finds its dictionary files; only before the first window. */
  useDictionaries(folder: string): void;
  /** The languages that the checker can check. */
  availableLanguages(): readonly string[];
  languages(): readonly string[];
  /** False when a dictionary cannot be had; the languages then stay as they are. */
  setLanguages(languages: readonly string[]): Promise<boolean>;
  /** All that it takes for right, whatever the language. */
  words(): Promise<readonly string[]>;
  /** For good. False when the checker does not take the word. */
  addWord(word: string): Promise<boolean>;
  /** Until `forgetNames`, or until the page loads anew. Answers how many the checker took. */
  addNames(names: readonly string[]): Promise<number>;
  forgetNames(): void;
}
