/** Proposals made by hand, for what no screen of ours would send: coupled changes, old bases, hostile content. */
import { randomUUID } from "node:crypto";

import type {
  ObjectState,
  ProposalBinary,
  ProposedChangeSet,
  ProposedObject,
} from "../common/collab/proposals.ts";
import { fingerprintOfBase } from "../core/collab/proposals/base-fingerprints.ts";
import { sha256OfBytes } from "../core/disk/file-content-hash.ts";

/** The fields of the front matter, and the prose as `body`. An undefined field is removed. */
export type Fields = Record<string, unknown>;

export function withFields(
  { frontmatter, body }: ObjectState,
  { body: prose = body, ...fields }: Fields,
): ObjectState {
  const merged = Object.entries({ ...frontmatter, ...fields }).filter(([, value]) => value !== undefined);
  return { frontmatter: Object.fromEntries(merged), body: prose as string };
}

export function editOf(entry: ObjectState, fields: Fields, cause?: ProposedObject): ProposedObject {
  const base = withFields(entry, {});
  const fingerprint = fingerprintOfBase(base);
  if (!fingerprint.ok) throw new Error(fingerprint.reason);
  return {
    objectUid: String(base.frontmatter["object_uid"]),
    objectKind: "entry",
    label: String(base.frontmatter["id"]),
    base,
    proposed: withFields(base, fields),
    baseFingerprint: fingerprint.fingerprint,
    ...(cause && { causedByObjectUid: cause.objectUid }),
  };
}

export function newEntry(type: string, id: string, fields: Fields = {}): ProposedObject {
  const proposed = withFields({ frontmatter: { id, entry_type: type }, body: "" }, fields);
  return {
    objectUid: `handle-of-${id.replaceAll(/[./]/g, "")}`,
    objectKind: "entry",
    label: id,
    base: null,
    proposed,
    baseFingerprint: "absent",
  };
}

export function proposalOf(
  objects: ProposedObject[],
  more: Partial<ProposedChangeSet> = {},
): ProposedChangeSet {
  return {
    changesetUid: `pv2-${randomUUID()}`,
    author: "somebody",
    authorRole: "editor",
    intent: "A change",
    timestamp: "2026-05-01T10:00:00.000Z",
    protocolVersion: 2,
    objects,
    ...more,
  };
}

export interface ProposedFile {
  declared: ProposalBinary;
  bytes: Buffer;
  reference: string;
}

/** Enough of a PNG for its signature, whatever it is called. */
export function proposedFile(
  filename: string,
  content: string,
  kind: ProposalBinary["kind"] = "image",
): ProposedFile {
  const bytes = Buffer.from(filename.endsWith(".svg") ? content : `\x89PNG\r\n\x1a\n${content}`, "latin1");
  const binaryId = randomUUID();
  const declared = { binaryId, kind, filename, byteSize: bytes.length, sha256: sha256OfBytes(bytes) };
  return { declared, bytes, reference: `wr-binary:${binaryId}` };
}
