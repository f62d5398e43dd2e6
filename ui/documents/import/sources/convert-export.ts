/*
 * Turns the files of an export into the items, assets and reports that the review of an import
 * works on. Pictures are first taken out of the texts and the writer's own token look-alikes are
 * marked; then the converter for the tool makes the items. What these refer to is gathered
 * afterwards, to tell which files were left out.
 */
import type { MigrationSourceBundle } from "../../../../common/documents/migration.ts";
import { mapStringsDeep } from "../../../../common/unknown-values.ts";
import { parseMigrationTokens } from "../../../store/rules/migration-text.ts";
import type { ImportParse } from "../import-parse.ts";
import { exportMedia } from "./export-files.ts";
import { convertNotion } from "./notion.ts";
import { convertObsidian } from "./obsidian.ts";
import { withPicturesApart } from "./pictures-in-text.ts";
import { convertWorldAnvil } from "./world-anvil.ts";

const CONVERTERS = { obsidian: convertObsidian, notion: convertNotion, "world-anvil": convertWorldAnvil };

export function convertExport({
  tool,
  files: read,
  skipped,
}: Pick<MigrationSourceBundle, "tool" | "files" | "skipped">): ImportParse {
  const files = withPicturesApart(read);
  // A word made for this import marks whatever the writer typed that looks like a token, so only our own are resolved.
  const word = crypto.randomUUID().replaceAll("-", "x");
  // A typed "[[mig:" becomes "[[", the word and "mig:", which no longer reads as a token. The
  // tokens that the converters write come later and stay unmarked.
  const marked = files.map((file) =>
    file.text?.includes("[[mig")
      ? { ...file, text: file.text.replaceAll(/\[\[(?=mig(?:-name|-asset)?:)/g, `[[${word}`) }
      : file,
  );
  const restore = (text: string) => text.replaceAll(word, "");
  const media = exportMedia(files);
  const { items: converted, notices, alsoUsed = [] } = CONVERTERS[tool](marked, media);
  // Only the names are restored here. Fields and bodies keep the mark, and `restore` goes along in
  // the result for whoever resolves their tokens.
  const items = converted.map((item) => ({ ...item, name: restore(item.name), assetRefs: assetsIn(item) }));
  // Everything is compared by its path in the export, so the asset numbers are first turned back
  // into paths.
  const used = new Set([
    ...alsoUsed,
    ...items.flatMap(({ sourcePath, assetRefs }) => [
      sourcePath,
      ...assetRefs.map((index) => media.assets[index]?.exportPath),
    ]),
  ]);
  const leftOut = files
    .filter(({ path }) => !used.has(path))
    .map(({ path, absPath }) => ({
      path,
      why: absPath === undefined ? "It is not a note or a picture." : "No note uses it.",
    }));
  return {
    tool,
    items,
    assets: media.assets,
    missingAssets: [...media.missing],
    skipped,
    leftOut,
    notices,
    restore,
  };
}

/** The pictures and attachments that an item refers to, in what `shown` leaves of its texts. */
export function assetsIn(
  { fields, body }: { fields: Map<string, unknown>; body: string },
  shown = (text: string) => text,
): number[] {
  const found = new Set<number>();
  // The mapping serves only to visit each string, however deeply nested: the texts come back
  // unchanged and the result is dropped. The set keeps an asset that is used twice from being
  // listed twice.
  mapStringsDeep([...fields.values(), body], (text) => {
    if (!text.includes("[[mig-asset:")) return text;
    for (const token of parseMigrationTokens(shown(text))) if (token.kind === "asset") found.add(token.index);
    return text;
  });
  return [...found];
}
