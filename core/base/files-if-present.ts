/** Reads what may not be there yet. Only a missing file or folder counts as that: every other failure is thrown. */
import { readdir, readFile } from "node:fs/promises";
import { isNotFound } from "./file-presence.ts";

export async function readTextIfPresent(file: string): Promise<string | null> {
  try {
    return await readFile(file, "utf8");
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
