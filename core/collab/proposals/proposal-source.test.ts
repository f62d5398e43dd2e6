/*
 * Runs the proposal source against made-up services whose file fetch never settles, and expects
 * the change to be listed all the same, with a note about its files.
 */
import { afterEach, expect, test, vi } from "vitest";

import { newEntry, proposalOf, proposedFile } from "../../../test/made-proposals.ts";
import { hostedProposalSource } from "./proposal-source.ts";

afterEach(() => void vi.useRealTimers());

test("a change whose pictures take minutes to arrive does not hold up the inbox", async () => {
  // The source's patience runs on these two functions, so the test need not really wait.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const map = proposedFile("map.png", "map");
  const changeSet = proposalOf([newEntry("place", "mill", { crest: map.reference })], {
    author: "bram",
    binaries: [map.declared],
  });
  let isFetching = false;
  const list = hostedProposalSource({
    context: async () => ({
      state: "active",
      context: { worldUid: "world", accountId: "ada", role: "owner" },
    }),
    list: async () => ({
      outcome: "listed",
      payloads: [{ worldUid: "world", authorAccountId: "bram", authorRoleAtDelivery: "editor", changeSet }],
    }),
    reviewBinaries() {
      isFetching = true;
      return new Promise(() => {});
    },
    onRefused: (refusals) => expect(refusals).toEqual([]),
  });
  const listed = list();
  // The patience timer is set just before the fetch starts; advancing the clock sooner could miss
  // it. The 15 seconds then outlast its 10.
  await vi.waitFor(() => expect(isFetching).toBe(true));
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await listed).toMatchObject([{ filesProblem: "they have not all arrived yet" }]);
});
