/*
 * Runs DiscordFriends against a fake link whose list requests take their answers from a queue, to
 * show what friends() reports after failed reads, before and after a good one.
 */
import { expect, test } from "vitest";

import { BridgeRequestError } from "../bridge/request-error.ts";
import { DiscordFriends } from "./friends.ts";

test("a list that could not be read is not an empty one, and an earlier one is kept", async () => {
  const ines = {
    id: "1",
    username: "ines",
    displayName: "Ines",
    status: "online",
    relationship: "friend",
  } as const;
  // One answer for each list request: a failure, a good list, and a failure again after the block.
  const answers: (object | null)[] = [null, { friends: [ines] }, null];
  const none = () => () => {};
  const friends = new DiscordFriends(
    {
      status: { state: "connected", user: ines, voiceAccess: "granted" },
      onStatus: none,
      onBridgeEvent: none,
      replaceBridge: none,
      // Only list requests use up an answer; the block request succeeds with an empty reply.
      async requestConnected({ type }) {
        const answer = type === "friends.list" ? answers.shift() : {};
        if (!answer) throw new BridgeRequestError("offline", "");
        return { ...answer };
      },
    },
    { isJoinable: false },
    () => {},
  );
  expect(await friends.friends()).toEqual({ available: false, friends: [] });
  expect(await friends.friends()).toEqual({ available: true, friends: [ines] });
  // After a change the list is read again.
  expect(await friends.blockUser(ines.id)).toEqual({ ok: true });
  // This read fails too, so "blocked" can come only from the row that blockUser changed in memory.
  expect(await friends.friends()).toMatchObject({ available: true, friends: [{ relationship: "blocked" }] });
});
