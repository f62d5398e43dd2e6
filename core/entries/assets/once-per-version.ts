import type { Stats } from "node:fs";

/** By which another version of a file shows. */
export type FileVersion = Pick<Stats, "size" | "mtimeMs">;

/** Does the work when a version of a file is first asked for, and answers the same from then on, or until `forget` is called. */
export function oncePerVersion<Result>(work: (file: string, forget: () => void) => Promise<Result>) {
  const results = new Map<string, Promise<Result>>();
  return (file: string, { size, mtimeMs }: FileVersion): Promise<Result> => {
    const version = `${file}\0${size}\0${mtimeMs}`;
    const forget = () => void results.delete(version);
    const result = results.get(version) ?? work(file, forget);
    results.set(version, result);
    // What was locked just now, by a virus scanner or a sync program, can be read a moment later.
    result.catch(forget);
    return result;
  };
}
