import { lstat } from "node:fs/promises";
import { resolve } from "node:path";

/** Moves a file or folder to the system's trash; rejects when it is still where it was. */
export async function moveToTrash(path: string): Promise<void> {
  const whole = resolve(path);
  // A missing path counts as done for the package, but whoever asked believed in a file.
  await lstat(whole);
  const { default: trash } = await import("trash");
  // Brackets in a name are no pattern.
  await trash(whole, { glob: false });
  const remains = await lstat(whole).then(
    () => true,
    () => false,
  );
  if (remains) throw new Error(`The system's trash did not take ${whole}.`);
}
