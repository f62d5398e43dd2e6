/** What the stand-in of the collaboration service keeps, and the checks that all its routes make. */
import type { WorldRole } from "../../common/collab/roles.ts";
import { isFilledText, isMapping } from "../../common/unknown-values.ts";
import type { Account, Accounts } from "./frame/accounts.ts";
import { Refusal, type ServiceRequest, type StandInServer } from "./frame/server.ts";

export interface Member {
  readonly account: Account;
  role: WorldRole;
  readonly grantedAt: string;
}

export interface Invitation {
  readonly invitationUid: string;
  /** The code itself is served once and never kept. */
  readonly digest: string;
  readonly role: WorldRole;
  readonly invitedBy: string;
  readonly inviteeKind: "email" | "username" | "link";
  readonly inviteeHint: string;
  readonly issuedAt: string;
  expiresAt: string;
  state: "pending" | "revoked" | "consumed";
}

export interface HostedWorld {
  readonly worldUid: string;
  readonly label: string;
  /** By account id. Only those who are in it now. */
  readonly members: Map<string, Member>;
  readonly invitations: Invitation[];
  closedAt: string | null;
  offer: { fromUserId: string; toUserId: string; offeredAt: string } | null;
}

export interface Caller extends Member {
  readonly world: HostedWorld;
}

export interface CollaborationService {
  readonly server: StandInServer;
  readonly accounts: Accounts;
  readonly worlds: Map<string, HostedWorld>;
  /** Refuses with 401 anybody without a living token. */
  accountOf(request: ServiceRequest): Account;
  /**
   * The caller as a member of the world that `?world=` or the body's `worldUid` names, unless another is given.
   * Refuses a stranger with 403 `not-a-member`, whether or not the world exists.
   */
  callerOf(request: ServiceRequest, worldUid?: string): Caller;
  host(worldUid: string, owner: Account, label?: string): HostedWorld;
  /** Lets somebody in, or changes their role, behind the back of every Tavro. */
  grant(world: HostedWorld, account: Account, role: WorldRole): void;
  handleOf(account: Account): string | null;
}

export function createCollaborationService(
  server: StandInServer,
  accounts: Accounts,
  handleOf: (account: Account) => string | null,
): CollaborationService {
  const service: CollaborationService = {
    server,
    accounts,
    handleOf,
    worlds: new Map(),
    accountOf(request) {
      const session = accounts.sessionOf(request.bearer);
      if (session?.account.standing !== "active") throw new Refusal(401, { error: "unauthenticated" });
      return session.account;
    },
    callerOf(request, worldUid) {
      const account = service.accountOf(request);
      const world = service.worlds.get(worldUid ?? request.query.get("world") ?? textOf(request, "worldUid"));
      const member = world?.members.get(account.id);
      if (!world || !member) throw new Refusal(403, { error: "not-a-member" });
      return { ...member, world };
    },
    host(worldUid, owner, label = "world") {
      const world = { worldUid, label, members: new Map(), invitations: [], closedAt: null, offer: null };
      service.worlds.set(worldUid, world);
      service.grant(world, owner, "owner");
      return world;
    },
    grant(world, account, role) {
      const grantedAt = world.members.get(account.id)?.grantedAt ?? new Date().toISOString();
      world.members.set(account.id, { account, role, grantedAt });
    },
  };
  return service;
}

/** A text that the body must hold. */
export function textOf({ json }: ServiceRequest, key: string): string {
  const value = isMapping(json) ? json[key] : undefined;
  if (!isFilledText(value)) throw new Refusal(400, { error: "malformed-request" });
  return value;
}
