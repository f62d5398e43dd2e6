/** What the person is told about their link to Discord. */
import type {
  AccountLinkProblem,
  DiscordLinkError,
  DiscordStatusSnapshot,
} from "../../common/discord/link.ts";
import type { Severity } from "../widgets/severity-notice.tsx";

/**
 * Words for the errors of a disconnected link. The session-expired text is also used for the
 * notice on other screens, so it has to make sense outside the settings.
 */
export const LINK_ERROR_TEXT: Record<DiscordLinkError, string> = {
  "not-eligible": "Discord can’t be connected for this account.",
  "secure-storage-unavailable":
    "This computer has no secure place to keep the link. Install or unlock a system keyring, then restart Tavro.",
  "auth-denied": "The request was declined in Discord, so nothing was connected.",
  "auth-failed": "Discord didn’t finish the approval, so nothing was connected. Try again.",
  offline: "Discord couldn’t be reached. Check your connection, then try again.",
  "bridge-error": "Tavro’s Discord connector ran into a problem. Try again.",
  "session-expired": "Discord no longer accepts this link. Connect again to renew it.",
  "halvek-sign-in-required": "Sign in to your Tavro account first, then connect Discord.",
};

/**
 * Shown while Discord is connected. These problems concern the tie to the Tavro account, which is
 * why they speak of voice calls and not of the link as lost.
 */
export const ACCOUNT_LINK_TEXT: Record<AccountLinkProblem, string> = {
  "signed-out": "Voice calls also need your Tavro account. Sign in to join one.",
  "in-use":
    "This Discord account belongs to another Tavro account, so you can’t join voice calls with it. Disconnect it there first, or connect a different one here.",
  refused:
    "This Discord account couldn’t be tied to your Tavro account, so you can’t join voice calls yet. Disconnect, then connect again.",
  unreachable:
    "This Discord account couldn’t be tied to your Tavro account just now. Tavro tries again when you join a voice call.",
};

/**
 * For an unavailable status that brings no message of its own.
 */
export const DISCORD_UNAVAILABLE = "Discord isn’t available here yet. It is not anything you did.";

export interface DiscordRowView {
  readonly note: string;
  /**
   * What the state allows, not the final word on the button: the row turns "cancel" into a
   * disconnect when no Connect was pressed there. Null means no button.
   */
  readonly action: "connect" | "cancel" | "disconnect" | null;
  /**
   * With offersSignIn the row shows a sign-in notice and leaves the severity unused.
   */
  readonly problem?: { readonly severity: Severity; readonly text: string; readonly offersSignIn: boolean };
}

/**
 * No default case, so under strict checks a new state fails to compile here until it has its
 * words.
 */
export function discordRowView(status: DiscordStatusSnapshot): DiscordRowView {
  switch (status.state) {
    case "unavailable":
      return { note: status.message || DISCORD_UNAVAILABLE, action: null };
    // Both states read the same to the person and can be given up.
    case "starting":
    case "connecting":
      return { note: "Connecting to Discord…", action: "cancel" };
    case "authorising":
      return { note: "Waiting for you to approve the link in Discord or in your browser…", action: "cancel" };
    case "disconnected": {
      const { lastError } = status;
      // The one link error that signing in to Tavro solves.
      const offersSignIn = lastError === "halvek-sign-in-required";
      // A missing sign-in or a refusal by the person is no fault, so both are "info". "offline" or
      // "bridge-error", for example, gives "warn".
      const severity = offersSignIn || lastError === "auth-denied" ? "info" : "warn";
      // After a plain disconnect there is no lastError, and the problem is left out altogether.
      return {
        note: "Talk by voice with your table or your collaborators, from inside Tavro.",
        action: "connect",
        ...(lastError && { problem: { severity, text: LINK_ERROR_TEXT[lastError], offersSignIn } }),
      };
    }
    // The link is still saved, so the way out is a disconnect that asks first, not a cancel.
    case "reconnecting":
      return { note: `Reconnecting as ${status.user.displayName}… Your link is kept.`, action: "disconnect" };
    case "connected": {
      // An account problem doesn't make the link any less connected: the note and the Disconnect
      // button stay, and the problem is added below.
      const { user, voiceAccess, accountLinkProblem: why } = status;
      const voice =
        voiceAccess === "granted"
          ? "Voice is allowed."
          : "Discord asks about voice when you first join a call.";
      // "signed-out" gives "info" with a sign-in. "in-use", "refused" and "unreachable" give
      // "warn" and a text on what to do or expect.
      const offersSignIn = why === "signed-out";
      return {
        note: `Connected as ${user.displayName} (@${user.username}). ${voice}`,
        action: "disconnect",
        ...(why && {
          problem: { severity: offersSignIn ? "info" : "warn", text: ACCOUNT_LINK_TEXT[why], offersSignIn },
        }),
      };
    }
  }
}
