/*
 * Reads what identity every object of a world carries. It never writes, and a folder that cannot be read is reported:
 * taken for an empty one, it could hide an object.
 */
import { lstatSync } from "node:fs";

import {
  MIGRATION_OBJECT_KINDS,
  type MigrationObjectKind,
  type ObjectIdentityCounts,
  type ObjectIdentityRecord,
  type ObjectIdentityState,
  type ScanProblem,
} from "../../../common/identity.ts";
import { codeOrMessage, isMapping, messageOf, ownValue } from "../../../common/unknown-values.ts";
import { isNothingThere } from "../../base/file-presence.ts";
import { inPortions } from "../../base/in-portions.ts";
import { readBeginning } from "../../base/plain-files.ts";
import { giveWay } from "../../base/quick-work.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import { type FolderMap } from "../../formats/entry-file-format.ts";
import { factsOf } from "../../formats/file-readings.ts";
import { parseMarkdownUncached } from "../../../common/markdown-text.ts";
import { splitFrontMatter } from "../../../common/front-matter.ts";
import { readEntryFile, readEntryFiles, resolveInsideRoot } from "../../disk/world-file-access.ts";
import { yamlCompat } from "../../../common/yaml.ts";
import { identityFamilyOf, type IdentityFile, listIdentityFiles } from "./identity-families.ts";
import { type IdentityMemory, NO_IDENTITY } from "./identity-memory.ts";
import { isValidObjectUid, OBJECT_UID_FIELD } from "../../disk/object-uid.ts";

export interface ObjectIdentityScan {
  /** In the order of the kinds; entries, words and records by path. */
  records: ObjectIdentityRecord[];
  counts: ObjectIdentityCounts;
  countsByKind: Record<MigrationObjectKind, ObjectIdentityCounts>;
  scanProblems: ScanProblem[];
}

/** With a `memory`, files that did not change are not read, and their records have no content hash. */
export async function scanObjectIdentity(
  root: string,
  folderToType: FolderMap,
  memory: IdentityMemory | null = null,
): Promise<ObjectIdentityScan> {
  const { files, scanProblems } = await listIdentityFiles(root, folderToType);
  const records: ObjectIdentityRecord[] = [];
  const counts = noObjects();
  const countsByKind = Object.fromEntries(
    MIGRATION_OBJECT_KINDS.map((kind) => [kind, noObjects()]),
  ) as Record<MigrationObjectKind, ObjectIdentityCounts>;
  for await (const [file, reading] of readingsOf(root, files, memory)) {
    const record = inspect(file, reading);
    if (record.state === "identified") memory?.learn(file.relativePath, String(record.objectUid));
    else if (record.state === "missing" || record.state === "no-frontmatter")
      memory?.learn(file.relativePath, NO_IDENTITY);
    records.push(record);
    const state = record.state === "no-frontmatter" ? "noFrontmatter" : record.state;
    counts[state] += 1;
    countsByKind[record.kind][state] += 1;
  }
  return { records, counts, countsByKind, scanProblems };
}

function noObjects(): ObjectIdentityCounts {
  return { identified: 0, missing: 0, malformed: 0, unreadable: 0, unparseable: 0, noFrontmatter: 0 };
}

export type PathInspection =
  | { kind: "not-member" | "absent" }
  | { kind: "record"; record: ObjectIdentityRecord };

/** One path, judged as a scan of the whole world would judge it now. */
export async function inspectIdentityPath(
  root: string,
  relativePath: string,
  folderToType: FolderMap,
): Promise<PathInspection> {
  const family = identityFamilyOf(relativePath, folderToType);
  if (!family) return { kind: "not-member" };
  try {
    const status = lstatSync(resolveInsideRoot(root, relativePath, { lastName: "not-followed" }));
    if (family.format === "markdown" && !status.isFile()) return { kind: "absent" };
  } catch (error) {
    if (isNothingThere(error)) return { kind: "absent" };
    throw error;
  }
  const file = { relativePath: relativePath.replaceAll("\\", "/"), ...family };
  return { kind: "record", record: inspect(file, await readOne(root, relativePath)) };
}

// ---- Reading -----------------------------------------------------------------------------------------------

type Reading = { text: string } | { failure: string } | { recalled: string };

const FILES_IN_A_PORTION = 16;

async function* readingsOf(
  root: string,
  files: readonly IdentityFile[],
  memory: IdentityMemory | null = null,
): AsyncGenerator<[file: IdentityFile, reading: Reading]> {
  for (let first = 0; first < files.length; first += FILES_IN_A_PORTION) {
    const portion = files.slice(first, first + FILES_IN_A_PORTION);
    const recalled = await inPortions(
      portion,
      async (file) => memory && (memory.recall(file.relativePath) ?? (await identityOfLongText(root, file))),
    );
    const others = portion.filter((_, index) => recalled[index] === null);
    const readings = await readPortion(
      root,
      others.map(({ relativePath }) => relativePath),
    );
    for (const [index, file] of portion.entries()) {
      const identity = recalled[index] ?? null;
      yield [file, identity === null ? readings.shift()! : { recalled: identity }];
    }
    await giveWay();
  }
}

const LONG_TEXT = 1024 * 1024;
const BEGINNING = 64 * 1024;

/** As a memory has it. Null for a text that must be read whole, as all but very long ones are. */
async function identityOfLongText(
  root: string,
  { relativePath, format }: IdentityFile,
): Promise<string | null> {
  if (format !== "markdown" || (factsOf(root, relativePath)?.size ?? 0) < LONG_TEXT) return null;
  const file = resolveInsideRoot(root, relativePath);
  const beginning = await readBeginning(file, BEGINNING).then(String, () => null);
  if (beginning === null) return null;
  const isCutShort = /^\uFEFF?---/.test(beginning) && splitFrontMatter(beginning).block === null;
  const { state, objectUid } = judgeMarkdown(beginning);
  if (state === "identified") return objectUid as string;
  return !isCutShort && (state === "missing" || state === "no-frontmatter") ? NO_IDENTITY : null;
}

/** Each file with its text, which is null where it cannot be read. */
export async function* textsOf(
  root: string,
  files: readonly IdentityFile[],
): AsyncGenerator<[file: IdentityFile, text: string | null]> {
  for await (const [file, reading] of readingsOf(root, files)) {
    yield [file, "text" in reading ? reading.text : null];
  }
}

async function readPortion(root: string, paths: readonly string[]): Promise<Reading[]> {
  try {
    return (await readEntryFiles(root, paths)).map(readingOf);
  } catch {
    // One that cannot be read says nothing about the others.
    return Promise.all(paths.map((path) => readOne(root, path)));
  }
}

async function readOne(root: string, path: string): Promise<Reading> {
  try {
    return readingOf(await readEntryFile(root, path));
  } catch (error) {
    return { failure: codeOrMessage(error) };
  }
}

function readingOf(text: string | null): Reading {
  return text === null ? { failure: "ENOENT" } : { text };
}

// ---- Judging -----------------------------------------------------------------------------------------------

function inspect({ relativePath, kind, type, format }: IdentityFile, reading: Reading): ObjectIdentityRecord {
  if ("recalled" in reading) {
    const { recalled } = reading;
    // Written out: to copy them from one object takes a fifth of the scan, of which nearly all files come this way.
    return recalled === NO_IDENTITY
      ? { relativePath, kind, type, state: "missing" }
      : { relativePath, kind, type, state: "identified", objectUid: recalled };
  }
  const known = { relativePath, kind, type };
  if ("failure" in reading) return { ...known, state: "unreadable", reason: reading.failure };
  const { text } = reading;
  return {
    ...known,
    ...(format === "markdown" ? judgeMarkdown(text) : judgeYaml(text)),
    contentHash: entryByteHash(text),
  };
}

type Judgement = { state: ObjectIdentityState; objectUid?: unknown; reason?: string };

function judgeMarkdown(text: string): Judgement {
  const { data, parseErrors } = parseMarkdownUncached(text);
  const [reason] = parseErrors;
  if (reason !== undefined) return { state: "unparseable", reason };
  const found = judgeUid(data);
  // There is no place for an identity to go, and nobody but the person begins a front matter.
  return found.state === "missing" && !splitFrontMatter(text).block
    ? { state: "no-frontmatter", reason: "file has no YAML frontmatter block" }
    : found;
}

function judgeYaml(text: string): Judgement {
  try {
    const document: unknown = yamlCompat.load(text);
    return isMapping(document) ? judgeUid(document) : { state: "unparseable", reason: "not a YAML mapping" };
  } catch (error) {
    return { state: "unparseable", reason: messageOf(error) };
  }
}

function judgeUid(data: Readonly<Record<string, unknown>>): Judgement {
  const objectUid = ownValue(data, OBJECT_UID_FIELD);
  if (objectUid === undefined || objectUid === null) return { state: "missing" };
  if (!isValidObjectUid(objectUid)) return { state: "malformed", objectUid };
  // A copy: what was cut from a text keeps that whole text in memory, for as long as the index keeps the uid.
  return { state: "identified", objectUid: Buffer.from(objectUid).toString() };
}

/** The valid identity that an object's text carries, or null. */
export function identityIn({ format }: Pick<IdentityFile, "format">, text: string): string | null {
  const { state, objectUid } = format === "markdown" ? judgeMarkdown(text) : judgeYaml(text);
  return state === "identified" ? (objectUid as string) : null;
}
