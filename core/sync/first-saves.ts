/** What a sync saves in this world before it compares any text: new names, and what follows them. */
import { dequal } from "dequal";

import type { FrontMatter } from "../../common/entries.ts";
import type { Schema, SchemaFieldDef } from "../../common/schemas.ts";
import { mappingOrEmpty } from "../../common/unknown-values.ts";
import { persistBuiltCrossFamilyIntent } from "../entries/cross-family/cross-family-landing.ts";
import { PERSONAL_SYNC_SUBSYSTEM } from "../history/activity/activity-words.ts";
import type { CrossFamilyMember, MemberOf } from "../saving/cross-family-types.ts";
import { folderMapsOf } from "../schemas/schema-folder-maps.ts";
import { identityFamilyOf } from "../world/occupancy/identity-families.ts";
import { classifyIncoming } from "./incoming-changes.ts";
import type { SyncRun } from "./sync-steps.ts";
import { readSyncable, resolveInside } from "./world-listing.ts";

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
    // Later steps compare hashes from the run, so it has to learn what was just written; otherwise
    // these files would still carry their old hashes there.
    for (const { relativePath, token } of landing.results) noteWritten(run, relativePath, token);
    return null;
  }
  // An interrupted landing may have put some files in place already, so it ends the sync instead
  // of being returned as an ordinary reason.
  if (landing.status === "interrupted-recoverable") throw new Error(landing.error);
  return landing.error;
}

interface Page {
  frontmatter: FrontMatter;
  body: string;
}

/**
 * The two ends of a relationship, given the shape of link fields, so that the same callback can
 * follow names in relationships and in entries.
 */
const ENDS = ["from_entry_id", "to_entry_id"].map((id) => ({ id, name: id, type: "link" }) as const);

/**
 * The entries and relationships that were written here since the last sync. All others come from a computer that knows the
 * new names.
 */
export async function textsFollowing(
  { root, local, account, base }: SyncRun,
  schemas: readonly Schema[],
  oldNames: readonly string[],
  follow: (page: Page, fields: ReadonlyMap<string, SchemaFieldDef>) => Page,
): Promise<MemberOf<"entry" | "one-file">[]> {
  const { folderToType } = folderMapsOf(schemas);
  const members: MemberOf<"entry" | "one-file">[] = [];
  for (const [path, localHash] of local) {
    // A hash equal to the base or to the account means no edit of its own here. With base a and
    // account b, a local a or b is passed over, and a local c goes on.
    if ([base.get(path), account.get(path)].includes(localHash)) continue;
    const { kind, type } = identityFamilyOf(path, folderToType) ?? {};
    const content =
      kind === "entry" || kind === "edge" ? await readSyncable(resolveInside(root, path)) : null;
    // A cheap test before parsing. A hit may be mere prose, which the comparison after the
    // callback sorts out.
    if (!content || !oldNames.some((name) => content.includes(name))) continue;
    const verdict = classifyIncoming({ kind: "upsert", path, content, localHash }, folderToType, []);
    const member = "member" in verdict ? verdict.member : null;
    if (member?.family !== "entry" && member?.family !== "one-file") continue;
    const isEntry = member.family === "entry";
    const { frontmatter, body } = isEntry ? member : { frontmatter: mappingOrEmpty(member.data), body: "" };
    const fields = isEntry ? (schemas.find(({ id }) => id === type)?.fields ?? []) : ENDS;
    const page = follow({ frontmatter, body }, new Map(fields.map((field) => [field.id, field])));
    // Pages that the callback left equal are dropped, so they are not saved for nothing.
    if (dequal(page, { frontmatter, body })) continue;
    members.push(isEntry ? { ...member, ...page } : { ...member, data: page.frontmatter });
  }
  return members;
}

/**
 * Records a write without making it look like an edit by the person. With base a, local a and
 * account b, writing c sets both base and local to c, so b still counts as the only change. If
 * local equals account, or differs from the base, the base stays and c counts as a change made
 * here.
 */
export function noteWritten({ local, account, base }: SyncRun, path: string, hash: string): void {
  const before = local.get(path);
  // Nobody wrote in it here, so what arrives takes its place as before.
  if (before !== undefined && before === base.get(path) && before !== account.get(path)) base.set(path, hash);
  local.set(path, hash);
}
