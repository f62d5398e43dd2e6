import { mkdtemp, readdir, rm, truncate } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { expect, onTestFinished, test } from "vitest";

import type { Fault } from "../../../test/services/frame/faults.ts";
import { startStandIns } from "../../../test/services/frame/stand-ins.ts";
import { modelVersion, speechModelStandIn } from "../../../test/services/speech-model.ts";
import { fetchManifest } from "./model-download.ts";
import { DictationInstaller } from "./model-installer.ts";
import { DICTATION_FILES, resolveAssetsEndpoint } from "./model-manifest.ts";
import { createModelServer } from "./model-server.ts";

/**
 * Revisions also name the folders that hold the installed files, as the directory listings below
 * expect.
 */
const [A, B] = ["a".repeat(40), "b".repeat(40)];
const DAY = 86_400_000;

/** Version A is installed, and B is published. */
async function installed() {
  const standIns = await startStandIns();
  const service = await standIns.use(speechModelStandIn);
  const folder = await mkdtemp(join(tmpdir(), "tavro-model-"));
  // Registered before the first install, so the service and folder are cleared away even if that
  // install fails its expectation.
  onTestFinished(async () => {
    await Promise.all([standIns[Symbol.asyncDispose](), rm(folder, { recursive: true, force: true })]);
  });
  // The installer reads both through closures, so a test can move the clock or replace `free`
  // after the installer is built.
  const machine = { now: 0, free: async () => Infinity };
  const installer = new DictationInstaller({
    folder,
    endpoint: resolveAssetsEndpoint(standIns.env),
    onStatus: () => undefined,
    now: () => machine.now,
    freeBytes: () => machine.free(),
  });
  service.publish();
  expect(await installer.install()).toMatchObject({
    ok: true,
    status: { state: "installed", revision: A, update: null },
  });
  // Published only after the install, or the installer would have fetched B at once.
  service.publish(modelVersion("b"));
  return { service, folder, machine, installer };
}

/**
 * A "refusal" with status 200 looks like success, so the fault can be found only in the body.
 */
const answering = (on: string, body: object): Fault => ({ kind: "refuse", status: 200, on, ...body });
/**
 * The first path climbs out of the model's folder, while the sizes agree with the total: seven
 * files of one byte make 7.
 */
const leadingOut = {
  schema: 1,
  model: "whisper-base",
  upstream: { repo: "", revision: B },
  files: ["../../escape", ...DICTATION_FILES.slice(1)].map((path) => ({
    path,
    size: 1,
    sha256: "0".repeat(64),
  })),
  total_bytes: 7,
  staged_at: "",
};

test("whatever goes wrong with an update, the model that was there stays whole", async () => {
  const { service, folder, machine, installer } = await installed();
  // A dropped manifest request brings no status and counts as offline, while an unusable body with
  // status 200 counts as a failed download. The last two differ by one byte: 180,000 wrong bytes
  // pass the size check and fail on the hash, and 180,001 are stopped by the size.
  const mishaps: [Fault, string][] = [
    [{ kind: "drop", on: "manifest" }, "offline"],
    [{ kind: "refuse", status: 404, on: "manifest" }, "not-published"],
    [answering("manifest", { text: "<html>" }), "download-failed"],
    [answering("manifest", { json: leadingOut }), "download-failed"],
    [{ kind: "drop-after", bytes: 1000, on: "decoder" }, "download-failed"],
    [answering("decoder", { text: "x".repeat(180_000) }), "verification-failed"],
    [answering("decoder", { text: "x".repeat(180_001) }), "verification-failed"],
  ];
  for (const [fault, error] of mishaps) {
    // Lifted at the end of each round, so that one fault does not hide the next.
    const lift = service.server.fault(fault);
    expect(await installer.install()).toMatchObject({
      ok: false,
      error,
      status: { state: "installed", revision: A },
    });
    // Neither a partial B nor any temporary file may remain beside A.
    expect(await readdir(folder)).toEqual([A, "installed.json", "update-check.json"]);
    lift();
  }
  // One byte short of the need: 1,260,000 for the files plus 52,428,800 to spare is 53,688,800.
  // The byte added below makes it exactly enough.
  let free = 7 * 180_000 + 52_428_800 - 1;
  machine.free = async () => free;
  expect(await installer.install()).toMatchObject({ error: "disk-full" });
  free += 1;
  expect(await installer.install()).toMatchObject({ ok: true, status: { revision: B } });
  // A's folder goes once B is in place.
  expect(await readdir(folder)).toEqual([B, "installed.json", "update-check.json"]);
});

test("without an address of its own, a copy of Tavro does not blame the connection", async () => {
  expect(await fetchManifest(resolveAssetsEndpoint({}))).toBe("not-published");
});

test("one install runs at a time, and removing ends it", async () => {
  const { service, installer } = await installed();
  service.server.fault({ kind: "stall", on: "decoder" });
  // Not awaited, since the stalled file keeps it running while the second call is made.
  const first = installer.install();
  expect(await installer.install()).toMatchObject({ error: "busy", status: { state: "installing" } });
  // 1,080,000 bytes are the six other files, so the removal below comes in the middle of a
  // download.
  await expect
    .poll(() => installer.status(), { timeout: 60_000 })
    .toMatchObject({ receivedBytes: 6 * 180_000 });
  expect(await installer.remove()).toEqual({ state: "not-installed", downloadBytes: 7 * 180_000 });
  // downloadFile looks at the abort signal before the outcome, so this is not reported as a failed
  // download.
  expect(await first).toMatchObject({ error: "cancelled" });
});

test("removing waits for no install that cannot end", async () => {
  const { machine, installer } = await installed();
  // Resolves when the installer asks for free space, and hands over the function that finally
  // answers it. Until then the install hangs where no abort signal reaches.
  const stuck = new Promise<() => void>((reached) => {
    machine.free = () => new Promise((answer) => reached(() => answer(Infinity)));
  });
  const install = installer.install();
  const goOn = await stuck;
  // Must settle before `goOn` is called; a removal that waited for the install would hang here.
  expect(await installer.remove()).toMatchObject({ state: "not-installed" });
  goOn();
  // The late answer offers unlimited room, yet the install must not bring the model back.
  expect(await install).toMatchObject({ error: "cancelled", status: { state: "not-installed" } });
});

test("an update is looked for once a month, and a damaged model is repaired", async () => {
  const { service, folder, machine, installer } = await installed();
  // One millisecond before thirty days B stays unmentioned, though it is already published; at
  // exactly thirty days it is found.
  machine.now = 30 * DAY - 1;
  expect(await installer.checkForUpdate({ force: false })).toMatchObject({ update: null });
  machine.now += 1;
  expect(await installer.checkForUpdate({ force: false })).toMatchObject({
    revision: A,
    update: { revision: B },
  });

  // A is published again, so the install below repairs the same revision instead of updating to B.
  service.publish();
  // One byte less than the 180,000 of the file is enough for the status to turn to damaged.
  await truncate(join(folder, A, "whisper-base/config.json"), 179_999);
  expect(await installer.status()).toEqual({ state: "damaged", revision: A });
  expect(await installer.install()).toMatchObject({ ok: true, status: { state: "installed", revision: A } });
});

test("the page is given the model's files and nothing beside them", async () => {
  const serve = createModelServer((await installed()).folder);
  const statusOf = async (path: string) =>
    (await serve({ method: "GET", url: `halvek-speech-model://${path}`, range: undefined })).status;
  // This path leads to a file that exists in the folder, so the 404 comes from the refusal and not
  // from absence.
  expect(await statusOf(`${A}/whisper-base/../../installed.json`)).toBe(404);
  expect(await statusOf(`../whisper-base/config.json`)).toBe(404);
});
