/** The campaign service. It keeps tables in memory, and serves each caller only what their chair may read. */
import { pingTopic } from "../../common/campaign/hosted/ping-channel.ts";
import { type CampaignWire, campaignHttpWire } from "../../core/campaign/hosted/campaign-wire.ts";
import { addMediaLinkRoutes, addMediaRoutes, addUploadRoutes } from "./campaign-media.ts";
import { addPlayTestRoutes } from "./campaign-play-tests.ts";
import { addPostboxRoutes, addSessionRoutes, type TableLimits } from "./campaign-seats.ts";
import { addBoardRoutes, addControlRoutes, addGenerationRoutes } from "./campaign-stage.ts";
import { type HostedTable, isLive, tableRoutes } from "./campaign-tables.ts";
import type { StandInServer } from "./frame/server.ts";
import type { StandIn } from "./frame/stand-ins.ts";
import { realtimeStandIn } from "./realtime.ts";

export interface CampaignService {
  readonly server: StandInServer;
  readonly tables: Map<string, HostedTable>;
  /**
   * The session routes read this same object on each request, so a changed lifetime or seat count
   * applies from the next call.
   */
  readonly limits: TableLimits;
  /** The one that was opened last; throws when there is none. */
  table(): HostedTable;
  /** Somebody on a device of their own, signed in, who calls the service as a client would. */
  deviceOf(person: { email: string }): CampaignWire & { accountUid: string; token: string };
}

const MIB = 1024 * 1024;

export const campaignStandIn: StandIn<CampaignService> = async (standIns) => {
  const { accounts } = standIns;
  const server = await standIns.server("campaign");
  standIns.env["HALVEK_CAMPAIGN_URL"] = server.url;
  const tables = new Map<string, HostedTable>();
  // A table lives for 86,400,000 ms, which is one day. The largest medium is 268,435,456 bytes, or
  // 64 full chunks of 4,194,304.
  const limits = { lifetimeMs: 24 * 60 * 60_000, seats: 8, maxMediaBytes: 256 * MIB, chunkBytes: 4 * MIB };

  // The route groups share this one set of helpers and the same `tables` map, so what one group
  // stores is at once visible to the others.
  const routes = tableRoutes(server, accounts, tables);
  addSessionRoutes(routes, tables, limits);
  addPostboxRoutes(routes);
  addGenerationRoutes(routes);
  addBoardRoutes(routes);
  addControlRoutes(routes);
  addUploadRoutes(routes, limits);
  addMediaRoutes(routes);
  addMediaLinkRoutes(routes, server);
  addPlayTestRoutes(routes);

  const { policies } = await standIns.use(realtimeStandIn);
  // The topic must be the one for the table's present epoch. When somebody is admitted or removed,
  // those who stay have to read the new `rosterEpoch` and subscribe again. An ended or expired
  // table admits nobody.
  policies.push((topic, account) =>
    [...tables.values()].some(
      (table) =>
        isLive(table) &&
        topic === pingTopic(table.uid, table.rosterEpoch) &&
        table.participants.some(({ accountUid }) => accountUid === account.id),
    ),
  );

  return {
    server,
    tables,
    limits,
    table() {
      // A Map keeps the order of insertion, so the last value is the table opened last, whether or
      // not it is still live.
      const table = [...tables.values()].at(-1);
      if (!table) throw new Error("no table was opened");
      return table;
    },
    // Each call opens a new session, so two devices of one person hold separate sessions. The wire
    // talks to the server over HTTP and passes the same checks of token and seat as any other
    // caller.
    deviceOf({ email }) {
      const account = accounts.byEmail(email);
      if (!account) throw new Error(`${email} has no account`);
      const token = accounts.issueToken(accounts.openSession(account));
      const wire = campaignHttpWire({ baseUrl: server.url, accessToken: async () => token });
      return { ...wire, accountUid: account.id, token };
    },
  };
};
