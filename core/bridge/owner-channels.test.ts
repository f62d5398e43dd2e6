/*
 * Tests the calls reserved for the owner, from the page's side, against test services for
 * accounts, the owner and the store. The first test asks the owner-only channels in each state of
 * access, the second maps service errors to codes, and the third follows one pack archive from the
 * disk to a published release and its listing. Faults set on a server decide how it answers next,
 * so the steps within a test have to keep their order.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";

import { expect, test } from "vitest";

import type { Devadidov } from "../../common/bridge/devadidov.ts";
import { bridgeCalls } from "../../common/bridge/calls.ts";
import type { OwnerOperationRequest } from "../../common/owner/operations.ts";
import { messageOf } from "../../common/unknown-values.ts";
import { buildPack, packEntry } from "../../test/packs/build-pack.ts";
import { PEOPLE } from "../../test/services/frame/accounts.ts";
import type { Mishap } from "../../test/services/frame/faults.ts";
import { startStandIns } from "../../test/services/frame/stand-ins.ts";
import { ownerStandIn } from "../../test/services/owner.ts";
import { storeStandIn } from "../../test/services/store.ts";
import { signInOwner } from "../../test/signed-in-owner.ts";
import { signIn, signInAs } from "../../test/signed-in.ts";
import { startWindowlessCore } from "../../test/windowless-core.ts";
import { worldOnDisk } from "../../test/world-on-disk.ts";
import { sha256OfBytes } from "../disk/file-content-hash.ts";
import { writePackManifest } from "../packs/format/manifest-file.ts";
import { openArchive } from "../packs/format/archive.ts";
import { preparedArchivePath } from "../studio/prepared-archive.ts";
import { isOwnerOnly } from "./registry.ts";

const REFUSED = "This is only available to the Tavro owner.";
const NOT_CHECKED = "Your access could not be checked. Check your connection, then try again.";
const refusing = (status: number, json?: unknown) => ({ kind: "refuse", status, json }) as const;

/**
 * Derived from the bridge itself, so a newly added owner-only channel is covered without being
 * listed here.
 */
const OWNER_ONLY = Object.entries(bridgeCalls).flatMap(([name, member]) =>
  "channel" in member && isOwnerOnly(member.channel) ? name : [],
);

/** The members that did anything but refuse in these words. */
async function openMembers(bridge: Devadidov, refusal: string): Promise<string[]> {
  // No arguments are passed: the gate has to refuse before a handler looks at them. A rejection is
  // turned into its message, so that it can be compared with the refusal.
  const ask = (name: string) =>
    (bridge[name as keyof Devadidov] as () => Promise<unknown>)().catch(messageOf);
  const answers = await Promise.all(OWNER_ONLY.map(ask));
  // Answers keep the order of the names, so place matches each name to its own answer. An empty
  // result means that all were shut.
  return OWNER_ONLY.filter((_, place) => answers[place] !== refusal);
}

test("every owner-only channel refuses all but the owner after the second step", async () => {
  await using standIns = await startStandIns();
  const { server } = await standIns.use(ownerStandIn);
  await using home = await worldOnDisk({});
  await using core = await startWindowlessCore({ dataFolder: home.dataFolder, env: standIns.env });
  const { bridge } = core;
  // Puts the gate's own verdict and the behaviour of the channels into one object, so that both
  // must agree in each state.
  const verdict = async (refusal = REFUSED) => ({
    ...(await bridge.ownerGateCheck()),
    open: await openMembers(bridge, refusal),
  });
  const shut = (reason: string) => ({ ok: false, reason, open: [] });

  expect(await verdict()).toEqual(shut("signed-out"));
  // Signed out, the refusal is settled without a single request to the owner service.
  expect(server.received).toEqual([]);
  await signIn(bridge);
  expect(await verdict()).toEqual(shut("not-owner"));
  await signInAs(PEOPLE.owner)(bridge);
  expect(await verdict()).toEqual(shut("two-step-required"));

  await signInOwner(bridge);
  // None of these is a clear yes: the text "true" is not the boolean, a 503 does not count even
  // with owner true, and a dropped connection says nothing. Each has to shut the gate as
  // unavailable, not as a refusal of the person.
  const rubbish: Mishap[] = [
    refusing(200, { owner: "true" }),
    { kind: "refuse", status: 200, text: "<html>" },
    refusing(302),
    refusing(503, { owner: true }),
    { kind: "drop" },
  ];
  for (const mishap of rubbish) {
    const lift = server.fault(mishap);
    expect(await verdict(NOT_CHECKED)).toEqual(shut("unavailable"));
    lift();
  }
  expect(await bridge.packRegistryList().catch(messageOf)).not.toBe(REFUSED);
  await bridge.accountSignOut();
  expect(await verdict()).toEqual(shut("signed-out"));
});

test("each refusal of the owner service is told as what it is", async () => {
  await using standIns = await startStandIns();
  const { server } = await standIns.use(ownerStandIn);
  await using home = await worldOnDisk({});
  await using core = await startWindowlessCore({ dataFolder: home.dataFolder, env: standIns.env });
  await signInOwner(core.bridge);
  // Operation, status and error text decide together: community_not_configured is
  // authority-unavailable for dictation but not-configured for the community overview, and a 200
  // without a usable result is operation-failed.
  for (const [op, status, error, code] of [
    ["dictation-status", 401, "", "unauthenticated"],
    ["dictation-status", 409, "", "dictation-changed"],
    ["dictation-status", 503, "dictation_not_configured", "not-configured"],
    ["dictation-status", 503, "community_not_configured", "authority-unavailable"],
    ["dictation-status", 200, "", "operation-failed"],
    ["community-overview", 503, "community_not_configured", "not-configured"],
    ["community-overview", 409, "uid_taken", "community-refused"],
    ["support-inbox", 404, "support_not_found", "support-refused"],
  ] as const) {
    server.fault({ ...refusing(status, { error }), times: 1 });
    // The row's op and status stand on both sides only so that a failure shows which row it was.
    expect([op, status, await core.bridge.ownerOperation({ op })]).toMatchObject([op, status, { code }]);
  }
  // Emptied so that the check below speaks only of the unknown operation, which is turned down
  // before any request goes out.
  server.received.length = 0;
  expect(await core.bridge.ownerOperation({ op: "run-sql" } as never)).toMatchObject({
    code: "validation-failed",
  });
  expect(server.received).toEqual([]);
});

test("the checked archive, and no other, becomes a release that the Marketplace offers", async () => {
  await using standIns = await startStandIns();
  await standIns.use(ownerStandIn);
  const store = await standIns.use(storeStandIn);
  await using home = await worldOnDisk({
    "images/cover.webp": "RIFF....WEBP",
    "secret.webp": "RIFF....WEBP",
  });
  await using core = await startWindowlessCore({ dataFolder: home.dataFolder, env: standIns.env });
  await signInOwner(core.bridge);
  const operate = (request: OwnerOperationRequest) => core.bridge.ownerOperation(request);

  const [packId, packUid] = ["river-folk", "river-folk"];
  const archive = await buildPack(
    { "characters/ada.md": packEntry("ada", "A ferrywoman.") },
    { pack_id: packUid },
  );
  const listing = {
    name: "River Folk",
    summary: "People of the river.",
    description: "",
    category: "Peoples",
    releaseNotes: "",
  };
  // The hash is that of the archive as built, whatever lies at path when this runs; the steps
  // below leave that file missing, then one byte too long, then right.
  const publish = () => operate({ op: "publish-pack", packId, sha256: sha256OfBytes(archive), listing });
  const saying = (words: string) => ({ ok: false, message: expect.stringContaining(words) });
  const path = preparedArchivePath(home.dataFolder, packId);

  expect(await publish()).toMatchObject(saying("no longer on this computer"));
  await mkdir(dirname(path));
  await writeFile(path, Buffer.concat([archive, Buffer.from("x")]));
  expect(await publish()).toMatchObject(saying("changed since it was checked"));
  expect(store.products.size).toBe(0);

  await writeFile(path, archive);
  // An unreadable or lost answer leaves open whether the release went live, so the words say that
  // it may be. The lost one did go through: the release is live afterwards, and a further publish
  // hears already-published.
  for (const [mishap, words] of [
    [refusing(503, { error: "busy" }), "could not take the release just now"],
    [{ ...refusing(409, {}), headers: { "cf-ray": "ray-1" } }, " (ray-1)."],
    [refusing(200, { result: { outcome: "published" } }), "answer could not be read. It may be live."],
    [{ kind: "lose-answer" }, "connection to the Marketplace dropped. It may be live."],
  ] as const) {
    store.server.fault({ ...mishap, on: "/publish", times: 1 });
    expect(await publish()).toMatchObject(saying(words));
  }
  expect(await operate({ op: "offers-pack-release", packUid })).toMatchObject({
    value: { release: { liveVersion: "1.0.0", categories: ["Peoples"] } },
  });
  expect(await publish()).toMatchObject({
    value: { result: "already-published", packUid, version: "1.0.0" },
  });
  expect(JSON.stringify(await core.bridge.marketplaceCatalogue())).toContain(
    '"publisherId":"fernhollow-games"',
  );

  const opened = await openArchive(archive);
  // Rewrites the pack's manifest in the world with another cover path, then asks to send that
  // cover. Had the archive not opened, spreading false would add no fields.
  async function sendCover(cover_image: string) {
    await writePackManifest(join(home.world, "_packs", packId), {
      ...(opened.ok && opened.manifest),
      cover_image,
    });
    return operate({ op: "offers-set-pack-cover", packUid, packId, clear: false });
  }
  // The file exists and the path starts with images, but it climbs back out of that folder, so it
  // is refused.
  expect(await sendCover("images/../secret.webp")).toMatchObject(saying("no cover to send"));
  expect(await sendCover("images/cover.webp")).toMatchObject({ value: { heroArt: expect.any(String) } });
  expect(await operate({ op: "offers-set-pack-listed", packUid, listed: false })).toMatchObject({
    value: { result: "unlisted" },
  });
  const save = {
    op: "offers-save-pack-listing",
    packUid,
    name: "Rivers",
    summary: "New.",
    description: null,
    categories: [],
  } as const;
  expect(await operate({ ...save, categories: [] })).toMatchObject({ value: { result: "saved" } });
});
