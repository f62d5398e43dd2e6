import { expect, test } from "vitest";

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
  for (let drop = 0; drop < 6; drop += 1) {
    if (isAdmitted) report("SUBSCRIBED");
    report("CHANNEL_ERROR");
    await new Promise(setImmediate);
  }
  if (isAdmitted) report("SUBSCRIBED");
  expect(hub.state()).toMatchObject({ because });
});
