/** The one making of an envelope, with a network or without. It reads the world and writes nothing into it. */
import { referencedBinaryIds } from "../../../common/collab/proposal-files.ts";
import type { ProposalBinary } from "../../../common/collab/proposals.ts";
import type { NotSubmitted, ProposalSubmissionRequest } from "../../../common/collab/submission.ts";
import { loadAllEntries } from "../../formats/entry-file-format.ts";
import { buildSchemaFolderMaps } from "../../schemas/schema-folder-maps.ts";
import { currentWorldEpoch } from "../../world/world-lease.ts";
import { createBindingsFor, createBindingsPathIn } from "../outbox/create-bindings.ts";
import type { SessionScope } from "../session/session-authority.ts";
import { entriesMadeHere } from "./own-entries.ts";
import {
  assertsNoBoundFields,
  buildChangeSet,
  notSubmitted,
  type OutgoingChangeSet,
} from "./proposal-builder.ts";
import { bindStagedBinaries, stagedBinaryFor, stagingDirIn } from "./staged-files.ts";

export interface ProposalPlace {
  /**
   * The world's folder, from which schemas, entries and history are read.
   */
  root: string;
  /** Read before any waiting began. */
  epochBefore: number;
  /**
   * Staged files and create bindings are looked up for this world and account alone.
   */
  scope: SessionScope;
  nowMs: number;
  dataFolder: string;
}

export async function prepareProposalEnvelope(
  request: ProposalSubmissionRequest,
  { root, epochBefore, scope, nowMs, dataFolder }: ProposalPlace,
): Promise<OutgoingChangeSet | NotSubmitted> {
  const { folderToType } = await buildSchemaFolderMaps(root);
  const wantedTypes = new Set(request.entries.map(({ entryType }) => entryType));
  // Only the folders of the types asked for are loaded, while `knownTypes` below gets every type,
  // so that an unknown one can be told apart.
  const wantedFolders = Object.entries(folderToType).filter(([, type]) => wantedTypes.has(type));
  const stagingDir = stagingDirIn(dataFolder);
  const staged = new Map<string, ProposalBinary>();
  // A file that is not found is merely left out here; `buildChangeSet` then refuses with
  // `binary-not-staged` if the proposal still refers to it.
  for (const id of referencedBinaryIds(request.entries)) {
    const file = await stagedBinaryFor(stagingDir, scope, id);
    if (file) staged.set(id, file);
  }

  // The builder reads nothing itself, so everything it needs is awaited here first.
  const changeSet = buildChangeSet(request, {
    timestamp: new Date(nowMs).toISOString(),
    onDisk: await loadAllEntries(root, Object.fromEntries(wantedFolders)),
    knownTypes: new Set(Object.values(folderToType)),
    bindings: await createBindingsFor(createBindingsPathIn(dataFolder), scope),
    staged,
    madeHere: await entriesMadeHere(root),
  });
  // A refusal ends here, before any copy is tied to a proposal.
  if ("outcome" in changeSet) return changeSet;
  const fileIds = changeSet.binaries?.map(({ binaryId }) => binaryId) ?? [];
  // Can only come after building, which makes the `changesetUid`. Preparing the same request again
  // gives another uid and ties the files to that one too.
  if (!(await bindStagedBinaries(stagingDir, scope, changeSet.changesetUid, fileIds))) {
    return notSubmitted("binary-not-staged", "Tavro could not tie an attached file to this proposal");
  }
  // The epoch, because a switch to another world and back leaves the folder the same.
  if (currentWorldEpoch() !== epochBefore) {
    // The comparison comes after the last `await`, so it covers all the reading and tying above.
    const reason = "the world changed while Tavro was preparing this proposal, so nothing was sent";
    return notSubmitted("world-changed", reason);
  }
  // Looks at the envelope's own top-level fields, where the mere presence of a name is enough to
  // refuse, even with an undefined value.
  return assertsNoBoundFields(changeSet)
    ? changeSet
    : notSubmitted(
        "refused-locally",
        "Tavro refused to send a proposal that asserted its own author, role or world",
      );
}
