/** A hosted world on two computers: Ada owns it, and Bram has a copy and is a member. Both are signed in. */
import { cp } from "node:fs/promises";
import { join } from "node:path";

import { onTestFinished } from "vitest";

import type { Devadidov } from "../common/bridge/devadidov.ts";
import type { WorldRole } from "../common/collab/roles.ts";
import { turnHistoryOn } from "./history-on.ts";
import { proposalsStandIn } from "./services/collaboration-proposals.ts";
import { collaborationStandIn } from "./services/collaboration.ts";
import { type Account, PEOPLE } from "./services/frame/accounts.ts";
import { type StandIns, startStandIns } from "./services/frame/stand-ins.ts";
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
}

/** Everything ends with the test. */
export async function hostedWorld(
  files: Readonly<Record<string, string>>,
  { history = false, role = "editor" }: HostedWorldOptions = {},
) {
  const standIns = await startStandIns();
  onTestFinished(() => standIns[Symbol.asyncDispose]());
  const service = await standIns.use(collaborationStandIn);
  const delivered = await standIns.use(proposalsStandIn);

  const owner = await startComputer(standIns, PEOPLE.ada, await worldOnDisk(files));
  const worldUid = await (history ? turnHistoryOn : giveIdentities)(owner.bridge);
  const copy = await worldOnDisk({});
  await cp(owner.home.world, copy.world, { recursive: true });
  const collaborator = await startComputer(standIns, PEOPLE.bram, copy);

  const world = service.host(worldUid, owner.account);
  if (role) service.grant(world, collaborator.account, role);
  await Promise.all([owner, collaborator].map(({ account, bridge }) => signInAs(account)(bridge)));
  return { standIns, service, delivered, world, worldUid, owner, collaborator };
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
