/** The account's own row and the database functions about it. None takes an account: each answers for its caller. */
import { isText } from "../../common/unknown-values.ts";
import type { AccountService } from "./account-state.ts";
import type { Account } from "./frame/accounts.ts";
import { Refusal } from "./frame/server.ts";

/**
 * Handles are lower-cased before they are compared with these, so entries must be in lower case.
 */
const RESERVED_HANDLES = ["admin", "support", "tavro"];

export function addDatabaseRoutes(service: AccountService): void {
  const { server, accounts } = service;

  // Registers one database function. The account comes from the caller's session and never from
  // the parameters, so an answer needs no check of ownership.
  const offer = (name: string, answer: (account: Account, parameters: Record<string, unknown>) => unknown) =>
    server.route(`POST /rest/v1/rpc/${name}`, (request) => ({
      json: answer(service.sessionOf(request).account, service.admit(request)),
    }));

  server.route("GET /rest/v1/accounts", (request) => {
    const { account } = service.sessionOf(request);
    const { createdAt } = service.detailsOf(account);
    return {
      json: [
        {
          user_id: account.id,
          status: account.standing,
          created_at: createdAt,
          updated_at: createdAt,
        },
      ],
    };
  });

  offer("my_platform_roles", ({ role }) => (role === "owner" ? ["platform_owner"] : []));
  offer("my_owned_worlds", (account) => service.ownedWorlds(account));
  offer("my_marketing_consent", (account) => service.detailsOf(account).consent);
  offer("set_my_marketing_consent", (account, { p_opt_in, p_version }) => {
    const details = service.detailsOf(account);
    const opted_in = p_opt_in === true;
    const now = new Date().toISOString();
    // Withdrawing keeps the date of the earlier consent and adds `withdrawn_at`; opting in again
    // sets a new date and clears the withdrawal. Somebody who never consented keeps null here.
    const consented_at = opted_in ? now : (details.consent?.consented_at ?? null);
    details.consent = { opted_in, version: p_version, consented_at, withdrawn_at: opted_in ? null : now };
    return details.consent;
  });

  const profileOf = (account: Account) => {
    const { handle, createdAt } = service.detailsOf(account);
    // An empty name is stored as "" but reported as null, so it does not count towards
    // `has_profile`.
    const display_name = account.displayName || null;
    return [
      { display_name, handle, created_at: createdAt, has_profile: display_name !== null || handle !== null },
    ];
  };
  offer("my_account_profile", profileOf);
  offer("update_my_profile", (account, { p_display_name, p_handle }) => {
    const name = isText(p_display_name) ? p_display_name.trim() : "";
    // A handle that is not text clears the stored one. Blank text becomes "" instead, which the
    // pattern below refuses.
    const handle = isText(p_handle) ? p_handle.trim().toLowerCase() : null;
    // With a null handle this also matches accounts that have none, which is why the check below
    // asks for a handle first.
    const isTaken = accounts.all.some(
      (other) => other !== account && service.detailsOf(other).handle === handle,
    );
    // The first rule that fails gives the message, so the order decides which one is reported. The
    // pattern allows 3 to 24 characters: one at each end and 1 to 22 between them.
    const fault =
      (account.standing !== "active" && "account_not_active") ||
      (name.length > 60 && "display_name_too_long") ||
      (handle !== null && !/^[a-z0-9][a-z0-9_-]{1,22}[a-z0-9]$/.test(handle) && "handle_invalid") ||
      (handle !== null && RESERVED_HANDLES.includes(handle) && "handle_reserved") ||
      (handle !== null && isTaken && "handle_taken");
    // Thrown before either field is written, so a refused update changes nothing.
    if (fault) throw new Refusal(400, { code: "P0001", message: fault });
    account.displayName = name;
    service.detailsOf(account).handle = handle;
    return profileOf(account);
  });
}
