/** Nobody joins by code: the game master sends a link that names the table, and then seats the account. */
import { SHARING_NOT_CONFIGURED } from "./closing-warnings.ts";
import type { TableState } from "./live-state-watch.ts";

export interface InviteLink {
  role: "player" | "co-dm";
  label: string;
  /** A whole address, or the part to add to one when the companion's is not known. */
  copyable: string;
  instruction: string;
}

/**
 * Builds both links from one session id. The pair has a fixed order, player first, and
 * inviteLinksView relies on it when it takes the instruction of the first.
 */
export function companionJoinLinks(
  sessionUid: string,
  playerAppUrl = "",
): [player: InviteLink, coDm: InviteLink] {
  // Blanks go first, because a trailing space would otherwise hide the slashes from the pattern,
  // which matches only at the end.
  const address = playerAppUrl.trim().replace(/\/+$/, "");
  // A known address gets exactly one slash back before the hash; without an address the link
  // starts at the hash. The session id is encoded so that a character such as & cannot end the
  // parameter early.
  const linkTo = (route: string) =>
    `${address && `${address}/`}#${route}?session=${encodeURIComponent(sessionUid)}`;
  return [
    {
      role: "player",
      label: "Player link",
      copyable: linkTo("/play/scene"),
      instruction: address
        ? "Send this to the players you have admitted. It opens their companion on this table."
        : "Your players open their Tavro companion and add this to the address. The session id on its own is the same thing, if it is easier to read out.",
    },
    {
      role: "co-dm",
      label: "Co-DM link",
      copyable: linkTo("/codm/stage"),
      instruction: "For your Co-DM alone. It opens the live controls, once you have admitted them as Co-DM.",
    },
  ];
}

export const AFTER_THE_LINK =
  "A link lets nobody in by itself. Whoever opens it is shown their account id; you admit them by that.";

/**
 * Links are filled in the ready state and empty in the other two, so a caller may render the list
 * without asking for the state.
 */
export interface InviteLinksView {
  state: "checking" | "needs-table" | "ready";
  headline: string;
  detail: string;
  links: InviteLink[];
}

/**
 * The checks run from least known to most: whether the question was answered, whether sharing is
 * available, whether a table is open. Each message presumes that the earlier checks passed.
 */
export function inviteLinksView({ asked, state }: TableState, sessionUid: string | null): InviteLinksView {
  // An unanswered campaign holds things up only while no session is known. With a session in hand,
  // the links can be shown although a later question is still open.
  if (!asked || (sessionUid === null && state.unansweredCampaignUid !== undefined))
    return {
      state: "checking",
      headline: "Checking whether your table is open…",
      detail: "An invite link names a table, so Tavro asks before showing one.",
      links: [],
    };
  // Asked before the missing table, or someone without sharing would be told to press Go live,
  // which could not help them.
  if (!state.serviceConfigured)
    return {
      state: "needs-table",
      headline: "Inviting players needs sharing, which is not available in this installation of Tavro.",
      detail: SHARING_NOT_CONFIGURED,
      links: [],
    };
  if (sessionUid === null)
    return {
      state: "needs-table",
      headline: "Invite links appear once your table is open.",
      detail:
        "A link names one table, so there is nothing to send yet. Open the Scene tab and press Go live; the player link and the Co-DM link then appear here and there.",
      links: [],
    };
  // The links are there before play starts; the playing flag changes the headline alone.
  const links = companionJoinLinks(sessionUid, state.playerAppUrl);
  return {
    state: "ready",
    headline: state.playing
      ? "Send them the link. That is the whole process."
      : "Send them the link. Start play in the Scene tab so they can come in.",
    detail: links[0].instruction,
    links,
  };
}
