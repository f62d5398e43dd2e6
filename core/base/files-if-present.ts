/** Reads what may not be there yet. Only a missing file or folder counts as that: every other failure is thrown. */
import { readdir } from "node:fs/promises";
import { isNotFound } from "./file-presence.ts";
import { readPlainText } from "./plain-files.ts";

export async function readTextIfPresent(file: string): Promise<string | null> {
  try {
    return await readPlainText(file);
  } catch (error) {
    if (isNotFound(error)) return null;
    throw error;
  }
}

/** The names in a folder; a missing one is empty. */
export async function namesInFolder(folder: string): Promise<string[]> {
  try {
    return await readdir(folder);
  } catch (error) {
    if (isNotFound(error)) return [];
    throw error;
  }
}
