/** A hosted world on two computers: Ada owns it, and Bram has a copy and is a member. Both are signed in. */
import { randomUUID } from "node:crypto";
import { cp } from "node:fs/promises";
import { join } from "node:path";

import { onTestFinished } from "vitest";

import type { Devadidov } from "../common/bridge/devadidov.ts";
import type { WorldRole } from "../common/collab/roles.ts";
import { turnHistoryOn } from "./history-on.ts";
import { proposalsStandIn } from "./services/collaboration-proposals.ts";
import { collaborationStandIn } from "./services/collaboration.ts";
import { type Account, PEOPLE } from "./services/frame/accounts.ts";
import { type StandIn, type StandIns, startStandIns } from "./services/frame/stand-ins.ts";
import { signInAs } from "./signed-in.ts";
import { startWindowlessCore, type WindowlessCore } from "./windowless-core.ts";
import { type WorldOnDisk, worldOnDisk } from "./world-on-disk.ts";

export interface Computer {
  readonly account: Account;
  readonly home: WorldOnDisk;
  /** With a keyring of its own. */
  readonly env: Record<string, string>;
  core: WindowlessCore;
  bridge: Devadidov;
  /** Kills the core, if it still runs, and starts another. It is still signed in. */
  restart(): Promise<void>;
}

export interface HostedWorldOptions {
  readonly history?: boolean;
  /** Bram's; `editor` by default, and with null he is no member. */
  readonly role?: WorldRole | null;
  /** More stand-ins, started before the computers are. */
  readonly services?: readonly StandIn<unknown>[];
}

/** Everything ends with the test. */
export async function hostedWorld(files: Readonly<Record<string, string>>, options: HostedWorldOptions = {}) {
  const hosted = await hostedOnOneComputer(files, options);
  return { ...hosted, collaborator: await hosted.startCollaborator() };
}

/** Starting a computer is most of a test's time, so Bram's is off until it is asked for. */
export async function hostedOnOneComputer(
  files: Readonly<Record<string, string>>,
  { history = false, role = "editor", services = [] }: HostedWorldOptions = {},
) {
  const { standIns, service, delivered } = await startServices(services);
  const owner = await startComputer(standIns, PEOPLE.ada, await worldOnDisk(files));
  const worldUid = await (history ? turnHistoryOn : giveIdentities)(owner.bridge);
  const world = service.host(worldUid, owner.account);
  const bram = standIns.accounts.byEmail(PEOPLE.bram.email)!;
  if (role) service.grant(world, bram, role);
  await signInAs(owner.account)(owner.bridge);

  async function startCollaborator(): Promise<Computer> {
    const copy = await worldOnDisk({});
    await cp(owner.home.world, copy.world, { recursive: true });
    const collaborator = await startComputer(standIns, bram, copy);
    await signInAs(bram)(collaborator.bridge);
    return collaborator;
  }
  return { standIns, service, delivered, world, worldUid, owner, bram, startCollaborator };
}

/** Only Bram's computer, for what happens before the owner looks. Its entries go by their ids. */
export async function collaboratorAlone(files: Readonly<Record<string, string>>, role: WorldRole = "editor") {
  const { standIns, service, delivered } = await startServices([]);
  const worldUid = randomUUID();
  const home = await worldOnDisk({
    ...files,
    "_world/world.yaml": `world_uid: ${worldUid}\nmanifest_version: 1\n`,
  });
  const collaborator = await startComputer(standIns, PEOPLE.bram, home);
  const world = service.host(worldUid, standIns.accounts.byEmail(PEOPLE.ada.email)!);
  service.grant(world, collaborator.account, role);
  await signInAs(collaborator.account)(collaborator.bridge);
  return { service, delivered, world, collaborator };
}

async function startServices(others: readonly StandIn<unknown>[]) {
  const standIns = await startStandIns();
  onTestFinished(() => standIns[Symbol.asyncDispose]());
  const service = await standIns.use(collaborationStandIn);
  const delivered = await standIns.use(proposalsStandIn);
  for (const other of others) await standIns.use(other);
  return { standIns, service, delivered };
}

/** Nobody is signed in on it yet. */
export async function startComputer(
  standIns: StandIns,
  { email }: { readonly email: string },
  home: WorldOnDisk,
): Promise<Computer> {
  const account = standIns.accounts.byEmail(email);
  if (!account) throw new Error(`${email} has no account.`);
  const env = { ...standIns.env, TAVRO_TEST_KEYRING: join(home.folder, "keyring") };
  const start = () => startWindowlessCore({ dataFolder: home.dataFolder, env });
  const core = await start();
  const computer: Computer = {
    account,
    home,
    env,
    core,
    bridge: core.bridge,
    async restart() {
      await computer.core.kill();
      computer.core = await start();
      computer.bridge = computer.core.bridge;
    },
  };
  onTestFinished(async () => {
    await computer.core.kill();
    await home[Symbol.asyncDispose]();
  });
  return computer;
}

/** To the open world and its entries. Answers the world's uid. */
export async function giveIdentities(bridge: Devadidov): Promise<string> {
  const adoption = await bridge.worldIdentityAdopt();
  if (!adoption.ok || !("manifest" in adoption.status)) throw new Error("The world got no identity.");
  const migration = await bridge.entryIdentityMigrate(
    (await bridge.entryIdentityPreflight()).planFingerprint,
  );
  if (!migration.ok) throw new Error(migration.message);
  return adoption.status.manifest.world_uid;
}
