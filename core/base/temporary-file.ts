import { randomUUID } from "node:crypto";
import { rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** For work that wants a file where there are only bytes. The file goes when the work has ended, however it ended. */
export async function withTemporaryFile<Answer>(
  bytes: Uint8Array,
  /** Such as `.png`. */
  ending: string,
  work: (file: string) => Promise<Answer>,
  folder = tmpdir(),
): Promise<Answer> {
  const file = join(folder, `tavro-${randomUUID()}${ending}`);
  try {
    await writeFile(file, bytes, { flag: "wx", mode: 0o600 });
    return await work(file);
  } finally {
    await rm(file, { force: true }).catch(() => undefined);
  }
}
