/*
 * Turns roles into the words that the collaboration screens show. A world role has a label, a line
 * on what it may do and a form that fits inside a sentence, while the reader's situation in the
 * room has one explanatory text. Because the records are keyed by the whole union, a role added to
 * either type does not compile here until it has its text.
 */
import type { WorldRole } from "../../common/collab/roles.ts";

export const ROLE_LABELS: Record<WorldRole, string> = {
  owner: "Owner",
  admin: "Admin",
  editor: "Editor",
  commenter: "Commenter",
  viewer: "Viewer",
};

export const ROLE_POWERS: Record<WorldRole, string> = {
  owner: "Decides what enters the world, and who is in it.",
  admin: "Can propose changes, and invite and remove people.",
  editor: "Can propose changes.",
  commenter: "Is in the room, and cannot propose changes.",
  viewer: "Is in the room, and cannot propose changes.",
};

/** "an editor", "a viewer", "the owner". */
export function roleInSentence(role: WorldRole): string {
  // The owner is tested first, as there is one. Then the first letter decides: "admin" and
  // "editor" give "an", "viewer" gives "a".
  return `${role === "owner" ? "the" : /^[ae]/.test(role) ? "an" : "a"} ${role}`;
}

export type VodezizEvizRole =
  | "owner"
  | "collaborator"
  | "not-hosting"
  | "not-connected"
  | "unknown"
  | "loading";

/**
 * Shared by `unknown` and `loading`, so the text does not jump when loading ends without a known
 * role.
 */
const NOT_KNOWN =
  "Where changes are proposed, reviewed and accepted. Nothing enters a world until its owner accepts it.";

const ROLE_TEXTS: Record<VodezizEvizRole, string> = {
  owner:
    "Where the people writing with you send their changes. Your copy stays the canon. Nothing enters it until you accept it.",
  collaborator:
    "You are writing in someone else’s world. Their copy is the canon. Your changes reach it only when the owner accepts them.",
  "not-hosting":
    "Host this world so others can send you changes, or join someone else’s room with an invitation.",
  "not-connected": "Join someone’s Vodeziz’ Eviz to send them changes to their world.",
  unknown: NOT_KNOWN,
  loading: NOT_KNOWN,
};

/** The sentence under the title of the room. */
export function vodezizEvizRoleText(role: VodezizEvizRole): string {
  return ROLE_TEXTS[role];
}
