// @vitest-environment happy-dom
import { act, cleanup, renderHook } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { createStore } from "zustand";

import type { SeatAtTable } from "../table/seat-at-table.ts";
import { useTableMap } from "./use-table-map.ts";

test("after the dark a phone fetches nothing that it has, and shows nothing that was covered meanwhile", async () => {
  // Unmounting ends the hook's interval and subscriptions, even when an expectation fails.
  onTestFinished(cleanup);
  const [hall, cellar] = [0, 8].map((x) => `tile-${x}-0-8-8-${"0".repeat(32)}`) as [string, string];
  let listed = [hall, cellar];
  // The bytes do not matter here; the mock is there to count the fetches.
  const fetch = vi.fn<(uid: string) => Promise<unknown>>(async () => ({
    outcome: "ok",
    value: { body: new Uint8Array(), contentType: "image/png" },
  }));
  const client = {
    campaignSessionListTiles: async () => ({ outcome: "ok", value: listed }),
    campaignSessionFetchMedia: fetch,
  };
  const lit = { map: { map_uid: "m" } };
  const model = createStore<object>(() => ({
    publication: lit,
    state: { phase: "playing", generation: 1 },
    seat: null,
  }));
  const { result } = renderHook(() => useTableMap({ client, model } as unknown as SeatAtTable));
  // Gives the x of each placed tile, or else null or the problem's name unchanged.
  const rects = () => {
    const { tiles } = result.current;
    return tiles && typeof tiles === "object" ? tiles.placed.map(({ rect }) => rect.x) : tiles;
  };
  await vi.waitFor(() => expect(rects()).toEqual([0, 8]));

  // A new generation while playing is what makes the hook look at the tiles again.
  const show = (publication: object, generation: number) =>
    model.setState({ publication, state: { phase: "playing", generation } });
  await act(async () => show({}, 2));
  expect(rects()).toBeNull();
  // Covered only now, so the look taken in the dark still listed both tiles and kept them.
  listed = [hall];
  act(() => show(lit, 3));
  // The earlier picture with both tiles must not flash up before the new list is in.
  expect(rects()).toBeNull();
  await vi.waitFor(() => expect(rects()).toEqual([0]));
  // One fetch for each tile at the start, and none after the dark.
  expect(fetch).toHaveBeenCalledTimes(2);
});
