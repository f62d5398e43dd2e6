/** What the world holds now at the places where a pack's record says that its entries are. */
import { parseMarkdownUncached } from "../../../common/markdown-text.ts";
import { isAsLanded } from "../../../common/packs/installed.ts";
import type { ByteToken } from "../../../common/persistence.ts";
import { messageOf, ownValue } from "../../../common/unknown-values.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import { readEntryFileStrictly } from "../../disk/world-file-access.ts";
import { buildRelativePath, type FolderMap } from "../../formats/entry-file-format.ts";
import type {
  CrossFamilyIntent,
  CrossFamilyMember,
  PlannedCrossFamilyMember,
} from "../../saving/cross-family-types.ts";
import type { FollowedAfter } from "../../singletons/installed-packs.ts";
import { canonicalPackContentHash } from "../format/content-hash.ts";

export type LocalEntry = { relativePath: string } & (
  | { state: "absent" }
  /** Never to be taken for an entry that was deleted. */
  | { state: "unreadable"; message: string }
  | { state: "present"; contentHash: string; token: ByteToken; identity: unknown; name: unknown }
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
  { entry_type: type, entry_id: id }: { entry_type: string; entry_id: string },
): Promise<LocalEntry> {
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
  const hashes = { contentHash: canonicalPackContentHash(data, content), token: entryByteHash(text) };
  return { relativePath, state: "present", ...hashes, identity: data["object_uid"], name: data["name"] };
}

/**
 * A new file name is written into all that links to the entry. Nobody edited those entries, so what was as the pack left
 * it still counts as that.
 */
export function withPackEntriesFollowing(
  intent: CrossFamilyIntent,
  typeToFolder: FolderMap,
): CrossFamilyIntent {
  const members = intent.members.map((member): CrossFamilyMember => {
    if (member.family !== "singleton" || member.action.family !== "installed-packs") return member;
    const { action } = member;
    return {
      ...member,
      derive: (planned) => ({ ...action, followedAfter: followedAfter(planned, typeToFolder) }),
    };
  });
  return { ...intent, members };
}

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
