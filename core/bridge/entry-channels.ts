/** What the page asks of entries: loading them, and saving one or several of one action. */
import { entryCalls } from "../../common/bridge/entries.ts";
import type { ParsedEntry } from "../../common/entries.ts";
import type { MessageSender } from "../../runtime/index.ts";
import type { EntryIntentMember, EntryIntentRequest, SavedEntry } from "../../common/persistence.ts";
import { byCodeUnits } from "../../common/text-order.ts";
import { isMapping, textOrEmpty } from "../../common/unknown-values.ts";
import { lookAtFilesAgain } from "../ai/lore/shown-entries.ts";
import { entriesInPortions, entryExists, loadEntry } from "../formats/entry-file-format.ts";
import { lowerEntryFileEndings } from "../entries/entry-file-endings.ts";
import { persistEntryIntent } from "../entries/entry-intents.ts";
import { mendEntryFile } from "../entries/mend-entry-file.ts";
import { PathEscapeError, writeReadmeIfMissing } from "../disk/world-file-access.ts";
import { buildSchemaFolderMaps } from "../schemas/schema-folder-maps.ts";
import { readEntryIntentRequest } from "./save-requests.ts";
import { requireWorldRoot } from "./world-helpers.ts";
import { readLeasedWorld } from "../world/world-lease.ts";
import type { BridgeRegistry } from "./registry.ts";
import { sentInPortions } from "./long-lists.ts";

/** Neither fails, and no save waits for them. */
export interface EntryChannelServices {
  /**
   * Called after a save without being awaited, with each saved member's created flag, so an
   * implementation can tell a new entry from one that was rewritten.
   */
  recordNewEntryAchievements: (
    members: (Pick<EntryIntentMember, "type" | "frontmatter"> & { created: boolean })[],
  ) => Promise<void>;
  /**
   * Gets the members as they were requested, with their ids and without a created flag, so pins on
   * entries that already existed are reported too.
   */
  recordMapPinAchievements: (
    members: Pick<EntryIntentMember, "type" | "id" | "frontmatter">[],
  ) => Promise<void>;
}

/** A file of many entries, brought in as one intent. Bringing in is not writing, so it earns nothing. */
const BULK_IMPORT = "bulkCreateEntries";

/**
 * Registers the entry calls on the registry. The handlers keep no state of their own between
 * calls: each finds its world root and builds the schema folder maps afresh, so a changed folder
 * or schema counts from the next call on.
 */
export function registerEntryChannels(registry: BridgeRegistry, services: EntryChannelServices): void {
  const calls = entryCalls;

  // Uses the same path as the snapshot but takes the open world without a lease, and passes on the
  // entries alone. The list of closed folders is dropped here.
  registry.handleFrom(
    calls.loadAllEntries,
    async (sender) => (await sendWorld(sender, requireWorldRoot())).entries,
  );

  // The root comes from the lease and not from requireWorldRoot, so the read belongs to the world
  // the page asked about. A refused lease goes back unchanged; otherwise entries and closedFolders
  // are spread beside ok.
  registry.handleFrom(calls.loadWorldSnapshot, async (sender, lease) => {
    const read = await readLeasedWorld(lease, (root) => sendWorld(sender, root));
    return read.ok ? { ok: true, ...read.value } : read;
  });

  // Answers the opening entries in one piece, under the same lease rule as the snapshot, and
  // neither lowers file endings nor sends portions to the page.
  registry.handle(calls.loadFirstEntries, async (lease) => {
    const read = await readLeasedWorld(lease, firstEntries);
    return read.ok ? { ok: true, entries: read.value } : read;
  });

  registry.handle(calls.loadEntry, async (relativePath, known) => {
    const root = requireWorldRoot();
    if (typeof relativePath !== "string") throw new Error("No entry was loaded: its file was not named.");
    const { folderToType } = await buildSchemaFolderMaps(root);
    // A path that leads out of the world is warned about and becomes null, as if there were no
    // entry. Any other failure is thrown again by warnOfEscape and rejects the call.
    const entry = await loadEntry(root, relativePath, folderToType).catch((error: unknown) => {
      warnOfEscape("read", error);
      return null;
    });
    // When the page already holds these bytes it gets null and can keep its copy. Null therefore
    // means either nothing new or nothing to show, and the page has to tell them apart by whether
    // it sent a hash.
    return entry?.byteHash === known ? null : entry;
  });

  // An argument that is no text goes through textOrEmpty first, so mendEntryFile is handed a
  // string in any case and judges the path itself.
  registry.handle(calls.mendEntryFile, async (relativePath) => {
    const root = requireWorldRoot();
    const { folderToType } = await buildSchemaFolderMaps(root);
    return mendEntryFile(root, textOrEmpty(relativePath), folderToType);
  });

  // Saves one entry as an intent with a single member, so it takes the same route through
  // persistEntryIntent as a save of many. Content that is not described at all throws, while a
  // refusal by the planning comes back as an answer.
  registry.handle(calls.saveEntry, async (type, id, frontmatter, body, expectedByteHash) => {
    const root = requireWorldRoot();
    if (!isMapping(frontmatter) || typeof body !== "string") {
      throw new Error("The entry was not saved: its content was not described.");
    }
    // The key expectedByteHash is left out altogether when the page sent none, so that a missing
    // expectation is not mistaken for a given one.
    const member = {
      // Planning refuses whatever is no usable type, id or token.
      ...({ type, id } as { type: string; id: string }),
      frontmatter,
      body,
      derivation: "authored" as const,
      ...(expectedByteHash !== undefined && { expectedByteHash: expectedByteHash as string }),
    };
    // String() keeps the label from failing on a type or id of the wrong kind, which is only
    // refused later, in planning.
    const request = {
      intent: `Save ${String(type)} ${String(id)}`,
      subsystem: "entries:save",
      members: [member],
    };
    try {
      const { typeToFolder } = await buildSchemaFolderMaps(root);
      const answer = await persistEntryIntent(root, request, typeToFolder);
      if (!answer.ok) return answer;
      recordAchievements(services, request, answer.results);
      // One member was sent, so the first result is the whole outcome. The answer flattens it,
      // where saveEntryIntent hands back the full list.
      const [{ relativePath, byteHash, identity, created }] = answer.results as [SavedEntry];
      return {
        ok: true,
        relativePath,
        byteHash,
        identity,
        created,
        // The page must know that the next save is refused until the recovery note is cleared.
        ...(answer.status === "saved-cleanup-pending" && {
          status: answer.status,
          recoveryPending: true,
        }),
        ...(answer.notice !== undefined && { notice: answer.notice }),
      };
    } catch (error) {
      // Only a refused path becomes an answer here. For any other error warnOfEscape throws from
      // within this catch, and the page's call is rejected.
      return { ok: false, error: warnOfEscape("write", error) };
    }
  });

  // The description is read before the world is looked up, so a malformed request gets
  // invalid-intent whether or not a world is open.
  registry.handle(calls.saveEntryIntent, async (described) => {
    const request = readEntryIntentRequest(described);
    if ("error" in request) return { ok: false, status: "invalid-intent", error: request.error };
    const root = requireWorldRoot();
    try {
      const { typeToFolder } = await buildSchemaFolderMaps(root);
      const answer = await persistEntryIntent(root, request, typeToFolder);
      // Achievements are recorded only after the intent has succeeded, and not for a bulk import,
      // which is recognised by its subsystem alone. Changing that string on one side would make
      // imports count as writing.
      if (answer.ok && request.subsystem !== BULK_IMPORT)
        recordAchievements(services, request, answer.results);
      return answer;
    } catch (error) {
      return { ok: false, status: "invalid-intent", error: warnOfEscape("intent", error) };
    }
  });

  // A type or id that is no text cannot name an entry, so the answer is false and not an error.
  registry.handle(calls.entryExists, async (type, id) => {
    const root = requireWorldRoot();
    if (typeof type !== "string" || typeof id !== "string") return false;
    return entryExists(root, type, id, (await buildSchemaFolderMaps(root)).typeToFolder);
  });

  registry.handle(calls.ensureReadme, async (content) => {
    const root = requireWorldRoot();
    if (typeof content !== "string") throw new Error("The readme was not written: it has no text.");
    return { written: await writeReadmeIfMissing(root, content) };
  });
}

/** One folder that cannot be listed must not keep the others from being shown. */
async function sendWorld(
  sender: MessageSender,
  root: string,
): Promise<{ entries: ParsedEntry[]; closedFolders: string[] }> {
  // What the page finds changed is news for the next question too.
  lookAtFilesAgain();
  // The order matters: the maps name the folders, lowering the file endings finds out which of
  // them are closed, and only then are the entries read. Reading first would miss that list and
  // could go by names that are about to change.
  const { folderToType } = await buildSchemaFolderMaps(root);
  const closedFolders = await lowerEntryFileEndings(root, folderToType);
  // Closed folders are taken out before reading. With places and ships mapped and ships closed,
  // only places is read, and ships is named in closedFolders.
  const open = Object.fromEntries(
    Object.entries(folderToType).filter(([folder]) => !closedFolders.includes(folder)),
  );
  const portions = entriesInPortions(root, open, { showsClosedFiles: true });
  return { entries: await sentInPortions(sender, portions), closedFolders };
}

/** Some may be hidden from the reader. */
const FIRST_ENTRIES = 50;

/** Folder by folder: to list a large world takes as long as to read these. */
async function firstEntries(root: string): Promise<ParsedEntry[]> {
  const { folderToType } = await buildSchemaFolderMaps(root);
  const entries: ParsedEntry[] = [];
  // Sorting by code units makes the order independent of the order of the map, so the same folders
  // come first at every opening.
  for (const folder of Object.keys(folderToType).toSorted(byCodeUnits)) {
    // A map with one folder keeps each read to that folder, so later ones are not touched once
    // enough entries are found.
    const itsType = { [folder]: folderToType[folder]! };
    for await (const portion of entriesInPortions(root, itsType, { showsClosedFiles: true })) {
      entries.push(...portion);
      // The limit is checked after a whole portion has been added, so it is a minimum to stop at
      // and not a cut: 40 entries followed by a portion of 20 return 60. A smaller world returns
      // all it has.
      if (entries.length >= FIRST_ENTRIES) return entries;
    }
  }
  return entries;
}

/**
 * Joins the results of a save with the members that asked for it, and starts both recordings
 * without waiting for them.
 */
function recordAchievements(
  services: EntryChannelServices,
  { members }: EntryIntentRequest,
  results: readonly SavedEntry[],
): void {
  // The created flag is known only to the result and the frontmatter only to the request, so they
  // are paired by type and id. A result without a matching member is dropped.
  const landed = results.flatMap(({ type, id, created }) => {
    const member = members.find((candidate) => candidate.type === type && candidate.id === id);
    return member ? [{ type, frontmatter: member.frontmatter, created }] : [];
  });
  // The promises are let go on purpose. This relies on the promise of EntryChannelServices that
  // neither fails, since nobody here would catch a rejection.
  void services.recordNewEntryAchievements(landed);
  void services.recordMapPinAchievements(
    members.map(({ type, id, frontmatter }) => ({ type, id, frontmatter })),
  );
}

/** The message of a refused path, which is an answer; any other failure is the call's own. */
function warnOfEscape(refused: "read" | "write" | "intent", error: unknown): string {
  // Must stay the first step: callers put the returned message into an ordinary answer, and a disk
  // failure must not pass for a refused path.
  if (!(error instanceof PathEscapeError)) throw error;
  console.warn(`[devadidov] refusing ${refused}: ${error.message}`);
  return error.message;
}
