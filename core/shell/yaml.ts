import {
  binaryTag,
  CORE_SCHEMA,
  defineMappingTag,
  DUMP_SCHEMA,
  dump as dumpDocument,
  load as loadDocument,
  loadAll,
  mergeTag,
  omapTag,
  pairsTag,
  timestampTag,
} from "js-yaml";
import type { DumpOptions, LoadOptions } from "js-yaml";
import { readPlainYaml } from "./yaml-plain-reader.ts";

export type { DumpOptions, LoadOptions };
export { CORE_SCHEMA };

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

const READ_SCHEMA = CORE_SCHEMA.withTags(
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
    return loadDocument(text, readOptions);
  } catch (error) {
    if (!holdsNoDocument(text, readOptions)) throw error;
    return text === "" ? undefined : null;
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
