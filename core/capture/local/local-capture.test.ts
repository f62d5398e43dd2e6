/** The real core, with the test in the place of the window's recorder and speech worker. */
import { appendFile, mkdir, readFile, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";

import { expect, onTestFinished, test } from "vitest";

import type { Devadidov } from "../../../common/bridge/devadidov.ts";
import type { CaptureChunkMessage } from "../../../common/capture/capture-wire.ts";
import type { LocalRecorderChunk, LocalStream } from "../../../common/capture/local-capture-wire.ts";
import { giveIdentities } from "../../../test/hosted-world.ts";
import { startStandIns } from "../../../test/services/frame/stand-ins.ts";
import { speechModelStandIn } from "../../../test/services/speech-model.ts";
import { startWindowlessCore } from "../../../test/windowless-core.ts";
import { worldOnDisk } from "../../../test/world-on-disk.ts";
import { computerSoundSupport } from "./local-campaign-capture.ts";

/**
 * Two campaigns of the same world. Recordings are made in CAMPAIGN, and OTHER is the one put on
 * screen, or deleted, to show that the two are kept apart.
 */
const [CAMPAIGN, OTHER] = ["aaaaaaaa-0000-4000-8000-000000000001", "aaaaaaaa-0000-4000-8000-000000000002"];
const [MICROPHONE, CALL] = ["local:microphone", "local:computer-sound"] as const;

async function table() {
  const standIns = await startStandIns();
  (await standIns.use(speechModelStandIn)).publish();
  const home = await worldOnDisk({ "places/ford.md": "---\nid: ford\nname: The Ford\n---\n" });
  const start = () => startWindowlessCore({ dataFolder: home.dataFolder, env: standIns.env });
  const core = await start();
  // The core is killed first, because it is still using the folder and the services that are
  // disposed of next.
  onTestFinished(async () => {
    await core.kill();
    await Promise.all([home, standIns].map((each) => each[Symbol.asyncDispose]()));
  });
  // The campaign files lie under a folder named after what `giveIdentities` returns. That call
  // needs the bridge of a running core, so they cannot be part of the world written above.
  const system = `.halvek/${await giveIdentities(core.bridge)}`;
  for (const uid of [CAMPAIGN, OTHER]) await home.write(`${system}/campaigns/${uid}.json`, "{}");
  return {
    core,
    start,
    world: home.world,
    bridge: core.bridge,
    folder: join(home.world, system, "session-captures"),
  };
}

/**
 * Takes CAMPAIGN from nothing to a started capture and returns the means to speak into it and to
 * answer its speech jobs. Both listeners are set before anything is attached, so that no job or
 * command goes by unheard.
 */
async function record(bridge: Devadidov, whileStarting = async (): Promise<unknown> => undefined) {
  const jobs: CaptureChunkMessage[] = [];
  /** The words since the last pause. A stream that is switched off loses them. */
  const recorder = { handOver: () => {}, frozenMs: 0 };
  bridge.onSessionCaptureChunk((job) => jobs.push(job));
  bridge.onLocalCaptureCommand(({ kind, captureId, ...command }) => {
    if (kind === "start") bridge.localCaptureState(captureId, "active");
    else if (kind === "stop") {
      // The words are handed over before "stopped" is reported, for they belong to the capture
      // that is ending. Even with `frozenMs` at 0 this happens in a later turn of the event loop,
      // not inside the command.
      setTimeout(() => {
        recorder.handOver();
        bridge.localCaptureState(captureId, "stopped");
      }, recorder.frozenMs);
    } else if ("on" in command && !command.on) recorder.handOver = () => {};
  });
  // Each of these supplies something that the first test shows a start to fail without. The
  // agreement is given afterwards, once the campaign is open.
  await Promise.all([
    bridge.dictationInstall(),
    bridge.sessionCaptureAttachWorker(),
    bridge.localCaptureAttachRecorder(),
    bridge.localCaptureOpen(CAMPAIGN),
  ]);
  await bridge.localCaptureArm(true);
  // `whileStarting` runs beside the start and not after it, so that a test can step in while the
  // start is still at work.
  const [started] = await Promise.all([bridge.sessionCaptureStart(), whileStarting()]);
  const captureId = started.status.captureId ?? "";
  let seq = 0;
  return {
    captureId,
    jobs,
    recorder,
    // Sends one second of sound: 16,000 samples at 16,000 a second. Every sample holds the chunk's
    // own number, so the first sample of a job tells which chunk it was made from. A spoilt chunk
    // uses up a number too.
    say(stream: LocalStream, spoilt: Partial<LocalRecorderChunk> = {}) {
      seq += 1;
      // The fraction shows that times are stored as whole milliseconds: chunk 6 starts at 6000.4
      // and is expected in the transcript as 6000.
      const times = { startedAtMs: seq * 1000 + 0.4, endedAtMs: seq * 1000 + 1000.4 };
      bridge.localCaptureChunk({
        captureId,
        stream,
        seq,
        ...times,
        samples: new Int16Array(16_000).fill(seq),
        sampleRate: 16_000,
        cutAtMaxLength: false,
        ...spoilt,
      });
    },
    // Answers as the speech worker would. Jobs count from 0, so job 1 exists once two have
    // arrived, and the poll waits for that.
    async answer(job: number, text: string) {
      await expect.poll(() => jobs.length).toBeGreaterThan(job);
      bridge.sessionCaptureResult({ jobId: jobs[job]?.jobId ?? "", ok: true, text });
    },
  };
}

test("a start is refused for the first thing that is missing, and one that fails says so", async () => {
  const { bridge, folder } = await table();
  // Each call is a real attempt to start, so the reasons below come in the order in which the core
  // checks for them.
  const refusal = async () => (await bridge.sessionCaptureStart()).status.refusal?.reason;
  expect(await refusal()).toBe("no-context");
  expect(await bridge.localCaptureOpen("../../x")).toMatchObject({ reason: "bad-campaign" });
  // `replace` changes the first "a" alone. The id stays well formed but has no file, unlike the
  // path above, which is not an id at all.
  expect(await bridge.localCaptureOpen(CAMPAIGN.replace("a", "b"))).toMatchObject({ reason: "no-campaign" });
  await bridge.localCaptureOpen(CAMPAIGN);
  // A truthy value is not an agreement: it has to be the boolean, and the next start is still
  // refused.
  expect(await bridge.localCaptureArm("true" as never)).toMatchObject({ reason: "not-agreed" });
  expect(await refusal()).toBe("no-voice-call");
  await bridge.localCaptureArm(true);
  expect(await refusal()).toBe("model-not-installed");
  await bridge.dictationInstall();
  expect(await refusal()).toBe("transcriber-unavailable");
  await bridge.sessionCaptureAttachWorker();
  // Every check is now met, but no recorder was attached, so this start gets past the refusals and
  // fails at the microphone. It leaves a failed capture in the list.
  expect(await bridge.sessionCaptureStart()).toMatchObject({
    ok: false,
    reason: "audio-source-failed",
    status: { state: "failed", error: expect.stringContaining("your microphone") },
  });
  expect(await bridge.sessionCaptureList()).toMatchObject([{ status: "failed", gapCount: 1 }]);
  // The confirmation went with that capture.
  expect(await refusal()).toBe("no-voice-call");

  // Three entries with the right ending that are no transcripts: a link to a folder, bytes that
  // are not valid UTF-8, and a folder. The list passes over them, and opening one by name gives an
  // answer instead of throwing.
  await symlink(folder, join(folder, "linked.jsonl"));
  await writeFile(join(folder, "rubbish.jsonl"), Buffer.from([0xff, 0x0a]));
  await mkdir(join(folder, "folder.jsonl"));
  expect(await bridge.sessionCaptureList()).toHaveLength(1);
  for (const name of ["linked", "rubbish", "folder"])
    expect(await bridge.sessionCaptureOpen(name)).toEqual({ ok: false, reason: "unreadable" });
  expect(await bridge.sessionCaptureOpen("../campaigns/x")).toEqual({ ok: false, reason: "invalid" });
});

test("stopping the call's sound discards what is in hand of it, even with another campaign on screen", async () => {
  const { bridge } = await table();
  const { captureId, jobs, say, answer } = await record(bridge);
  // Chunk 1 goes to the speech worker and chunk 2 waits behind it, so the switch-off below meets
  // one of each.
  say(CALL);
  say(CALL);
  // Chunks 3 to 5 are dropped without a job or a gap: a wrong sample rate, too few samples for the
  // second that they claim, and a plain array in place of an Int16Array.
  say(MICROPHONE, { sampleRate: 48_000 });
  say(MICROPHONE, { samples: new Int16Array(11_999) });
  say(MICROPHONE, { samples: [1, 2] as never });
  say(MICROPHONE);
  await bridge.localCaptureOpen(OTHER);
  expect(await bridge.sessionCaptureOpen(captureId)).toEqual({ ok: false, reason: "absent" });
  // The answer says whether anything changed, so the second call gives false. Switching off is
  // final for this capture: the sound cannot be turned on again, and chunk 7 is ignored.
  expect([
    await bridge.localCaptureCallSound({ on: false }),
    await bridge.localCaptureCallSound({ on: false }),
  ]).toEqual([true, false]);
  expect(await bridge.localCaptureCallSound({ on: true })).toBe(false);
  say(CALL);
  // This text is for chunk 1, which was with the worker when the sound was switched off. It
  // arrives too late and must not be written.
  await answer(0, "a secret");
  await answer(1, " The bell rings. ");
  expect(await bridge.sessionCaptureStop()).toMatchObject({ state: "complete", segmentCount: 1 });

  expect(jobs.map(({ samples }) => samples[0])).toEqual([1, 6]);
  await bridge.localCaptureOpen(CAMPAIGN);
  // `toMatchObject` compares the length of arrays, so there is exactly one segment and one gap.
  // The gap starts at 1000, with chunk 1, the first of the call's sound to be discarded.
  expect(await bridge.sessionCaptureOpen(captureId)).toMatchObject({
    issues: [],
    transcript: {
      hostConfirmedConsentAt: expect.any(String),
      segments: [
        { speakerKey: "s1", text: "The bell rings.", startedAtMs: 6000, source: "local-microphone" },
      ],
      gaps: [{ speakerKey: "s2", reason: "consent-withdrawn", startedAtMs: 1000 }],
    },
  });
});

test("what was said right up to the stop is written, and nothing after it", async () => {
  const { bridge } = await table();
  const { captureId, jobs, recorder, say, answer } = await record(bridge);
  // The capture is then some 300 ms old at the stop. Of the two chunks below, the first runs
  // across that moment and the second lies wholly after it.
  await wait(300);
  // The page froze at the press on Stop, and goes on long after it, with all that its microphone heard meanwhile.
  recorder.handOver = () => {
    say(MICROPHONE, { startedAtMs: 0, endedAtMs: 1000 });
    say(MICROPHONE, { startedAtMs: 60_000, endedAtMs: 61_000 });
  };
  recorder.frozenMs = 3200;
  // Not awaited yet: the stop waits for the text of the last words, which is only given on the
  // next line.
  const stopped = bridge.sessionCaptureStop();
  await answer(0, "Good night, all.");
  say(MICROPHONE);
  expect(await stopped).toMatchObject({ state: "complete", segmentCount: 1, gapCount: 0 });
  // The chunk was cut at the stop, so the worker got less than the full second.
  expect(jobs[0]?.samples.length).toBeLessThan(16_000);
  expect(await bridge.sessionCaptureOpen(captureId)).toMatchObject({
    transcript: { segments: [{ text: "Good night, all." }], gaps: [] },
  });
});

test("a campaign is not deleted while it is recorded, for only its own screen can stop that", async () => {
  const { bridge } = await table();
  await record(bridge);
  const refused = { detail: expect.stringContaining("being recorded") };
  // Only the detail is compared. The deletion of OTHER may fail for another reason, as long as it
  // is not for being recorded.
  expect(await bridge.campaignDelete(CAMPAIGN, null as never, "")).toMatchObject(refused);
  expect(await bridge.campaignDelete(OTHER, null as never, "")).not.toMatchObject(refused);
  await bridge.sessionCaptureStop();
  await expect.poll(() => bridge.campaignDelete(CAMPAIGN, null as never, "")).not.toMatchObject(refused);
});

test("removing a speaker's lines takes what they had said and was not text yet, and nothing that follows", async () => {
  const { bridge } = await table();
  const { captureId, jobs, say, answer } = await record(bridge);
  for (const stream of [MICROPHONE, MICROPHONE, CALL]) say(stream);
  // Chunk 1 is now with the worker, and chunks 2 and 3 wait. The removal has to catch both the
  // microphone chunk that is out and the one that waits, so job 1 is chunk 3, from the call.
  await expect.poll(() => jobs.length).toBe(1);
  await bridge.sessionCaptureRemoveSpeakerSegments({ captureId, speakerKey: "s1" });
  say(MICROPHONE);
  await answer(0, "Forget that.");
  await answer(1, "Who is there?");
  await answer(2, "Only me.");
  await bridge.sessionCaptureStop();
  expect(await bridge.sessionCaptureOpen(captureId)).toMatchObject({
    transcript: { segments: [{ text: "Who is there?" }, { text: "Only me." }], gaps: [] },
  });
});

test("a recording that another world's opening overtakes at its start does not go on for the world before", async () => {
  const { bridge, core } = await table();
  await using other = await worldOnDisk({});
  core.drop(other.world);
  // Listens before the start, so that the first status, the sign that the start is under way,
  // cannot be missed.
  const isPreparing = new Promise((resolve) => bridge.onSessionCaptureStatus(resolve));
  await record(bridge, () => isPreparing.then(() => bridge.setDoverodizFolder(other.world)));
  // Refused, when the other world was quicker.
  await expect.poll(async () => (await bridge.sessionCaptureStatus()).state).toMatch(/^(complete|off)$/);
});

test("a recording outlasts its world being read again, but ends with it and keeps what it had heard", async () => {
  const { bridge, world, folder } = await table();
  const { captureId, jobs, say, answer } = await record(bridge);
  // The same folder is opened again, and the capture must go on: chunk 1 is still taken. Chunk 2
  // comes after the close and gets no job.
  await bridge.setDoverodizFolder(world);
  say(MICROPHONE);
  await bridge.closeDoverodizFolder();
  say(MICROPHONE);
  await answer(0, "Last words.");
  // With the world closed, the file itself is read. A dot does not match a line break, so the end
  // must stand on the very next line after the words.
  await expect
    .poll(() => readFile(join(folder, `${captureId}.jsonl`), "utf8"))
    .toMatch(/Last words\..*\n.*"status":"complete"/);
  expect(jobs).toHaveLength(1);
});

test("a kill in mid-capture leaves a transcript that can be read and corrected", async () => {
  const { core, start, folder } = await table();
  const { captureId, say, answer } = await record(core.bridge);
  say(MICROPHONE);
  say(CALL);
  await answer(0, "First.");
  await answer(1, "Second.");
  const file = join(folder, `${captureId}.jsonl`);
  // The kill may only come once the text is on disk, or it would be lost.
  await expect.poll(() => readFile(file, "utf8")).toContain("Second.");
  await core.kill();
  // A line broken off in the middle, as a kill during a write leaves it.
  await appendFile(file, '{"t":"segment","segm');

  await using next = await start();
  const { bridge } = next;
  await bridge.localCaptureOpen(CAMPAIGN);
  expect(await bridge.sessionCaptureList()).toMatchObject([
    { status: "interrupted", segmentCount: 2, gapCount: 1 },
  ]);
  const relabel = (speakerKey: string, displayName: string) =>
    bridge.sessionCaptureRelabelSpeaker({ captureId, speakerKey, displayName });
  // U+202E turns the direction of the text after it, so a name could be shown as something other
  // than what it holds.
  expect(await relabel("s1", "A\u202Eda")).toEqual({ ok: false, reason: "invalid" });
  expect(await relabel("s9", "Ada")).toEqual({ ok: false, reason: "unknown-speaker" });
  expect(await relabel("s1", " Zoë ")).toEqual({ ok: true });
  expect(await bridge.sessionCaptureRemoveSpeakerSegments({ captureId, speakerKey: "s2" })).toEqual({
    ok: true,
    removedSegments: 1,
  });
  // The corrections do not hide the damage: the torn line and the missing end are still reported.
  expect(await bridge.sessionCaptureOpen(captureId)).toMatchObject({
    issues: [{ kind: "corrupt-line" }, { kind: "missing-end" }],
    transcript: {
      speakers: [{ displayName: "Zoë" }, {}],
      segments: [{ text: "First." }],
      removedSpeakerKeys: ["s2"],
    },
  });
});

// On macOS the line runs between Darwin 23.1 and 23.2. A release without its minor number is not
// supported, even when its major number is high enough.
test.for([
  ["win32", "10.0.22631", true],
  ["darwin", "23.1.0", false],
  ["darwin", "23.2.0", true],
  ["darwin", "24.0.0", true],
  ["darwin", "24", false],
  ["linux", "24.0.0", false],
] as const)("%s %s can record its own sound: %s", ([platform, release, supported]) => {
  expect(computerSoundSupport(platform, release).supported).toBe(supported);
});
