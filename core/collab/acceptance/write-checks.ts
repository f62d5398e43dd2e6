// What every accepted write must meet just before it lands, judged against the world as it stands then: a new entry is
// well formed and has a free place, and nothing comes to refer to a file that the world does not hold. Only reads.

import type { AcceptancePlanMember } from "../../../common/collab/change-review.ts";
import { textsIn } from "../../../common/collab/proposal-files.ts";
import { decodeUriSafely } from "../../../common/decoded-uri.ts";
import { parseMarkdownUncached } from "../../../common/markdown-text.ts";
import { ABSENT } from "../../../common/persistence.ts";
import { shown } from "../../../common/unknown-values.ts";
import { OBJECT_UID_FIELD } from "../../disk/object-uid.ts";
import { entryFileExists, entrySlotOccupancy, readEntryFile } from "../../disk/world-file-access.ts";
import {
  canonicalContentHash,
  CanonicalHashError,
  COLLABORATION_CANONICAL_DOMAIN,
} from "../../formats/canonical-hash.ts";
import { buildRelativePath, type FolderMap } from "../../formats/entry-file-format.ts";

/** The form of every generated id. It names a file. */
export const ENTRY_ID_RE = /^(?!-)(?!.*--)[a-z0-9-]*[a-z0-9]$/;

export const BINARY_DEFERRED_REASON =
  "it refers to a picture or file that is not in the owner’s world and was not sent with the proposal. Since WR-2C a collaborator sends a new picture or file by attaching it. Ask them to attach it, or add the file to the world first.";

export interface FileReference {
  value: string;
  /** It points at something that can never be inside the owner's world. */
  local: boolean;
}

type WriteRefusal = {
  ok: false;
  status: "unknown-type" | "invalid-create" | "target-exists" | "binary-deferred";
  error: string;
};
export type ProposalWriteCheck = { ok: true } | WriteRefusal;

// ---- References to files -----------------------------------------------------------------------------------

/** Blanks may stand in an address within angle brackets, and pairs of brackets in any. */
const LINK_TARGET = /\]\(\s*(?:<([^<>\n]*)>|<?((?:[^()\s>]+|\([^()\s>]*\)){0,20}))/g;
// A tag is taken whole before its attributes are looked at: one expression for both would start over at every
// "<a" of a long text.
const TAG = /<(?:img|a|source)\s[^>]*/gi;
const TAG_SOURCE = /[\s"'](?:src|href)\s*=\s*(?:"([^"]*)|'([^']*))/i;

export function fileReferences(frontmatter: Record<string, unknown>, body: string): FileReference[] {
  const candidates = [
    ...textsIn(frontmatter),
    ...Array.from(body.matchAll(LINK_TARGET), ([, bracketed, plain = ""]) =>
      // As in any other address, or a path on somebody's disk would pass for prose.
      bracketed === undefined ? plain : bracketed.trim().replaceAll(" ", "%20"),
    ),
    ...Array.from(body.matchAll(TAG), ([tag]) => {
      const [, double, single] = TAG_SOURCE.exec(tag) ?? [];
      return double ?? single ?? "";
    }),
  ];
  return candidates
    .map((text) => text.trim())
    .map((value) => ({ value, local: isLocal(value) }))
    .filter(({ value, local }) => local || /^(?:images|attachments)\//.test(value));
}

function isLocal(value: string): boolean {
  if (/^(?:file:\/\/|data:[a-z]+\/[a-z0-9.+-]+[;,])/i.test(value)) return true;
  // Prose may hold a slash. Only what looks like a path is judged as one.
  if (/\s/.test(value) || !/[/\\]/.test(value)) return false;
  // A pronunciation stands between slashes, and no file's path ends with one.
  if (value.endsWith("/")) return false;
  return /^(?:[a-z]:)?[/\\]/i.test(value) || value.split(/[/\\]/).includes("..");
}

/** For the collaborator, before sending. Whether a file in the world's own folders exists only the owner knows. */
export function collaboratorBinaryProblem(frontmatter: Record<string, unknown>, body: string): string | null {
  const reference = fileReferences(frontmatter, body).find(({ local }) => local);
  return reference
    ? `it refers to a file on this computer (${reference.value.slice(0, 80)}). Use Attach to send a picture or file with the proposal instead.`
    : null;
}

// ---- The owner's check -------------------------------------------------------------------------------------

/** The caller holds the world's lock. */
export async function checkProposalWrites(
  worldRoot: string,
  members: readonly AcceptancePlanMember[],
  typeToFolder: FolderMap,
): Promise<ProposalWriteCheck> {
  for (const member of members) {
    const refusal = isCreate(member) ? await createRefusal(worldRoot, member, typeToFolder) : null;
    if (refusal) return refusal;
    const isInWorld = (path: string) => entryFileExists(worldRoot, path).catch(() => false);
    const held = new Set(isCreate(member) ? [] : await heldReferences(worldRoot, member, typeToFolder));
    for (const { value, local } of fileReferences(member.frontmatter, member.body)) {
      if (held.has(value)) continue;
      if (local || !((await isInWorld(value)) || (await isInWorld(decodeUriSafely(value))))) {
        const error = `${labelOf(member)} was not accepted: ${BINARY_DEFERRED_REASON} Nothing was written.`;
        return { ok: false, status: "binary-deferred", error };
      }
      held.add(value);
    }
  }
  return { ok: true };
}

export function isCreate({ expectedByteHash }: Pick<AcceptancePlanMember, "expectedByteHash">): boolean {
  return expectedByteHash === ABSENT;
}

export function labelOf({ entryType, entryId }: AcceptancePlanMember): string {
  return `${entryType}/${entryId}`;
}

async function createRefusal(
  worldRoot: string,
  member: AcceptancePlanMember,
  typeToFolder: FolderMap,
): Promise<WriteRefusal | null> {
  const refuse = (status: WriteRefusal["status"], why: string) =>
    ({ ok: false, status, error: `${why}. Nothing was written.` }) as const;
  const { entryType, entryId } = member;
  if (!Object.hasOwn(typeToFolder, entryType)) {
    return refuse(
      "unknown-type",
      `the new entry is a "${entryType}", which is not an entry type in your world now`,
    );
  }
  if (!ENTRY_ID_RE.test(entryId)) {
    return refuse("invalid-create", `the new entry’s id "${entryId.slice(0, 60)}" is not a plain entry id`);
  }
  const problem = contentProblem(member);
  if (problem !== null) return refuse("invalid-create", `the new entry ${labelOf(member)} ${problem}`);
  if (
    (await entrySlotOccupancy(worldRoot, buildRelativePath(entryType, entryId, typeToFolder))) === "occupied"
  ) {
    return refuse(
      "target-exists",
      `an entry called ${labelOf(member)} already exists in your world, so this new entry was not created over it. Ask the collaborator to propose it under another id`,
    );
  }
  return null;
}

function contentProblem({ entryType, entryId, frontmatter, body }: AcceptancePlanMember): string | null {
  if (frontmatter["id"] !== entryId) return "does not carry its own id";
  const declared = frontmatter["entry_type"] ?? frontmatter["type"];
  if (declared !== undefined && declared !== entryType) return `says it is a "${shown(declared)}"`;
  if (Object.hasOwn(frontmatter, OBJECT_UID_FIELD))
    return "tries to choose its own identity; Tavro assigns one";
  try {
    canonicalContentHash(frontmatter, body, COLLABORATION_CANONICAL_DOMAIN);
    return null;
  } catch (error) {
    if (!(error instanceof CanonicalHashError)) throw error;
    return `holds a value Tavro cannot store exactly (${error.valuePath})`;
  }
}

/** What the owner's copy refers to already is not this change's doing. */
async function heldReferences(
  worldRoot: string,
  { entryType, entryId }: AcceptancePlanMember,
  typeToFolder: FolderMap,
): Promise<string[]> {
  try {
    const text = await readEntryFile(worldRoot, buildRelativePath(entryType, entryId, typeToFolder));
    const { data, content } = parseMarkdownUncached(text ?? "");
    return fileReferences(data, content).map(({ value }) => value);
  } catch {
    // Then nothing is excused, and the landing says what is wrong with the file.
    return [];
  }
}
