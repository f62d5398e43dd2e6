// How the files of an accepted proposal come into the world: as an asset that it holds already, as a lost one that is
// back, or as a new one. This plans and rewrites; the files land with their entries, in the caller's one intent.

import type { LandedProposalFile } from "../../../common/collab/change-review.ts";
import { referencedBinaryIds } from "../../../common/collab/proposal-files.ts";
import {
  type ObjectState,
  PROPOSAL_BINARY_REF_PREFIX,
  type ProposalBinary,
} from "../../../common/collab/proposals.ts";
import { ABSENT } from "../../../common/persistence.ts";
import { isMapping, isText } from "../../../common/unknown-values.ts";
import { hashFileContent } from "../../disk/file-content-hash.ts";
import { generateObjectUid } from "../../disk/object-uid.ts";
import { importedFileName } from "../../entries/assets/asset-file-names.ts";
import { contentAt, freeDestination, readRegister } from "../../entries/assets/asset-import.ts";
import type { AssetManifestChange } from "../../formats/asset-manifest.ts";
import type { CrossFamilyMember } from "../../saving/cross-family-types.ts";
import { nothingWritten, type Refusal } from "./acceptance-types.ts";

export const PROPOSAL_ASSET_SUBFOLDER = "collaboration";

/** A copy on this computer that is said to hold the declared bytes. */
export type ReviewCopy = { ok: true; path: string } | { ok: false; reason: string };

export interface ProposalFilePlan {
  ok: true;
  /** One for each new copy, then the register's. */
  members: CrossFamilyMember[];
  /** One for each declared file. */
  landed: LandedProposalFile[];
}

export function proposalReferencesIn(contents: readonly ObjectState[]): Set<string> {
  return referencedBinaryIds(contents.map(({ frontmatter, body }) => [frontmatter, body]));
}

/** The caller holds the world's lock and the register's. `offset` is the place of the first member in its intent. */
export async function planProposalBinaries(
  root: string,
  declared: readonly ProposalBinary[],
  provide: (file: ProposalBinary) => Promise<ReviewCopy>,
  offset: number,
): Promise<ProposalFilePlan | Refusal> {
  const register = await readRegister(root);
  if ("status" in register) return nothingWritten(register.status, register.error);
  if (register.notice !== undefined) {
    return nothingWritten(
      "asset-manifest-invalid",
      "this world’s asset manifest is damaged, so the proposed files cannot be registered. Repair it, then accept again",
    );
  }

  const members: CrossFamilyMember[] = [];
  const changes: AssetManifestChange[] = [];
  const landed: LandedProposalFile[] = [];
  const byContent = new Map<string, LandedProposalFile>();
  for (const file of declared) {
    const { binaryId, kind, filename, byteSize, sha256 } = file;
    const twin = byContent.get(`${kind} ${sha256}`);
    if (twin) {
      landed.push({ ...twin, binaryId, deduplicated: true });
      continue;
    }
    const place = (relativePath: string, assetUid: string, deduplicated: boolean) => {
      landed.push({ binaryId, relativePath, assetUid, deduplicated });
      byContent.set(`${kind} ${sha256}`, landed.at(-1)!);
    };
    const copy = await provenCopy(file, provide);
    if (!copy.ok) return copy;

    const known = register.rows.find((row) => row.sha256 === sha256 && row.kind === kind);
    const knownFile = known && (await contentAt(root, known.path));
    if (known && knownFile?.state === "present" && knownFile.hash === sha256) {
      place(known.path, known.asset_uid, true);
      continue;
    }

    const name = importedFileName({ lane: kind, sourcePath: filename }, sha256);
    const folder = `${kind === "image" ? "images" : "attachments"}/${PROPOSAL_ASSET_SUBFOLDER}`;
    const taken = [...register.rows, ...landed.map(({ relativePath }) => ({ path: relativePath }))];
    const path = await freeDestination(root, folder, name, taken);
    if (path === null) return nothingWritten("target-exists", `no free file name could be found for ${name}`);

    const lost = knownFile?.state === "absent" ? known : undefined;
    const assetUid = lost?.asset_uid ?? generateObjectUid();
    place(path, assetUid, false);
    members.push({
      family: "opaque",
      relativePath: path,
      sourcePath: copy.path,
      contentHash: sha256,
      size: byteSize,
      media: kind,
      expected: ABSENT,
      derivation: "authored",
    });
    changes.push(
      lost
        ? { op: "relocate", assetUid, fromPath: lost.path, toPath: path }
        : {
            op: "add",
            record: { asset_uid: assetUid, sha256, path, kind, imported_at: new Date().toISOString() },
          },
    );
  }
  if (changes.length > 0) {
    members.push({
      family: "asset-manifest",
      changes,
      expected: register.token,
      derivation: "generated",
      causedByIndex: offset,
    });
  }
  return { ok: true, members, landed };
}

async function provenCopy(
  file: ProposalBinary,
  provide: (file: ProposalBinary) => Promise<ReviewCopy>,
): Promise<{ ok: true; path: string } | Refusal> {
  const copy = await provide(file);
  if (!copy.ok) {
    return nothingWritten(
      "binary-unavailable",
      `${file.filename} could not be fetched for review (${copy.reason})`,
    );
  }
  const content = await hashFileContent(copy.path);
  return content.state === "present" && content.hash === file.sha256 && content.size === file.byteSize
    ? copy
    : nothingWritten(
        "binary-mismatch",
        `${file.filename} is not the file the proposal declared, so nothing was accepted`,
      );
}

// ---- Rewriting ---------------------------------------------------------------------------------------------

const REFERENCE = new RegExp(`${PROPOSAL_BINARY_REF_PREFIX}[0-9a-f-]{36}`, "g");

/** Every reference becomes its file's path, and a picture's record gains its identity, as after an import. */
export function rewriteProposalReferences(
  content: ObjectState,
  landed: readonly LandedProposalFile[],
): ObjectState {
  const byReference = new Map(landed.map((file) => [PROPOSAL_BINARY_REF_PREFIX + file.binaryId, file]));
  const rewrite = (text: string) =>
    text.replace(REFERENCE, (reference) => byReference.get(reference)?.relativePath ?? reference);
  const frontmatter = withTextsRewritten(content.frontmatter, rewrite, (record) => {
    const file = isText(record["path"]) ? byReference.get(record["path"]) : undefined;
    return file && !Object.hasOwn(record, "asset_uid") ? { asset_uid: file.assetUid } : {};
  });
  return { frontmatter, body: rewrite(content.body) };
}

/** A copy, made without recursion so that no nesting is too deep. `extend` answers the members that a record gains. */
function withTextsRewritten(
  record: Record<string, unknown>,
  rewrite: (text: string) => string,
  extend: (original: Record<string, unknown>) => Record<string, unknown>,
): Record<string, unknown> {
  const waiting: Record<string, unknown>[] = [];
  const copyOf = (value: unknown): unknown => {
    if (typeof value === "string") return rewrite(value);
    if (!Array.isArray(value) && !isMapping(value)) return value;
    // Spread, so that a member named `__proto__` is the copy's own before anything is assigned to it.
    const copy = Array.isArray(value) ? [...(value as unknown[])] : { ...value, ...extend(value) };
    waiting.push(copy as Record<string, unknown>);
    return copy;
  };
  const whole = copyOf(record) as Record<string, unknown>;
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    for (const [key, member] of Object.entries(next)) next[key] = copyOf(member);
  }
  return whole;
}
