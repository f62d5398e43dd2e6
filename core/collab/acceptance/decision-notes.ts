// A decision is up to three writes: the entries, the record of decisions, and the report in its queue. A note,
// `.halvek/<world uid>/collab-deciding-<uuid>.json`, stands from before the first until after the last. One that is found
// later says that the process died in between, and holds what is needed to see how far it had come.

import { randomUUID } from "node:crypto";
import { readdir, rm } from "node:fs/promises";
import path from "node:path";

import type { DecisionProvenance } from "../../../common/collab/change-review.ts";
import { hasTexts, isMapping, isText, isTextList, messageOf } from "../../../common/unknown-values.ts";
import { readStateFile, writeFileAtomically } from "../../base/state-files.ts";
import { prepareFileInWorld, resolveInsideRoot } from "../../disk/world-file-access.ts";
import { type AcceptedMember, type RefusedMember, worldRecordPath } from "../review/disposition-store.ts";

const FORMAT_VERSION = 1;
const NOTE_NAME = /^collab-deciding-[0-9a-f-]{36}\.json$/;

interface DecidedProposal {
  changesetUid: string;
  provenance: Required<DecisionProvenance>;
}

/** A new entry is the one that has no reviewed bytes. */
export interface OwnerAcceptance extends DecidedProposal {
  members: AcceptedMember[];
}

export interface OwnerRefusal extends DecidedProposal {
  members: RefusedMember[];
}

export interface NotedWrite extends AcceptedMember {
  entryType: string;
  entryId: string;
  relativePath: string;
  /** Of the values that the accepted fields are given. */
  fingerprint: string;
}

export type NotedDecision =
  | (DecidedProposal & { kind: "acceptance"; members: NotedWrite[] })
  | (OwnerRefusal & { kind: "refusal" });

export interface DecisionNote {
  write(decision: NotedDecision): Promise<void>;
  remove(): Promise<void>;
  /** Whatever is still there is now for the next listing to finish. */
  release(): void;
}

/** The notes of decisions that this process is still working on. */
const inUse = new Set<string>();

/** No trouble with a note stops a decision: without one it is merely not finished after a crash. */
export function newDecisionNote(root: string, worldUid: string): DecisionNote {
  return noteNamed(root, worldUid, `collab-deciding-${randomUUID()}.json`);
}

function noteNamed(root: string, worldUid: string, name: string): DecisionNote {
  const relativePath = worldRecordPath(worldUid, name);
  inUse.add(name);
  return {
    async write(decision) {
      const text = `${JSON.stringify({ formatVersion: FORMAT_VERSION, ...decision }, null, 2)}\n`;
      await prepareFileInWorld(root, relativePath)
        .then((file) => writeFileAtomically(file, text))
        .catch(warn);
    },
    async remove() {
      try {
        await rm(resolveInsideRoot(root, relativePath), { force: true });
      } catch (error) {
        warn(error);
      }
    },
    release: () => void inUse.delete(name),
  };
}

/** Hands over each note that nobody works on, and removes it afterwards. One that cannot be read is left alone. */
export async function forEachLeftNote(
  root: string,
  worldUid: string,
  finish: (decision: NotedDecision) => Promise<void>,
): Promise<void> {
  const names = await readdir(path.join(root, worldRecordPath(worldUid, ""))).catch(() => []);
  for (const name of names.filter((each) => NOTE_NAME.test(each))) {
    if (inUse.has(name)) continue;
    const note = noteNamed(root, worldUid, name);
    try {
      const reading = await readStateFile(
        resolveInsideRoot(root, worldRecordPath(worldUid, name)),
        parseNote,
      );
      if (reading.state !== "read") continue;
      await finish(reading.value);
      await note.remove();
    } catch (error) {
      warn(error);
    } finally {
      note.release();
    }
  }
}

function parseNote(text: string): NotedDecision | null {
  const note: unknown = JSON.parse(text);
  if (!isMapping(note) || note["formatVersion"] !== FORMAT_VERSION) return null;
  const { kind, changesetUid, provenance, members } = note;
  const isMember = kind === "acceptance" ? isNotedWrite : kind === "refusal" ? isRefusedMember : null;
  const isWhole =
    isMember !== null &&
    isText(changesetUid) &&
    hasTexts(provenance, "author", "intent", "proposedAt", "proposalAttestation") &&
    Array.isArray(members) &&
    members.every(isMember);
  return isWhole ? (note as unknown as NotedDecision) : null;
}

function isNotedWrite(member: unknown): boolean {
  return (
    hasTexts(member, "objectUid", "entryType", "entryId", "relativePath", "fingerprint") &&
    isTextList(member["appliedFields"]) &&
    isTextList(member["originalOffer"]) &&
    (member["refusedElsewhere"] === undefined || isTextList(member["refusedElsewhere"]))
  );
}

function isRefusedMember(member: unknown): boolean {
  return (
    hasTexts(member, "objectUid") &&
    isTextList(member["offeredFields"]) &&
    isTextList(member["rejectedFields"]) &&
    (member["takenFields"] === undefined || isTextList(member["takenFields"])) &&
    typeof member["wholeEntry"] === "boolean"
  );
}

function warn(error: unknown): void {
  console.warn(`[devadidov] the note of a decision could not be handled: ${messageOf(error)}`);
}
