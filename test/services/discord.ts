/** The Discord auth service (grants, links and lobbies), and with it the bridge program. */
import { join } from "node:path";

import type { DiscordUser } from "../../common/discord/link.ts";
import type { ProductContext } from "../../common/discord/voice.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { isLive } from "./campaign-tables.ts";
import { campaignStandIn } from "./campaign.ts";
import { textOf } from "./collaboration-state.ts";
import { collaborationStandIn } from "./collaboration.ts";
import { installBridgeProgram, type StandInBridge } from "./discord-bridge.ts";
import { DiscordWorld } from "./discord-state.ts";
import type { Account } from "./frame/accounts.ts";
import { Refusal, type ServiceRequest, type StandInServer } from "./frame/server.ts";
import type { StandIn } from "./frame/stand-ins.ts";

/**
 * Email and name are enough to find or create the Discord user, so an entry of `PEOPLE` will do.
 */
type Person = Pick<Account, "email" | "displayName">;

/**
 * Read afresh from the campaign tables or the hosted worlds at each call, so a changed role or a
 * closing counts from the next request on.
 */
export interface ContextRoster {
  readonly ended: boolean;
  /** By account id. Only a host may open or close the lobby. */
  readonly members: ReadonlyMap<string, "host" | "member">;
}

export interface DiscordStandIn {
  readonly server: StandInServer;
  readonly world: DiscordWorld;
  /** By account id. */
  readonly links: Map<string, { discordUserId: string; linkedAt: string }>;
  /** Refuses with 401 anybody without a living token. */
  accountOf(request: ServiceRequest): Account;
  rosterOf(context: ProductContext): ContextRoster | undefined;
  userOf(person: Person): DiscordUser;
  /** The latest program that is signed in as them; throws when there is none. */
  bridgeOf(person: Person): StandInBridge;
  /** Answers how many capturing programs in their call passed it on. */
  speak(person: Person, samples: Int16Array, options?: { despiteConsent?: boolean }): number;
}

/**
 * Campaign and collaboration are started first, because `rosterOf` reads their tables and worlds.
 * The bridge program and the routes get the same `world`, so codes, grants and lobbies are shared
 * by both.
 */
export const discordStandIn: StandIn<DiscordStandIn> = async (standIns) => {
  const server = await standIns.server("discord-auth");
  const { worlds } = await standIns.use(collaborationStandIn);
  const { tables } = await standIns.use(campaignStandIn);
  const world = new DiscordWorld();
  const program = join(standIns.folder, "discord-bridge.cjs");
  await installBridgeProgram(program, server, world);
  standIns.env["HALVEK_DISCORD_AUTH_URL"] = server.url;
  standIns.env["HALVEK_DISCORD_BRIDGE_PATH"] = program;
  standIns.env["HALVEK_DISCORD_APPLICATION_ID"] = "123456789012345678";

  const service: DiscordStandIn = {
    server,
    world,
    links: new Map(),
    userOf: (person) => world.userOf(person),
    accountOf(request) {
      // A missing, expired or ended token yields no account, which fails this comparison just as a
      // suspended account does.
      const account = standIns.accounts.sessionOf(request.bearer)?.account;
      if (account?.standing !== "active") throw new Refusal(401, { error: "unauthenticated" });
      return account;
    },
    rosterOf({ product, contextId }) {
      // At most one of the two is set, by product. An unknown id leaves both undefined, and so is
      // the roster then.
      const [table, hosted] =
        product === "campaign" ? [tables.get(contextId)] : [undefined, worlds.get(contextId)];
      const roles = table
        ? table.participants.map(({ accountUid, role }) => [accountUid, role] as const)
        : Array.from(hosted?.members ?? [], ([id, { role }]) => [id, role] as const);
      // Three roles count as host and the rest as member: a `gm` becomes "host", a role outside
      // the list becomes "member".
      const members = new Map(
        roles.map(([id, role]) => [id, ["gm", "owner", "admin"].includes(role) ? "host" : "member"] as const),
      );
      return table
        ? { members, ended: !isLive(table) }
        : hosted && { members, ended: hosted.closedAt !== null };
    },
    bridgeOf(person) {
      // Programs are kept in the order of their start, so the search from the end finds a
      // restarted program before its predecessor.
      const bridge = world.bridges.findLast(({ user }) => user?.id === world.userOf(person).id);
      if (!bridge) throw new Error(`No bridge program is signed in as ${person.displayName}.`);
      return bridge;
    },
    speak(person, samples, options) {
      const { isInCall, lobbyId } = service.bridgeOf(person);
      // Outside a call nobody listens, and the answer is 0. In a call the list also holds the
      // speaker's own program.
      const listeners = isInCall ? world.inCall(lobbyId) : [];
      // The filter runs for its effect too: each program in the call is handed the samples once,
      // and those that answer true are counted.
      return listeners.filter((bridge) => bridge.overhear(world.userOf(person), samples, options)).length;
    },
  };
  addGrantRoutes(service);
  addLinkRoutes(service);
  addLobbyRoutes(service);
  return service;
};

function addGrantRoutes(service: DiscordStandIn): void {
  const { server, world } = service;
  server.route("POST /discord/token", (request) => {
    const account = service.accountOf(request);
    const approved = world.codes.get(textOf(request, "code"));
    // Removed before the verifier is compared, so a code is good for one attempt: after a wrong
    // verifier even the right one gets 400.
    world.codes.delete(textOf(request, "code"));
    if (approved?.verifier !== textOf(request, "codeVerifier"))
      throw new Refusal(400, { error: "invalid-grant" });
    // Without a user chosen at the approval, the grant goes to the Discord user that belongs to
    // the caller's email.
    return { json: world.issue(approved.user ?? world.userOf(account), approved.scopes) };
  });
  server.route("POST /discord/refresh", (request) => {
    service.accountOf(request);
    const grant = world.livingGrant("refreshToken", textOf(request, "refreshToken"));
    if (!grant) throw new Refusal(400, { error: "invalid-grant" });
    // The whole grant ends here, its access token included. A second renewal with the same refresh
    // token gets 400, and the new grant keeps user and scopes.
    grant.isAlive = false;
    return { json: world.issue(grant.user, grant.scopes) };
  });
  server.route("POST /discord/revoke", (request) => {
    service.accountOf(request);
    const grant = world.livingGrant("refreshToken", textOf(request, "token"));
    // An unknown or already dead token changes nothing and gets the same answer, so revoking can
    // be repeated.
    if (grant) grant.isAlive = false;
    return { json: { revoked: true } };
  });
}

function addLinkRoutes(service: DiscordStandIn): void {
  const { server, world, links } = service;
  // Spreading a missing link adds nothing: an unlinked account gets only `linked: false`, a linked
  // one also its Discord id and the time.
  const stateOf = ({ id }: Account) => ({ json: { linked: links.has(id), ...links.get(id) } });
  server.route("GET /discord/link", (request) => stateOf(service.accountOf(request)));
  server.route("POST /discord/link", (request) => {
    const account = service.accountOf(request);
    const discordUserId = world.livingGrant("accessToken", textOf(request, "discordAccessToken"))?.user.id;
    if (!discordUserId) throw new Refusal(400, { error: "invalid-discord-token" });
    // The caller's own link is left out of the search, so linking the same Discord user again only
    // renews the time.
    if ([...links].some(([id, link]) => id !== account.id && link.discordUserId === discordUserId))
      throw new Refusal(409, { error: "discord-account-in-use" });
    links.set(account.id, { discordUserId, linkedAt: new Date().toISOString() });
    return stateOf(account);
  });
  server.route("DELETE /discord/link", (request) => {
    const account = service.accountOf(request);
    // Only the link goes. Grants stay alive, and the lobby keeps the member until its next sync.
    links.delete(account.id);
    return stateOf(account);
  });
}

function addLobbyRoutes(service: DiscordStandIn): void {
  const { server, world, links } = service;

  // Both lobby routes begin here: 401 without a living session, 400 for another product, 403 for a
  // context that is unknown or does not list the caller.
  function callerOf(request: ServiceRequest) {
    const { id } = service.accountOf(request);
    const product = isMapping(request.json) ? request.json["product"] : undefined;
    if (product !== "campaign" && product !== "vodeziz-eviz")
      throw new Refusal(400, { error: "bad-request" });
    const contextId = textOf(request, "contextId");
    const roster = service.rosterOf({ product, contextId });
    const role = roster?.members.get(id);
    if (!roster || !role) throw new Refusal(403, { error: "not-admitted" });
    // With the product in front, the same context id in both products still means two lobbies.
    return { id, role, roster, name: `${product}:${contextId}` };
  }

  server.route("POST /discord/lobby/sync", (request) => {
    const { id, role, roster, name } = callerOf(request);
    const without = (reason: string) => ({ json: { joined: false, lobbyId: null, reason } });
    if (roster.ended) return without("context-ended");
    // A lobby is open while its name is in `lobbyIds`. A member who comes before any host is
    // turned away, and a host passes and opens it below.
    if (role !== "host" && !world.lobbyIds.has(name)) return without("lobby-not-open");
    const lobbyId = world.openLobby(name);
    // The membership is replaced as a whole at every sync. Accounts without a link drop out: a
    // roster of three with two links gives two ids.
    world.setMembers(
      lobbyId,
      [...roster.members.keys()].flatMap((member) => links.get(member)?.discordUserId ?? []),
    );
    // This is asked last, so a host without a link has still opened the lobby for the others.
    return links.has(id) ? { json: { joined: true, lobbyId } } : without("not-linked");
  });
  server.route("POST /discord/lobby/close", (request) => {
    const { role, name } = callerOf(request);
    if (role !== "host") throw new Refusal(403, { error: "not-admitted" });
    const lobbyId = world.lobbyIds.get(name);
    // The id must be read before the name is deleted below. Emptying the lobby puts every program
    // in it out of the call.
    if (lobbyId) world.setMembers(lobbyId, []);
    // `delete` tells whether the name was there, so a second close answers false. The next sync by
    // a host opens a lobby with a new id.
    return { json: { closed: world.lobbyIds.delete(name) } };
  });
}
