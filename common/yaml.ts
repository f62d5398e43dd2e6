import {
  binaryTag,
  CORE_SCHEMA,
  defineMappingTag,
  dump as dumpDocument,
  DUMP_SCHEMA,
  intCoreTag,
  load as loadDocument,
  loadAll,
  mergeTag,
  omapTag,
  pairsTag,
  timestampTag,
} from "js-yaml";
import type { DumpOptions, LoadOptions, ScalarTagDefinition } from "js-yaml";
import { readPlainYaml } from "./yaml-plain-reader.ts";

type KeysOnly = Record<string, null>;

// Files written by earlier versions mean a mapping of keys to null by `!!set`, and their readers expect plain records,
// not the `Set` the package's own tag makes. `identify` never agrees, so this tag is never written.
const keysOnlySetTag = defineMappingTag<KeysOnly>("tag:yaml.org,2002:set", {
  create: () => ({}),
  addPair(set, key, value) {
    if (value !== null) return "cannot resolve a set item";
    // Defined, not assigned: an assigned "__proto__" would vanish.
    Object.defineProperty(set, String(key), {
      value: null,
      enumerable: true,
      configurable: true,
      writable: true,
    });
    return "";
  },
  has: (set, key) => Object.hasOwn(set, String(key)),
  keys: (set) => Object.keys(set),
  get: (set, key) => set[String(key)],
  identify: () => false,
});

/** `007`, or a number of twenty digits, could not be written back as it stands. It is kept as the text it is. */
const exactNumberTag: ScalarTagDefinition<number | string> = {
  ...intCoreTag,
  resolve(source, isExplicit, tagName) {
    const number = intCoreTag.resolve(source, isExplicit, tagName);
    const isExact = Number.isSafeInteger(number) && !/^[-+]?0\d/.test(source);
    return isExplicit || isExact || !/^[-+]?\d+$/.test(source) ? number : source;
  },
};

const READ_SCHEMA = CORE_SCHEMA.withTags(
  exactNumberTag,
  timestampTag,
  mergeTag,
  binaryTag,
  omapTag,
  pairsTag,
  keysOnlySetTag,
);

// A day that a person wrote, `born: 1204-03-15`, is read as its first instant. It goes back as the day it was.
const WRITE_SCHEMA = DUMP_SCHEMA.withTags({
  ...timestampTag,
  represent: (date: object) => (date as Date).toISOString().replace("T00:00:00.000Z", ""),
});

export function dump(value: unknown, options: DumpOptions = {}): string {
  return dumpDocument(value, { schema: WRITE_SCHEMA, ...options });
}

/**
 * The value of the text's one document. Exactly empty text is absent (undefined), text with nothing but blanks or
 * comments is null; any other text that does not parse throws.
 */
export function load(text: string, options?: LoadOptions): unknown {
  const plain = options ? undefined : readPlainYaml(text);
  if (plain) return plain;
  const readOptions = { schema: READ_SCHEMA, ...options };
  try {
    const value = loadDocument(text, readOptions);
    if (text.includes("*")) refuseEndless(value);
    return value;
  } catch (error) {
    if (!holdsNoDocument(text, readOptions)) throw error;
    return text === "" ? undefined : null;
  }
}

/** No file that people write comes near it. */
const MOST_VALUES = 1_000_000;

/**
 * By its anchors, a text can hold a value inside itself, or a few lines can stand for more than the memory holds. Nothing
 * could show or write such a value, and one file would keep its whole world from opening.
 */
function refuseEndless(root: unknown): void {
  const values = [root];
  // The list grows while it is walked.
  for (const value of values) {
    if (typeof value !== "object" || value === null || ArrayBuffer.isView(value)) continue;
    for (const inner of Object.values(value)) values.push(inner);
    if (values.length > MOST_VALUES) throw new Error("a value repeats itself without end");
  }
}

function holdsNoDocument(text: string, options: LoadOptions): boolean {
  try {
    return loadAll(text, options).length === 0;
  } catch {
    return false;
  }
}

/** The one YAML reader and writer of the core: it fixes what values a file may carry and what an empty file reads as. */
export const yamlCompat = { load, dump, CORE_SCHEMA };
