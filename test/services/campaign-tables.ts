/** What the stand-in of the campaign service keeps, and who may reach it. Every route goes through `tableRoutes`. */
import { CAMPAIGN_HTTP_PATHS, type TableRoute } from "../../common/campaign/hosted/table-routes.ts";
import type {
  ControlManifestDto,
  HeldContribution,
  KeepOpenAsk,
  PlaybackSetting,
  RuntimeBoardDto,
  SessionParticipant,
} from "../../common/campaign/hosted/wire-types.ts";
import { isWhole } from "../../common/campaign/hosted/wire-values.ts";
import { isFilledText, isMapping } from "../../common/unknown-values.ts";
import type { Accounts } from "./frame/accounts.ts";
import { Refusal, type Reply, type ServiceRequest, type StandInServer } from "./frame/server.ts";

export interface StagedShare {
  payload: string;
  scenePayload?: string;
  mapPayload?: string;
  tileUids: string[];
}

export interface Generation {
  shares: Map<string, StagedShare>;
  /** Media that must be there before it can be shown. */
  dependencies: Set<string>;
  /** Who may move a piece, by the name under which they know it. */
  movers: Map<string, string>;
  board?: Omit<RuntimeBoardDto, "generation">;
}

export interface StoredMedia {
  audienceKey: string;
  mediaKind: string;
  contentType: string;
  bytes: Buffer;
}

export interface Cell {
  col: number;
  row: number;
}

export interface HostedTable {
  uid: string;
  state: "waiting" | "playing" | "ended";
  expiresAt: number;
  keptAtIso: string | null;
  rosterEpoch: number;
  participants: SessionParticipant[];
  keepOpenAsks: KeepOpenAsk[];
  generations: Map<number, Generation>;
  current: number | null;
  media: Map<string, StoredMedia>;
  /** The tiles that each audience may fetch. */
  tiles: Map<string, string[]>;
  playback: Map<string, PlaybackSetting & { atIso: string }>;
  playersMayMove: boolean;
  /** Where a piece stands, and where the game master last declared it. It outlives generations. */
  places: Map<string, Cell & { declared?: Cell }>;
  postbox: (HeldContribution & { sending: string })[];
  controls: { manifest: ControlManifestDto; revision: number } | null;
  intents: { sending: string; row: { intentUid: string; raisedAtIso: string } }[];
}

export interface TableCall {
  table: HostedTable;
  seat: SessionParticipant;
  /** `dm`, `player:<chair>`, or `co-dm` for a Co-DM without a chair, to whom nothing is ever addressed. */
  audienceKey: string;
  body: Record<string, unknown>;
  request: ServiceRequest;
}

export function refuse(status: number, error: string, more?: object): never {
  throw new Refusal(status, { error, ...more });
}

export function malformed(): never {
  return refuse(400, "malformed_request");
}

export const textOf = (value: unknown): string => (isFilledText(value) ? value : malformed());
export const wholeOf = (value: unknown, atLeast = 0): number =>
  isWhole(value, atLeast) ? value : malformed();
export const flagOf = (value: unknown): boolean => (typeof value === "boolean" ? value : malformed());
export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : malformed());

/** A record with no keys but these. */
export function recordOf(value: unknown, ...keys: string[]): Record<string, unknown> {
  return isMapping(value) && Object.keys(value).every((key) => keys.includes(key)) ? value : malformed();
}

export function audienceOf({ role, playerUid }: SessionParticipant): string {
  if (role === "gm") return "dm";
  return playerUid === null ? "co-dm" : `player:${playerUid}`;
}

export function isLive(table: HostedTable): boolean {
  return table.state !== "ended" && table.expiresAt > Date.now();
}

/** A player's page comes from another origin. No cookie is involved, so any may ask. */
const CORS = {
  "access-control-allow-origin": "*",
  "access-control-allow-headers": "authorization, content-type, range",
  "access-control-allow-methods": "GET, POST",
  "access-control-expose-headers": "content-range",
  "access-control-max-age": "600",
};

export type TableRoutes = ReturnType<typeof tableRoutes>;

export function tableRoutes(server: StandInServer, accounts: Accounts, tables: Map<string, HostedTable>) {
  function signedIn(
    method: string,
    path: string,
    answer: (accountUid: string, request: ServiceRequest) => Reply,
  ) {
    const other = method === "GET" ? "POST" : "GET";
    server.route(`OPTIONS ${path}`, () => ({ status: 204, headers: CORS }));
    server.route(`${other} ${path}`, () => ({
      status: 405,
      headers: CORS,
      json: { error: "method_not_allowed" },
    }));
    server.route(`${method} ${path}`, (request) => {
      let reply: Reply;
      try {
        const session = accounts.sessionOf(request.bearer) ?? refuse(401, "unauthenticated");
        reply = answer(session.account.id, request);
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        reply = error.reply;
      }
      return { ...reply, headers: { ...CORS, ...reply.headers } };
    });
  }

  /** A stranger, somebody who was removed and a wrong uid all get the same answer. */
  function atTable(
    method: string,
    path: string,
    who: "owner" | "seated",
    answer: (call: TableCall) => Reply,
  ) {
    signedIn(method, path, (accountUid, request) => {
      const body = method === "GET" ? {} : isMapping(request.json) ? request.json : malformed();
      const table = tables.get(textOf(body["sessionUid"] ?? request.query.get("session")));
      const seat = table?.participants.find((participant) => participant.accountUid === accountUid);
      if (!table || !seat || (who === "owner" && seat.role !== "gm")) return refuse(403, "not-authorised");
      if (!isLive(table))
        refuse(409, "session-not-live", { ending: table.state === "ended" ? "ended" : "expired" });
      return answer({ table, seat, audienceKey: audienceOf(seat), body, request });
    });
  }

  const jsonRoute =
    (method: string, who: "owner" | "seated") => (route: TableRoute, answer: (call: TableCall) => object) =>
      atTable(method, CAMPAIGN_HTTP_PATHS[route], who, (call) => ({ json: answer(call) }));

  return {
    signedIn,
    atTable,
    ownerReads: jsonRoute("GET", "owner"),
    ownerWrites: jsonRoute("POST", "owner"),
    seatReads: jsonRoute("GET", "seated"),
    seatWrites: jsonRoute("POST", "seated"),
  };
}
