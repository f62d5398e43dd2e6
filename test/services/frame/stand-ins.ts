/**
 * The servers that Tavro talks to are not ours, and no test can reach them. Each has a stand-in here that keeps state
 * and enforces its rules. Those started together share their accounts, their certificate and each other.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";

import { type Accounts, createAccounts } from "./accounts.ts";
import { type Certificate, makeCertificate } from "./certificate.ts";
import { type StandInServer, startServer } from "./server.ts";

/** Starts one service: makes or finds its server, adds its routes, puts its address into `env`. */
export type StandIn<Controls> = (standIns: StandIns) => Promise<Controls>;

export interface StandIns extends AsyncDisposable {
  readonly accounts: Accounts;
  /** What a Tavro needs in its environment to use them. */
  readonly env: Record<string, string>;
  /** For their files; removed at the end. */
  readonly folder: string;
  /** Starts a stand-in, or answers the one that runs. One stand-in reaches another's state this way too. */
  use<Controls>(standIn: StandIn<Controls>): Promise<Controls>;
  /** The one server of that name, so that several modules can add routes to it. */
  server(name: string, options?: { secure?: boolean }): Promise<StandInServer>;
}

/** `await using standIns = await startStandIns(); const broker = await standIns.use(brokerStandIn);` */
export async function startStandIns(): Promise<StandIns> {
  const folder = await mkdtemp(join(tmpdir(), "tavro-services-"));
  const running = new Map<StandIn<unknown>, Promise<unknown>>();
  const servers = new Map<string, Promise<StandInServer>>();
  let certificate: Promise<Certificate> | undefined;

  async function startSecureServer(): Promise<StandInServer> {
    const made = await (certificate ??= makeCertificate(folder));
    standIns.env["NODE_EXTRA_CA_CERTS"] = made.file;
    return startServer(made);
  }

  const standIns: StandIns = {
    accounts: createAccounts(),
    folder,
    env: {
      // In quotation marks, for the path may hold a space.
      NODE_OPTIONS: `--require ${JSON.stringify(resolve("test/services/frame/keyring.cjs"))}`,
      TAVRO_TEST_KEYRING: join(folder, "keyring"),
      // This service has a built-in address, which no test may call. Its stand-in replaces this dead one.
      HALVEK_ASSETS_URL: "http://127.0.0.1:9",
    },
    use<Controls>(standIn: StandIn<Controls>) {
      if (!running.has(standIn)) running.set(standIn, standIn(standIns));
      return running.get(standIn) as Promise<Controls>;
    },
    server(name, { secure = false } = {}) {
      const server = servers.get(name) ?? (secure ? startSecureServer() : startServer());
      servers.set(name, server);
      return server;
    },
    async [Symbol.asyncDispose]() {
      await Promise.all([...servers.values()].map(async (server) => (await server).close()));
      await rm(folder, { recursive: true, force: true });
    },
  };
  return standIns;
}
