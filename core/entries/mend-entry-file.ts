/*
 * Makes a file that no save may replace one that can be written in again: for a person who asks for it. Nothing that it
 * says is lost. Text in another encoding is stored as UTF-8, and the lines of a head that cannot be read become the
 * beginning of the text. The file as it was stays beside it, under a name that no longer counts.
 */
import { isUtf8 } from "node:buffer";
import { basename } from "node:path";

import { splitFrontMatter } from "../../common/front-matter.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import type { SetAside } from "../../common/world.ts";
import { keepUnreadableAside, writeFileAtomically } from "../base/state-files.ts";
import { signalIdentityFilesWritten } from "../disk/identity-write-signal.ts";
import { repairProblemLocked } from "../disk/recovery-records.ts";
import { readEntryFileBytes, resolveInsideRoot } from "../disk/world-file-access.ts";
import { withWorldTransaction } from "../disk/world-transaction.ts";
import { type FolderMap, splitRelativePath } from "../formats/entry-file-format.ts";

export function mendEntryFile(
  root: string,
  relativePath: string,
  folderToType: FolderMap,
): Promise<SetAside> {
  const refuse = (reason: string): SetAside => ({ ok: false, reason });
  return withWorldTransaction(root, async () => {
    const place = splitRelativePath(relativePath);
    if (!place || !Object.hasOwn(folderToType, place.folder)) return refuse(`${relativePath} is no entry.`);
    const problem = await repairProblemLocked(root);
    if (problem !== null) return refuse(problem);

    const bytes = await readEntryFileBytes(root, relativePath);
    if (bytes === null) return refuse(`${relativePath} is no longer there.`);
    const mended = withReadableHead(decoded(bytes));
    if (parseMarkdownUncached(mended).parseErrors.length > 0) {
      return refuse(`${relativePath} cannot be mended here. Nothing was changed.`);
    }
    if (Buffer.from(mended).equals(bytes)) return { ok: true, keptFiles: [] };
    const file = resolveInsideRoot(root, relativePath);
    const kept = await keepUnreadableAside(file);
    await writeFileAtomically(file, mended);
    signalIdentityFilesWritten(root, "a damaged entry was mended");
    return { ok: true, keptFiles: kept === null ? [] : [`${place.folder}/${basename(kept)}`] };
  });
}

function decoded(bytes: Buffer): string {
  if (isUtf8(bytes)) return bytes.toString();
  const mark = bytes.subarray(0, 2).toString("hex");
  const encoding = mark === "fffe" ? "utf-16le" : mark === "feff" ? "utf-16be" : "windows-1252";
  return new TextDecoder(encoding).decode(bytes);
}

/** Each field that can be read by itself stays one. A second one of the same name would make the file unreadable again. */
function withReadableHead(text: string): string {
  const { block, body } = splitFrontMatter(text);
  if (block === null || parseMarkdownUncached(text).parseErrors.length === 0) return text;
  const keys = new Set<string>();
  let head = "";
  let rest = "";
  for (const field of block.split(/^(?=[^\s#-])/m)) {
    const readable = [field, quoted(field)].find((written) => keyOf(written) !== null);
    const key = readable === undefined ? null : keyOf(readable);
    if (key === null || keys.has(key)) rest += field;
    else {
      keys.add(key);
      head += readable;
    }
  }
  return `---\n${head}---\n${rest && `\`\`\`yaml\n${rest}\`\`\`\n\n`}${body}`;
}

/** Most often a colon or a quotation mark in a name is all that is wrong. */
function quoted(field: string): string {
  return field.replace(
    /^([\w-]+:)[ \t]+(\S.*?)[ \t]*(\r?\n)$/,
    (_, key: string, value: string, end: string) => `${key} ${JSON.stringify(value)}${end}`,
  );
}

/** Null unless these lines are one field. */
function keyOf(lines: string): string | null {
  const { data, parseErrors } = parseMarkdownUncached(`---\n${lines}---\n`);
  const [key, ...others] = Object.keys(data);
  return key === undefined || others.length > 0 || parseErrors.length > 0 ? null : key;
}
