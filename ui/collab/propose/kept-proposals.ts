/**
 * The proposal that is being written, one for each world and account, in a database of the page's. The window's storage reaches the
 * disk many seconds later: after a crash it would lack the last sentences, or offer for sending what had left already.
 */
import { createKeyedQueue } from "../../../common/keyed-queue.ts";
import { isMapping, isText } from "../../../common/unknown-values.ts";
import { createMemoryDraftDatabase, openPageDatabase } from "../../store/draft-database.ts";
import { tellUnreadable } from "../../store/kept-drafts.ts";
import { readStored, store } from "../../services/window-storage.ts";
import { currentWriter } from "./current-writer.ts";
import { EMPTY_DRAFT, type ProposalDraft } from "./proposal-draft.ts";

// A test's page has no database.
const database =
  typeof indexedDB === "undefined"
    ? createMemoryDraftDatabase<ProposalDraft>()
    : openPageDatabase<ProposalDraft>("tavro-proposals");

const writes = createKeyedQueue();
const newest = new Map<string, ProposalDraft>();

const BETWEEN = "\0";

/** Each writer has one for each world. */
export function deskKeyOf(world: string): string {
  const writer = currentWriter();
  return writer === "" ? world : world + BETWEEN + writer;
}

export function worldOfDesk(desk: string): string {
  return desk.split(BETWEEN)[0]!;
}

export function writerOfDesk(desk: string): string {
  return desk.split(BETWEEN)[1] ?? "";
}

/** Where earlier versions kept it. */
const olderKeyOf = (world: string) => `halvek.collab.proposal-draft:${world}`;

/** Whether the disk holds it now; undefined when a newer draft has taken its turn. */
export function keepProposal(desk: string, draft: ProposalDraft): Promise<boolean | undefined> {
  newest.set(desk, draft);
  return writes.run(desk, async () => {
    if (newest.get(desk) !== draft) return undefined;
    try {
      await (draft === EMPTY_DRAFT ? database.remove(desk) : database.write(desk, draft));
      return true;
    } catch (error) {
      console.warn("[propose-change] the draft could not be kept:", error);
      return false;
    }
  });
}

/** Resolves when everything that was handed over has had its turn. */
export function proposalKept(desk: string): Promise<void> {
  return writes.settled(desk);
}

export async function loadKeptProposal(desk: string): Promise<ProposalDraft> {
  const kept = await database.read(desk).catch(tellUnreadable);
  if (isDraft(kept)) return kept;
  const older = readStored(olderKeyOf(desk));
  if (!isDraft(older)) return EMPTY_DRAFT;
  if (await keepProposal(desk, older)) store(olderKeyOf(desk), null);
  return older;
}

/** Where those lie that wait until a desk is free. */
const besideOf = (desk: string) => worldOfDesk(desk) + BETWEEN + writerOfDesk(desk) + BETWEEN;

export function putBeside(desk: string, draft: ProposalDraft): Promise<void> {
  return database.write(besideOf(desk) + crypto.randomUUID(), draft);
}

/** Lays one of them on the desk, and lets go of it if that has kept it. */
export async function takeFromBeside(
  desk: string,
  layDown: (draft: ProposalDraft) => Promise<boolean | null>,
): Promise<void> {
  const place = (await database.keys()).find((key) => key.startsWith(besideOf(desk)));
  if (place === undefined) return;
  const draft = await database.read(place);
  if (isDraft(draft) && (await layDown(draft))) await database.remove(place);
}

/** What other accounts were writing for the world goes along to its new folder. */
export async function moveProposalsOfOthers(
  fromWorld: string,
  toWorld: string,
  { mayComeBack }: { mayComeBack: boolean },
): Promise<void> {
  const own = deskKeyOf(fromWorld);
  for (const desk of await database.keys()) {
    if (desk === own || worldOfDesk(desk) !== fromWorld) continue;
    const [draft, target] = [await database.read(desk), toWorld + desk.slice(fromWorld.length)];
    if (!draft || draft.copiedTo === toWorld) continue;
    await ((await database.read(target)) ? putBeside(target, draft) : database.write(target, draft));
    await (mayComeBack ? database.write(desk, { ...draft, copiedTo: toWorld }) : database.remove(desk));
  }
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
