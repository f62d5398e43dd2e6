/**
 * `halvek://invite/accept/<token>`. Whoever holds the token can join, so it stays in the core: the page only learns that
 * an invitation waits. Opening a link accepts nothing; the person still reads what joining means.
 */
import { HALVEK_PROTOCOL } from "./deep-links.ts";
import { holdDeliveries } from "./deep-links-held.ts";

const MAX_URL_LENGTH = 4096;
const MAX_PENDING = 8;
const INVITATION_TOKEN_PATTERN = /^[0-9a-f]{64}$/;

export type InvitationRejection =
  | "malformed"
  | "wrong-scheme"
  | "wrong-host"
  | "unexpected-query"
  | "unexpected-fragment"
  | "unknown-action"
  | "malformed-token";

export type InviteLinkOutcome =
  | { readonly status: "opened" }
  | { readonly status: "rejected"; readonly reason: InvitationRejection };

type ParsedInvitation = { readonly token: string } | { readonly reason: InvitationRejection };

/** What a link brings besides the token is refused, never ignored: somebody tried to add to it. */
export function parseInviteDeepLink(rawUrl: string): ParsedInvitation {
  const url = rawUrl.length > MAX_URL_LENGTH ? null : URL.parse(rawUrl);
  if (!url) return { reason: "malformed" };
  if (url.protocol !== `${HALVEK_PROTOCOL}:`) return { reason: "wrong-scheme" };
  if (url.hostname.toLowerCase() !== "invite") return { reason: "wrong-host" };
  if (url.search) return { reason: "unexpected-query" };
  if (url.hash) return { reason: "unexpected-fragment" };
  if (url.username || url.password || url.port) return { reason: "malformed" };
  const [action, token, ...more] = url.pathname.split("/").filter(Boolean);
  if (action?.toLowerCase() !== "accept" || token === undefined || more.length > 0) {
    return { reason: "unknown-action" };
  }
  return INVITATION_TOKEN_PATTERN.test(token) ? { token } : { reason: "malformed-token" };
}

export function inviteDeepLinkUrl(token: string): string {
  return `${HALVEK_PROTOCOL}://invite/accept/${encodeURIComponent(token)}`;
}

/** Safe to log. The whole path goes: in a broken link nobody knows which part was the secret. */
export function redactInviteDeepLink(rawUrl: string): string {
  const url = URL.parse(rawUrl);
  if (!url) return "<unparseable url>";
  if (url.protocol !== `${HALVEK_PROTOCOL}:`) return "<not a halvek url>";
  return `${HALVEK_PROTOCOL}://${url.hostname.toLowerCase()}/REDACTED`;
}

export interface InvitationLinks {
  readonly handleInviteDeepLink: (rawUrl: string) => void;
  readonly setInviteCallbackSink: (receiver: (outcome: InviteLinkOutcome) => void) => void;
  /** Only for the request that redeems it. */
  readonly pendingInvitationToken: () => string | null;
  readonly forgetPendingInvitationToken: () => void;
  /** Kept for a screen that opens long after the link was refused. */
  readonly lastInvitationLinkRejection: () => InvitationRejection | null;
  readonly forgetInvitationLinkRejection: () => void;
}

export function createInvitationLinks(): InvitationLinks {
  const outcomes = holdDeliveries<InviteLinkOutcome>(MAX_PENDING);
  let pendingToken: string | null = null;
  let lastRejection: InvitationRejection | null = null;
  return {
    handleInviteDeepLink(rawUrl) {
      const link = parseInviteDeepLink(rawUrl);
      if ("reason" in link) {
        console.warn(`[halvek] invitation link rejected (${link.reason}): ${redactInviteDeepLink(rawUrl)}`);
        lastRejection = link.reason;
        outcomes.deliver({ status: "rejected", reason: link.reason });
        return;
      }
      pendingToken = link.token;
      lastRejection = null;
      console.log("[halvek] an invitation link was opened and is waiting to be accepted");
      outcomes.deliver({ status: "opened" });
    },
    setInviteCallbackSink: outcomes.attach,
    pendingInvitationToken: () => pendingToken,
    forgetPendingInvitationToken: () => void (pendingToken = null),
    lastInvitationLinkRejection: () => lastRejection,
    forgetInvitationLinkRejection: () => void (lastRejection = null),
  };
}
