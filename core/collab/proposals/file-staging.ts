/** Attaching a file to a proposal: it is read once, bounded and tested, and only its name and bytes are kept. */
import { randomUUID } from "node:crypto";
import { constants, type FileHandle, lstat, open } from "node:fs/promises";

import {
  MAX_FILE_NAME_CHARS,
  proposalBinaryFilenameProblem,
  proposalBinaryReference,
} from "../../../common/collab/proposal-files.ts";
import { MAX_PROPOSAL_BINARY_BYTES, type ProposalBinaryKind } from "../../../common/collab/proposals.ts";
import type { StagingAnswer, StagingRefusal } from "../../../common/collab/submission.ts";
import { readLocalAccountId } from "../../account/sessions.ts";
import { byteSha256Hex } from "../../formats/canonical-hash.ts";
import type { SessionScope } from "../session/session-authority.ts";
import { openWorldUid } from "../session/world-uid.ts";
import { stagedImageContentProblem } from "./picture-signatures.ts";
import { keepStagedBinary, stagingDirIn } from "./staged-files.ts";

const CHUNK_BYTES = 1024 * 1024;
/**
 * Counts the dot, so at most 11 characters may follow it.
 */
const MAX_EXTENSION_CHARS = 12;

const refused = (code: StagingRefusal["code"], reason: string): StagingRefusal => ({
  ok: false,
  code,
  reason,
});
const TOO_LARGE = refused("too-large", "a proposed file may be at most 25 MB");
const UNREADABLE = refused("unreadable", "Tavro could not read that file");

/** Needs no network. The account is not verified here; every send is. */
export async function stageProposalBinaryForOpenWorld(
  dataFolder: string,
  sourcePath: string,
  kind: ProposalBinaryKind,
): Promise<StagingAnswer> {
  const worldUid = await openWorldUid();
  if (!worldUid) return refused("no-world", "no shared world is open to attach a file to");
  // A failure to read the account counts as being signed out.
  const accountId = await readLocalAccountId().catch(() => null);
  if (!accountId) return refused("signed-out", "no account is signed in");
  return stageProposalBinary(stagingDirIn(dataFolder), { worldUid, accountId }, sourcePath, kind, Date.now());
}

/** `sourcePath` must come from the core's own file dialog. */
export async function stageProposalBinary(
  dir: string,
  { worldUid, accountId }: SessionScope,
  sourcePath: string,
  kind: ProposalBinaryKind,
  nowMs: number,
): Promise<StagingAnswer> {
  // The name is judged before the file is touched. Of the path, only this cleaned name goes into
  // the record.
  const filename = displayNameFor(sourcePath);
  const nameProblem = proposalBinaryFilenameProblem(filename, kind);
  if (nameProblem) return refused("bad-name", nameProblem);
  // Catches what `lstat`, `stat` or a read throws. A failed `open` is already answered inside as
  // `not-a-file`.
  const bytes = await readChosenFile(sourcePath).catch(() => UNREADABLE);
  if (!Buffer.isBuffer(bytes)) return bytes;
  if (bytes.length === 0) return refused("empty", "that file is empty");
  const pictureProblem = kind === "image" && stagedImageContentProblem(bytes, filename);
  if (pictureProblem) return refused("not-a-picture", pictureProblem);

  const file = { binaryId: randomUUID(), kind, filename, byteSize: bytes.length };
  // Hashes the bytes in memory, the same that are kept, so a later change to the chosen file does
  // not matter.
  const sha256 = byteSha256Hex(bytes);
  try {
    // `changesets` starts empty because no proposal refers to the copy yet;
    // `prepareProposalEnvelope` ties it to one later.
    await keepStagedBinary(
      dir,
      { ...file, sha256, worldUid, accountId, stagedAtMs: nowMs, changesets: [] },
      bytes,
    );
  } catch (error) {
    console.error("[proposal-binary] could not keep a copy:", error);
    return refused("write-failed", "Tavro could not keep a copy of that file");
  }
  return { ok: true, ...file, reference: proposalBinaryReference(file.binaryId) };
}

export function displayNameFor(sourcePath: string): string {
  const name = (sourcePath.split(/[/\\]/).at(-1) ?? "")
    // oxlint-disable-next-line no-control-regex -- these are the very characters that a name may not hold
    .replaceAll(/[\u0000-\u001f\u007f]/g, "")
    .replaceAll(/\.{2,}/g, ".")
    .replace(/^\./, "");
  if (name.length <= MAX_FILE_NAME_CHARS) return name || "file";
  const dot = name.lastIndexOf(".");
  // Shortening keeps a short extension, since the name decides which picture format is expected.
  // With 300 letters and `.png` the dot is at 300 and the extension has 304 - 300 = 4 characters,
  // so 196 letters stay under a limit of 200. A longer tail is cut like any other text.
  const extension = dot > 0 && name.length - dot <= MAX_EXTENSION_CHARS ? name.slice(dot) : "";
  return name.slice(0, MAX_FILE_NAME_CHARS - extension.length) + extension;
}

async function readChosenFile(path: string): Promise<Buffer | StagingRefusal> {
  // `lstat` looks at the link itself, which allows a clear answer. `O_NOFOLLOW` below makes
  // opening fail, where the platform has that flag, if a link has taken the file's place since.
  if ((await lstat(path)).isSymbolicLink()) {
    return refused("not-a-file", "that is a shortcut to another file; choose the file itself");
  }
  // Opening a named pipe would otherwise wait for somebody to write into it.
  const file = await open(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK).catch(
    () => null,
  );
  if (!file) return refused("not-a-file", "Tavro could not open that file as an ordinary file");
  try {
    // Asks the open handle and not the path, so what is tested is what is read.
    const status = await file.stat();
    if (!status.isFile()) return refused("not-a-file", "that is not an ordinary file");
    // The `await` matters: without it `finally` would close the file while it is still being read.
    return status.size > MAX_PROPOSAL_BINARY_BYTES ? TOO_LARGE : await readBounded(file);
  } finally {
    await file.close();
  }
}

/** A file that grows while it is read is refused, never cut short. */
async function readBounded(file: FileHandle): Promise<Buffer | StagingRefusal> {
  const chunks: Buffer[] = [];
  // Goes on at exactly the limit, because only a read of 0 bytes proves the end. Memory stays
  // bounded, as the total can pass the limit by no more than one chunk.
  for (let total = 0; total <= MAX_PROPOSAL_BINARY_BYTES;) {
    // Needs a new buffer each time, because `chunks` keeps views into the earlier ones.
    const { buffer, bytesRead } = await file.read(Buffer.alloc(CHUNK_BYTES));
    if (bytesRead === 0) return Buffer.concat(chunks);
    chunks.push(buffer.subarray(0, bytesRead));
    total += bytesRead;
  }
  return TOO_LARGE;
}
