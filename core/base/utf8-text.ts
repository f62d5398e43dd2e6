// Decoding UTF-8 leniently turns every stray byte into U+FFFD. That is right for showing a file, but a save built
// on such a text would write the replacement characters over what the user's file really holds.

import { isUtf8 } from "node:buffer";

/** The file is not UTF-8 text, so nothing may be written that was built from its decoded text. */
export class UndecodableTextError extends Error {
  readonly code = "ENOTUTF8";

  constructor(file: string) {
    super(`ENOTUTF8: "${file}" is not UTF-8 text`);
    this.name = "UndecodableTextError";
  }
}

/** The exact text of the bytes, a byte-order mark included. `file` is only named in the error. */
export function decodeUtf8Strictly(bytes: Buffer, file: string): string {
  if (!isUtf8(bytes)) throw new UndecodableTextError(file);
  return bytes.toString("utf8");
}

/** For files that people may edit: some editors begin a text with a byte-order mark, which no JSON has. */
export function parseEditedJson(text: string): unknown {
  return JSON.parse(text.replace(/^\uFEFF/, ""));
}
