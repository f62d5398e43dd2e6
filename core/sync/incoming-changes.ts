/** In a world with history nothing is simply written: each arrival becomes a member of one recorded save, or is left alone. */
import { isUtf8 } from "node:buffer";
import { posix } from "node:path";

import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import type { OneFileObjectAddress, SingletonFamily } from "../../common/one-file.ts";
import { isMapping, isText, messageOf } from "../../common/unknown-values.ts";
import { loadWithTexts } from "../../common/yaml.ts";
import { sha256OfBytes } from "../disk/file-content-hash.ts";
import { isValidObjectUid } from "../disk/object-uid.ts";
import type { FolderMap } from "../formats/entry-file-format.ts";
import { oneFileAddressOfPath } from "../formats/one-file-address.ts";
import { oneFileObjectFamily } from "../formats/one-file-families.ts";
import type { StoredTombstone } from "../formats/tombstone-store.ts";
import { singletonFamilyAt } from "../formats/singleton-keys.ts";
import { isUnderstood } from "../formats/singleton-write-gate.ts";
import type { CrossFamilyMember, OpaqueMember } from "../saving/cross-family-types.ts";
import { SETTINGS_FILES } from "../singletons/settings-files.ts";
import { identityFamilyOf } from "../world/occupancy/identity-families.ts";
import { isPictureFile } from "./world-listing.ts";

interface Upsert {
  kind: "upsert";
  path: string;
  content: Buffer;
  /** Without it, this computer does not have the file. */
  localHash?: string | undefined;
  /** Of an entry that comes without an identity. Where it lies already, it gets the same. */
  newUid?: string;
}

interface Removal {
  kind: "remove";
  path: string;
  localHash: string;
}

export type IncomingChange = Upsert | Removal;

export interface RecordedArrival {
  path: string;
  /** The member brings back what the Bin kept, and not what arrived. */
  restore: boolean;
  member: CrossFamilyMember;
}

export type IncomingVerdict = RecordedArrival | { path: string; skip: string };

type Bin = readonly StoredTombstone[];
/** A text says why the change is left alone; it is empty where nobody need be told. */
type Decision = CrossFamilyMember | string;

/** An arrival is the person's own edit, made on another device. */
export const BY_HAND = { derivation: "authored", producedBy: "human" } as const;

export function classifyIncoming(change: IncomingChange, folderToType: FolderMap, bin: Bin): IncomingVerdict {
  const { path } = change;
  const decision = decide(change, folderToType, bin);
  if (isText(decision)) return { path, skip: decision && `${path} ${decision}` };
  return { path, restore: "action" in decision && decision.action === "restore", member: decision };
}

function decide(change: IncomingChange, folderToType: FolderMap, bin: Bin): Decision {
  const family = identityFamilyOf(change.path, folderToType);
  if (family?.kind === "entry") return decideEntry(change, family.type, bin);
  if (family) return decideOneFile(change, bin);
  if (isPictureFile(change.path) && !/(?:^|\/)\./.test(change.path)) return decidePicture(change);
  const settings = singletonFamilyAt(change.path);
  // Packs in the making lie in files that no history records, and their list stays with them.
  if (settings && settings !== "pack-registry") return decideSettings(change, settings);
  if (OWN_NOTES.test(change.path)) return "";
  if (isEntryWithoutType(change))
    return "is an entry of a type that this computer does not have, so it was not brought in. It comes with the sync that brings the type.";
  return "is not an entry, a calendar, an entry type, a list, a relationship, a word or a picture, so on a world with Vodeziz' Eviz history it was not brought in.";
}

/** An entry names itself as its file does, which a note of another program hardly ever does. */
function isEntryWithoutType(change: IncomingChange): boolean {
  if (change.kind === "remove" || !/^[^/_][^/]*\/[^/]+\.md$/.test(change.path)) return false;
  const page = readPage(change.content);
  return !isText(page) && page.frontmatter["id"] === posix.parse(change.path).name;
}

function decideEntry(change: IncomingChange, type: string, bin: Bin): Decision {
  const id = posix.parse(change.path).name;
  const expected = change.localHash ?? "absent";
  if (change.kind === "remove")
    return { family: "entry-lifecycle", action: "trash", type, id, expected, ...BY_HAND };
  const page = readPage(change.content);
  if (isText(page)) return page;
  const trashed =
    change.localHash === undefined && trashedEntry(bin, change.path, page.frontmatter.object_uid);
  if (trashed) return { family: "entry-lifecycle", ...restoring(trashed) };
  const { object_uid: uid } = page.frontmatter;
  const newUid = isValidObjectUid(uid) ? uid : change.newUid;
  const isNew = change.localHash === undefined && newUid !== undefined;
  return { family: "entry", type, id, ...page, ...(isNew && { newUid }), expected, ...BY_HAND };
}

export function trashedEntry(bin: Bin, path: string, objectUid: unknown): StoredTombstone | undefined {
  const entries = bin.filter(({ record }) => record.family === "entry" && record.state === "trashed");
  return (
    entries.find(({ record }) => isText(objectUid) && record.object_uid === objectUid) ??
    // A new entry under the old name is another one: who may read what was removed must not find its words there.
    (isValidObjectUid(objectUid) ? undefined : entries.find(({ record }) => record.original_path === path))
  );
}

function decideOneFile(change: IncomingChange, bin: Bin): Decision {
  const address = oneFileAddressOfPath(change.path);
  if (!address) return "is not a file Tavro knows how to record, so it was not brought in.";
  const expected = change.localHash ?? "absent";
  if (change.kind === "remove")
    return { family: "one-file-lifecycle", action: "trash", address, expected, ...BY_HAND };
  const isTheObject = ({ record }: StoredTombstone) =>
    record.family === "one-file" &&
    record.state === "trashed" &&
    record.address.kind === address.kind &&
    record.address.id === address.id &&
    (record.address.scope ?? "") === (address.scope ?? "");
  const trashed = change.localHash === undefined && bin.find(isTheObject);
  if (trashed) return { family: "one-file-lifecycle", ...restoring(trashed) };
  const data =
    address.kind === "vocabulary" ? readPage(change.content) : readMapping(change.content, address);
  // Each kind's own writer goes by the name of the kind.
  return isText(data)
    ? data
    : { family: "one-file", writer: address.kind, address, data, expected, ...BY_HAND };
}

function decidePicture(change: IncomingChange): Decision {
  if (change.kind === "remove") {
    return "was removed on another device. On a world with Vodeziz' Eviz history, a removed picture is not removed here yet: remove it on this computer if you meant to.";
  }
  const { path, content, localHash } = change;
  return pictureMember(path, {
    sourceBytes: content,
    contentHash: sha256OfBytes(content),
    size: content.length,
    expected: localHash ?? "absent",
  });
}

export function pictureMember(
  relativePath: string,
  picture: Pick<OpaqueMember, "sourceBytes" | "sourcePath" | "contentHash" | "size" | "expected">,
): OpaqueMember {
  return { family: "opaque", relativePath, media: "image", ...picture, ...BY_HAND };
}

/** What Tavro notes in the world beside its settings, sessions and drafts included: the card of the sync says that it stays. */
const OWN_NOTES = /^(?:_(?:author|config|packs|world)\/|random-filter-sets\.json$)/;

function decideSettings(change: IncomingChange, family: SingletonFamily): Decision {
  // Only another program removes such a file, and the settings here go on.
  if (change.kind === "remove") return "";
  if (!isUtf8(change.content)) return NOT_TEXT;
  const text = change.content.toString();
  if (!isUnderstood(text, SETTINGS_FILES[family].parseStrict))
    return "is not in a form that this version of Tavro can read, so it was not brought in.";
  return {
    family: "singleton",
    action: { family },
    text,
    expected: change.localHash ?? "absent",
    ...BY_HAND,
  };
}

function restoring({ record, token }: StoredTombstone) {
  return { action: "restore", tombstoneUid: record.tombstone_uid, expected: token, ...BY_HAND } as const;
}

const NOT_TEXT = "is not readable text, so it was not brought in.";
const unreadableDetails = (errors: string) =>
  `has details Tavro cannot read (${errors}), so it was not brought in.`;
/** Drops a byte-order mark. */
const textOf = (content: Buffer) => new TextDecoder().decode(content);

function readPage(content: Buffer): { frontmatter: Record<string, unknown>; body: string } | string {
  if (!isUtf8(content)) return NOT_TEXT;
  const { data, content: body, parseErrors } = parseMarkdownUncached(textOf(content));
  return parseErrors.length > 0 ? unreadableDetails(parseErrors.join("; ")) : { frontmatter: data, body };
}

function readMapping(content: Buffer, { kind, id }: OneFileObjectAddress): Record<string, unknown> | string {
  if (!isUtf8(content)) return NOT_TEXT;
  try {
    const value = loadWithTexts(textOf(content), oneFileObjectFamily(kind).textKeys);
    if (isMapping(value) && value.id === id) return value;
    return "gives itself a different name inside than its file name, so it was not brought in.";
  } catch (error) {
    return unreadableDetails(messageOf(error).split("\n")[0] ?? "");
  }
}
