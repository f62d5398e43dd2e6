/** A small file of choices in the data folder. They are quickly made again, so one that cannot be read is the default. */
import { mkdir } from "node:fs/promises";
import { join } from "node:path";

import { readStateFile, withStateFile } from "../base/state-files.ts";

export interface ChoiceStore<Choices> {
  /** Never fails, and never writes. */
  load(): Promise<Choices>;
  save(choices: Choices): Promise<void>;
}

/** `normalise` makes choices of any value. */
export function createChoiceFile<Choices>(
  folder: () => string,
  filename: string,
  normalise: (value: unknown) => Choices,
): ChoiceStore<Choices> {
  return {
    async load() {
      const parse = (text: string): unknown => JSON.parse(text);
      const reading = await readStateFile(join(folder(), filename), parse).catch(() => null);
      return normalise(reading?.state === "read" ? reading.value : undefined);
    },
    async save(choices) {
      // The write joins the file's queue at once, so that of two quick choices the later one stays.
      const text = JSON.stringify(normalise(choices), null, 2);
      await withStateFile(join(folder(), filename), async (file) => {
        await mkdir(folder(), { recursive: true });
        await file.write(text);
      });
    },
  };
}
