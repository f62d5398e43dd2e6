/** The owner's control plane. It works on the accounts, the community, the store and the speech model of the other stand-ins. */
import { validateOperation } from "../../common/owner/operations.ts";
import { textsOf } from "../../common/unknown-values.ts";
import type { AccountService } from "./account-state.ts";
import { accountStandIn } from "./account.ts";
import { communityState } from "./community-state.ts";
import { refuse } from "./community.ts";
import type { Account } from "./frame/accounts.ts";
import type { ServiceRequest, StandInServer } from "./frame/server.ts";
import type { StandIn } from "./frame/stand-ins.ts";
import {
  authoringOperations,
  type Operations,
  programmeOperations,
  supportOperations,
} from "./owner-community.ts";
import { addOperatorRoutes } from "./owner-store.ts";
import { speechModelOperations, speechModelStandIn } from "./speech-model.ts";
import { storeStandIn } from "./store.ts";

export interface OwnerService {
  readonly server: StandInServer;
  /** Refuses anybody but the owner after the second step. For other stand-ins' routes too. */
  requireOwner: (request: ServiceRequest) => Account;
}

export const ownerStandIn: StandIn<OwnerService> = async (standIns) => {
  const server = await standIns.server("owner");
  // The path must match the route registered below.
  standIns.env["HALVEK_OWNER_CONTROL_PLANE_URL"] = `${server.url}/operate`;
  const [accountService, community] = [
    await standIns.use(accountStandIn),
    await standIns.use(communityState),
  ];

  // No session gives 401. The role is checked before the level, so somebody else at "aal2" is
  // forbidden, while an owner at a lower level is told that the second step is missing.
  function requireOwner({ bearer }: ServiceRequest): Account {
    const { account, level } = standIns.accounts.sessionOf(bearer) ?? refuse(401, "unauthenticated");
    if (account.role !== "owner") refuse(403, "forbidden");
    return level === "aal2" ? account : refuse(403, "two_step_required");
  }

  // Where two groups share a name, the later spread wins without a warning.
  const operations: Operations = {
    "owner-check": () => ({ owner: true }),
    ...accountOperations(accountService),
    ...authoringOperations(community),
    ...programmeOperations(community),
    ...supportOperations(community),
    ...speechModelOperations(await standIns.use(speechModelStandIn)),
  };

  server.route("POST /operate", (request) => {
    requireOwner(request);
    const { op: sentOp, email } = textsOf(request.json, "op", "email");
    // A lookup by email is rewritten as "lookup-account" before validation, since the table has
    // only that form.
    const sent =
      sentOp === "lookup-account-by-email"
        ? { op: "lookup-account", kind: "email", value: email }
        : request.json;
    // The name is split off, so the operation receives only its fields.
    const { op, ...fields } = validateOperation(sent) ?? refuse(400, "invalid_request");
    // The table may lack an operation that validation accepts, and such a one gets 405.
    const perform = (operations[op] ?? refuse(405, "unsupported")) as (fields: object) => object;
    return { json: { ok: true, ...perform(fields) } };
  });
  addOperatorRoutes(await standIns.use(storeStandIn), requireOwner);
  return { server, requireOwner };
};

function accountOperations(service: AccountService) {
  const { accounts } = service;
  // Only the sent id is put in lower case, so stored ids must already be so.
  const byId = (userId: string) =>
    accounts.all.find(({ id }) => id === userId.toLowerCase()) ?? refuse(404, "not_found");
  // An account holds just a flag for its confirmed email, so the creation time serves as the
  // confirmation time.
  const view = (account: Account) => {
    const { createdAt, handle } = service.detailsOf(account);
    const { id: userId, email, displayName, standing: accountStatus } = account;
    return {
      account: {
        userId,
        email,
        displayName,
        handle,
        accountStatus,
        createdAt,
        emailConfirmedAt: account.emailConfirmed ? createdAt : null,
      },
    };
  };
  return {
    "inspect-account": ({ userId }) => view(byId(userId)),
    "lookup-account": ({ value }) => view(accounts.byEmail(value) ?? refuse(404, "not_found")),
    "set-account-status"({ userId, status }) {
      const account = byId(userId);
      // Read before the change, because the reply gives both the old and the new status. Owners
      // and accounts awaiting deletion are refused before anything is written.
      const previousStatus = account.standing;
      if (account.role === "owner" || previousStatus === "pending_deletion") refuse(400, "invalid_subject");
      account.standing = status;
      return { userId, previousStatus, accountStatus: status };
    },
  } satisfies Operations;
}
