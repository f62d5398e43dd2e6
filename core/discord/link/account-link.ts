/**
 * A lobby admits accounts, and Discord knows only its own users. So the auth service must be shown which Discord user
 * the signed-in account is: once for each pair of the two, whichever of them came last.
 */
import type { AccountLinkProblem } from "../../../common/discord/link.ts";
import { createKeyedQueue } from "../../../common/keyed-queue.ts";
import { ignoreFailure } from "../../../common/listeners.ts";
import {
  type DiscordLinkState,
  isPassingFailure,
  type ServerLobbyAnswer,
} from "../voice/server-lobby-client.ts";
import type { LinkState } from "./link-state.ts";

export interface AccountLinkRoutes {
  signedInAccount(): Promise<string | null>;
  link(discordAccessToken: string): Promise<ServerLobbyAnswer<DiscordLinkState>>;
  unlink(): Promise<ServerLobbyAnswer<DiscordLinkState>>;
}

export interface AccountLink {
  /** Asks the service only when the pair is not known to be linked. Never fails. */
  readonly bringInLine: () => Promise<void>;
  /** The link may have been removed on another computer: ask again next time. */
  readonly doubt: () => void;
  readonly unlink: () => Promise<void>;
}

/** Without routes there is no auth service, and nothing to link. */
export function createAccountLink(link: LinkState, routes: AccountLinkRoutes | undefined): AccountLink {
  // One at a time, so that an unlink is never overtaken by a link that was asked before it.
  const queue = createKeyedQueue();
  const inTurn = async (work: (routes: AccountLinkRoutes) => Promise<void>) =>
    routes && queue.run("link", () => work(routes)).catch(ignoreFailure);
  let linkedPair: string | null = null;

  function report(problem: AccountLinkProblem | null): void {
    if (problem === link.accountLinkProblem) return;
    link.accountLinkProblem = problem;
    link.restate();
  }

  return {
    doubt: () => void (linkedPair = null),
    bringInLine: () =>
      inTurn(async (service) => {
        const { status } = link;
        const wasRemoved = link.watchForRemoval();
        if (status.state !== "connected") return;
        const accountId = await service.signedInAccount();
        const stored = await link.loadGrant();
        if (stored.kind !== "ok" || wasRemoved()) return;
        if (accountId === null) return report("signed-out");
        const pair = `${accountId}:${status.user.id}`;
        if (pair === linkedPair) return report(null);
        const problem = problemOf(await service.link(stored.tokens.accessToken));
        linkedPair = problem ? null : pair;
        if (!wasRemoved()) report(problem);
      }),
    unlink: () =>
      inTurn(async (service) => {
        linkedPair = null;
        const { kind } = await service.unlink();
        if (kind !== "ok") link.log(`unlinking the Tavro account did not complete (${kind})`);
      }),
  };
}

function problemOf(answer: ServerLobbyAnswer<DiscordLinkState>): AccountLinkProblem | null {
  if (answer.kind === "ok") return answer.value.linked ? null : "refused";
  const code = answer.kind === "error" ? answer.code : answer.kind;
  if (code === "discord-account-in-use") return "in-use";
  if (code === "unauthenticated" || code === "signed-out") return "signed-out";
  return isPassingFailure(answer) ? "unreachable" : "refused";
}
