/*
 * Runs the delivery of map tiles against a pretend table that records uploads and, for each
 * audience, the last list of tiles to keep. `sourceOf` turns uncovered areas into a source, and
 * `table` joins the recorder to a fresh delivery. Reading `sent` empties the record of uploads, so
 * each check sees only what was sent since the one before. The tests on slowness use fake timers,
 * which have to be run before a delivery is awaited.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { CellRect } from "../../../../common/campaign/board/cells.ts";
import { fogMask } from "../../../../common/campaign/board/fog-rects.ts";
import type { TileOrder } from "../../../../common/campaign/board/tile-orders.ts";
import { readTileRect } from "../../../../common/campaign/board/tile-uid.ts";
import { createTileDelivery, type TileSource } from "./tile-delivery.ts";
import { TILE_BYTE_LIMIT } from "./tile-drive.ts";

afterEach(() => void vi.useRealTimers());

/**
 * With tiles of 8 cells, the hall is 20 cells wide and touches three of them, at 0, 8 and 16. The
 * room lies wholly within the one at 16,16.
 */
const HALL = { x: 0, y: 0, w: 20, h: 8 };
const ROOM = { x: 17, y: 17, w: 3, h: 3 };

function sourceOf(
  revealed: CellRect[],
  artSignature = "day",
  bytesOf = (_order: TileOrder) => 1,
): TileSource {
  const fog = { ...fogMask(revealed, { cols: 32, rows: 32 }), artSignature };
  return {
    mapUid: "real-map-uid",
    fog,
    tileCells: 8,
    // Only the number of bytes matters to these tests, so the picture is all zeros.
    render: async (order) => new Uint8Array(bytesOf(order)),
  };
}

function table() {
  const service = {
    uploads: [] as string[],
    kept: new Map<string, readonly string[]>(),
    syncs: true,
    tileMs: 0,
    takes: Infinity,
  };
  const { deliver } = createTileDelivery({
    async uploadTile(uid) {
      if (service.tileMs > 0) await new Promise((resolve) => setTimeout(resolve, service.tileMs));
      // Counts what is in the record now, so emptying it with `sent` also makes room for more.
      if (service.uploads.length >= service.takes) return "failed";
      service.uploads.push(uid);
      return "stored";
    },
    // The list is recorded even when the answer is a failure, as with a table that took it but
    // whose reply was lost.
    syncTiles: async (key, keep) => (service.kept.set(key, keep), service.syncs),
  });
  // Turns each uid back into its x, y, width and height, so that the checks can name tiles by
  // their place.
  const sent = () => service.uploads.splice(0).map((uid) => Object.values(readTileRect(uid)!).join());
  return { service, deliver, sent };
}

test("revealing a room sends its tile alone, covering it takes the tile back, and a new picture sends all", async () => {
  const { service, deliver, sent } = table();
  await deliver("party", sourceOf([HALL]));
  expect(sent()).toEqual(["0,0,8,8", "8,0,8,8", "16,0,8,8"]);
  expect(await deliver("party", sourceOf([HALL, ROOM]))).toMatchObject({
    uploaded: 1,
    skipped: 3,
    revoked: 0,
  });
  expect(sent()).toEqual(["16,16,8,8"]);
  expect(await deliver("party", sourceOf([HALL]))).toMatchObject({ uploaded: 0, revoked: 1 });
  // Another picture gives the same three places new tiles, so all are sent and the three old ones
  // are taken back.
  expect(await deliver("party", sourceOf([HALL], "night"))).toMatchObject({ uploaded: 3, revoked: 3 });

  await deliver("everyone", sourceOf([HALL], "night"));
  // Two audiences with the same view have three tiles each and share no uid, hence six.
  expect(new Set([...service.kept.values()].flat()).size).toBe(6);
  expect(service.uploads.join()).not.toContain("real-map-uid");
  // No source at all means that the audience has no map, and so the list becomes empty.
  await deliver("party", null);
  expect(service.kept.get("party")).toEqual([]);
});

test("what is sent ahead is shown to nobody, and not sent again", async () => {
  const { service, deliver, sent } = table();
  await deliver("party", sourceOf([HALL]));
  sent();
  const ahead = await deliver("party", sourceOf([ROOM]), { isAhead: true });
  expect(sent()).toEqual(["16,16,8,8"]);
  // Still the hall's three: sending ahead uploads the room but leaves the list of what may be
  // shown alone.
  expect(service.kept.get("party")).toHaveLength(3);
  expect(await deliver("party", sourceOf([HALL]))).toMatchObject({ uploaded: 0, skipped: 3 });
  expect(await deliver("party", sourceOf([ROOM]))).toMatchObject({ uploaded: 0, skipped: 1 });
  // The list promised ahead is the very one that the later delivery declares.
  expect(ahead).toMatchObject({ authorised: service.kept.get("party") });
});

test("a delivery that has to make way sends one tile at least, and none twice", async () => {
  const { deliver, sent } = table();
  // It is unwanted from the start, yet it gets one tile through, so that repeated interruptions
  // still make progress.
  const makesWay = () => deliver("party", sourceOf([HALL]), { isAhead: true, isWanted: () => false });
  expect(await makesWay()).toMatchObject({ because: "superseded" });
  expect(sent()).toEqual(["0,0,8,8"]);
  await makesWay();
  await deliver("party", sourceOf([HALL]));
  expect(sent()).toEqual(["8,0,8,8", "16,0,8,8"]);
});

test("a tile that is too large is cut smaller without its fogged parts, or else withheld with nothing declared", async () => {
  const { service, deliver, sent } = table();
  // Only the first tile is too large, and only while it is wider than 4 cells. Cut into quarters,
  // its upper two hold the uncovered strip from 0 to 5. The lower two are all fog and are not
  // sent.
  await deliver(
    "party",
    sourceOf([{ x: 0, y: 0, w: 5, h: 1 }, ROOM], "day", ({ span }) =>
      span.rect.w > 4 && span.tx === 0 ? TILE_BYTE_LIMIT + 1 : 1,
    ),
  );
  expect(sent()).toEqual(["0,0,4,4", "4,0,4,4", "16,16,8,8"]);
  const drive = await deliver(
    "everyone",
    sourceOf([ROOM], "day", () => TILE_BYTE_LIMIT + 1),
  );
  expect(drive).toMatchObject({ ok: false, because: "too-large", decision: "withheld" });
  // Had a list been declared, it would have named a tile that the table never got.
  expect(service.kept.has("everyone")).toBe(false);
});

test("after a list whose answer was lost, nothing counts as held", async () => {
  const { service, deliver } = table();
  await deliver("party", sourceOf([HALL]));
  service.syncs = false;
  // The table may or may not have dropped its tiles, and the delivery cannot tell which. So the
  // hall is sent in full next time, all three tiles.
  expect(await deliver("party", sourceOf([]))).toMatchObject({ because: "sync-failed" });
  service.syncs = true;
  expect(await deliver("party", sourceOf([HALL]))).toMatchObject({ ok: true, uploaded: 3 });
});

test("a thin line may take its time for each tile, and after a failure the next try sends the rest alone", async () => {
  vi.useFakeTimers();
  const { service, deliver, sent } = table();
  service.tileMs = 100_000;
  service.takes = 2;
  const tries = [deliver("party", sourceOf([HALL]))];
  await vi.runAllTimersAsync();
  expect(sent()).toHaveLength(2);
  service.takes = Infinity;
  // Hall and room need four tiles. Two arrived before the failure and are skipped, which leaves
  // two to send.
  tries.push(deliver("party", sourceOf([HALL, ROOM])));
  await vi.runAllTimersAsync();
  expect(await Promise.all(tries)).toMatchObject([{ because: "upload-failed" }, { uploaded: 2, skipped: 2 }]);
  expect(service.kept.get("party")).toHaveLength(4);
});

test("the newest request takes a waiting one's place, and a drive past its deadline declares nothing", async () => {
  vi.useFakeTimers();
  const { service, deliver } = table();
  service.tileMs = 200_000;
  // All three are asked for without waiting. The first is under way, the second waits, and the
  // third takes its place. The last needs no tile, so the slow uploads do not hold it up.
  const drives = [sourceOf([ROOM]), sourceOf([HALL]), sourceOf([])].map((source) => deliver("party", source));
  await vi.runAllTimersAsync();
  expect(await Promise.all(drives)).toMatchObject([
    { because: "timed-out" },
    { because: "superseded" },
    { ok: true },
  ]);
  expect(service.kept.get("party")).toEqual([]);
});
