/*
 * Drives the media fetcher, the tile map watcher and the playhead functions with fake timers and
 * hand-made services. A test hands ids to the fetcher through `want`, lets time pass, then reads
 * `heldFor` or counts the calls the service got. Nothing here waits for a real clock, so a retry
 * happens only when `pass` moves time on, and expectations read before that see the state in
 * between.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { OUT_OF_REACH, refusal } from "../client/companion-request.ts";
import { tileMapWatcher } from "../map/tile-map.ts";
import { type MediaSource, type MediaWant, TableMediaFetcher } from "./media-fetcher.ts";
import { applyTrackToElement, projectPlayhead } from "./playback.ts";

const BYTES = { outcome: "ok", value: { body: Uint8Array.of(1) } } as const;
/**
 * Gives every id the same priority, so no expectation here can lean on one item being wanted more
 * than another.
 */
const wants = (mode: MediaWant["mode"], ...ids: string[]) => ids.map((id) => ({ id, mode, priority: 1 }));
/**
 * Even with 0 ms this lets pending promise callbacks run, which is why it follows `want` before
 * anything is read.
 */
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
/**
 * The consumer on whose behalf media is wanted. The tests pass the same object again, so a later
 * `want` takes the place of the earlier list.
 */
const stage = {};

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("navigator", { onLine: true });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test("a picture that is not there yet is asked for again, and one that is refused is not", async () => {
  // Used up one per request for "late": first not ready, then out of reach, then the bytes. A
  // fourth request would get undefined.
  const answers = [refusal("not-ready"), OUT_OF_REACH, BYTES];
  const fetch = vi.fn<MediaSource["campaignSessionFetchMedia"]>(async (id) =>
    id === "late" ? answers.shift()! : refusal("not-authorised"),
  );
  const fetcher = new TableMediaFetcher({ campaignSessionFetchMedia: fetch });
  fetcher.want(stage, wants("blob", "late", "secret"));
  await pass();
  expect(fetcher.heldFor("late")).toEqual({ status: "retrying", why: "not-ready" });
  await pass(60_000);
  expect([fetcher.heldFor("late").status, fetcher.heldFor("secret").status]).toEqual(["held", "refused"]);
  // Three requests for "late" and a single one for "secret", although a whole minute went by.
  expect(fetch).toHaveBeenCalledTimes(4);
});

test("a service that does not stream is asked once, and its films are fetched whole", async () => {
  const mediaAddress = vi.fn<NonNullable<MediaSource["mediaAddress"]>>(async () =>
    refusal("not_implemented"),
  );
  const fetcher = new TableMediaFetcher({ campaignSessionFetchMedia: async () => BYTES, mediaAddress });
  fetcher.want(stage, wants("stream", "one", "two"));
  await pass();
  for (const id of ["one", "two"])
    expect(fetcher.heldFor(id)).toMatchObject({ src: expect.stringMatching(/^blob:/) });
  // Two films were wanted, yet the first "not_implemented" settles the matter for both.
  expect(mediaAddress).toHaveBeenCalledOnce();
});

test("a stream that fails gets one fresh address, and more only after an outage", async () => {
  // Numbers the addresses, so that "link 2" proves a fresh one was asked for and not the first one
  // reused.
  let issued = 0;
  const fetcher = new TableMediaFetcher({
    campaignSessionFetchMedia: async () => BYTES,
    mediaAddress: async () => ({ outcome: "ok", value: { url: `link ${++issued}`, expiresAtMs: Infinity } }),
  });
  const afterAnError = async () => (fetcher.reportUnsupported("film"), await pass(), fetcher.heldFor("film"));
  fetcher.want(stage, wants("stream", "film"));
  await pass();
  expect(await afterAnError()).toMatchObject({ src: "link 2" });
  // The outage is noted before the second error. That error still ends in "unsupported", and only
  // `recover` brings "link 3".
  fetcher.noteOffline();
  expect(await afterAnError()).toEqual({ status: "unsupported" });
  fetcher.recover();
  await pass();
  expect(fetcher.heldFor("film")).toMatchObject({ src: "link 3" });
  await afterAnError();
  // No `noteOffline` came before this one, so recovering does not earn the film another address.
  fetcher.recover();
  await pass();
  expect(fetcher.heldFor("film")).toEqual({ status: "unsupported" });
});

test("old Scenes' pictures are let go, and on leaving all are, also one still on its way", async () => {
  const [made, revoked] = [vi.spyOn(URL, "createObjectURL"), vi.spyOn(URL, "revokeObjectURL")];
  // Object URLs keep their bytes in memory until they are revoked, so made minus revoked is what
  // is still held.
  const held = () => made.mock.calls.length - revoked.mock.calls.length;
  const fetcher = new TableMediaFetcher({ campaignSessionFetchMedia: async () => BYTES });
  for (let scene = 0; scene < 200; scene++) {
    fetcher.want(stage, wants("blob", "portrait", `picture ${scene}`));
    await pass();
  }
  expect(held()).toBeLessThan(60);
  // 200 pictures and one portrait. The portrait is wanted in every Scene, so it is made once and
  // never dropped and fetched anew.
  expect(made).toHaveBeenCalledTimes(201);
  fetcher.want(stage, wants("blob", "last"));
  // Released before any time passes, while "last" is still being fetched. Bytes that arrive
  // afterwards must not leave an object URL behind.
  fetcher.release();
  await pass();
  expect(held()).toBe(0);
});

test("a map with a gap is not drawn, and only the missing tile is fetched again", async () => {
  // Two tiles side by side, at x 0 and x 4. Together they make the extent expected below, 8 wide
  // and 4 high.
  const [near, far] = [0, 4].map((x) => `tile-${x}-2-4-4-${"0".repeat(32)}`) as [string, string];
  const fetch = vi
    .fn<MediaSource["campaignSessionFetchMedia"]>(async () => BYTES)
    .mockResolvedValueOnce(OUT_OF_REACH);
  const shown: unknown[] = [];
  const watcher = tileMapWatcher(
    {
      campaignSessionListTiles: async () => ({ outcome: "ok", value: [far, near] }),
      campaignSessionFetchMedia: fetch,
    },
    new Map(),
    (map) => shown.push(map),
  );
  // Three refreshes at once give only two results: the first round misses `far`, the second asks
  // for `far` alone and completes the map.
  await Promise.all([watcher.refresh(), watcher.refresh(), watcher.refresh()]);
  expect(shown).toMatchObject(["missing-bytes", { extent: { x: 0, y: 2, w: 8, h: 4 } }]);
  expect(fetch.mock.calls.flat()).toEqual([far, near, far]);

  // A list that only a newer Tavro can read is no bad line, which would clear by itself.
  const answers = [OUT_OF_REACH, { ...OUT_OF_REACH, isUnknownForm: true } as const];
  const table = { campaignSessionListTiles: async () => answers.shift()!, campaignSessionFetchMedia: fetch };
  const unread = tileMapWatcher(table, new Map(), (map) => shown.push(map));
  await unread.refresh();
  await unread.refresh();
  expect(shown.slice(2)).toEqual(["missing-bytes", "unreadable-name"]);
});

/**
 * Starts at time zero, so the `now` handed to a test is also the time elapsed.
 */
const TRACK = {
  sessionMediaUid: "rain",
  playing: true,
  positionMs: 10_000,
  loop: true,
  volume: 1,
  atIso: new Date(0).toISOString(),
};

// Going round: 10,000 + 95,000 = 105,000, and 45,000 is left after one length of 60,000. Finished:
// 10,000 + 50,000 lands exactly on the length, which already counts as over. Without a length,
// 660,000 elapsed is past the limit of 600,000, looping or not. At rest, the position stays 10,000
// however long ago it was set.
test.each([
  ["goes round", {}, 95_000, 60_000, 45_000],
  ["has finished", { loop: false }, 50_000, 60_000, null],
  ["cannot be guessed", {}, 660_000, NaN, null],
  ["rests", { playing: false }, 3_600_000, 60_000, 10_000],
])("a playhead that %s", (_what, rest, now, duration, expected) => {
  expect(projectPlayhead({ ...TRACK, ...rest }, now, duration)).toBe(expected);
});

test("an element that is nearly in step is not moved, and a browser that wants a gesture gets asked for one", async () => {
  const onRefused = vi.fn<() => void>();
  const placeAfter = (currentTime: number, failure: string) => {
    const play = () => Promise.reject(Object.assign(new Error(), { name: failure }));
    // The track puts the playhead at 10 seconds. 10.8 is 800 ms away and stays, 11.2 is 1,200 ms
    // away and is set back to 10.
    const element = { duration: 60, paused: false, currentTime, loop: false, volume: 1, play, pause() {} };
    applyTrackToElement(element, TRACK, onRefused, 0);
    return element.currentTime;
  };
  expect([placeAfter(10.8, "AbortError"), placeAfter(11.2, "NotAllowedError")]).toEqual([10.8, 10]);
  // The refusal arrives through a rejected promise, so it is not counted until the callbacks have
  // run. Of the two failures only "NotAllowedError" asks for a tap.
  await pass();
  expect(onRefused).toHaveBeenCalledOnce();
});
