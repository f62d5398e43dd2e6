/*
 * Runs one move of a folder for two desks, that of the world alone and that of an account in it,
 * where the new folder already has drafts. The old drafts must survive the collision without
 * replacing the newer ones.
 */
import { expect, test } from "vitest";

import { changeDraft, moveProposal, settleInterruptedSend } from "./draft-store.ts";
import { keepProposal, loadKeptProposal, proposalKept } from "./kept-proposals.ts";
import { EMPTY_DRAFT } from "./proposal-draft.ts";

const [OLD, FRESH] = ["/old", "/fresh"];
/**
 * The copy matters: `keepProposal` removes the desk when it is handed the `EMPTY_DRAFT` object
 * itself.
 */
const about = (intent: string) => ({ ...EMPTY_DRAFT, intent });
const intentOn = async (desk: string) => (await loadKeptProposal(desk)).intent;

test("what was begun in the old folder of a world waits until the one in its new folder is done with", async () => {
  for (const writer of ["", "\0bram"])
    for (const folder of [OLD, FRESH]) await keepProposal(folder + writer, about(`${folder} ${writer}`));
  await moveProposal(OLD, FRESH, { mayComeBack: false });
  await proposalKept(OLD);
  for (const writer of ["", "\0bram"]) {
    expect(await intentOn(OLD + writer)).toBe("");
    expect(await intentOn(FRESH + writer)).toBe(`/fresh ${writer}`);
  }

  // The desk is still taken, so this call must change nothing.
  await settleInterruptedSend(FRESH);
  expect(await intentOn(FRESH)).toBe("/fresh ");
  changeDraft(FRESH, () => EMPTY_DRAFT);
  await settleInterruptedSend(FRESH);
  expect(await intentOn(FRESH)).toBe("/old ");
  changeDraft(FRESH, () => EMPTY_DRAFT);
  await settleInterruptedSend(FRESH);
  await proposalKept(FRESH);
  // Bram's is not for others.
  expect(await intentOn(FRESH)).toBe("");
});
