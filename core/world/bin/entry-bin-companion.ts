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
import { buildRelativePath } from "../../formats/entry-file-format.ts";
import { isSafeSegment } from "./entry-bin-return.ts";
import { parseMarkdownUncached } from "../../../common/markdown-text.ts";
import { isText } from "../../../common/unknown-values.ts";
import type { RemovalContext } from "../../saving/removal-planners.ts";

/** No plan when there is no file, or something else in the world shows it: then the entry goes alone. */
export async function planCompanionLocked(
  root: string,
  { activePath }: LifecyclePlan,
  context: BinContext,
  group: BinItemGroup | undefined,
): Promise<{ ok: true; plan?: FileLifecyclePlan } | BinRefusal> {
  const path = (await context.companions()).get(activePath);
  if (path === undefined || (await mayBeShownElsewhere(path, context))) return { ok: true };
  const scope = { kind: "asset-file", path } as const;
  const expected = await fileTrashToken(root, scope, context.folderToType);
  return expected === null ? { ok: true } : planFileTrashLocked(root, { scope, expected }, context, group);
}

async function mayBeShownElsewhere(path: string, { mediaUsers }: BinContext): Promise<boolean> {
  const texts = await mediaUsers();
  const names = spellingsOf(path);
  return texts === null || texts.some((text) => names.some((name) => text.includes(name)));
}

/**
 * The files that no other entry mentions, by the path of the entry that takes each along. One reading of the world serves
 * for all that leave together. What cannot be read may show any of them, and then they all stay.
 */
export async function readCompanions(
  root: string,
  { intent, typeToFolder, folderToType }: RemovalContext,
): Promise<ReadonlyMap<string, string>> {
  const leaving: { entryPath: string; filePath: string; runs: string[]; others: unknown[] }[] = [];
  for (const member of intent.members) {
    if (member.family !== "entry-lifecycle" || !member.companion) continue;
    const { type = "", id = "" } = member;
    // Such a member is refused when it is planned.
    if (!isSafeSegment(id)) continue;
    const entryPath = buildRelativePath(type, id, typeToFolder);
    const own = await readConfined(root, entryPath);
    const filePath = own.ok && own.file && parseMarkdownUncached(own.file.text).data["file_path"];
    if (!isText(filePath) || assetFileProblem(filePath, folderToType) !== null) continue;
    // Unlike other characters, these stand in every way of writing a text exactly as they are.
    leaving.push({ entryPath, filePath, runs: filePath.toLowerCase().match(/[a-z0-9]+/g) ?? [], others: [] });
  }
  if (leaving.length === 0) return new Map();

  const { files, scanProblems } = await listIdentityFiles(root, folderToType);
  if (scanProblems.some(({ kind }) => kind === "entry")) return new Map();
  const entries = files.filter(({ kind }) => kind === "entry");
  for await (const [{ relativePath }, text] of textsOf(root, entries)) {
    if (text === null) return new Map();
    const lowerCase = text.toLowerCase();
    const mentioned = leaving.filter(
      ({ entryPath, runs }) => entryPath !== relativePath && runs.every((run) => lowerCase.includes(run)),
    );
    // A large world has thousands of entries, and hardly one of them is worth parsing.
    const parsed = mentioned.length > 0 && parseMarkdownUncached(text);
    for (const { others } of mentioned) others.push(parsed);
  }

  const companions = new Map<string, string>();
  for (const { entryPath, filePath, others } of leaving) {
    const path = assetCompanionOf(filePath, others, folderToType);
    if (path !== null) companions.set(entryPath, path);
  }
  return companions;
}
