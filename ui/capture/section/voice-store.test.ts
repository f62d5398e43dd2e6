// @vitest-environment happy-dom
import { expect, test } from "vitest";

import type { DiscordVoiceSnapshot } from "../../../common/discord/voice.ts";
import type { ScreenBridge } from "../../bridge/devadidov.ts";
import { useNotificationStore } from "../../services/notifications.ts";
import { followVoice, useVoiceStore } from "./voice-store.ts";

test("somebody on another screen learns that they did not get into the call, or are no longer in it", async () => {
  const { voice } = useVoiceStore.getState();
  // Stands in until `followVoice` subscribes; from then on the test speaks as the core through it.
  let hear = (_voice: DiscordVoiceSnapshot) => {};
  await followVoice({
    onDiscordVoiceStatus: (listener) => ((hear = listener), () => {}),
    discordVoiceStatus: async () => voice,
  } satisfies Partial<ScreenBridge> as unknown as ScreenBridge);
  const joining = { ...voice, state: "joining-call", product: "campaign" } as const;
  // The failure below is told because this snapshot puts the person in a call first.
  hear(joining);
  hear({ ...joining, state: "failed", failure: "timeout" });
  hear({ ...joining, product: "vodeziz-eviz", state: "connected" });
  // This snapshot names no product, so the message must take it from the one before.
  hear({ ...voice, ended: "discord-disconnected" });
  // By their own wish.
  for (const state of ["connected", "leaving"] as const) hear({ ...joining, state });
  // The same ending as above, but it follows `leaving` and must add no message.
  hear({ ...voice, ended: "discord-disconnected" });
  // The newest comes first, and a third event would fail the match, since the array lengths must
  // agree.
  expect(useNotificationStore.getState().events).toMatchObject([
    {
      message: expect.stringMatching(/^You are not in the voice call in the Vodeziz’ Eviz\. .*disconnected/),
    },
    { message: expect.stringMatching(/^You are not in the voice call in Campaign\. .*too long/) },
  ]);
});
