/*
 * Drives the hub and the ping subscription over hand-made channels, with no network. The first
 * test reports channel states to the hub and reads why it ended where it did; the second floods
 * one subscription and counts what gets through.
 */
import { expect, test, vi } from "vitest";

import { subscribeToPings } from "../../../common/campaign/hosted/ping-channel.ts";
import { campaignPingHub } from "./ping-hub.ts";

test.each([
  ["a line that drops again and again is joined again each time", true, "joined"],
  ["a channel that never admits is given up", false, "gave-up"],
])("%s", async (_name, isAdmitted, because) => {
  let report = (_status: string) => {};
  const channel = {
    on: () => {},
    subscribe: (hear: typeof report) => void (report = hear),
    send: () => Promise.resolve("ok"),
  };
  const hub = campaignPingHub({
    client: {
      participantState: () =>
        Promise.resolve({ outcome: "ok", value: { rosterEpoch: 1, audienceKey: "dm" } } as never),
    },
    realtime: () => Promise.resolve({ channel: () => channel, removeChannel: () => Promise.resolve() }),
    sessionUid: () => "table",
    onPing: () => {},
  });
  await hub.open();
  // Six drops exceed the three rejoins that the hub allows. Being admitted sets its count back to
  // zero, so only the channel that never admits runs out.
  for (let drop = 0; drop < 6; drop += 1) {
    if (isAdmitted) report("SUBSCRIBED");
    report("CHANNEL_ERROR");
    // Joining again awaits the client and the roster; the next report must reach the new
    // subscription.
    await new Promise(setImmediate);
  }
  if (isAdmitted) report("SUBSCRIBED");
  expect(hub.state()).toMatchObject({ because });
});

test("a device that pings without end does not freeze the others", () => {
  vi.useFakeTimers();
  let broadcast = (_message: { payload: unknown }) => {};
  const channel = {
    on: (_type: string, _filter: object, hear: typeof broadcast) => void (broadcast = hear),
    subscribe: () => {},
    send: () => Promise.resolve("ok"),
  };
  const onPing = vi.fn<() => void>();
  subscribeToPings(
    { channel: () => channel, removeChannel: () => Promise.resolve() },
    { sessionUid: "table", rosterEpoch: 1, fromChair: "dm", onPing },
  );
  const ping = () =>
    broadcast({ payload: { fromChair: "player:ruth", col: 1, row: 1, atIso: new Date().toISOString() } });
  // The faked clock stands still here, so all 5000 fall in the same instant.
  for (let sent = 0; sent < 5000; sent += 1) ping();
  expect(onPing.mock.calls.length).toBeLessThan(20);
  onPing.mockClear();
  vi.advanceTimersByTime(1000);
  ping();
  expect(onPing).toHaveBeenCalledOnce();
  vi.useRealTimers();
});
