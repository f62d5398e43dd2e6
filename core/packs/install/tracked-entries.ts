/** What the world holds now at the places where a pack's record says that its entries are. */
import { isSameThing } from "../../../common/identity.ts";
import { parseMarkdownUncached } from "../../../common/markdown-text.ts";
import { isAsLanded, type NamedPackEntry, trackedEntriesOf } from "../../../common/packs/installed.ts";
import type { ByteToken } from "../../../common/persistence.ts";
import { messageOf, ownValue } from "../../../common/unknown-values.ts";
import { inPortions } from "../../base/in-portions.ts";
import { entryByteHash, tokenOfText } from "../../disk/byte-token.ts";
import { readEntryFileStrictly } from "../../disk/world-file-access.ts";
import { buildRelativePath, type FolderMap } from "../../formats/entry-file-format.ts";
import { canonicalPackContentHash } from "../../formats/pack-content-hash.ts";
import type {
  CrossFamilyIntent,
  CrossFamilyMember,
  PlannedCrossFamilyMember,
} from "../../saving/cross-family-types.ts";
import { type FollowedAfter, requireInstalledPacks } from "../../singletons/installed-packs.ts";

export type LocalEntry = { relativePath: string } & (
  | { state: "absent" }
  /** The entry has gone, or has another name, and something else lies there by now. */
  | { state: "another" }
  /** Never to be taken for an entry that was deleted. */
  | { state: "unreadable"; message: string }
  | { state: "present"; contentHash: string; token: ByteToken; name: unknown }
);

/** The world may have lost a type since the install; its id then stands for its folder. */
export function withFoldersFor(types: readonly { entry_type: string }[], typeToFolder: FolderMap): FolderMap {
  return { ...Object.fromEntries(types.map(({ entry_type: type }) => [type, type])), ...typeToFolder };
}

export function slotPath(typeToFolder: FolderMap, type: string, id: string): string {
  return `${ownValue(typeToFolder, type) ?? type}/${id}.md`;
}

export async function readLocalEntry(
  root: string,
  typeToFolder: FolderMap,
  entry: Omit<NamedPackEntry, "key">,
): Promise<LocalEntry> {
  const { entry_type: type, entry_id: id, object_uid: identity } = entry;
  const relativePath = slotPath(typeToFolder, type, id);
  let text: string | null;
  try {
    // The record may be a stranger's, and its id no file name at all.
    text = await readEntryFileStrictly(root, buildRelativePath(type, id, typeToFolder));
  } catch (error) {
    return { relativePath, state: "unreadable", message: messageOf(error) };
  }
  if (text === null) return { relativePath, state: "absent" };
  const { data, content, parseErrors } = parseMarkdownUncached(text);
  const [message] = parseErrors;
  if (message !== undefined) return { relativePath, state: "unreadable", message };
  if (!isSameThing(identity, data["object_uid"])) return { relativePath, state: "another" };
  const hashes = { contentHash: canonicalPackContentHash(data, content), token: entryByteHash(text) };
  return { relativePath, state: "present", ...hashes, name: data["name"] };
}

/**
 * A new file name is written into all that links to the entry. Nobody edited those entries, so what was as the pack left
 * it still counts as that. Where the renamed entry is the person's own, the packs' record joins the save for this alone.
 */
export async function withPackEntriesFollowing(
  root: string,
  intent: CrossFamilyIntent,
  typeToFolder: FolderMap,
): Promise<CrossFamilyIntent> {
  const isOfRecord = (member: CrossFamilyMember) =>
    member.family === "singleton" && member.action.family === "installed-packs";
  const joining = intent.members.some(isOfRecord)
    ? []
    : await recordFollowing(root, intent.members, typeToFolder);
  const members = [...intent.members, ...joining].map((member): CrossFamilyMember => {
    if (member.family !== "singleton" || !isOfRecord(member)) return member;
    const { action } = member;
    return {
      ...member,
      derive: (planned) => ({ ...action, followedAfter: followedAfter(planned, typeToFolder) }),
    };
  });
  return { ...intent, members };
}

/** None when the save writes no new name into an entry that is as a pack left it. */
async function recordFollowing(
  root: string,
  members: readonly CrossFamilyMember[],
  typeToFolder: FolderMap,
): Promise<CrossFamilyMember[]> {
  const causedByIndex = members.findIndex(({ family }) => family === "entry-rename");
  const rename = members[causedByIndex];
  if (rename?.family !== "entry-rename") return [];
  const packs = await requireInstalledPacks(root).catch(() => null);
  const written = new Set(members.map((member) => (member.family === "entry" ? keyOf(member) : "")));
  const rows = (packs?.installed ?? [])
    .flatMap(trackedEntriesOf)
    .filter(({ entry_type: type, entry_id: id }) => written.has(keyOf({ type, id })));
  const untouched = await inPortions(rows, async (row) => {
    const local = await readLocalEntry(root, typeToFolder, row);
    return local.state === "present" && isAsLanded(row, local.contentHash);
  });
  if (!packs || !untouched.includes(true)) return [];
  const { type, fromId: from, toId: to, frontmatter } = rename;
  const renameEntry = { type, from, to, object_uid: frontmatter["object_uid"] ?? null };
  const action = { family: "installed-packs", renameEntry } as const;
  const expected = tokenOfText(packs.text);
  return [{ family: "singleton", action, expected, derivation: "generated", causedByIndex }];
}

const keyOf = ({ type, id }: { type: string; id: string }) => `${type}/${id}`;

function followedAfter(
  planned: readonly (PlannedCrossFamilyMember | undefined)[],
  typeToFolder: FolderMap,
): FollowedAfter {
  const written = new Map(planned.map((member) => [member?.relativePath, member]));
  const hashOf = (text: string) => {
    const { data, content } = parseMarkdownUncached(text);
    return canonicalPackContentHash(data, content);
  };
  return (entry) => {
    const member = written.get(slotPath(typeToFolder, entry.entry_type, entry.entry_id));
    const before =
      member?.family === "entry-rename"
        ? member.fromBytes
        : member?.family === "entry" && member.prepared.currentBytes;
    return member && before && isAsLanded(entry, hashOf(before)) ? hashOf(member.proposedBytes) : undefined;
  };
}
