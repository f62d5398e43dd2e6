import {
  binaryTag,
  CORE_SCHEMA,
  defineMappingTag,
  dump as dumpDocument,
  DUMP_SCHEMA,
  FAILSAFE_SCHEMA,
  intCoreTag,
  load as loadDocument,
  loadAll,
  mergeTag,
  omapTag,
  pairsTag,
  timestampTag,
} from "js-yaml";
import type { DumpOptions, LoadOptions, ScalarTagDefinition } from "js-yaml";
import { isMapping } from "./unknown-values.ts";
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

/** A whole number whose digits match `isText`, or most of twenty digits, could not be written back as it stands. */
function wholeNumberTag(isText?: RegExp): ScalarTagDefinition<number | string> {
  return {
    ...intCoreTag,
    resolve(source, isExplicit, tagName) {
      const number = intCoreTag.resolve(source, isExplicit, tagName);
      const isExact = (Number.isSafeInteger(number) || String(number) === source) && !isText?.test(source);
      return isExplicit || isExact || !/^[-+]?\d+$/.test(source) ? number : source;
    },
  };
}

const EXTENSIONS = [timestampTag, mergeTag, binaryTag, omapTag, pairsTag, keysOnlySetTag] as const;
const READ_SCHEMA = CORE_SCHEMA.withTags(wholeNumberTag(), ...EXTENSIONS);
/** In an entry, `007` is what a person calls something, and must survive a save. In Tavro's own files it is seven. */
const FRONT_MATTER_SCHEMA = CORE_SCHEMA.withTags(wholeNumberTag(/^[-+]?0\d/), ...EXTENSIONS);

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
  return (options ? undefined : readPlainYaml(text)) ?? loadFully(text, { schema: READ_SCHEMA, ...options });
}

/** As `load`, for the block at the top of an entry. */
export function loadFrontMatter(block: string): unknown {
  return readPlainYaml(block) ?? loadFully(block, { schema: FRONT_MATTER_SCHEMA });
}

/**
 * As `load`, for a file that a person wrote by hand: at `textKeys` stands text, whatever YAML takes it for. `name: 1984`
 * is called "1984", and `valid_from: 1204-03-15` says just that.
 */
export function loadWithTexts(text: string, textKeys: ReadonlySet<string>): unknown {
  const value = load(text);
  if (!holdsOtherThanText(value, textKeys)) return value;
  return textsAsWritten(value, loadFully(text, { schema: FAILSAFE_SCHEMA }), textKeys);
}

function holdsOtherThanText(value: unknown, textKeys: ReadonlySet<string>, isText = false): boolean {
  if (Array.isArray(value)) return value.some((item) => holdsOtherThanText(item, textKeys, isText));
  if (isMapping(value)) {
    return Object.entries(value).some(([key, inner]) =>
      holdsOtherThanText(inner, textKeys, textKeys.has(key)),
    );
  }
  return isText && value !== null && typeof value !== "string";
}

function textsAsWritten(
  value: unknown,
  written: unknown,
  textKeys: ReadonlySet<string>,
  isText = false,
): unknown {
  if (Array.isArray(value) && Array.isArray(written)) {
    return value.map((item, index) => textsAsWritten(item, written[index], textKeys, isText));
  }
  if (isMapping(value) && isMapping(written)) {
    return Object.fromEntries(
      Object.entries(value).map(([key, inner]) => [
        key,
        textsAsWritten(inner, written[key], textKeys, textKeys.has(key)),
      ]),
    );
  }
  return isText && value !== null && typeof written === "string" ? written : value;
}

/** Content may be 256 levels deep, and lies a few levels down in the files that carry it. */
const MOST_LEVELS = 300;

function loadFully(text: string, options: LoadOptions): unknown {
  const readOptions = { maxDepth: MOST_LEVELS, ...options };
  try {
    const value = loadDocument(text, readOptions);
    if (text.includes("*")) refuseEndless(value, text.length);
    return value;
  } catch (error) {
    if (!holdsNoDocument(text, readOptions)) throw error;
    return text === "" ? undefined : null;
  }
}

/** No file that people write comes near these. A world can hold thousands that do. */
const MOST_REPEATED_VALUES = 20_000;
const MOST_REPEATED_CHARACTERS = 200_000;

/**
 * By its anchors, a text can hold a value inside itself, or a few lines can stand for more than the memory holds. Nothing
 * could show or write such a value, and one file would keep its whole world from opening.
 */
function refuseEndless(root: unknown, length: number): void {
  // Each value that is written out takes a character at least.
  const mostValues = length + MOST_REPEATED_VALUES;
  const mostCharacters = length + MOST_REPEATED_CHARACTERS;
  let values = 0;
  let characters = 0;
  const visit = (value: unknown, level: number): void => {
    if (typeof value === "string") characters += value.length;
    else if (ArrayBuffer.isView(value)) characters += value.byteLength;
    else if (typeof value === "object" && value !== null && level <= MOST_LEVELS) {
      if (!Array.isArray(value)) for (const key of Object.keys(value)) characters += key.length;
      for (const inner of Object.values(value)) visit(inner, level + 1);
    }
    if (++values > mostValues || characters > mostCharacters || level > MOST_LEVELS) {
      throw new Error("a value repeats itself without end");
    }
  };
  visit(root, 0);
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
