/** Lists the words of a language, or of all. What cannot be read is left out and logged: a listing is only shown. */
import { type Dirent, statSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";

import { VOCABULARY_ID_RE, type VocabularyIndexEntry } from "../../common/languages/vocabulary.ts";
import { isNotFound } from "../base/file-presence.ts";
import { readPlainText } from "../base/plain-files.ts";
import { giveWay } from "../base/quick-work.ts";
import { resolveInsideRoot } from "../disk/world-file-access.ts";
import {
  beginCachedListing,
  type CachedRow,
  invalidateVocabularyIndexCache,
} from "../formats/vocabulary-index-cache.ts";
import { checkedVocabularyFolder, readIndexEntry } from "../formats/vocabulary-word-format.ts";
import { VOCABULARY_ROOT } from "../world/occupancy/identity-families.ts";

/** By headword. Throws `InvalidSlugError` and `PathEscapeError`. */
export async function listVocabulary(root: string, languageId: string): Promise<VocabularyIndexEntry[]> {
  const folder = checkedVocabularyFolder(languageId);
  const fullFolder = resolveInsideRoot(root, folder);
  // Begun before the folder is read, so that a save landing during the listing can stop `keep`
  // from putting an old row back.
  const cache = beginCachedListing(root, languageId);
  let files: Dirent[];
  try {
    files = await readdir(fullFolder, { withFileTypes: true });
  } catch (error) {
    // A folder that is gone takes its cached rows with it. After any other error they stay, as the
    // words may still be there.
    if (isNotFound(error)) invalidateVocabularyIndexCache(root, languageId);
    else console.warn(`[devadidov] listVocabulary("${languageId}") failed:`, error);
    return [];
  }

  const rows = new Map<string, CachedRow>();
  for (const file of files) {
    const id = file.name.slice(0, -".md".length);
    if (!/\.md$/i.test(file.name) || !VOCABULARY_ID_RE.test(id)) continue;
    const relativePath = `${folder}/${file.name}`;
    await giveWay();
    try {
      // The folder is proven to lie in the world, so only a link can still lead out of it.
      const path = file.isFile() ? join(fullFolder, file.name) : resolveInsideRoot(root, relativePath);
      // Taken before the text is read. If the file changes in between, the row is kept under the
      // older stamp, which no longer matches at the next listing.
      const facts = statSync(path);
      // `statSync` follows links, so a link to a file inside the world is admitted, while a folder
      // named like a word stops here.
      if (!facts.isFile()) throw new Error("it is not a file");
      let cached = cache.unchanged(file.name, facts.mtimeMs, facts.size);
      if (!cached) {
        const text = await readPlainText(path);
        cache.countRead();
        // A copy, or the row's texts would keep the whole file's in memory.
        const row = structuredClone(readIndexEntry({ id, languageId, relativePath }, text));
        cached = { modifiedMs: facts.mtimeMs, size: facts.size, row };
      }
      rows.set(file.name, cached);
    } catch (error) {
      // One bad file costs only its own row. Broken YAML does not lead here: such a word is listed
      // with an empty meaning.
      console.warn(`[devadidov] vocabulary read failed for ${relativePath}:`, error);
    }
  }
  cache.keep(rows);
  return sortedByHeadword([...rows.values()].map(({ row }) => row));
}

/** Language after language. Never throws. */
export async function listAllVocabulary(root: string): Promise<VocabularyIndexEntry[]> {
  // `never[]` fits both results it stands in for, the folder names and the words of one language.
  const failed = (error: unknown): never[] => {
    if (!isNotFound(error)) console.warn("[devadidov] listAllVocabulary scan failed:", error);
    return [];
  };
  const folders = await languageFolders(root).catch(failed);
  const listings: VocabularyIndexEntry[][] = [];
  // A language whose listing throws adds no words, and the loop goes on to the next.
  for (const languageId of folders) listings.push(await listVocabulary(root, languageId).catch(failed));
  return listings.flat();
}

async function languageFolders(root: string): Promise<string[]> {
  const found = await readdir(resolveInsideRoot(root, VOCABULARY_ROOT), { withFileTypes: true });
  // The entry of a linked folder is not a directory, so such a language is passed over.
  return found.filter((one) => one.isDirectory() && VOCABULARY_ID_RE.test(one.name)).map(({ name }) => name);
}

export function sortedByHeadword(rows: readonly VocabularyIndexEntry[]): VocabularyIndexEntry[] {
  // Follows the default locale of the runtime: in English `Ätta` comes before `blank`, where plain
  // code units would put it after.
  const { compare } = new Intl.Collator();
  return rows.toSorted((one, other) => compare(one.headword, other.headword));
}
