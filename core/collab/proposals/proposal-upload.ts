/** Every send of a proposal, the first and each later one: its files one by one, and then the envelope. */
import type { ProposalBinary } from "../../../common/collab/proposals.ts";
import type { HostedSubmitOutcome } from "../../../common/collab/submission.ts";
import { isMapping, textsOf } from "../../../common/unknown-values.ts";
import { callVodezizEviz, WHILE_IT_FLOWS } from "../session/service-call.ts";
import {
  errorCodeOf,
  type HostedClientConfig,
  isDecisionStatus,
  PROPOSALS_ROUTE,
  type Refused,
  submitHostedProposal,
  unanswered,
  type Unreachable,
  unreachable,
} from "./proposal-routes.ts";
import { readStagedBinaryBytes } from "./staged-files.ts";

export interface ProposalSendConfig extends HostedClientConfig {
  stagingDir: string;
}

/** Our own copy of a file is gone or changed, so no later try could send this proposal as it was sealed. */
type Unsendable = { outcome: "unsendable"; reason: string };
export type ProposalUploadOutcome =
  | { outcome: "uploaded"; count: number }
  | Unsendable
  | Refused
  | Unreachable;
export type ProposalSendOutcome = HostedSubmitOutcome | Unsendable;

/** As the envelope states them. It is the staged copy that gets proved, against just these values. */
export function declaredBinariesOf(changeSet: unknown): ProposalBinary[] {
  const declared = isMapping(changeSet) && changeSet["binaries"];
  // Entries that are no objects are dropped, but the fields of the rest stay unchecked despite the
  // cast. The staged copy is compared with them before it is sent.
  return Array.isArray(declared) ? (declared as ProposalBinary[]).filter(isMapping) : [];
}

/**
 * The envelope goes only after every file is up. Any other upload outcome is handed back as it is,
 * and nothing is submitted.
 */
export async function sendProposalWithFiles(
  worldUid: string,
  changeSet: unknown,
  config: ProposalSendConfig,
): Promise<ProposalSendOutcome> {
  const upload = await uploadDeclaredBinaries(worldUid, changeSet, config);
  return upload.outcome === "uploaded" ? submitHostedProposal(worldUid, changeSet, config) : upload;
}

export async function uploadDeclaredBinaries(
  worldUid: string,
  changeSet: unknown,
  { endpoint, accessToken, stagingDir }: ProposalSendConfig,
): Promise<ProposalUploadOutcome> {
  const declared = declaredBinariesOf(changeSet);
  // Without files the empty world is let through here, because submitHostedProposal makes the same
  // check itself.
  if (declared.length > 0 && worldUid === "") return unreachable("no collaboration world to send files to");
  // The first file that fails ends the send. Nothing records which files went up, so the next try
  // starts again with the first.
  for (const file of declared) {
    const copy = await readStagedBinaryBytes(stagingDir, file);
    // Kept apart from "unreachable", since waiting cannot bring the copy back.
    if (!copy.ok) return { outcome: "unsendable", reason: copy.reason };
    const { binaryId, kind, filename, byteSize, sha256 } = file;
    const query = new URLSearchParams({
      world: worldUid,
      changeset: textsOf(changeSet, "changesetUid").changesetUid,
      binary: binaryId,
      kind,
      filename,
      size: String(byteSize),
      sha256,
    });
    const answer = await callVodezizEviz({
      endpoint,
      method: "PUT",
      path: `${PROPOSALS_ROUTE}/binary?${query.toString()}`,
      bearer: accessToken,
      headers: { "content-type": "application/octet-stream" },
      body: copy.bytes,
      ...WHILE_IT_FLOWS,
    });
    if (answer.kind !== "answer") return unanswered(answer, WHILE_IT_FLOWS.silenceMs);
    const { status, body } = answer;
    // Checked before the status: a 200 whose body could not be read does not prove that the file
    // was stored.
    if (body === undefined) return unreachable(`unreadable answer to a file upload (${status})`);
    if (status === 200 || status === 201) continue;
    const code = errorCodeOf(body);
    // A refusal is final, so it takes both a code and a deciding status. A 401 with a code stays
    // unreachable, and so does a 400 without one, whereas unsuccessful() would call that 400 a
    // malformed refusal.
    return code !== null && isDecisionStatus(status)
      ? { outcome: "refused", code, reason: `the Vodeziz’ Eviz refused ${filename} (${status})` }
      : unreachable(
          `the Vodeziz’ Eviz could not take ${filename} (${status})${code === null ? "" : `: ${code}`}`,
        );
  }
  // With no files declared the count is 0, no request was made, and the envelope may follow at
  // once.
  return { outcome: "uploaded", count: declared.length };
}
