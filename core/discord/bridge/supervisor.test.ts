/*
 * Drives the supervisor through crashes, refused handshakes, hangs and stops, with FakeChild in
 * place of the bridge program and a fake clock that a test moves by calling pass. supervised
 * builds a fresh supervisor whose spawn records each child, so the length of children counts the
 * launches. The test of a missing program differs: it spawns for real, on real timers.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { spawnBridgeProcess } from "./bridge-process.ts";
import { FakeChild, SOUND_HELLO } from "./bridge-testing.ts";
import { encodeJsonFrame, frame } from "./frames.ts";
import { discordErrorCode } from "./request-error.ts";
import { DiscordBridgeSupervisor } from "./supervisor.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * The async form also lets promise callbacks run between timers. A restart needs that: its timer
 * fires, then a hello and its reply must pass before the state is ready.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

function supervised(hello: object | string | null = SOUND_HELLO) {
  const children: FakeChild[] = [];
  const log: string[] = [];
  const spawn = () => {
    // A null answer is silence, so friends.list stays open until a timeout or a crash ends it.
    const child = new FakeChild(({ type }) =>
      type === "hello" ? hello : type === "friends.list" ? null : {},
    );
    children.push(child);
    return child;
  };
  const options = {
    executablePath: "",
    applicationId: "1",
    spawn,
    log: (line: string) => void log.push(line),
  };
  return {
    supervisor: new DiscordBridgeSupervisor(options),
    children,
    log,
    child: () => children.at(-1) as FakeChild,
  };
}

test("a program that keeps crashing is restarted three times a minute, ever more slowly", async () => {
  const { supervisor, children, child } = supervised();
  await Promise.all([supervisor.start(), supervisor.start()]);
  const unanswered = supervisor.request({ type: "friends.list" }).catch(discordErrorCode);
  for (const delay of [500, 2000, 5000]) {
    child().kill();
    await pass(delay - 1);
    expect(supervisor.state).toBe("restarting");
    await pass(1);
    expect(supervisor.state).toBe("ready");
  }
  expect(await unanswered).toBe("bridge-crashed");
  // The three restarts took 7.5 seconds together, well inside the 60-second window, so this fourth
  // crash meets the limit and no fifth child appears.
  child().kill();
  await pass(120_000);
  expect([supervisor.failure, children.length]).toEqual(["restart-limit", 4]);
  // Ids count on across processes: 1 is the first hello, 2 the friends.list, 3 to 5 the hellos of
  // the restarts. A repeated command or a second hello from the doubled start would show here.
  expect(children.flatMap(({ received }) => received.map(({ id }) => id))).toEqual([1, 2, 3, 4, 5]);
});

test.each([
  [null, "handshake-failed"],
  ["protocol-mismatch", "protocol-mismatch"],
  [{ ...SOUND_HELLO, protocolVersion: 4 }, "protocol-mismatch"],
  [{ ...SOUND_HELLO, simulated: true }, "simulated-bridge"],
  [{ ...SOUND_HELLO, sdk: "yes" }, "handshake-failed"],
])("a hello of %j ends the program as %s", async (hello, failure) => {
  const { supervisor, children } = supervised(hello);
  const start = supervisor.start().catch(() => "refused");
  // A silent program is given up after 5 seconds. The rest of the minute leaves time for a
  // restart, and the single dead child shows that a failed launch brings none.
  await pass(60_000);
  expect([await start, supervisor.failure, children.map(({ isAlive }) => isAlive)]).toEqual([
    "refused",
    failure,
    [false],
  ]);
});

test("a program that is not there is missing", async () => {
  vi.useRealTimers();
  const spawn = (path: string) => spawnBridgeProcess(path, {});
  const supervisor = new DiscordBridgeSupervisor({
    executablePath: "/no/such",
    applicationId: "1",
    spawn,
    log() {},
  });
  await expect(supervisor.start()).rejects.toThrow("could not start");
  expect(supervisor.failure).toBe("bridge-missing");
});

test("a bad message costs only itself; a bad frame costs the program, and what follows is not heard", async () => {
  const { supervisor, child, log } = supervised();
  const heard: unknown[] = [];
  supervisor.onEvent((event) => heard.push(event));
  await supervisor.start();
  const join = (joinSecret: string) => encodeJsonFrame({ type: "event", event: "join", joinSecret });
  // One read carries all four frames, so the second join has already arrived when the empty audio
  // frame ends the program.
  child().print(
    Buffer.concat([frame(1, Buffer.from("secret")), join("one"), frame(2, Buffer.of()), join("two")]),
  );
  await pass(0);
  expect(heard).toMatchObject([{ joinSecret: "one" }]);
  expect(supervisor.state).toBe("restarting");
  expect(log.join()).not.toContain("secret");
});

test("a late reply is borne, but a program that answers nothing at all is restarted", async () => {
  const { supervisor, children, child } = supervised();
  await supervisor.start();
  const ask = async () => {
    const answer = supervisor.request({ type: "friends.list" }).catch(discordErrorCode);
    // The request takes 15,000 ms to time out, the devices.list probe up to 5,000 and the first
    // restart 500. That makes 20,500, so a whole restart fits in.
    await pass(21_000);
    return [await answer, supervisor.state, children.length];
  };
  expect(await ask()).toEqual(["timeout", "ready", 1]);
  // Silences this child alone; its successor answers hello as usual and becomes ready.
  child().answer = () => null;
  expect(await ask()).toEqual(["timeout", "ready", 2]);
});

test("a start during a stop waits until the old program is gone, by force if need be", async () => {
  const { supervisor, children, child } = supervised();
  await supervisor.start();
  child().leavesWhenAsked = false;
  const both = Promise.all([supervisor.stop(), supervisor.start()]);
  await pass(1499);
  expect(children.map(({ isAlive }) => isAlive)).toEqual([true]);
  await pass(1);
  await both;
  expect(children.map(({ isAlive }) => isAlive)).toEqual([false, true]);
});

test("a stop during the handshake is no failure and no crash", async () => {
  const { supervisor, children } = supervised();
  const start = supervisor.start().catch(discordErrorCode);
  // The stop raises the epoch before the launch has looked at its hello answer, so the launch
  // rejects as overtaken and records no failure.
  await supervisor.stop();
  await pass(60_000);
  expect([await start, supervisor.state, children.length]).toEqual(["bridge-not-running", "idle", 1]);
});
