/*
 * Checks the published bridge from both of its ends, with a fake port in place of the core and a
 * small object in place of the page's global scope. `openPage` publishes onto that object and
 * records what is invoked and sent. A test then plays the core through `push` and the browser
 * through `setOnline`. Publishing starts the connectivity watch without waiting for it, so the
 * tests about online state wait before they assert.
 */
import { expect, test, vi } from "vitest";
import { CONNECTIVITY_CHANNEL, CONNECTIVITY_WATCH_CHANNEL } from "../../common/bridge/connectivity.ts";
import type { Devadidov } from "../../common/bridge/devadidov.ts";
import { bridgeCalls } from "../../common/bridge/calls.ts";
import type { PagePort } from "../../common/page-port.ts";
import { type PageScope, publishBridge } from "./bridge-script.ts";

/** A core that answers the connectivity question as told, and a page that is online until told otherwise. */
function openPage({ watch = false as unknown, online = true } = {}) {
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const invoked: [channel: string, args: readonly unknown[]][] = [];
  const sent: [channel: string, args: readonly unknown[]][] = [];
  const port: PagePort = {
    invoke: async (channel, args) => {
      invoked.push([channel, args]);
      if (channel !== CONNECTIVITY_WATCH_CHANNEL) return `answer of ${channel}`;
      // Thrown inside an async function, so the bridge sees a rejected request, as from a core
      // that has no handler.
      if (watch instanceof Error) throw watch;
      return watch;
    },
    send: (channel, args) => void sent.push([channel, args]),
    on: (channel, listener) => {
      const heard = listeners.get(channel) ?? new Set();
      // `add` returns the set itself, so one line serves both a new channel and a known one.
      listeners.set(channel, heard.add(listener));
      return () => void heard.delete(listener);
    },
    facts: { buildVersion: "1.2.3" },
    pathOfFile: (file) => (file === "dropped" ? "/home/a/map.png" : ""),
  };
  const events = new EventTarget();
  const navigator = { onLine: online };
  const page = {
    navigator,
    addEventListener: vi.fn<NonNullable<PageScope["addEventListener"]>>((event, listener) =>
      events.addEventListener(event, listener),
    ),
  };
  // The bridge is defined on `page` itself, whose type does not mention it, hence the cast below.
  publishBridge(port, page);
  return {
    devadidov: (page as unknown as { devadidov: Devadidov }).devadidov,
    page,
    invoked,
    sent,
    push: (channel: string, payload?: unknown) => listeners.get(channel)?.forEach((hear) => hear(payload)),
    setOnline: (onLine: boolean) => {
      // Changed before the event goes out, because the bridge reads `onLine` when it hears the
      // event and takes nothing from the event itself.
      navigator.onLine = onLine;
      events.dispatchEvent(new Event(onLine ? "online" : "offline"));
    },
  };
}

test("the page gets functions for every member and cannot change them", () => {
  const { devadidov, page } = openPage();
  expect(Object.keys(devadidov).sort()).toEqual(Object.keys(bridgeCalls).sort());
  expect(Object.values(devadidov).every((member) => typeof member === "function")).toBe(true);
  // `Object.assign` throws where a property cannot be written: here because the object is frozen,
  // in the next line because `defineProperty` leaves `devadidov` read-only.
  expect(() => Object.assign(devadidov, { getSettings: null })).toThrow(TypeError);
  expect(() => Object.assign(page, { devadidov: null })).toThrow(TypeError);
});

test("each kind of member reaches the core in its own way", async () => {
  const { devadidov, invoked, sent } = openPage();
  expect(await devadidov.openExternal("https://a.b")).toBe("answer of external:open");
  expect(invoked).toContainEqual(["external:open", ["https://a.b"]]);
  expect(devadidov.localCaptureState("c1", "active")).toBeUndefined();
  // Exact equality holds because the watch is answered with false by default, so no online state
  // is mixed in.
  expect(sent).toEqual([["local-capture:recorder-state", ["c1", "active"]]]);
  expect(devadidov.bootInfo()).toEqual({ buildVersion: "1.2.3" });
  expect(devadidov.getPathForDroppedFile("dropped")).toBe("/home/a/map.png");
  expect(devadidov.getPathForDroppedFile("made in the page")).toBe("");
});

test("subscriptions are independent of each other and hear what the member promises", () => {
  const { devadidov, push } = openPage();
  const scopes: string[] = [];
  const others: string[] = [];
  const stop = devadidov.onTrashChanged((scope) => scopes.push(scope));
  devadidov.onTrashChanged((scope) => others.push(scope));
  // A push without a scope is heard as "world".
  for (const scope of ["device", "world-switch", undefined]) push("trash:changed", scope);
  stop();
  // Stopping twice must do no harm, and the other subscriber still hears the last push.
  stop();
  push("trash:changed", "device");
  expect(scopes).toEqual(["device", "world-switch", "world"]);
  expect(others).toEqual(["device", "world-switch", "world", "device"]);

  const opened: string[] = [];
  devadidov.onOpenEntryLink((entryId) => opened.push(entryId));
  // A payload that is no string is dropped without calling the listener.
  push("halvek:openEntryLink", 5);
  push("halvek:openEntryLink", "mira");
  expect(opened).toEqual(["mira"]);

  const joined = vi.fn<() => void>();
  devadidov.onDiscordJoinIntent(joined);
  push("discord:join-intent-available", "secret");
  // One call with no arguments: the listener learns that there is an intent, but not the payload.
  expect(joined.mock.calls).toEqual([[]]);
});

test("sign-in outcomes wait for a subscriber, the newest eight of them", () => {
  const { devadidov, push } = openPage();
  const signIn = (id: number) => push("account:callback", id);
  // Nine outcomes come in before anyone listens. The buffer holds eight, so the ninth pushes out
  // the first, and 2 to 9 remain.
  for (let id = 1; id <= 9; id++) signIn(id);

  const first: unknown[] = [];
  const stopFirst = devadidov.onAccountCallback((outcome) => first.push(outcome));
  expect(first).toEqual([2, 3, 4, 5, 6, 7, 8, 9]);

  const second: unknown[] = [];
  const stopSecond = devadidov.onAccountCallback((outcome) => second.push(outcome));
  // The second subscriber has already taken over, so the first one's stop must not remove it: 10
  // goes to the second, and the first stays at eight.
  stopFirst();
  signIn(10);
  expect([first.length, second]).toEqual([8, [10]]);

  stopSecond();
  // With nobody subscribed, 11 waits. 10 was delivered directly and never stored, so the third
  // subscriber hears 11 alone.
  signIn(11);
  const third: unknown[] = [];
  devadidov.onAccountCallback((outcome) => third.push(outcome));
  expect(third).toEqual([11]);
});

test("the page reports its online state to a core that wants it", async () => {
  const { page, sent, setOnline } = openPage({ watch: true, online: false });
  // Both listeners are added after the first report, so once they are there the starting "offline"
  // has been sent.
  await vi.waitFor(() => expect(page.addEventListener).toHaveBeenCalledTimes(2));
  setOnline(true);
  setOnline(false);
  expect(sent).toEqual(["offline", "online", "offline"].map((state) => [CONNECTIVITY_CHANNEL, [state]]));
});

// Only the boolean true counts as wanting the state. A rejection, false and the string "true" all
// leave the page silent.
test.each([new Error("no handler"), false, "true"])(
  "no online state is reported when the core answers %s",
  async (watch) => {
    const { page, sent } = openPage({ watch });
    // Lets the pending promise steps finish first. Without this the assertions would hold merely
    // because nothing had run yet.
    await new Promise((resolve) => setTimeout(resolve));
    expect(sent).toEqual([]);
    expect(page.addEventListener).not.toHaveBeenCalled();
  },
);
