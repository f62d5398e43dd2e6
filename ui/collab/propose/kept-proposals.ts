/**
 * The proposal that is being written, one for each world, in a database of the page's. The window's storage reaches the
 * disk many seconds later: after a crash it would lack the last sentences, or offer for sending what had left already.
 */
import { createKeyedQueue } from "../../../common/keyed-queue.ts";
import { isMapping, isText } from "../../../common/unknown-values.ts";
import { createMemoryDraftDatabase, openPageDatabase } from "../../store/draft-database.ts";
import { tellUnreadable } from "../../store/kept-drafts.ts";
import { readStored, store } from "../window-storage.ts";
import { EMPTY_DRAFT, type ProposalDraft } from "./proposal-draft.ts";

// A test's page has no database.
const database =
  typeof indexedDB === "undefined"
    ? createMemoryDraftDatabase<ProposalDraft>()
    : openPageDatabase<ProposalDraft>("tavro-proposals");

const writes = createKeyedQueue();
const newest = new Map<string, ProposalDraft>();

/** Where earlier versions kept it. */
const olderKeyOf = (world: string) => `halvek.collab.proposal-draft:${world}`;

/** Whether the disk holds it now; undefined when a newer draft has taken its turn. */
export function keepProposal(world: string, draft: ProposalDraft): Promise<boolean | undefined> {
  newest.set(world, draft);
  return writes.run(world, async () => {
    if (newest.get(world) !== draft) return undefined;
    try {
      await (draft === EMPTY_DRAFT ? database.remove(world) : database.write(world, draft));
      store(olderKeyOf(world), null);
      return true;
    } catch (error) {
      console.warn("[propose-change] the draft could not be kept:", error);
      return false;
    }
  });
}

/** Resolves when everything that was handed over has had its turn. */
export function proposalKept(world: string): Promise<void> {
  return writes.settled(world);
}

export async function loadKeptProposal(world: string): Promise<ProposalDraft> {
  const kept = await database.read(world).catch(tellUnreadable);
  return [kept, readStored(olderKeyOf(world))].find(isDraft) ?? EMPTY_DRAFT;
}

function isDraft(value: unknown): value is ProposalDraft {
  const isEntry = (entry: unknown) =>
    isMapping(entry) &&
    isText(entry["entryType"]) &&
    isText(entry["entryId"]) &&
    isMapping(entry["fields"]) &&
    Array.isArray(entry["attachments"]);
  return (
    isMapping(value) &&
    isText(value["intent"]) &&
    Array.isArray(value["entries"]) &&
    value["entries"].every(isEntry)
  );
}
