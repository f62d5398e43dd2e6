/** The real engine, watermark and client, between a call and a consent service that are both slow and unreliable. */
import { type FileHandle, mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";

import type { CaptureSourceState } from "../../../common/capture/local-capture-wire.ts";
import { CaptureAuthority } from "../../../test/services/capture-authority.ts";
import type { CaptureAudioChunk, CaptureAudioSource } from "../engine/audio-source.ts";
import { SessionCaptureService } from "../engine/capture-engine.ts";
import { contextTranscripts } from "../engine/context-transcripts.ts";
import { productionCaptureSeams } from "../engine/product-seams.ts";
import { captureListeners } from "../listeners.ts";
import { TranscriptWriter } from "../transcripts/transcript-writer.ts";
import { captureConsentTransport } from "./consent-client.ts";
import { VodezizEvizCapture } from "./meeting-capture.ts";

const WORLD = "11111111-1111-4111-8111-111111111111";
/**
 * Keep n to one digit: the test that swaps Discord users finds the voices in an answer by their
 * leading 9 and seventeen more digits.
 */
const person = (n: number) => ({
  account: `00000000-0000-4000-8000-00000000000${n}`,
  voice: `90000000000000000${n}`,
});
/**
 * The stranger has a role in the world like the others, but no test lets them decide, so nothing
 * of theirs may ever be heard.
 */
const [HOST, BRAM, CORA, STRANGER] = [person(1), person(2), person(3), person(4)];
const PEOPLE = [HOST, BRAM, CORA, STRANGER];
type Person = typeof HOST;

const after = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

beforeEach(() => {
  // Only these three are faked. Promises and file access stay real, so the transcript's writes go
  // on while the tests move the time by hand.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  vi.spyOn(console, "warn").mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** Everybody talks all the time. Commands and audio each travel in order, and late. */
function busyCall(delay: () => number, refusesToStop: () => boolean) {
  const chunks = captureListeners<[CaptureAudioChunk]>();
  const states = captureListeners<[string, CaptureSourceState]>();
  // Each call waits for the one before it as well as for its own delay, so nothing overtakes. With
  // delays of 300 and then 50 ms asked for together, both finish at 300 ms.
  const pipe = () => {
    let last: Promise<unknown> = Promise.resolve();
    return () => (last = Promise.all([last, after(delay())]));
  };
  // Acknowledgements and audio share the way up. Whatever was cut before a withdrawal took effect
  // therefore arrives before the withdrawal is acknowledged.
  const [down, up] = [pipe(), pipe()];
  // Where the uncut audio of each voice begins. A voice without an entry is not being listened to.
  const talkingSince = new Map<string, number>();
  const spoken: { who: Person; from: number; to: number; chunk: CaptureAudioChunk }[] = [];
  let capture = { captureId: "", startedAt: 0 };
  const report = (state: CaptureSourceState) => states.tell(capture.captureId, state);

  const source: CaptureAudioSource = {
    async start(_lobby, captureId) {
      capture = { captureId, startedAt: Date.now() };
      report("active");
    },
    async allow(_capture, voice, allowed) {
      await down();
      // A refusal leaves the voice's entry in place, so its audio keeps coming after the
      // withdrawal and the engine has to keep it out by itself.
      if (!allowed && refusesToStop()) throw new Error("still listening");
      if (!allowed) talkingSince.delete(voice);
      else if (!talkingSince.has(voice)) talkingSince.set(voice, Date.now());
      await up();
    },
    stop: async () => report("stopped"),
    onChunk: chunks.add,
    onGap: () => () => undefined,
    onState: states.add,
  };

  // Turns what the person said since the last cut, or since they were allowed, into one chunk. The
  // next one begins where this one ends, so the chunks of a voice leave no hole while it stays
  // allowed. Nothing is made for a voice that is not allowed, or when no time has passed.
  function cut(who: Person): void {
    // The stranger's voice comes from a program that does not heed what it was told.
    const [from, to] = [
      talkingSince.get(who.voice) ?? (who === STRANGER ? Date.now() - 500 : null),
      Date.now(),
    ];
    if (from === null || from === to) return;
    talkingSince.set(who.voice, to);
    const times = { startedAtMs: from - capture.startedAt, endedAtMs: to - capture.startedAt };
    // The number doubles as the only sample, which lets the worker below say exactly which chunk
    // reached it.
    const seq = spoken.length + 1;
    const chunk = {
      captureId: capture.captureId,
      userId: who.voice,
      seq,
      ...times,
      sampleRate: 16_000,
      samples: Int16Array.of(seq),
      localMicrophone: false,
      cutAtMaxLength: false,
    };
    // Noted when it is said, not when it arrives, so the record also holds the chunks that get
    // lost on the way.
    spoken.push({ who, from, to, chunk });
    void up().then(() => chunks.tell(chunk));
  }
  return { source, cut, spoken, report };
}

async function meeting(delay: () => number = () => 0, refusesToStop = () => false) {
  const root = await mkdtemp(join(tmpdir(), "tavro-meeting-"));
  onTestFinished(() => rm(root, { recursive: true, force: true }));
  // The authority looks roles up here at each question, so deleting an entry during a test takes
  // that person out of the world.
  const roles = new Map(
    PEOPLE.map(({ account }) => [account, account === HOST.account ? "owner" : "editor"]),
  );
  const authority = new CaptureAuthority({
    roleOf: (_world, account) => roles.get(account),
    discordIdOf: (account) => PEOPLE.find((one) => one.account === account)?.voice ?? null,
    // Its clock is an hour ahead of the host's.
    now: () => Date.now() + 3_600_000,
  });
  // The state of the connection to the consent service, which a test may change at any moment.
  // Only the answers to reads pass through `spoil`; opening and ending a capture stay intact.
  const line = { isDown: false, delay: () => 0, spoil: (answer: object) => answer };
  vi.spyOn(globalThis, "fetch").mockImplementation(async (address, init) => {
    const { captureId = "", state = "" } = JSON.parse((init?.body as string | null) ?? "{}") as Record<
      string,
      string
    >;
    // Without a delay no timer is set, so a request finishes although the fake time stands still.
    // That is why the tests can await a start directly.
    const travel = () => (line.delay() > 0 ? after(line.delay()) : undefined);
    // The service acts between the two journeys. A request that is under way when the line goes
    // down is lost, but an answer that has already been given still arrives.
    await travel();
    if (line.isDown) throw new Error("no connection");
    const answer = {
      link: () => ({ linked: true, discordUserId: HOST.voice, linkedAt: "" }),
      open: () => authority.open(HOST.account, WORLD, captureId),
      state: () => authority.setState(HOST.account, captureId, state),
      read: () => line.spoil(authority.read(HOST.account, WORLD)),
    }[(address as string).split("/").at(-1) as "link" | "open" | "state" | "read"]();
    await travel();
    return Response.json(answer);
  });

  const call = busyCall(delay, refusesToStop);
  const activeCall = () => ({ lobbyId: "1", product: "vodeziz-eviz", contextId: WORLD }) as const;
  const participants = PEOPLE.map((one, n) => ({
    discordUserId: one.voice,
    displayName: `Person ${n}`,
    isSelf: one === HOST,
    isHost: one === HOST,
    muted: false,
    deafened: false,
    speaking: true,
  }));
  // The voice snapshot never reports a change and there is no live channel, so the capture learns
  // of decisions through its own reads alone.
  const capture = new VodezizEvizCapture({
    currentActivation: () => ({ worldUid: WORLD, accountId: HOST.account, role: "owner", generation: 1 }),
    voice: { activeCall, snapshot: () => ({ participants }), onSnapshot: () => () => undefined },
    transport: captureConsentTransport({
      env: { HALVEK_DISCORD_AUTH_URL: "https://consent.example" },
      accessToken: async () => "token",
    }),
    live: { join: () => null },
    worldRootFor: async () => root,
    halvekNames: async () => new Map(),
    now: Date.now,
  });
  const heard: number[] = [];
  const wall = { aheadMs: 0 };
  const seams = productionCaptureSeams([capture.provider], activeCall);
  const engine = new SessionCaptureService({
    ...seams,
    source: call.source,
    worker: {
      async transcribe({ samples: [seq = 0] }) {
        heard.push(seq);
        await after(delay());
        // Chunks 11, 22, 33 and so on fail in the worker, a loss that has to show as a gap like
        // the others.
        return seq % 11 === 0 ? { ok: false, reason: "failed" } : { ok: true, text: `words ${seq}` };
      },
    },
    modelState: async () => "installed",
    transcriberAttached: () => true,
    // Lies a fraction beside the whole milliseconds of the capture's own clock, so nothing may
    // depend on the two giving equal numbers.
    now: () => Date.now() + 0.25,
    wallClock: () => Date.now() + wall.aheadMs,
  });
  capture.attach(engine);

  const decisions: { who: Person; at: number; granted: boolean }[] = [];
  return {
    ...call,
    engine,
    capture,
    authority,
    roles,
    line,
    heard,
    wall,
    // Goes straight to the authority, past the unreliable line, and needs a capture that has
    // started. `at` is the test's own time, comparable with a chunk's `from` and `to`, unlike the
    // authority's clock.
    decide(who: Person, granted: boolean) {
      authority.decide(who.account, engine.status.captureId ?? "", granted);
      decisions.push({ who, at: Date.now(), granted });
    },
    // True for the host, and for others when their last decision up to the chunk's beginning was a
    // yes and no withdrawal falls inside it. With a yes at 1000 and a no at 3000, a chunk from
    // 1500 to 3000 passes and one from 2500 to 3500 does not.
    agreedThroughout({ who, from, to }: { who: Person; from: number; to: number }) {
      const theirs = decisions.filter((decision) => decision.who === who);
      return (
        who === HOST ||
        (theirs.findLast(({ at }) => at <= from)?.granted === true &&
          theirs.every(({ at, granted }) => granted || at <= from || at >= to))
      );
    },
    async finish() {
      // The stop waits on timers, so it is awaited only after the time has been moved; awaiting it
      // first would hang.
      const stopped = engine.stop();
      await pass(90_000);
      await stopped;
      // Opening the transcript may ask the service again, and nobody moves the time any more.
      // Disposing has to come after it, since a disposed capture resolves no context.
      line.delay = () => 0;
      const opened = await contextTranscripts(engine, seams.resolveContext).openTranscript(
        engine.status.captureId,
      );
      capture.dispose();
      if (!opened.ok) throw new Error(opened.reason);
      expect(opened.issues).toEqual([]);
      return opened.transcript;
    },
  };
}

/**
 * A repeatable generator, so a failing seed can be run again. The state is kept to 32 unsigned
 * bits and scaled to a whole number from 0 to below - 1: a state of half the range gives 2 for
 * `below` 4.
 */
function chance(seed: number): (below: number) => number {
  let state = seed * 2_654_435_761;
  return (below) =>
    Math.floor(((state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0) / 2 ** 32) * below);
}

test.for(Array.from({ length: 25 }, (_, seed) => seed + 1))(
  "in any order of consent, audio and outages, only what was agreed to is heard, and every loss is a gap (%i)",
  async (seed) => {
    // Delays, refusals and steps all draw from this one sequence, so one more draw anywhere
    // changes everything that follows it.
    const random = chance(seed);
    const scene = await meeting(
      () => random(400),
      () => random(4) === 0,
    );
    // Started before the line gets its delays, because the time does not move during this await.
    expect(await scene.engine.start()).toMatchObject({ ok: true });
    scene.line.delay = () => random(900);
    for (let step = 0; step < 160; step += 1) {
      // Of a hundred throws, 20 are decisions, and 2 cut the line or 4 restore it; the rest are
      // speech. An outage so lasts 25 steps on average, about 14 seconds, which is long enough for
      // the capture to pause.
      const dice = random(100);
      if (dice < 20) scene.decide(random(2) ? BRAM : CORA, random(3) > 0);
      else if (dice < (scene.line.isDown ? 24 : 22)) scene.line.isDown = !scene.line.isDown;
      else scene.cut(PEOPLE[random(4)] ?? HOST);
      await pass(1 + random(1100));
    }
    // What is still on its way at the stop is lost by the host's own wish.
    await pass(1000);
    const { segments, gaps, speakers, status } = await scene.finish();

    expect(status).toBe("complete");
    expect(speakers.map(({ discordUserId }) => discordUserId)).not.toContain(STRANGER.voice);
    // Without this, a capture that heard nobody would pass the check that follows.
    expect(scene.heard).not.toEqual([]);
    expect(
      scene.spoken.filter(
        (speech) => scene.heard.includes(speech.chunk.seq) && !scene.agreedThroughout(speech),
      ),
    ).toEqual([]);
    // What was said and did not become a segment must touch a gap, whether consent, an outage or
    // the worker was the cause. The stranger is left out, as nothing was promised about them.
    for (const speech of scene.spoken) {
      const { seq, userId, startedAtMs, endedAtMs } = speech.chunk;
      if (speech.who === STRANGER || segments.some((segment) => segment.seq === seq)) continue;
      const key = speakers.find(({ discordUserId }) => discordUserId === userId)?.speakerKey;
      // A gap without a speakerKey counts for everybody, including a person who never got a key.
      // Gaps that merely touch the chunk's ends count as well.
      const marks = gaps.filter(
        (gap) =>
          (gap.speakerKey ?? key) === key && gap.startedAtMs <= endedAtMs && gap.endedAtMs >= startedAtMs,
      );
      expect(marks, `chunk ${seq} was lost without a word`).not.toEqual([]);
    }
  },
);

test("what a member said up to their removal stays, and what they said after it is never heard", async () => {
  const scene = await meeting();
  await scene.engine.start();
  scene.decide(BRAM, true);
  await pass(3000);
  scene.cut(BRAM);
  await pass(500);
  scene.roles.delete(BRAM.account);
  // The answer is dropped. What matters is that the authority looks at the roles now, half a
  // second after the first speech and before the second.
  scene.authority.read(HOST.account, WORLD);
  await pass(100);
  scene.cut(BRAM);
  await pass(3000);
  expect(scene.capture.view().people.map(({ consent }) => consent)).toEqual([
    "host",
    "removed",
    "not-yet",
    "not-yet",
  ]);
  expect(JSON.stringify(scene.capture.view())).not.toMatch(new RegExp(`${BRAM.voice}|${BRAM.account}`));
  const { segments, gaps } = await scene.finish();
  // Chunk 2 did not even reach the worker; leaving it out of the transcript would not be enough.
  expect(scene.heard).toEqual([1]);
  expect([segments.length, gaps.map(({ reason }) => reason)]).toEqual([1, ["participant-removed"]]);
});

test("a source that never says that it has stopped may have kept the last words, and leaves a gap", async () => {
  const scene = await meeting();
  scene.source.stop = async () => undefined;
  await scene.engine.start();
  await pass(500);
  scene.cut(HOST);
  await pass(4000);
  const { gaps, status } = await scene.finish();
  // The only chunk covers 0 to 500 ms and the stop comes at 4500, so the gap spans exactly the
  // time for which no audio arrived.
  expect([gaps, status]).toMatchObject([
    [{ startedAtMs: 500, endedAtMs: 4500, reason: "bridge-error" }],
    "complete",
  ]);
});

test("a capture that ends with its call has lost nothing", async () => {
  const scene = await meeting();
  scene.source.stop = async () => undefined;
  await scene.engine.start();
  await pass(500);
  scene.cut(HOST);
  await pass(4000);
  // The one difference to the test before: the source itself says that it has stopped, so nothing
  // can still be on its way.
  scene.report("stopped");
  const { segments, gaps, status } = await scene.finish();
  expect([segments.length, gaps, status]).toEqual([1, [], "complete"]);
});

test("when two members change Discord users, each is heard only after their own agreement, and as themselves", async () => {
  const scene = await meeting();
  await scene.engine.start();
  scene.decide(BRAM, true);
  await pass(3000);
  scene.cut(BRAM);
  await pass(3000);
  const other = new Map([
    [BRAM.voice, CORA.voice],
    [CORA.voice, BRAM.voice],
  ]);
  // From here the service links each of the two accounts to the other's voice. The host's voice is
  // not in the map and stays as it is.
  scene.line.spoil = (answer) =>
    JSON.parse(JSON.stringify(answer).replaceAll(/9\d{17}/g, (voice) => other.get(voice) ?? voice)) as object;
  await pass(3000);
  // This voice now belongs to Cora, who has not agreed, so no chunk is made. Cora's old voice now
  // belongs to Bram, whose agreement still holds, so the next line does make one.
  scene.cut(BRAM);
  scene.cut(CORA);
  await pass(3000);
  scene.decide(CORA, true);
  await pass(3000);
  scene.cut(BRAM);
  await pass(3000);
  const { segments, speakers } = await scene.finish();
  // `who` names the voice's first owner, not the account that it now speaks for. That is why this
  // order differs from the order of accounts expected below.
  expect(scene.spoken.map(({ who }) => who)).toEqual([BRAM, CORA, BRAM]);
  const speakerOf = new Map(speakers.map((speaker) => [speaker.speakerKey, speaker.halvekAccountUid]));
  expect(segments.map(({ speakerKey }) => speakerOf.get(speakerKey))).toEqual([
    BRAM.account,
    BRAM.account,
    CORA.account,
  ]);
});

test.for([
  ["no time", { serverNow: "yesterday" }],
  ["no rows", { consents: undefined }],
  [
    "a row that is removed and granted",
    {
      consents: [
        {
          accountUid: BRAM.account,
          granted: true,
          decidedAt: "2026-01-01T00:00:00Z",
          removed: true,
          removedAt: "2026-01-01T00:00:00Z",
          verifiedDiscordUserId: null,
        },
      ],
    },
  ],
  ["an unknown refusal", { outcome: "refused", code: "because" }],
] as const)(
  "answers with %s confirm nothing: the capture pauses, and a stop marks the pause",
  async ([, spoilt]) => {
    const scene = await meeting();
    scene.line.spoil = (answer) => ({ ...answer, ...spoilt });
    await scene.engine.start();
    await pass(1000);
    scene.cut(HOST);
    // The pause is due 12 seconds after the start. This ends at 1000 + 10,999 = 11,999 ms, one
    // short of it, and the next step goes past it.
    await pass(10_999);
    expect(scene.engine.status.paused).toBe(false);
    await pass(2000);
    expect(scene.engine.status.paused).toBe(true);
    const { gaps } = await scene.finish();
    expect(scene.heard).toEqual([]);
    // Even the host's own chunk is held until a read confirms it. At the stop it becomes a gap of
    // its own, beside the one for everybody that begins with the pause.
    expect(gaps).toMatchObject([
      { speakerKey: "s1", reason: "consent-unconfirmed" },
      { speakerKey: null, startedAtMs: 12_000, reason: "consent-unconfirmed" },
    ]);
  },
);

test("a read from before the announcement does not stop the capture, but the service dropping it does", async () => {
  const scene = await meeting();
  scene.line.delay = () => 500;
  // The request reaches the service at 500 ms and finds no capture. Its answer arrives at 1000 ms,
  // after the start at 600, and has to be ignored.
  void scene.capture.refresh();
  await pass(600);
  scene.line.delay = () => 0;
  await scene.engine.start();
  await pass(1000);
  expect(scene.engine.state).toBe("active");
  scene.authority.captures.clear();
  await pass(2500);
  expect(["processing", "complete"]).toContain(scene.engine.state);
  await vi.waitFor(() => expect(scene.engine.holdsOpenTranscript).toBe(false));
});

test("a start ends the capture that a crash of this host's computer has left on", async () => {
  const scene = await meeting();
  scene.authority.open(HOST.account, WORLD, "left-behind");
  // The start ends what the last read has shown, so the capture left behind must have been read
  // first.
  await scene.capture.refresh();
  expect(await scene.engine.start()).toMatchObject({ ok: true });
  expect(scene.authority.captures.get("left-behind")?.state).toBe("ended");
  await scene.finish();
});

test("members learn of an end that an outage held up, and a start whose answer was lost is no obstacle", async () => {
  const scene = await meeting();
  const open = scene.authority.open.bind(scene.authority);
  // The service opens the capture and only then fails, so the host cannot know whether it is
  // running.
  vi.spyOn(scene.authority, "open").mockImplementationOnce((...asked) => {
    open(...asked);
    throw new Error("the answer is lost");
  });
  expect(await scene.engine.start()).toMatchObject({ reason: "notice-failed" });
  expect(await scene.engine.start()).toMatchObject({ ok: true });
  scene.line.isDown = true;
  void scene.engine.stop();
  // Long enough for the direct attempts to end it to fail. The 15 seconds after the outage then
  // leave room for one idle poll, which tells the service again before it reads.
  await pass(60_000);
  scene.line.isDown = false;
  await pass(15_000);
  expect(Array.from(scene.authority.captures.values(), ({ state }) => state)).toEqual(["ended", "ended"]);
  await scene.finish();
});

test("a start while a slow disk closes the last capture is announced and heard", async () => {
  const scene = await meeting();
  await scene.engine.start();
  const { writer } = scene.engine.recording ?? {};
  const close = writer?.close.bind(writer);
  const disk = { finish: () => {} };
  const slow = new Promise<void>((resolve) => (disk.finish = resolve));
  // Holds back only the first close, which is the shutdown's. The real close was bound above,
  // before the replacement, and runs once the disk is let go.
  vi.spyOn(TranscriptWriter.prototype, "close").mockImplementationOnce(() => slow.then(close));
  void scene.engine.shutdown();
  const started = scene.engine.start();
  await pass(1000);
  disk.finish();
  expect(await started).toMatchObject({ ok: true });
  await pass(1000);
  scene.cut(HOST);
  await pass(3000);
  expect((await scene.finish()).segments).toMatchObject([{ text: "words 1" }]);
});

test("a disk that refuses the very last line leaves no transcript that counts as ready", async () => {
  const scene = await meeting();
  await scene.engine.start();
  await pass(500);
  scene.cut(HOST);
  await pass(100);
  // The handle is private to the writer. Replacing its method on this one object makes the appends
  // fail from here on without touching other files.
  const file = Reflect.get(scene.engine.recording?.writer ?? {}, "file") as FileHandle;
  vi.spyOn(file, "appendFile").mockRejectedValue(new Error("ENOSPC"));
  const stopped = scene.engine.stop();
  await pass(5000);
  expect(await stopped).toMatchObject({ state: "failed", segmentCount: 1 });
  // `finish` would demand a transcript that opens without issues, which this one must not be.
  scene.capture.dispose();
});

test("a transcript is dated by the wall clock at its start, which counts the hours that the computer slept", async () => {
  const scene = await meeting();
  scene.wall.aheadMs = 8 * 3_600_000;
  const woke = Date.now() + scene.wall.aheadMs;
  await scene.engine.start();
  // Setting the clock back during the capture must not make it end before it began.
  scene.wall.aheadMs = 0;
  await pass(5000);
  const { startedAt, endedAt } = await scene.finish();
  expect(Date.parse(startedAt)).toBe(woke);
  // The wall clock now reads about eight hours before the start, so the end can only come from the
  // start plus the time that has passed.
  expect(Date.parse(endedAt ?? "")).toBeGreaterThanOrEqual(woke + 5000);
});

test("the Discord user of the account before is never taken for the new account's", async () => {
  const answers = [BRAM.voice, HOST.voice];
  const transport = captureConsentTransport({
    env: { HALVEK_DISCORD_AUTH_URL: "https://consent.example" },
    accessToken: async () => "token",
  });
  vi.spyOn(globalThis, "fetch").mockImplementation(async () => {
    // The account changes while the first request is under way. Bram's answer must be thrown away
    // and asked for again; the second call has to use what was kept, since no third answer exists.
    if (answers.length === 2) transport.forgetIdentity();
    return Response.json({ linked: true, discordUserId: answers.shift(), linkedAt: "" });
  });
  expect([await transport.ownDiscordUserId(), await transport.ownDiscordUserId()]).toEqual([
    HOST.voice,
    HOST.voice,
  ]);
});
