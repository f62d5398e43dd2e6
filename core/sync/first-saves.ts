/** What a sync saves in this world before it compares any text: new names, and what follows them. */
import { posix } from "node:path";

import { dequal } from "dequal";

import type { FrontMatter } from "../../common/entries.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import type { Schema, SchemaFieldDef } from "../../common/schemas.ts";
import { readEntryFile } from "../disk/world-file-access.ts";
import { persistBuiltCrossFamilyIntent } from "../entries/cross-family/cross-family-landing.ts";
import { PERSONAL_SYNC_SUBSYSTEM } from "../history/activity/activity-words.ts";
import type { CrossFamilyMember, MemberOf } from "../saving/cross-family-types.ts";
import { folderMapsOf } from "../schemas/schema-folder-maps.ts";
import { identityFamilyOf } from "../world/occupancy/identity-families.ts";
import { BY_HAND } from "./incoming-changes.ts";
import type { SyncRun } from "./sync-steps.ts";

export const PERSONAL_SYNC_INTENT = "Synced from your phone";

/** Answers why it did not, or null. */
export async function land(
  run: SyncRun,
  members: readonly CrossFamilyMember[],
  schemas: readonly Schema[],
): Promise<string | null> {
  const intent = { intent: PERSONAL_SYNC_INTENT, subsystem: PERSONAL_SYNC_SUBSYSTEM, members };
  const { typeToFolder } = folderMapsOf(schemas);
  const build = async () => ({ ok: true, intent }) as const;
  const landing = await persistBuiltCrossFamilyIntent(run.root, build, typeToFolder);
  if (landing.ok) {
    for (const { relativePath, token } of landing.results) noteWritten(run, relativePath, token);
    return null;
  }
  if (landing.status === "interrupted-recoverable") throw new Error(landing.error);
  return landing.error;
}

interface Page {
  frontmatter: FrontMatter;
  body: string;
}

/** The entries that were written here since the last sync. All others come from a computer that knows the new names. */
export async function textsFollowing(
  { root, local, account, base }: SyncRun,
  schemas: readonly Schema[],
  oldNames: readonly string[],
  follow: (page: Page, fields: ReadonlyMap<string, SchemaFieldDef>) => Page,
): Promise<MemberOf<"entry">[]> {
  const { folderToType } = folderMapsOf(schemas);
  const members: MemberOf<"entry">[] = [];
  for (const [path, expected] of local) {
    if ([base.get(path), account.get(path)].includes(expected)) continue;
    const family = identityFamilyOf(path, folderToType);
    const text = family?.kind === "entry" ? ((await readEntryFile(root, path)) ?? "") : "";
    if (family?.kind !== "entry" || !oldNames.some((name) => text.includes(name))) continue;
    const { data: frontmatter, content: body, parseErrors } = parseMarkdownUncached(text);
    const fields = schemas.find((schema) => schema.id === family.type)?.fields ?? [];
    const page = follow({ frontmatter, body }, new Map(fields.map((field) => [field.id, field])));
    if (parseErrors.length > 0 || dequal(page, { frontmatter, body })) continue;
    const { name: id } = posix.parse(path);
    members.push({ family: "entry", type: family.type, id, ...page, expected, ...BY_HAND });
  }
  return members;
}

export function noteWritten({ local, account, base }: SyncRun, path: string, hash: string): void {
  const before = local.get(path);
  // Nobody wrote in it here, so what arrives takes its place as before.
  if (before !== undefined && before === base.get(path) && before !== account.get(path)) base.set(path, hash);
  local.set(path, hash);
}
