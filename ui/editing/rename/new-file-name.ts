import { isAddressableId } from "../../../common/cross-family.ts";
import { fileIdOf, type LoadedEntry } from "../../store/loaded-entry.ts";

export type NewFileNameProblem = "blocked-type" | "empty" | "too-long" | "format" | "same" | "taken";

export type NewFileNameCheck = { ok: true } | { ok: false; problem: NewFileNameProblem; message: string };

export const LANGUAGE_KEEPS_ITS_NAME =
  "A language can't get a new file name yet: its words are kept in a folder named after it.";

/** Why this entry's file name cannot be changed at all; null when it can. */
export function whyFileNameStays({ type, entry: { id } }: LoadedEntry): string | null {
  if (type === "language") return LANGUAGE_KEEPS_ITS_NAME;
  if (isAddressableId(id)) return null;
  return "This file name came from outside Tavro and has a space, an accent or another special character in it. Tavro can read it and link to it, but not change it yet.";
}

export const LONGEST_NEW_NAME = 128;
const SHAPE = /^[a-z0-9]+(?:-[a-z0-9]+)*$/;

/** `typeName` as it stands in a sentence. */
export function validateNewFileName(
  renamed: LoadedEntry,
  name: string,
  entries: readonly LoadedEntry[],
  typeName: string,
): NewFileNameCheck {
  const { type, relativePath } = renamed;
  const refuse = (problem: NewFileNameProblem, message: string) => ({ ok: false, problem, message }) as const;
  if (type === "language") return refuse("blocked-type", LANGUAGE_KEEPS_ITS_NAME);
  if (name === "") return refuse("empty", "Type a new file name.");
  if (name.length > LONGEST_NEW_NAME) return refuse("too-long", "Keep it under 128 characters.");
  if (!SHAPE.test(name)) {
    return refuse("format", "Use lowercase letters, numbers and single hyphens, like north-gate.");
  }
  // Where another program renamed the file, the entry still gives itself the old name, and may have it back.
  if (name === fileIdOf(renamed)) return refuse("same", "That is the file name it already has.");
  // Names that differ in case only are one file on most computers.
  const isTaken = entries.some(
    (row) => row.type === type && row.relativePath !== relativePath && row.entry.id.toLowerCase() === name,
  );
  return isTaken ? refuse("taken", `Another ${typeName} already has this file name.`) : { ok: true };
}
