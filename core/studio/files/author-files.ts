/**
 * The one way to read and change the studio's small YAML files.
 *
 * For showing, a file that cannot be used reads as empty. For a change, only a missing file is empty: one that cannot be
 * read refuses the change, and one that is not wholly understood is first kept as `<name>.unreadable-<stamp>`. Changes of
 * one file wait in one line, and each replaces it whole.
 */
import { isUtf8 } from "node:buffer";
import { readFile } from "node:fs/promises";
import { posix } from "node:path";

import { isMapping, messageOf, shown } from "../../../common/unknown-values.ts";
import { yamlCompat } from "../../../common/yaml.ts";
import { isNothingThere } from "../../base/file-presence.ts";
import { withStateFile } from "../../base/state-files.ts";
import { prepareFileInWorld, resolveInsideRoot } from "../../disk/world-file-access.ts";
import { pruneUndefined } from "../../formats/entry-file-format.ts";

/** A folder that holds author files, inside a `root` that no path or link may leave. */
export interface AuthorFolder {
  root: string;
  /** Relative to `root`; empty for the root itself. */
  folder: string;
  /** Why nothing is written there. */
  closed?: string;
}

export const pathBelow = ({ folder }: AuthorFolder, file: string): string => posix.join(folder, file);
export const fullPathOf = (base: AuthorFolder, file: string): string =>
  resolveInsideRoot(base.root, pathBelow(base, file));

/** The full path of a file that is about to be written. Its folder is there then. */
export async function prepareAuthorFile(base: AuthorFolder, file: string): Promise<string> {
  if (base.closed !== undefined) throw new Error(base.closed);
  return prepareFileInWorld(base.root, pathBelow(base, file));
}

export interface AuthorFile<State> {
  path: string;
  /** In the log. */
  name: string;
  /** -1 never folds a line. */
  lineWidth: number;
  empty: () => State;
  /** What is usable of the document. Throws when nothing is, and tells `lose` of what it leaves out. */
  salvage: (document: Record<string, unknown>, lose: (what: string) => void) => State;
  /** What is written, where that is not the state as it is. */
  document?: (state: State) => unknown;
  /** From this much damage on, a change is refused and the file stays as it is. */
  refuses?: "unusable" | "any-loss";
}

/** A strict writer's refusal of one field. */
export class ShapeError extends Error {
  readonly field: string;

  constructor(name: string, field: string, message: string) {
    super(message);
    this.name = name;
    this.field = field;
  }
}

export async function readAuthorFile<State>(base: AuthorFolder, file: AuthorFile<State>): Promise<State> {
  try {
    return (await readForChange(fullPathOf(base, file.path), file)).state;
  } catch (error) {
    warn(file, `read failed (${pathBelow(base, file.path)}): ${messageOf(error)}`);
    return file.empty();
  }
}

/** `change` answers the new state, or the very one it was given to leave the file alone. */
export async function changeAuthorFile<State>(
  base: AuthorFolder,
  file: AuthorFile<State>,
  change: (state: State) => State | Promise<State>,
): Promise<State> {
  const path = fullPathOf(base, file.path);
  const shownPath = pathBelow(base, file.path);
  return withStateFile(path, async (held) => {
    const { state, damage } = await readForChange(path, file).catch((cause: unknown) => {
      throw new Error(`${shownPath} could not be read (${messageOf(cause)}). Nothing was changed.`, {
        cause,
      });
    });
    if (damage !== "none" && (file.refuses === "any-loss" || file.refuses === damage)) {
      throw new Error(
        `${shownPath} is damaged or from a newer Tavro, so it was left as it is. Nothing was changed.`,
      );
    }
    const after = await change(state);
    if (after === state) return after;
    const document = pruneUndefined(file.document?.(after) ?? after);
    const text = yamlCompat.dump(document, { lineWidth: file.lineWidth, noRefs: true });
    await prepareAuthorFile(base, file.path);
    if (damage !== "none") await held.keepUnreadableAside();
    await held.write(text);
    return after;
  });
}

interface Reading<State> {
  state: State;
  damage: "none" | "loss" | "unusable";
}

async function readForChange<State>(path: string, file: AuthorFile<State>): Promise<Reading<State>> {
  let bytes: Buffer;
  try {
    bytes = await readFile(path);
  } catch (error) {
    if (isNothingThere(error)) return { state: file.empty(), damage: "none" };
    throw error;
  }
  let damage: Reading<State>["damage"] = "none";
  const lose = (what: string) => {
    warn(file, what);
    damage = "loss";
  };
  try {
    if (!isUtf8(bytes)) lose("is not UTF-8 text");
    const document = parse(bytes.toString("utf8"), path);
    // A file without content holds nobody's work.
    if (document === undefined || document === null) return { state: file.empty(), damage };
    if (!isMapping(document)) throw new Error("top-level is not an object");
    const state = file.salvage(document, lose);
    return { state, damage };
  } catch (error) {
    warn(file, `${messageOf(error)}; treating as empty`);
    return { state: file.empty(), damage: "unusable" };
  }
}

function parse(text: string, path: string): unknown {
  try {
    return yamlCompat.load(text);
  } catch (cause) {
    throw new Error(`YAML parse failed (${path}): ${messageOf(cause)}`, { cause });
  }
}

function warn({ name }: { name: string }, what: string): void {
  console.warn(`[devadidov] ${name}: ${what}`);
}

// ---- For `salvage` -------------------------------------------------------------------------------------------

export function listAt(document: Record<string, unknown>, key: string): unknown[] {
  const list = document[key];
  if (!Array.isArray(list)) throw new Error(`\`${key}\` is not an array`);
  return list;
}

export function requireVersionOne({ version }: Record<string, unknown>): void {
  if (version !== 1) throw new Error(`unknown version ${shown(version)}`);
}

/** For a file that is read whatever version it says: another one may hold what we would not write back. */
export function noteOtherVersion(
  { version = 1 }: Record<string, unknown>,
  lose: (what: string) => void,
): void {
  if (version !== 1) lose(`is version ${shown(version)}`);
}

/** `read` answers the row, or the reason why it is dropped. */
export function salvageRows<Row extends object>(
  list: readonly unknown[],
  read: (row: Record<string, unknown>) => Row | string | undefined,
  lose: (what: string) => void,
): Row[] {
  const dropped: string[] = [];
  const rows = list.flatMap((stored) => {
    const row = isMapping(stored) ? read(stored) : "row is not an object";
    if (typeof row === "object") return [row];
    const id = isMapping(stored) && (stored["id"] || stored["entry_id"]);
    dropped.push(`${typeof id === "string" ? id : "<unnamed>"}${row ? ` (${row})` : ""}`);
    return [];
  });
  if (dropped.length > 0) lose(`dropped ${dropped.length} malformed row(s): ${dropped.join(", ")}`);
  return rows;
}

/** The order of the stored lists. */
export function sortedBy<Row>(rows: readonly Row[], keyOf: (row: Row) => string): Row[] {
  const { compare } = new Intl.Collator();
  return rows.toSorted((a, b) => compare(keyOf(a), keyOf(b)));
}

/** Those of the keys that hold text, in the order given: an optional text is absent rather than empty. */
export function filledTexts<const Key extends string>(
  row: object,
  ...keys: Key[]
): Partial<Record<Key, string>> {
  const pairs = keys.map((key) => [key, (row as Record<string, unknown>)[key]] as const);
  return Object.fromEntries(pairs.filter(([, value]) => typeof value === "string" && value !== "")) as never;
}
