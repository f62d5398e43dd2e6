/** What the Bin calls the copies that a sync keeps: by what a person knows them as, which is seldom the name of a file. */
import { posix } from "node:path";

import { counted, displayWords, inWords } from "../../../common/display-words.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import { parseMarkdownUncached } from "../../../common/markdown-text.ts";
import { textOrEmpty } from "../../../common/unknown-values.ts";
import { fileInWords } from "../../../common/sync/file-names.ts";
import { linkTargetIn, WIKI_LINK } from "../../../common/wiki-links.ts";
import { giveWay } from "../../base/quick-work.ts";
import { readEntryFiles } from "../../disk/world-file-access.ts";

const MOST_NAMED = 4;

/**
 * `stayed`: this computer's files did, and the copies are the account's. `copied` and `all` are paths of the world. To be
 * asked while it holds them still.
 */
export async function labelOfCopies(
  root: string,
  copied: readonly string[],
  all: Iterable<string>,
  { now = new Date(), stayed = false } = {},
): Promise<string> {
  const named = copied.slice(0, MOST_NAMED);
  const fields = new Map<string, FrontMatter>();
  for await (const [path, text] of textsOf(root, named)) fields.set(path, fieldsIn(path, text));
  // A picture is a file and an entry, and mostly both were replaced.
  const pictureOf = (path: string) => (isPage(path) ? textOrEmpty(fields.get(path)?.["file_path"]) : path);
  const owners = await whoShows(root, new Set(named.map(pictureOf).filter(Boolean)), all);
  const names = named.map((path) => {
    const owner = owners.get(pictureOf(path));
    return owner === undefined ? fileInWords(path, nameOf(path, fields.get(path))) : `a picture in ${owner}`;
  });
  const others = copied.length - named.length;
  const what = inWords([...new Set(names), ...(others > 0 ? [counted(others, "other file")] : [])]);
  const isOne = copied.length === 1;
  const [whose, why] = stayed
    ? ["The account's older", "this computer's stayed"]
    : ["This computer's", isOne ? "a newer one arrived" : "newer ones arrived"];
  const day = now.toLocaleDateString("en-GB", { dateStyle: "medium" });
  return `${whose} ${isOne ? "copy" : "copies"} of ${what}, kept when ${why} (${day})`;
}

const isPage = (path: string) => path.toLowerCase().endsWith(".md");

/** A YAML file holds what a page has at its top. */
const fieldsIn = (path: string, text: string): FrontMatter =>
  parseMarkdownUncached(isPage(path) ? text : `---\n${text}\n---\n`).data;

function nameOf(path: string, fields: FrontMatter = {}): string {
  // A relationship has no name but its two ends.
  const ends = [fields["from_entry_id"], fields["to_entry_id"]].map(textOrEmpty).filter(Boolean);
  return textOrEmpty(fields["name"]) || displayWords(inWords(ends) || posix.parse(path).name);
}

/** The names of the entries that show these pictures, by the pictures' paths. */
async function whoShows(
  root: string,
  pictures: ReadonlySet<string>,
  all: Iterable<string>,
): Promise<ReadonlyMap<string, string>> {
  const owners = new Map<string, string>();
  if (pictures.size === 0) return owners;
  const pages = [...all].filter((path) => isPage(path) && !path.startsWith("."));
  const byLink = new Map<string, string>();
  for await (const [path, text] of textsOf(root, pages)) {
    for (const picture of pictures) {
      if (!text.includes(picture)) continue;
      const { data } = parseMarkdownUncached(text);
      if (data["file_path"] === picture) byLink.set(posix.parse(path).name, picture);
      else owners.set(picture, nameOf(path, data));
    }
  }
  for await (const [path, text] of byLink.size > 0 ? textsOf(root, pages) : []) {
    for (const [, target] of text.matchAll(WIKI_LINK)) {
      const picture = byLink.get(linkTargetIn(target));
      if (picture !== undefined) owners.set(picture, nameOf(path, parseMarkdownUncached(text).data));
    }
  }
  return owners;
}

const TEXTS_AT_ONCE = 64;

/** Without those that cannot be read: a name is not worth a sync. */
async function* textsOf(
  root: string,
  paths: readonly string[],
): AsyncGenerator<[path: string, text: string]> {
  const readable = paths.filter((path) => /\.(?:md|yaml)$/i.test(path));
  for (let first = 0; first < readable.length; first += TEXTS_AT_ONCE) {
    const some = readable.slice(first, first + TEXTS_AT_ONCE);
    const texts = await readEntryFiles(root, some).catch(() => []);
    yield* some.flatMap((path, index): [string, string][] => (texts[index] ? [[path, texts[index]]] : []));
    await giveWay();
  }
}
