/** The real core, a real child process on the framed protocol, and the stand-in of the auth service. */
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";

import { expect, onTestFinished, test, vi } from "vitest";

import { giveIdentities, startComputer } from "../../test/hosted-world.ts";
import { discordStandIn } from "../../test/services/discord.ts";
import { PEOPLE } from "../../test/services/frame/accounts.ts";
import { startStandIns } from "../../test/services/frame/stand-ins.ts";
import { signIn } from "../../test/signed-in.ts";
import { joinCall, linkForVoice, twoInACall } from "../../test/voice-call.ts";
import { worldOnDisk } from "../../test/world-on-disk.ts";
import { DISCORD_SESSION_FILENAME } from "../discord/link/token-store.ts";

const { ada, bram } = PEOPLE;

// Each of these starts up to seven processes, one after the other, which is slow on a busy machine.
vi.setConfig({ testTimeout: 90_000 });

/**
 * The extra variables must be in `standIns.env` before `startComputer` runs, since the core is
 * started with them.
 */
async function adasComputer(env: Record<string, string> = {}) {
  const standIns = await startStandIns();
  onTestFinished(() => standIns[Symbol.asyncDispose]());
  const discord = await standIns.use(discordStandIn);
  Object.assign(standIns.env, env);
  return {
    discord,
    world: discord.world,
    computer: await startComputer(standIns, ada, await worldOnDisk({})),
  };
}

test("a link is made, restored, renewed and removed, and no token is ever in the open", async () => {
  const { discord, world, computer } = await adasComputer();
  const { dataFolder } = computer.home;
  // Gathers what the program lets out: pushed statuses, its output and the files on disk. The last
  // line of the test searches all of it for tokens.
  const seen: unknown[] = [];
  computer.bridge.onDiscordStatus((status) => seen.push(status));
  expect([await computer.bridge.discordStatus(), world.bridges]).toEqual([{ state: "disconnected" }, []]);
  // Nobody is signed in to an account yet, so connecting is refused with a reason instead of
  // opening Discord's approval.
  expect(await computer.bridge.discordConnect()).toMatchObject({ lastError: "halvek-sign-in-required" });

  await signIn(computer.bridge);
  world.grantLifetimeMs = 3_600_000;
  const connected = { state: "connected", user: discord.userOf(ada), voiceAccess: "not-granted" };
  expect(await computer.bridge.discordConnect()).toEqual(connected);
  await expect.poll(() => discord.links.get(computer.account.id)?.discordUserId).toBe(connected.user.id);
  await expect.poll(() => discord.bridgeOf(ada).presence).toMatchObject({ state: "Worldbuilding" });
  const variables = Object.keys(discord.bridgeOf(ada).process.env);
  // The child process may see just these two of the program's own variables. The presence polled
  // above shows that the process is up before its environment is read.
  expect(variables.filter((name) => /HALVEK|TAVRO|NODE/.test(name))).toEqual([
    "HALVEK_DISCORD_LAUNCH_COMMAND",
    "HALVEK_DISCORD_WINDOW_PID",
  ]);
  // Taken before the restart, and once more at the end, so that the output of both runs is
  // searched.
  seen.push(computer.core.output());

  const grantsBefore = world.grants.length;
  await computer.restart();
  await expect.poll(() => computer.bridge.discordStatus()).toEqual(connected);
  // Restoring the link costs exactly one new grant. A second one would mean that the stored
  // session was renewed twice.
  expect(world.grants).toHaveLength(grantsBefore + 1);
  const files = await readdir(dataFolder, { recursive: true });
  expect(files).toContain(DISCORD_SESSION_FILENAME);
  // Latin-1 turns each byte into one character, so a token would be found even inside a binary
  // file. The recursive listing also names folders, whose read fails and counts as empty text.
  for (const file of files) seen.push(await readFile(join(dataFolder, file), "latin1").catch(() => ""));

  expect(await computer.bridge.discordDisconnect()).toEqual({ state: "disconnected" });
  expect(await readdir(dataFolder)).not.toContain(DISCORD_SESSION_FILENAME);
  // Disconnecting has to reach three places: the session file is gone, no grant is left alive at
  // Discord, and the account service holds no link.
  expect([world.grants.filter(({ isAlive }) => isAlive), discord.links.size]).toEqual([[], 0]);
  expect(discord.world.bridges.at(-1)?.isRunning).toBe(false);
  expect(JSON.stringify([seen, computer.core.output()])).not.toMatch(/discord-(access|refresh)-|own words/);
});

test("voice is allowed only by the same Discord user, and a refusal keeps the link", async () => {
  const { discord, world, computer } = await adasComputer();
  const { bridge } = computer;
  await signIn(bridge);
  await bridge.discordConnect();
  world.approvals.push("deny", { as: discord.userOf(bram) });
  for (const reason of ["voice-access-declined", "voice-access-wrong-account"]) {
    expect(await bridge.discordEnableVoice()).toEqual({ ok: false, reason });
    expect(await bridge.discordStatus()).toMatchObject({
      user: { username: "ada" },
      voiceAccess: "not-granted",
    });
  }
  // The grant that the wrong person approved must not stay alive. Only the one behind the existing
  // link does.
  expect(world.grants.filter(({ isAlive }) => isAlive).map(({ user }) => user.username)).toEqual(["ada"]);
  expect(await bridge.discordEnableVoice()).toEqual({ ok: true });
  // The first name is a known product, but no table is open, so there is nothing to join. The
  // second differs only in its capital letter and fails the check of the argument itself.
  expect(await bridge.discordVoiceJoin("campaign")).toMatchObject({ error: "no-context" });
  expect(await bridge.discordVoiceJoin("Campaign" as never)).toMatchObject({ error: "invalid-argument" });
});

test("without an auth service the program signs in by itself, and there is no voice", async () => {
  const { world, computer } = await adasComputer({ HALVEK_DISCORD_AUTH_URL: "" });
  await linkForVoice(computer.bridge);
  expect(await computer.bridge.discordVoiceJoin("campaign")).toMatchObject({ error: "product-unavailable" });
  await computer.bridge.discordDisconnect();
  // The link made without the service is also ended at Discord, and not just forgotten on this
  // computer.
  expect(world.grants.at(-1)?.isAlive).toBe(false);
});

test("a call of two outlasts a renewed token and a program that sends rubbish, but not a removal", async () => {
  const { discord, owner, collaborator } = await twoInACall();
  // Discord announces people in no particular order.
  const inCall = async () =>
    (await collaborator.bridge.discordVoiceStatus()).participants.toSorted(
      (one, other) => Number(one.isSelf) - Number(other.isSelf),
    );
  await owner.bridge.discordVoiceSetSelfMute(true);
  // `inCall` puts the others before oneself, since `Number(false)` is 0 and `Number(true)` is 1.
  // Seen from the collaborator, Ada therefore comes first and Bram second.
  const both = [
    { displayName: "Ada Fenwick", muted: true, isSelf: false },
    { displayName: "Bram Oster", isSelf: true },
  ];
  await expect.poll(inCall).toMatchObject(both);

  // The listener is added once the call stands, so the list holds only what changes from here on.
  const states: string[] = [];
  owner.bridge.onDiscordVoiceStatus(({ state }) => states.push(state));
  expect(await owner.bridge.accountRefreshSession()).toMatchObject({ ok: true });
  await expect.poll(() => owner.bridge.membershipOverview()).toMatchObject({ outcome: "ok" });
  const overview = await owner.bridge.membershipOverview();
  const members = overview.outcome === "ok" ? overview.members : [];
  // Renewing the account's token must not interrupt the call, so no state but "connected" may have
  // been pushed.
  expect(states.filter((state) => state !== "connected")).toEqual([]);

  // Kept for comparison, because `bridgeOf` gives another process after the restart.
  const first = discord.bridgeOf(ada);
  // Plain text is no valid frame. The core must take it as a broken protocol and start a new
  // process instead of trying to read on.
  first.write(Buffer.from("Segmentation fault\n"));
  // While the old process is still the current one this gives false. It turns true only when a new
  // process runs and has been told again that Ada is muted, so the mute must outlast the process.
  await expect.poll(() => discord.bridgeOf(ada) !== first && discord.bridgeOf(ada).switches.muted).toBe(true);
  await expect.poll(inCall).toMatchObject(both);
  expect(states).toContain("interrupted");
  expect(owner.core.output()).toContain("protocol violation (unknown frame kind); restarting the bridge");

  // Removing the member ends the call for the person removed. The owner's own call ends only with
  // the sign-out below.
  await owner.bridge.removeVodezizEvizMember(members.find(({ role }) => role === "editor")?.ref ?? "");
  await expect
    .poll(() => collaborator.bridge.discordVoiceStatus())
    .toMatchObject({ failure: "not-admitted" });
  await owner.bridge.accountSignOut();
  await expect.poll(() => owner.bridge.discordVoiceStatus()).toMatchObject({ ended: "context-ended" });
  await expect.poll(() => owner.bridge.discordStatus()).toMatchObject({ accountLinkProblem: "signed-out" });
});

test("the end of a table ends its call and closes its lobby", async () => {
  const { world, computer } = await adasComputer();
  const { bridge } = computer;
  await giveIdentities(bridge);
  await signIn(bridge);
  await linkForVoice(bridge);
  expect(await bridge.campaignSessionOpen("abcdef00-0000-4000-8000-000000000001")).toMatchObject({
    outcome: "ok",
  });
  await joinCall(bridge, "campaign");
  // Ending the table has two effects to wait for: the call reports why it ended, and no lobby is
  // left at Discord.
  await bridge.campaignSessionEnd();
  await expect.poll(() => bridge.discordVoiceStatus()).toMatchObject({ ended: "context-ended" });
  await expect.poll(() => world.lobbyIds.size).toBe(0);
});

test("a chosen microphone is put back on every new program, and found again when it returns", async () => {
  const { world, computer } = await adasComputer();
  // Asking for the devices starts no child process, as the empty list of bridges shows.
  expect([(await computer.bridge.discordDevicesStatus()).ready, world.bridges]).toEqual([false, []]);
  // An output's id is refused as a microphone.
  expect(await computer.bridge.discordDevicesSetInput("out-1")).toMatchObject({ reason: "invalid-device" });
  expect(await computer.bridge.discordDevicesSetInput("mic-2")).toMatchObject({ ok: true });

  await computer.restart();
  const devices = () => computer.bridge.discordDevicesStatus();
  // After the restart nobody chooses again, so "mic-2" can only come from what was stored.
  expect(await computer.bridge.discordDevicesRefresh()).toMatchObject({ activeInput: { id: "mic-2" } });
  // Only "mic-1" stays plugged in. The call falls back to it, and `fallback` keeps the name of the
  // microphone that is missed.
  const builtIn = world.devices.input.slice(0, 1);
  world.setDevices({ input: builtIn });
  await expect
    .poll(devices)
    .toMatchObject({ activeInput: { id: "mic-1" }, fallback: { input: "USB Headset" } });
  // The headset returns with another id, "mic-7" instead of "mic-2", but under the same name. It
  // has to be recognised by that name, and the fallback is then cleared.
  world.setDevices({ input: [...builtIn, { id: "mic-7", name: "USB Headset", isDefault: false }] });
  await expect.poll(devices).toMatchObject({ activeInput: { id: "mic-7" }, fallback: { input: null } });
});
