/**
 * The proposal that is being written, one for each world and account. It is kept at every key, so it outlives another screen,
 * another world and a restart. Work that ends after the world has changed still lands in the draft that began it.
 */
import { useEffect } from "react";
import { create } from "zustand";

import { createKeyedQueue } from "../../../common/keyed-queue.ts";
import type { ProposalBinaryKind } from "../../../common/collab/proposals.ts";
import type { EarlierEdit, ProposalSubmissionOutcome } from "../../../common/collab/submission.ts";
import { isFilledText, messageOf } from "../../../common/unknown-values.ts";
import { useAccountStore } from "../../account/account-store.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { type LoadedEntry, toLoadedEntry } from "../../store/loaded-entry.ts";
import { tellUnreadable } from "../../store/kept-drafts.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { currentWriter } from "./current-writer.ts";
import { withEarlierEdits } from "./earlier-edits.ts";
import { answerToInterruptedSend } from "./interrupted-send.ts";
import {
  deskKeyOf,
  keepProposal,
  loadKeptProposal,
  moveProposalsOfOthers,
  proposalKept,
  putBeside,
  takeFromBeside,
  worldOfDesk,
  writerOfDesk,
} from "./kept-proposals.ts";
import { loadOutboxListing } from "./outbox-listing.ts";
import {
  changedFieldsOf,
  EMPTY_DRAFT,
  isBegun,
  type ProposalDraft,
  proposalProblem,
  requestOf,
  rowOnDisk,
  withEntryChanged,
  withFileAttached,
  withNewFilesNamed,
  withOwnersIdentities,
} from "./proposal-draft.ts";
import { rememberSentChange } from "./sent-changes.ts";
import { readSubmitAnswer } from "./submit-answers.ts";
import { uidOfRow } from "./uid-of-row.ts";

export interface Desk {
  draft: ProposalDraft;
  /** Of earlier proposals about the entries of the draft, as last asked. */
  earlier: readonly EarlierEdit[];
  /** See `EarlierProposals`. */
  waitingAsNew: readonly string[];
  /** False when the disk would not take the draft. */
  isKept: boolean;
  problem: string | null;
  isSending: boolean;
  answer: ProposalSubmissionOutcome | null;
}

/** See `deskKeyOf`. */
const useDesks = create<Readonly<Record<string, Desk>>>(() => ({}));

const LOOK_AGAIN_MS = 500;
const UNOPENED: Desk = {
  draft: EMPTY_DRAFT,
  earlier: [],
  waitingAsNew: [],
  isKept: true,
  problem: null,
  isSending: false,
  answer: null,
};

const worldEntries = () => useWorldStore.getState().entries;
const deskOf = (key: string): Desk => useDesks.getState()[key] ?? UNOPENED;

const opening = new Map<string, Promise<void>>();

/** Nothing is changed on a desk before its kept draft lies there. */
function openDesk(key: string): Promise<void> {
  const opened =
    opening.get(key) ??
    loadKeptProposal(key).then((draft) => useDesks.setState({ [key]: { ...UNOPENED, draft } }));
  opening.set(key, opened);
  return opened;
}

function update(key: string, patch: Partial<Desk>): void {
  const show = (changed: Partial<Desk>) => useDesks.setState({ [key]: { ...deskOf(key), ...changed } });
  show(patch);
  if (!patch.draft) return;
  void keepProposal(key, patch.draft).then((isKept) => {
    if (isKept !== undefined && isKept !== deskOf(key).isKept) show({ isKept });
  });
}

export function useDesk(world: string): Desk {
  useAccountStore(currentWriter);
  const key = deskKeyOf(world);
  useEffect(() => void takeUpWaiting(key), [key]);
  return useDesks((desks) => desks[key]) ?? UNOPENED;
}

export function changeDraft(world: string, change: (draft: ProposalDraft) => ProposalDraft): void {
  changeDesk(deskKeyOf(world), change);
}

function changeDesk(key: string, change: (draft: ProposalDraft) => ProposalDraft): void {
  function apply(): void {
    const { draft } = deskOf(key);
    const { copiedTo, ...inNoCopy } = draft;
    update(key, { draft: change(copiedTo ? inNoCopy : draft), problem: null, answer: null });
  }
  if (key in useDesks.getState()) apply();
  else void openDesk(key).then(apply);
}

const takingUp = createKeyedQueue();

/**
 * What was written while nobody was signed in belongs to whoever signs in next. That, and what came from another folder,
 * waits until the desk is free. It is laid there when a screen opens, and not right after sending: a second press on Send
 * would send it.
 */
function takeUpWaiting(key: string): Promise<void> {
  return takingUp
    .run(worldOfDesk(key), async () => {
      const ownerless = worldOfDesk(key);
      await openDesk(ownerless);
      const { draft, isSending } = deskOf(ownerless);
      if (key !== ownerless && isBegun(draft) && !isSending) {
        await putBeside(key, draft);
        update(ownerless, { draft: EMPTY_DRAFT, problem: null, answer: null });
      }
      await openDesk(key);
      if (!isBegun(deskOf(key).draft)) await takeFromBeside(key, (waiting) => takeUp(key, waiting));
    })
    .catch(tellUnreadable);
}

export const ANOTHER_IS_BEGUN = "You are writing another proposal. Send it or empty it first.";

/** Puts a proposal that came back on the desk. Answers whether the disk has it; null when another one lies there. */
export function takeUpProposal(world: string, returned: ProposalDraft): Promise<boolean | null> {
  return takeUp(deskKeyOf(world), returned);
}

async function takeUp(key: string, returned: ProposalDraft): Promise<boolean | null> {
  await openDesk(key);
  const { draft, isSending } = deskOf(key);
  if (isSending || isBegun(draft)) return null;
  update(key, { draft: returned, problem: null, answer: null });
  return (await keepProposal(key, returned)) === true;
}

/** The world lies in another folder now. What is being written for it goes along. */
export async function moveProposal(
  fromWorld: string,
  toWorld: string,
  { mayComeBack }: { mayComeBack: boolean },
): Promise<void> {
  await moveProposalsOfOthers(fromWorld, toWorld, { mayComeBack });
  const key = deskKeyOf(fromWorld);
  await openDesk(key);
  const { draft, isSending } = deskOf(key);
  if (draft === EMPTY_DRAFT || draft.copiedTo === toWorld || isSending) return;
  const isThere = await takeUpProposal(toWorld, draft);
  if (isThere === null) await putBeside(deskKeyOf(toWorld), draft);
  if (isThere !== false) update(key, { draft: mayComeBack ? { ...draft, copiedTo: toWorld } : EMPTY_DRAFT });
}

/** The identities by which the draft's entries were proposed before. */
export function uidsInDraft({ entries }: ProposalDraft, world: readonly LoadedEntry[]): string[] {
  return entries.flatMap((entry) => {
    const row = rowOnDisk(entry, world);
    return (row ? uidOfRow(row) : entry.objectUid) ?? [];
  });
}

/** The owner decides at any time, and a copy that they give may bring entries under other identities. */
export async function lookAtEarlierProposals(world: string): Promise<readonly EarlierEdit[]> {
  const key = deskKeyOf(world);
  await openDesk(key);
  const uids = uidsInDraft(deskOf(key).draft, worldEntries());
  if (uids.length === 0) return [];
  const found = await bridge()
    .earlierProposals(uids)
    .catch((error: unknown) => console.warn("[propose-change] earlierProposals failed:", error));
  const { draft, earlier } = deskOf(key);
  if (!found || useWorldStore.getState().path !== world || deskKeyOf(world) !== key) return earlier;
  const followed = withOwnersIdentities(draft, found.ownersUids, worldEntries());
  const { edits, waitingAsNew } = found;
  update(key, { earlier: edits, waitingAsNew, ...(followed !== draft && { draft: followed }) });
  return edits;
}

export async function attachFileToDraft(
  world: string,
  entryKey: string,
  kind: ProposalBinaryKind,
): Promise<void> {
  const key = deskKeyOf(world);
  update(key, { problem: null });
  const entries = worldEntries();
  const staged = await bridge()
    .stageProposalBinary(kind)
    .catch((error: unknown) => console.warn("[propose-change] stageProposalBinary failed:", error));
  if (!staged) return update(key, { problem: "Tavro could not attach that file. Try attaching it again." });
  if (!staged.ok) {
    if (staged.code !== "cancelled")
      update(key, { problem: `That file was not attached: ${staged.reason}.` });
    return;
  }
  const file = {
    binaryId: staged.binaryId,
    kind: staged.kind,
    filename: staged.filename,
    byteSize: staged.byteSize,
  };
  changeDesk(key, (draft) =>
    withEntryChanged(draft, entryKey, (entry) => {
      const row = rowOnDisk(entry, entries);
      return withFileAttached(entry, row && withEarlierEdits(row, deskOf(key).earlier).authors, file);
    }),
  );
}

export async function submitDraft(world: string): Promise<void> {
  const key = deskKeyOf(world);
  await openDesk(key);
  const { draft: written, isSending } = deskOf(key);
  if (isSending) return;
  const problem = proposalProblem(written);
  if (problem) return update(key, { problem });
  const named = withNewFilesNamed(written, worldEntries());
  const sendingSince = new Date().toISOString();
  update(key, { draft: { ...named, sendingSince }, problem: null, answer: null, isSending: true });
  // A crash from here on must find the mark.
  await proposalKept(key);
  // What is sent, and what it is said to go on from, are both worked out from this answer.
  const earlier = await lookAtEarlierProposals(world);
  const { draft } = deskOf(key);
  const rows = await entriesAsOnDisk(draft);
  if (useWorldStore.getState().path !== world) {
    const reason = "another world was opened before it could leave";
    return finishSend(key, { outcome: "not-submitted", code: "world-changed", reason });
  }
  if (deskKeyOf(world) !== key) {
    const reason = "another account signed in before it could leave";
    return finishSend(key, { outcome: "not-submitted", code: "account-changed", reason });
  }
  const gone = draft.entries.find((entry) => !entry.create && !rowOnDisk(entry, rows));
  if (gone) {
    // Another entry may have its name by now, and would be proposed for emptying.
    const reason = `your copy of the world does not have the entry ${gone.entryId}, or cannot read its file; ask the owner for a copy that has it, or take the entry out of the proposal to send the rest`;
    return finishSend(key, { outcome: "not-submitted", code: "unknown-entry", reason });
  }
  const answer = await bridge()
    .submitProposal(requestOf(draft, rows, earlier))
    .then(readSubmitAnswer, (error: unknown): ProposalSubmissionOutcome => {
      console.warn("[propose-change] submitProposal failed:", error);
      return { outcome: "not-submitted", code: "failed", reason: messageOf(error) };
    });
  finishSend(key, answer);
}

/** Another program may have written them since the world was read, and an old row would propose to undo that. */
function entriesAsOnDisk({ entries }: ProposalDraft): Promise<LoadedEntry[]> {
  const world = worldEntries();
  const rows = entries.flatMap((entry) => rowOnDisk(entry, world) ?? []);
  return Promise.all(
    rows.map(async (row) => {
      // What can no longer be read, the core refuses with a sentence of its own.
      const read = await bridge()
        .loadEntry(row.relativePath)
        .catch(() => null);
      return read ? toLoadedEntry(read) : row;
    }),
  );
}

/** After a restart or a reload of the page: a draft whose send had reached the outbox must not be offered for sending a second time. */
export async function settleInterruptedSend(world: string): Promise<void> {
  const key = deskKeyOf(world);
  await takeUpWaiting(key);
  const { draft, isSending } = deskOf(key);
  const { sendingSince, intent } = draft;
  if (sendingSince === undefined || isSending) return;
  update(key, { isSending: true });
  for (;;) {
    const answer = answerToInterruptedSend({ intent, sendingSince }, await loadOutboxListing());
    if (answer) return finishSend(key, answer);
    await new Promise((done) => setTimeout(done, LOOK_AGAIN_MS));
  }
}

function finishSend(key: string, answer: ProposalSubmissionOutcome): void {
  const { sendingSince = "", ...draft } = deskOf(key).draft;
  if (!("changesetUid" in answer)) return update(key, { draft, answer, isSending: false });
  rememberSentChange({
    changesetUid: answer.changesetUid,
    intent: draft.intent,
    world: worldOfDesk(key),
    writer: writerOfDesk(key),
    sentAt: sendingSince,
    entryCount: draft.entries.length,
    changedFields: changedFieldsOf(draft, worldEntries()),
    newEntries: draft.entries
      .filter((entry) => entry.create)
      .map(({ entryType, entryId, fields: { name } }) => ({
        entryType,
        entryId,
        name: isFilledText(name) ? name : entryId,
      })),
  });
  update(key, { draft: EMPTY_DRAFT, answer, isSending: false });
}
