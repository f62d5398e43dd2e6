/* How long the owner of a large world waits for a full Change Inbox. The service answers from this same process. */
import { hostedProposalSource } from "../../../core/collab/proposals/proposal-source.ts";
import { listHostedProposals } from "../../../core/collab/proposals/proposal-routes.ts";
import { loadChangeReviewForCurrentWorld } from "../../../core/collab/review/review-loading.ts";
import { LiveSessionAuthority } from "../../../core/collab/session/session-authority.ts";
import { loadAllEntries } from "../../../core/formats/entry-file-format.ts";
import { buildSchemaFolderMaps } from "../../../core/schemas/schema-folder-maps.ts";
import { setActiveWorld } from "../../../core/world/world-lease.ts";
import { createManifest } from "../../../core/world/world-manifest.ts";
import { editOf, proposalOf } from "../../../test/made-proposals.ts";
import { startStandIns } from "../../../test/services/frame/stand-ins.ts";
import { benchWorld, median, report, timeOnce } from "../kit.mjs";

const PROPOSALS = 200;
const ENTRIES_IN_A_PROPOSAL = 3;
/**
 * The person who opens the inbox. The proposals carry the same world uid but another author, so
 * they are somebody else's changes to this owner.
 */
const reader = { worldUid: "world", accountId: "ada", role: "owner" };

const { root } = await benchWorld(10_000);
await createManifest(root);
setActiveWorld(root);
/**
 * Made from the entries as they stand on disk, so that each proposal edits something the world
 * really holds.
 */
const proposals = proposalsAbout(await loadWorld());

const standIns = await startStandIns();
const server = await standIns.server("collaboration");
// Written out beforehand: that is the service's work.
const listing = Buffer.from(JSON.stringify({ proposals }));
// The same bytes answer each request, so the service's share of this process stays small.
server.route("GET /vodeziz-eviz/proposals", () => ({ body: listing }));
const config = { endpoint: { ok: true, url: server.url }, accessToken: async () => "token" };
const source = hostedProposalSource({
  context: async () => ({ state: "active", context: reader }),
  list: (worldUid) => listHostedProposals(worldUid, config),
  onRefused: console.warn,
});
const nobody = async () => null;
/**
 * A session with no world, account or token behind it: every question it asks is answered with
 * null or with no membership.
 */
const session = new LiveSessionAuthority(
  { currentWorldUid: nobody, currentAccountId: nobody, accessToken: nobody },
  { readRole: async () => ({ outcome: "not-a-member" }) },
);
/**
 * One desk for all openings, the untimed one included, so what is kept on it passes from one
 * opening to the next.
 */
const desk = { session, lastLoad: 0 };

// An opening that isn't timed. It takes the cost of first use, and it stops the bench at once if
// the inbox isn't complete.
await openInbox();
// In turns, so that a busy moment of the machine falls on both.
const times = { value: [], floor: [] };
for (let run = 0; run < 7; run += 1) {
  times.floor.push(await timeOnce(loadWorld));
  times.value.push(await timeOnce(openInbox));
}
report(`An inbox of ${PROPOSALS} proposals (${Math.round(listing.length / 1e6)} MB)`, {
  value: median(times.value),
  floor: median(times.floor),
  floorIs: "loading the world of 10,000 entries",
  target: 1.5,
});
await standIns[Symbol.asyncDispose]();

/**
 * The folder maps are read again each time, and so belong to the floor.
 */
async function loadWorld() {
  return loadAllEntries(root, (await buildSchemaFolderMaps(root)).folderToType);
}

async function openInbox() {
  const review = await loadChangeReviewForCurrentWorld(desk, source);
  if (!review.ok) throw new Error(review.error);
  // A set counts only if all three of its entries are safe to accept. Fewer than 200 such sets
  // means that part of the work was not done, and then no time is reported.
  const ready = review.sets.filter(({ safeCount }) => safeCount === ENTRIES_IN_A_PROPOSAL).length;
  if (ready !== PROPOSALS) throw new Error(`only ${ready} proposals can be accepted`);
}

function proposalsAbout(entries) {
  return Array.from({ length: PROPOSALS }, (_, number) => {
    // Spaces the proposals evenly: with 10,000 entries the step is 50, so proposal 0 takes entries
    // 0 to 2, proposal 1 takes 50 to 52, and the last 9,950 to 9,952. No entry is in two proposals
    // while the step is at least three.
    const first = number * Math.floor(entries.length / PROPOSALS);
    // Both the summary and the body change. An entry without an object_uid goes by its id.
    const objects = entries.slice(first, first + ENTRIES_IN_A_PROPOSAL).map((entry) => ({
      ...editOf(entry, { summary: "Rewritten.", body: `${entry.body}\nOne more line.\n` }),
      objectUid: entry.frontmatter.object_uid ?? entry.id,
    }));
    const changeSet = proposalOf(objects, { author: "bram" });
    return { worldUid: reader.worldUid, authorAccountId: "bram", authorRoleAtDelivery: "editor", changeSet };
  });
}
