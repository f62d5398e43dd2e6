/** The picture or attachment that goes to the Bin with its asset entry. What the disk holds decides, never the caller. */
import { listIdentityFiles } from "../occupancy/identity-families.ts";
import { textsOf } from "../occupancy/identity-scan.ts";
import { assetCompanionOf, assetFileProblem, fileTrashToken } from "./bin-file-scopes.ts";
import { type FileLifecyclePlan, planFileTrashLocked } from "./bin-files.ts";
import type { BinContext, BinRefusal } from "./bin-planning.ts";
import type { BinItemGroup } from "../../formats/tombstone-record.ts";
import { readConfined } from "./entry-bin-plan.ts";
import { spellingsOf } from "./media-mentions.ts";
import { type LifecyclePlan } from "../../saving/lifecycle-plans.ts";
import { type FolderMap } from "../../formats/entry-file-format.ts";
import { parseMarkdownUncached } from "../../../common/markdown-text.ts";

/** No plan when there is no file, or something else in the world shows it: then the entry goes alone. */
export async function planCompanionLocked(
  root: string,
  { activePath }: LifecyclePlan,
  context: BinContext,
  group: BinItemGroup | undefined,
): Promise<{ ok: true; plan?: FileLifecyclePlan } | BinRefusal> {
  const { folderToType } = context;
  const own = await readConfined(root, activePath);
  const filePath = own.ok && own.file ? parseMarkdownUncached(own.file.text).data["file_path"] : undefined;
  if (assetFileProblem(filePath, folderToType) !== null) return { ok: true };

  const others = await frontMattersThatMayMention(root, filePath as string, activePath, folderToType);
  const path = assetCompanionOf(filePath, others, folderToType);
  if (path === null || (await mayBeShownElsewhere(path, context))) return { ok: true };
  const scope = { kind: "asset-file", path } as const;
  const expected = await fileTrashToken(root, scope, folderToType);
  return expected === null ? { ok: true } : planFileTrashLocked(root, { scope, expected }, context, group);
}

async function mayBeShownElsewhere(path: string, { mediaUsers }: BinContext): Promise<boolean> {
  const texts = await mediaUsers();
  const names = spellingsOf(path);
  return texts === null || texts.some((text) => names.some((name) => text.includes(name)));
}

/** Only entries in whose text all parts of the path stand are parsed: a large world has thousands. */
async function frontMattersThatMayMention(
  root: string,
  filePath: string,
  exceptPath: string,
  folderToType: FolderMap,
): Promise<unknown[]> {
  // Unlike other characters, these stand in every way of writing a text exactly as they are.
  const runs = filePath.match(/[A-Za-z0-9]+/g) ?? [];
  const { files } = await listIdentityFiles(root, folderToType);
  const entries = files.filter(({ kind, relativePath }) => kind === "entry" && relativePath !== exceptPath);
  const found: unknown[] = [];
  for await (const [, text] of textsOf(root, entries)) {
    if (runs.every((run) => text.includes(run))) found.push(parseMarkdownUncached(text).data);
  }
  return found;
}
