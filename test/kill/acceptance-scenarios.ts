/*
 * Supplies the kill harness with scenarios in which the owner accepts or refuses a collaborator's
 * proposal. Loading the module sets up the saving engine, the session, the desk and one proposal:
 * an edit of the mill that also causes a new entry and carries a picture. `scenario` wraps an
 * operation with shared preparation, recovery and summary. Each operation opens the inbox first,
 * because the calls that decide work on the active world and the loaded desk instead of taking a
 * folder. The summary boils the records down to one file that stands beside the entries.
 */
import { mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";

import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import { authorizeCluster } from "../../core/collab/acceptance/acceptance-authority.ts";
import { rejectObjectForCurrentWorld } from "../../core/collab/acceptance/change-refusal.ts";
import { prepareAndSaveCoupled } from "../../core/collab/acceptance/coupled-save.ts";
import { loadChangeReviewForCurrentWorld } from "../../core/collab/review/review-loading.ts";
import { LiveSessionAuthority } from "../../core/collab/session/session-authority.ts";
import { readPendingVerdicts } from "../../core/collab/verdicts/pending-verdicts.ts";
import { committedChangeSetsInCommitOrder, readJournal } from "../../core/history/journal/change-journal.ts";
import { trackedEngine } from "../../core/history/tracked-engine.ts";
import { provideTrackedPersistence } from "../../core/saving/tracked-persistence.ts";
import { setFolderWatcher } from "../../core/world/occupancy/occupancy-index.ts";
import { setActiveWorld } from "../../core/world/world-lease.ts";
import { activateIn } from "../history-world.ts";
import { editOf, newEntry, proposalOf, proposedFile } from "../made-proposals.ts";
import type { KillScenario } from "./kill-at-every-step.ts";
import { openTrackedWorld } from "./open-tracked-world.ts";

/**
 * One value in three roles: it is written into `world.yaml`, reported by the session as the
 * current world, and used as the name of the records folder under `.halvek`. They have to stay
 * equal.
 */
const WORLD = "3f0c8c1e-5d0b-4a0a-9d53-0f6f4f1f6a10";

// Runs on import, before any scenario opens a world, so that saves find the engine in place. The
// watcher beside it is a stub that holds no folder open.
provideTrackedPersistence(trackedEngine);
setFolderWatcher(() => ({ close() {} }));
// The owner is confirmed, and no service is there: every verdict stays in its queue.
const session = new LiveSessionAuthority(
  {
    currentWorldUid: async () => WORLD,
    currentAccountId: async () => "ada",
    accessToken: async () => "token",
  },
  { readRole: async () => ({ outcome: "member", role: "owner" }) },
);
const copies = { dataFolder: "", deviceBin: { trashDeviceFiles: async () => null } };
/**
 * One desk serves loading, authorizing and saving, so what `openInbox` loads is there for the
 * decision that follows in the same process.
 */
const desk = { session, copies, lastLoad: 0 };

/**
 * Takes a single digit. The last group has eleven zeros before it, so `uid(12)` would come out one
 * character too long.
 */
const uid = (last: number) => `00000000-0000-4000-8000-00000000000${last}`;
const MILL = `---\nobject_uid: ${uid(1)}\nid: mill\nname: Mill\n---\nIt turns.\n`;

const map = proposedFile("map.png", "map");
const binaryId = uid(5);
/**
 * The edit starts from the same text that `prepare` writes to disk, so the proposal's base and the
 * entry agree.
 */
const { data, content } = parseMarkdownUncached(MILL);
/**
 * Both changed fields point at things the world does not have yet: `near` at the new entry, and
 * `picture` at the binary declared in the proposal under the same `binaryId`.
 */
const cause = editOf(
  { frontmatter: data, body: content },
  { near: "tower", picture: `wr-binary:${binaryId}` },
);
const tower = { ...newEntry("place", "tower"), causedByObjectUid: cause.objectUid };
const proposal = proposalOf([cause, tower], {
  changesetUid: "pv2-tower",
  binaries: [{ ...map.declared, binaryId }],
});

const FILES = {
  "_world/world.yaml": `world_uid: ${WORLD}\nmanifest_version: 1\nidentity_migration: 2\n`,
  "_schemas/place.yaml": `object_uid: ${uid(3)}\nid: place\nname: Place\nfolder: places\nsort_order: 1\nfields: []\n`,
  "places/mill.md": MILL,
  "review-copy.bin": map.bytes,
};

/** As the application does: the world's own recovery, then the inbox. */
async function openInbox(folder: string) {
  // Has to come first: the review is loaded for the current world and is given no folder.
  setActiveWorld(folder);
  await openTrackedWorld(folder, WORLD);
  const review = await loadChangeReviewForCurrentWorld(desk, async () => [proposal]);
  if (!review.ok) throw new Error(review.error);
  return review;
}

async function accept(folder: string, { withPicture }: { withPicture: boolean }): Promise<void> {
  await openInbox(folder);
  // The last argument narrows the acceptance to the named fields, and `undefined` sets no such
  // limit. With `["near"]` the picture is left out and the link to the new entry stays in.
  const minted = authorizeCluster(
    desk,
    proposal.changesetUid,
    cause.objectUid,
    withPicture ? undefined : ["near"],
  );
  if (!minted.ok) throw new Error(minted.reason);
  const request = { intent: "Accept", authorization: minted.authorization };
  // The callback answers with the copy that `prepare` put into the folder, so the picture needs no
  // download.
  const saved = await prepareAndSaveCoupled(desk, request, async () => ({
    ok: true,
    path: join(folder, "review-copy.bin"),
  }));
  if (!saved.ok) throw new Error(saved.error);
}

async function refuse(folder: string): Promise<void> {
  await openInbox(folder);
  const refused = await rejectObjectForCurrentWorld(desk, {
    changesetUid: proposal.changesetUid,
    objectUid: cause.objectUid,
  });
  if (!refused.ok) throw new Error(refused.error);
}

/** What the inbox offers, what the collaborator is owed, and what history holds: all three go with the entries. */
async function summarise(folder: string): Promise<void> {
  const records = join(folder, ".halvek", WORLD);
  // A world without a records folder counts as one with no records.
  const names = await readdir(records).catch(() => []);
  // Only a failed read turns into null. A file that is there but torn makes `JSON.parse` throw,
  // and with it the whole summary.
  const read = (name: string) => readFile(join(records, name), "utf8").then(JSON.parse, () => null);
  const decided = Object.keys(
    ((await read("collab-dispositions.json")) as { objects: object } | null)?.objects ?? {},
  );
  const load = await readPendingVerdicts(folder, WORLD);
  if (load.state === "unreadable") throw new Error(load.detail);
  const owed = load.queue.entries.flatMap(({ report }) => report.objects);
  // An accepted new entry is reported to the collaborator under its final identity. When a report
  // names one, the file on disk must contain it; when none does, there is nothing to compare.
  const became = owed.find(({ acceptedCreate }) => acceptedCreate)?.acceptedCreate?.canonicalObjectUid;
  if (became && !(await readFile(join(folder, "places/tower.md"), "utf8")).includes(became)) {
    throw new Error("the collaborator would be told of an identity that the new entry does not have");
  }
  const recorded = committedChangeSetsInCommitOrder(await readJournal(folder, WORLD)).length;
  // Counts the notes about a decision in progress, so that a leftover one shows up as a difference
  // in the summary.
  const notes = names.filter((name) => /^collab-deciding.*json$/.test(name)).length;
  // Comes after every read above, since they all draw on this folder. From here on only the
  // summary speaks for it.
  await rm(join(folder, ".halvek"), { recursive: true, force: true });
  await writeFile(join(folder, "summary"), JSON.stringify({ decided, owed, recorded, notes }));
}

function scenario(operate: KillScenario["operate"], { history = false } = {}): KillScenario {
  return {
    async prepare(folder) {
      for (const [path, text] of Object.entries(FILES)) {
        await mkdir(dirname(join(folder, path)), { recursive: true });
        await writeFile(join(folder, path), text);
      }
      // The first opening brings the standard entry types, once. Every try would copy and read them all.
      await openInbox(folder);
      // The place type stays because the mill lies in its folder.
      for (const name of await readdir(join(folder, "_schemas"))) {
        if (name.endsWith(".yaml") && name !== "place.yaml") await rm(join(folder, "_schemas", name));
      }
      // History is switched on after the surplus types are gone, so it starts from the small
      // world. The last opening then leaves the folder as an operation will find it.
      if (history) await activateIn(folder);
      await openInbox(folder);
    },
    operate,
    recover: openInbox,
    summarise,
  };
}

/**
 * Takes the whole edit, picture included, in a world whose history is not switched on.
 */
export const acceptOrdinarily = scenario((folder) => accept(folder, { withPicture: true }));
/**
 * Takes the link alone, so that the new entry comes in without a picture, in a world that keeps
 * history.
 */
export const acceptIntoHistory = scenario((folder) => accept(folder, { withPicture: false }), {
  history: true,
});
export const keepMine = scenario(refuse);
