/** Gets people into a call, through the real channels and the stand-ins of Discord. */
import { expect } from "vitest";

import type { Devadidov } from "../common/bridge/devadidov.ts";
import type { DiscordVoiceProduct } from "../common/discord/voice.ts";
import { hostedWorld } from "./hosted-world.ts";
import { discordStandIn } from "./services/discord.ts";
import type { StandIn } from "./services/frame/stand-ins.ts";

/** Connects Discord and allows voice. Somebody must be signed in. */
export async function linkForVoice(bridge: Devadidov): Promise<void> {
  expect(await bridge.discordConnect()).toMatchObject({ state: "connected" });
  expect(await bridge.discordEnableVoice()).toEqual({ ok: true });
}

/** The host first: nobody else may open the lobby. */
export async function joinCall(
  bridge: Devadidov,
  product: DiscordVoiceProduct = "vodeziz-eviz",
): Promise<void> {
  // The membership of a world is learned a moment after the sign-in.
  await expect.poll(() => bridge.discordVoiceJoin(product)).toMatchObject({ ok: true });
  await expect.poll(() => bridge.discordVoiceStatus()).toMatchObject({ state: "connected" });
}

/** Ada and Bram in the call of her hosted world. */
export async function twoInACall(
  files: Readonly<Record<string, string>> = {},
  services: readonly StandIn<unknown>[] = [],
) {
  const hosted = await hostedWorld(files, { services: [discordStandIn, ...services] });
  const { owner, collaborator, standIns } = hosted;
  // One after the other: the stand-in announces people in the order in which their programs started.
  await linkForVoice(owner.bridge);
  await linkForVoice(collaborator.bridge);
  await joinCall(owner.bridge);
  await joinCall(collaborator.bridge);
  return { ...hosted, discord: await standIns.use(discordStandIn) };
}
