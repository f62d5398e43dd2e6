/** Word processors write a picture into the text, as one endless word. Here it becomes a file of the export like any other. */
import type { MigrationFile } from "../../../../common/documents/migration.ts";
import {
  extensionOf,
  lastPathSegment,
  parentFolder,
  stripExtension,
} from "../../../store/rules/migration-text.ts";

/** `data` is what the file holds, in base64, where it has no place on the disk. */
export type ExportFile = MigrationFile & { data?: string };

const DATA = String.raw`<?data:image\/(png|jpe?g|gif|webp|svg)(?:\+xml)?;base64,([A-Za-z\d+/=]+)>?`;
const HERE = new RegExp(String.raw`(\[[^[\]\n]*)\]\(${DATA}(?:[ \t]+"[^"\n]*")?[ \t]*\)`, "g");
/** `![][image1]` or `![image1]` stands in the text, and `[image1]: <data:…>` below it. */
const BELOW = new RegExp(String.raw`^[ ]{0,3}\[([^[\]\n]+)\]:[ \t]*${DATA}[ \t]*(?:\n|$)`, "gm");
const SHOWN_BELOW = /!\[([^[\]\n]*)\](?:\[([^[\]\n]*)\])?(?!\()/g;

export function withPicturesApart(files: readonly MigrationFile[]): ExportFile[] {
  const taken = new Set(files.map(({ path }) => path));
  return files.flatMap((file): ExportFile[] => {
    if (!file.text?.includes("data:image/") || !/^\.(?:md|markdown|txt)$/.test(extensionOf(file.path)))
      return [file];
    const pictures: ExportFile[] = [];
    const folder = parentFolder(file.path);
    const note = stripExtension(lastPathSegment(file.path)).replaceAll(/[^\p{L}\p{M}\p{N} _-]/gu, " ");
    function apart(extension: string, data: string): string {
      let name: string;
      let path: string;
      let number = pictures.length;
      do {
        name = `${note} ${(number += 1)}.${extension}`;
        path = folder === "" ? name : `${folder}/${name}`;
      } while (taken.has(path));
      taken.add(path);
      pictures.push({ path, size: (data.length * 3) / 4, absPath: name, data });
      return `](<${name}>)`;
    }
    // Of two with one id, the first is shown.
    const below = new Map(
      [...file.text.matchAll(BELOW)]
        .toReversed()
        .map(([, id, extension, data]) => [id!.toLowerCase(), [extension!, data!] as const]),
    );
    const shown = new Map<string, string>();
    const text = file.text
      .replace(SHOWN_BELOW, (link, words: string, written: string | undefined) => {
        const id = (written || words).toLowerCase();
        const picture = below.get(id);
        if (!picture) return link;
        if (!shown.has(id)) shown.set(id, apart(...picture));
        return `![${words}${shown.get(id)}`;
      })
      .replace(BELOW, (line, id: string, _extension, data: string) => {
        const isShown = shown.has(id.toLowerCase()) && below.get(id.toLowerCase())![1] === data;
        return isShown ? "" : line;
      })
      .replace(
        HERE,
        (_link, words: string, extension: string, data: string) => words + apart(extension, data),
      );
    return [{ ...file, text }, ...pictures];
  });
}
