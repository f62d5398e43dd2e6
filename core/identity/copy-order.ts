/*
 * Tells a copied file from its original by the world's git history, and by nothing else: the file that came into the
 * history later is the copy. Dates and names of files lie. Every doubt is an answer of its own, so that the person is
 * asked instead.
 */
import { isSameThing } from "../../common/identity.ts";
import {
  commitPrecedes,
  commitRemovesAHolderOf,
  identitiesOfGoneFiles,
  identityIn,
  isNewToHistory,
  newestIdentities,
  removalsOf,
} from "../git/commit-questions.ts";
import { beginningsOf } from "../git/file-beginnings.ts";
import { type FirstAddCommit, firstAddOfFile } from "../git/file-history.ts";
import { toRepoPath } from "../git/repository.ts";

export type UndecidableReason = "not-in-history" | "same-commit" | "no-common-line" | "unrecognised-rename";

export type CopyOrderAnswer =
  | { status: "decided"; original: string; copy: string }
  | { status: "undecidable"; reason: UndecidableReason };

export type CopyOrder = (a: string, b: string, objectUid: string) => Promise<CopyOrderAnswer>;

/** Answers for any two of these files. One look at the history is enough for most, however many they are. */
export function copyOrderAmong(root: string, paths: readonly string[]): CopyOrder {
  let look: ReturnType<typeof beginningsOf> | undefined;
  let gone: ReturnType<typeof identitiesOfGoneFiles> | undefined;
  let newest: ReturnType<typeof newestIdentities> | undefined;
  const newIsTheCopy: CopyOrder = async (committed, added, objectUid) => {
    const known = (await (newest ??= newestIdentities(root, paths))).get(toRepoPath(committed));
    // What was committed is another file, and this one took its name since.
    const isAnother = !isSameThing(known, objectUid);
    return isAnother || (await (gone ??= identitiesOfGoneFiles(root))).has(objectUid)
      ? undecidable("unrecognised-rename")
      : decided(committed, added);
  };
  return async (a, b, objectUid) => {
    try {
      const beginnings = await (look ??= beginningsOf(root, paths));
      const [ofA, ofB] = [beginnings.get(a), beginnings.get(b)];
      if (!ofA || !ofB || (ofA === "committed" && ofB === "committed")) {
        return await whichIsTheCopy(root, a, b, objectUid, newIsTheCopy);
      }
      if (ofA === "committed" && ofB === "new") return await newIsTheCopy(a, b, objectUid);
      if (ofB === "committed" && ofA === "new") return await newIsTheCopy(b, a, objectUid);
    } catch {
      // Then nothing is known of them.
    }
    return undecidable("not-in-history");
  };
}

/** Of two world-relative paths that share an identity. */
async function whichIsTheCopy(
  root: string,
  a: string,
  b: string,
  objectUid: string,
  newIsTheCopy: CopyOrder,
): Promise<CopyOrderAnswer> {
  const [firstOfA, firstOfB] = await Promise.all([firstAddOfFile(root, a), firstAddOfFile(root, b)]);
  if (!firstOfA && !firstOfB) return undecidable("not-in-history");
  if (!firstOfA || !firstOfB) {
    const [known, unknown] = firstOfA ? [a, b] : [b, a];
    return (await isNewToHistory(root, unknown))
      ? newIsTheCopy(known, unknown, objectUid)
      : undecidable("not-in-history");
  }
  if (firstOfA.hash === firstOfB.hash) return undecidable("same-commit");
  const areTheirs = await Promise.all([
    isHistoryOf(root, a, firstOfA, objectUid),
    isHistoryOf(root, b, firstOfB, objectUid),
  ]);
  if (areTheirs.includes(false)) return undecidable("unrecognised-rename");
  // Where a file was renamed and git did not notice, its history seems to begin with the new name.
  for (const { hash } of [firstOfA, firstOfB]) {
    if (await commitRemovesAHolderOf(root, hash, objectUid)) return undecidable("unrecognised-rename");
  }
  if (await commitPrecedes(root, firstOfA.hash, firstOfB.hash)) return decided(a, b);
  if (await commitPrecedes(root, firstOfB.hash, firstOfA.hash)) return decided(b, a);
  return undecidable("no-common-line");
}

/** Whether the history of the name is that of the file which has it now, and not in part that of an earlier one. */
async function isHistoryOf(
  root: string,
  path: string,
  first: FirstAddCommit,
  objectUid: string,
): Promise<boolean> {
  if (await isNewToHistory(root, path)) return false;
  if (!isSameThing(await identityIn(root, first.hash, first.path), objectUid)) return false;
  for (const removal of await removalsOf(root, path)) {
    if (!(await commitRemovesAHolderOf(root, removal, objectUid))) return false;
  }
  return true;
}

function decided(original: string, copy: string): CopyOrderAnswer {
  return { status: "decided", original, copy };
}

function undecidable(reason: UndecidableReason): CopyOrderAnswer {
  return { status: "undecidable", reason };
}

/** The one file that every other is a later copy of, or why there is none. */
export async function originalByHistory(
  paths: readonly string[],
  objectUid: string,
  askOrder: CopyOrder,
): Promise<{ original: string; copies: string[] } | { reason: UndecidableReason }> {
  let firstReason: UndecidableReason | undefined;
  // Each question starts several gits, and the answer is the same from either side.
  const answers = new Map<string, Promise<CopyOrderAnswer>>();
  const orderOf = (a: string, b: string): Promise<CopyOrderAnswer> => {
    const pair = [a, b].sort().join("\0");
    const answer = answers.get(pair) ?? askOrder(a, b, objectUid);
    answers.set(pair, answer);
    return answer;
  };
  for (const candidate of paths) {
    const copies = paths.filter((path) => path !== candidate);
    let isOriginal = true;
    for (const other of copies) {
      const answer = await orderOf(candidate, other);
      if (answer.status === "undecidable") firstReason ??= answer.reason;
      isOriginal = answer.status === "decided" && answer.original === candidate;
      if (!isOriginal) break;
    }
    if (isOriginal) return { original: candidate, copies };
  }
  return { reason: firstReason ?? "same-commit" };
}
