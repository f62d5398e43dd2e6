/*
 * Holds the wording and the text rules for invitations, as plain functions and tables with no
 * state. What a person types is checked before it is sent, and what the service made is then
 * described by its own kind, which may differ from the kind asked for. Pasted links are cut down
 * to their code here as well.
 */
import type { InvitationView, InviteeKind } from "../../../common/collab/membership.ts";

export type InviteMode = InviteeKind;

/**
 * The form offers its modes in the order of these keys, and the mismatch sentence below quotes the
 * titles in lower case.
 */
export const INVITE_MODE_TITLES: Record<InviteMode, string> = {
  email: "Invite by email address",
  username: "Invite by Tavro username",
  link: "Create an open invite link",
};

export type InviteeCheck = { readonly invitee: string } | { readonly problem: string };

/** The service tells the kind of invitation from the text, so text of the wrong kind must never reach it. */
export function checkInvitee(mode: InviteMode, typed: string): InviteeCheck {
  // Text left over from another mode is dropped, not checked.
  if (mode === "link") return { invitee: "" };
  const text = typed.trim();
  if (mode === "email") {
    if (text === "") return { problem: "Type the email address you want to invite." };
    if (/^[^\s@]+@[^\s@.]+(?:\.[^\s@.]+)+$/.test(text)) return { invitee: text };
    return {
      problem: `“${text}” is not an email address. An invitation by email is BOUND to the address, so Tavro needs the whole thing. If you meant a Tavro username, use “Invite by Tavro username”. If you meant a link anybody can use, use “Create an open invite link”, which says so plainly.`,
    };
  }
  if (text === "") return { problem: "Type the Tavro username you want to invite." };
  const username = text.replace(/^@/, "");
  if (username.includes("@")) {
    return {
      problem: `“${text}” looks like an email address. Use “Invite by email address”: that invitation is bound to the address, which is stronger than a username invitation.`,
    };
  }
  // In this pattern \w covers ASCII letters, digits and the underscore, so a name with an accented
  // letter is refused.
  if (/^[\w.-]{2,32}$/.test(username)) return { invitee: username };
  return {
    problem: `“${text}” is not a Tavro username. Usernames are 2 to 32 characters of letters, digits, dots, dashes and underscores.`,
  };
}

export function invitationBinding(kind: InviteeKind): { phrase: string; warning?: string } {
  if (kind === "email") return { phrase: "bound to that email address" };
  if (kind === "username") return { phrase: "bound to that Tavro account" };
  return {
    phrase: "anyone with this code can use it",
    warning:
      "THIS CODE IS NOT TIED TO ANYONE. It was created without a name, so anyone who ends up with it can join this world in the role above. Send it to one person, privately.",
  };
}

/**
 * Null means that the service made what was asked for, and nothing needs to be said.
 */
export function invitationKindMismatch(asked: InviteMode, made: InviteeKind): string | null {
  if (asked === made) return null;
  const kind = { email: "bound email", username: "username", link: "open link" }[made];
  return `You asked for ${INVITE_MODE_TITLES[asked].toLowerCase()}, and the Vodeziz’ Eviz made a ${kind} invitation instead. Read the binding below before you send this: it may not be redeemable by the person you had in mind, and it may be redeemable by anybody who gets it. Withdraw it if that is not what you wanted.`;
}

export const PREVIOUS_CODE_SENTENCES = {
  withdrawn: "The old code has been withdrawn and no longer works.",
  refused:
    "The Vodeziz’ Eviz REFUSED to withdraw the old code, so it still works until it expires. Withdraw it from the list below.",
  unknown:
    "Tavro could not find out whether the old code was withdrawn, so it may or may not still work. Reload this screen: if it is still in the list below, withdraw it from there.",
} as const;

export function inviteeName({
  inviteeKind,
  inviteeHint,
}: Pick<InvitationView, "inviteeKind" | "inviteeHint">) {
  if (inviteeKind === "link") return "anyone with the link";
  if (inviteeHint === "") return "one person";
  // Puts back the @ that `checkInvitee` took off a username.
  return inviteeKind === "username" ? `@${inviteeHint}` : inviteeHint;
}

/** People paste the whole link as readily as the code in it. */
export function codeInPastedText(pasted: string): string {
  // The code ends at a space, slash, question mark or hash, so a query or the rest of a message is
  // not taken along. Text without the link path is returned whole, trimmed.
  return /\/\/invite\/accept\/([^\s/?#]+)/i.exec(pasted)?.[1] ?? pasted.trim();
}
