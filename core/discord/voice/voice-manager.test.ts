/*
 * Drives a VoiceManager over a fake link, with the clock faked so that replies, timeouts and
 * retries come due only when a test moves time. Commands go out through the link, which records
 * each one and answers or refuses it 10 ms later; link states and bridge events come in through
 * listeners that the tests tell by hand. The assertions compare the commands sent with the
 * snapshot shown.
 */
import { inspect } from "node:util";

import { afterEach, beforeEach, expect, test, vi } from "vitest";

import type { DiscordStatusSnapshot } from "../../../common/discord/link.ts";
import { createListeners } from "../../../common/listeners.ts";
import type { BridgeCommand, BridgeEvent, BridgeEventBody } from "../bridge/protocol.ts";
import { type BridgeRequestCode, BridgeRequestError } from "../bridge/request-error.ts";
import { VoiceManager } from "./voice-manager.ts";
import type { LobbyCredential, VoiceContext, VoiceProductAdapter } from "./voice-seams.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * The async form also lets promise callbacks run between timers, so a chain such as reply, next
 * command, next reply completes within one call.
 */
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
const CONNECTED = {
  state: "connected",
  user: { id: "1", username: "a", displayName: "A" },
  voiceAccess: "granted",
} as const;
const lobbyId = "9";

/**
 * Without an argument the product has a server lobby hosted by user 2 and this side is a
 * participant; with credentials it is the host of a secret lobby.
 */
function calling(way?: Pick<VoiceProductAdapter, "credentials">) {
  const [statuses, events] = [createListeners<[DiscordStatusSnapshot]>(), createListeners<[BridgeEvent]>()];
  const sent: BridgeCommand[] = [];
  const refusals = new Map<string, BridgeRequestCode>();
  const replaceBridge = vi.fn<() => void>();
  const link = {
    replaceBridge,
    status: CONNECTED as DiscordStatusSnapshot,
    onStatus: statuses.add,
    onBridgeEvent: events.add,
    // The command is noted at once but the refusal is looked up only when the reply falls due, so
    // an event emitted within those 10 ms arrives before the answer.
    async requestConnected(command: BridgeCommand) {
      sent.push(command);
      await new Promise((done) => setTimeout(done, 10));
      const code = refusals.get(command.type);
      if (code) throw new BridgeRequestError(code, "");
      return { lobbyId };
    },
  };
  const voice = new VoiceManager(link, () => {});
  const changes = createListeners();
  let context: VoiceContext = { contextId: "table", role: way ? "host" : "participant" };
  voice.registerProduct({
    product: "campaign",
    contexts: { current: () => context, onChange: changes.add },
    ...(way ?? { serverLobby: { ensure: async () => ({ ok: true, lobbyId, hostDiscordUserId: "2" }) } }),
  });
  const emit = (event: BridgeEventBody) => events.tell({ type: "event", ...event });
  return {
    voice,
    sent,
    refusals,
    replaceBridge,
    emit,
    // Empties the record, so a second call lists only what was sent after the first.
    types: () => sent.splice(0).map(({ type }) => type),
    // The status is stored before the listeners hear it, since a join reads link.status and not
    // the event.
    setLink: (status: DiscordStatusSnapshot) => statuses.tell((link.status = status)),
    moveTo(contextId: string) {
      context = { ...context, contextId };
      changes.tell();
    },
    async connect(this: void) {
      await voice.join("campaign");
      // 20 ms covers two replies, one for entering the lobby and one for starting the call; the
      // connected event comes after both.
      await pass(20);
      emit({ event: "call", lobbyId, state: "connected" });
    },
  };
}

test("a call that never connects is tried again after 1, 3 and 10 seconds, and then given up", async () => {
  const { voice, types } = calling();
  await voice.join("campaign");
  await pass(10);
  // Each round spends 10 ms on the reply and 30 s on the call that never connects, then stops 1 ms
  // short of the retry: 30,010 + 1000 - 1 = 31,009 ms in the first.
  for (const [index, delay] of [1000, 3000, 10_000].entries()) {
    await pass(30_010 + delay - 1);
    expect(voice.snapshot()).toMatchObject({ state: "joining-call", attempt: index + 1 });
    await pass(1);
  }
  await pass(30_010);
  expect(voice.snapshot()).toMatchObject({ state: "failed", failure: "timeout", product: "campaign" });
  // One first start and three retries make four; the leave comes from the failure, which hangs up.
  expect(types()).toEqual(["lobby.enter", ...Array<string>(4).fill("call.start"), "call.leave"]);
});

test.each([
  ["forbidden", "forbidden", 1],
  ["bad-request", "bridge-error", 1],
  ["offline", "offline", 4],
] as const)("a lobby that answers %s fails as %s after %i tries", async (code, failure, tries) => {
  const { voice, refusals, sent } = calling();
  refusals.set("lobby.enter", code);
  await voice.join("campaign");
  await pass(60_000);
  expect([voice.snapshot().failure, sent.length]).toEqual([failure, tries]);
});

test("who came before the lobby's reply is not missed, and the roster is bounded", async () => {
  const { voice, emit } = calling();
  await voice.join("campaign");
  // Lobby 8 is not the one being entered, so user 3 must not show up; user 2 is named before the
  // reply and must.
  emit({ event: "participant", lobbyId: "8", userId: "3", present: true });
  emit({ event: "participant", lobbyId, userId: "2", present: true, username: "host" });
  await pass(20);
  expect(voice.snapshot()).toMatchObject({
    host: "present",
    participants: [{ displayName: "host", isHost: true }],
  });
  emit({ event: "participant", lobbyId, userId: "2", present: false });
  for (let id = 100; id < 200; id++)
    emit({ event: "participant", lobbyId, userId: String(id), present: true });
  expect([voice.snapshot().host, voice.snapshot().participants.length]).toEqual(["left", 64]);
});

test("after the link was down the call is rejoined, and who was muted stays muted", async () => {
  const { voice, connect, setLink, types } = calling();
  await connect();
  // The mute waits for a reply on the faked clock; awaited alone it would never settle.
  await Promise.all([voice.setSelfMute(true), pass(10)]);
  types();
  setLink({ ...CONNECTED, state: "reconnecting" });
  expect([voice.snapshot().state, voice.activeCall()]).toEqual(["interrupted", null]);
  setLink(CONNECTED);
  // Three commands at 10 ms each: the rejoin repeats the mute without being asked, before any
  // event says that the call is connected.
  await pass(30);
  expect(types()).toEqual(["lobby.enter", "call.start", "call.setSelfMute"]);
  expect(voice.snapshot()).toMatchObject({ state: "reconnecting", self: { muted: true } });
});

test("who was muted is not heard, though the line drops again or the new call will not mute them", async () => {
  const { voice, connect, setLink, types, emit, refusals } = calling();
  await connect();
  await Promise.all([voice.setSelfMute(true), pass(10)]);
  const rejoin = async (ms: number) => {
    setLink({ ...CONNECTED, state: "reconnecting" });
    setLink(CONNECTED);
    types();
    await pass(ms);
  };
  const unmuted = {
    event: "voice",
    lobbyId,
    userId: "1",
    muted: false,
    deafened: false,
    speaking: false,
  } as const;
  emit({ event: "call", lobbyId, state: "disconnected" });
  // This reports the user's own microphone as open while the call is down; it must not overwrite
  // the remembered mute.
  emit(unmuted);
  await rejoin(20);
  emit(unmuted);
  refusals.set("call.setSelfMute", "internal");
  // With the mute refused, a fourth reply of 10 ms is needed for the leave: the call is given up
  // rather than joined with an open microphone.
  await rejoin(40);
  expect(types()).toEqual(["lobby.enter", "call.start", "call.setSelfMute", "call.leave"]);
  expect(voice.snapshot()).toMatchObject({ state: "failed", failure: "bridge-error" });
});

test.each([0, 1])("who was muted is not heard when the call is back before retry %i", async (retries) => {
  const { voice, connect, types, emit, refusals } = calling();
  await connect();
  await Promise.all([voice.setSelfMute(true), pass(10)]);
  refusals.set("call.start", "internal");
  emit({ event: "call", lobbyId, state: "disconnected" });
  // Either at once, or after 1000 ms plus the 10 ms in which the first retry is refused.
  await pass(retries * 1010);
  types();
  emit({ event: "call", lobbyId, state: "connected" });
  await pass(60_000);
  expect(types()).toEqual(["call.setSelfMute"]);
  expect(voice.snapshot()).toMatchObject({ state: "connected", self: { muted: true } });
});

test("a program that may still hold the microphone after a leave is replaced", async () => {
  const { voice, connect, emit, types, refusals, replaceBridge } = calling();
  await connect();
  await Promise.all([voice.leave(), pass(10)]);
  types();
  // No episode is left to hear this, so the manager itself answers with a leave; as that succeeds,
  // the bridge stays.
  emit({ event: "call", lobbyId, state: "connected" });
  await pass(10);
  expect([types(), replaceBridge.mock.calls.length]).toEqual([["call.leave"], 0]);
  refusals.set("call.leave", "internal");
  await connect();
  await Promise.all([voice.leave(), pass(10)]);
  expect(replaceBridge).toHaveBeenCalledOnce();
});

test("a leave that was overtaken neither ends the next call nor stands in for its leave", async () => {
  const { voice, connect, setLink } = calling();
  await connect();
  void voice.leave();
  expect(await voice.join("campaign")).toMatchObject({ error: "busy" });
  setLink({ state: "disconnected" });
  setLink(CONNECTED);
  await voice.join("campaign");
  // No time passes here, so sharing the first leave, which still waits for its reply, would hang.
  expect((await voice.leave()).voice).toMatchObject({ state: "idle", ended: "user" });
  await voice.join("campaign");
  await pass(100);
  expect(voice.snapshot().state).toBe("joining-call");
});

test("a host keeps one secret a context, which no printed form shows", async () => {
  const published: LobbyCredential[] = [];
  const { voice, connect, moveTo, types } = calling({
    credentials: {
      publish: async (_, credential) => (published.push(credential), { ok: true }),
      obtain: async () => ({ ok: false, reason: "not-admitted" }),
    },
  });
  await connect();
  await Promise.all([voice.leave(), pass(20)]);
  expect(types()).toEqual(["lobby.join", "call.start", "call.leave", "lobby.leave"]);
  await connect();
  moveTo("another");
  await pass(20);
  expect(voice.snapshot().ended).toBe("context-ended");
  await connect();
  const secrets = published.map(({ secret }) => secret.reveal());
  // Three connects but two secrets: the second connect reused the first context's, and the move to
  // another context brought a new one.
  expect([secrets.length, new Set(secrets).size]).toEqual([2, 2]);
  expect(JSON.stringify(published) + inspect(published) + String(published[0]?.secret)).not.toContain(
    secrets[0],
  );
});
