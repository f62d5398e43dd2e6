/** Every way in which an owner operation fails, with its sentence. A service's error name only chooses a row here. */
import { SUPPORT_BODY_MAX } from "../community/support.ts";
import { anyText, memberOf, rowsOrNone } from "../readers.ts";

/**
 * The general sentence for each code. For a refusal it is the fallback, used when the service's
 * error name has no row in the table of that area.
 */
const OWNER_ERROR_MESSAGE = {
  unauthenticated: "You are not signed in. Sign in and try again.",
  forbidden: "This account does not hold platform-owner authority. You are still signed in to Tavro.",
  "authority-unavailable":
    "Tavro could not check platform-owner authority just now. This is a fault on our side, not a refusal. Try again shortly.",
  "subject-not-found": "No account matches that.",
  "validation-failed": "That request was not valid.",
  "operation-failed": "The operation did not complete. Nothing was changed.",
  "network-unavailable": "Tavro could not connect just now. Nothing was changed. Try again in a moment.",
  "not-configured":
    "The Owner Console cannot connect from this version of Tavro. Update Tavro, then try again.",
  unsupported: "That operation is not available.",
  "dictation-changed":
    "The staged dictation update changed or is incomplete since this page loaded. Nothing was published. Check again.",
  "community-refused": "That change was refused. Nothing was changed.",
  "two-step-required": "Turn on two-step sign-in to use the Owner Console. Nothing was changed.",
  "offers-refused": "That change was refused. Nothing was changed.",
  "publish-refused": "The release was refused. Nothing was published.",
  "publish-unconfirmed":
    "Tavro could not confirm whether the release went out. It may be live; checking the Marketplace.",
  "support-refused": "That was refused. Nothing was sent or changed.",
};

/**
 * Taken from the table, so a code cannot exist without a sentence.
 */
export type OwnerErrorCode = keyof typeof OWNER_ERROR_MESSAGE;

/**
 * The failing half of an operation's result, told from the successful half by `ok`.
 */
export interface OwnerFailure {
  ok: false;
  /**
   * Names the kind of failure and not its exact cause: all refusals of the community share
   * `community-refused`, and only the message tells them apart.
   */
  code: OwnerErrorCode;
  /**
   * More than display text: isUnconfirmed recognises a failure by this sentence, so it must not be
   * reworded or extended on the way.
   */
  message: string;
}

/**
 * The keys are error names as they arrive, and they have to match exactly. Some also stand in the
 * table for offers with another ending, for there nothing was going to be published.
 */
const PUBLISH_REFUSAL_MESSAGE = {
  checks_stale:
    "The pack changed since it was checked. Run the checks again, then publish. Nothing was published.",
  checks_missing:
    "The checked pack file is no longer on this computer. Run the checks again, then publish. Nothing was published.",
  archive_refused: "The Marketplace refused this pack file. Nothing was published.",
  plan_refused: "The Marketplace refused this release. Nothing was published.",
  approved_bytes_mismatch:
    "The pack file changed on the way. Run the checks again, then publish. Nothing was published.",
  archive_too_large: "This pack is too large to publish (32 MB at most). Nothing was published.",
  publish_refused: "The Marketplace refused this release. Nothing was published.",
  publish_failed: "Publishing did not finish. Nothing is visible to customers. Try again.",
  unavailable:
    "The Marketplace could not take the release just now. Nothing was published. Try again shortly.",
  cover_too_large:
    "The cover is too large for the Marketplace (2 MB at most). Choose a smaller picture. Nothing was published.",
  cover_not_a_picture: "The cover must be a PNG, JPG or WebP picture. Choose another. Nothing was published.",
};

/**
 * Several names can lead to the same sentence, as `invalid_confirmation` and
 * `reset_confirmation_mismatch` do. Each still needs its own row, or it would get only the general
 * sentence.
 */
const COMMUNITY_REFUSAL_MESSAGE = {
  invalid_uid: "The short name must be lower-case letters, numbers and single hyphens.",
  invalid_state: "Choose Draft, Published or Archived.",
  invalid_pinned: "Choose whether it is pinned.",
  invalid_poll_type: "Choose the kind of poll.",
  invalid_allow_vote_change: "Choose whether people may change their vote.",
  invalid_result_visibility: "Choose when results are shown.",
  invalid_status: "Choose one of the seven statuses.",
  invalid_submission_uid: "That is not a feedback reference.",
  invalid_title: "Add a title (it may not be too long).",
  invalid_body_text: "Add the announcement text.",
  invalid_category: "Add a short tag, such as News or Release.",
  invalid_window: "The closing time must be after the opening time.",
  invalid_options: "A poll needs 2 to 12 options, each with a label and its own short name.",
  invalid_summary: "The summary is too long (500 characters at most).",
  invalid_description: "The description is too long (2000 characters at most).",
  invalid_display_order: "The order must be a whole number from 0 to 10000.",
  invalid_note: "The note is too long (1000 characters at most).",
  invalid_programme_category: "Choose a category from the list.",
  invalid_art_brief: "The art brief is too long (1000 characters at most).",
  invalid_bonus: "A bonus needs a title and a line of text, or no bonus at all.",
  invalid_programme_state: "Choose Active or Retired.",
  invalid_challenges:
    "A programme needs exactly 3 challenges, each with a title, a description, 1 to 3 actions, a target from 1 to 100 and Score from 1 to 1000.",
  poll_options_invalid: "A poll needs 2 to 12 options.",
  poll_options_locked: "People have voted, so the options can no longer change.",
  poll_rules_locked:
    "People have voted, so the poll type, opening time and vote-change rule can no longer change.",
  feedback_not_found: "That report no longer exists.",
  programme_already_live: "A week is already live. End it before starting another.",
  no_programme_live: "No week is live, so there is nothing to end.",
  no_programme_queued: "Every programme has run. Choose one to run again, or write a new one.",
  programme_not_found: "That programme no longer exists.",
  programme_retired: "That programme is retired. Make it active again first.",
  programme_challenges_invalid: "A programme needs exactly 3 challenges, each with 1 to 3 actions.",
  programme_category_invalid: "Choose a category from the list.",
  invalid_confirmation: "Type RESET COMMUNITY exactly, in capitals, to confirm.",
  reset_confirmation_mismatch: "Type RESET COMMUNITY exactly, in capitals, to confirm.",
  uid_taken: "One of those short names is already in use. Choose another.",
  content_rejected: "The database refused that content. Check each field and try again.",
};

/**
 * Two rows below share it. The limit comes from the constant, so the sentence follows when that
 * changes.
 */
const REPLY_TOO_LONG = `Write a reply of up to ${SUPPORT_BODY_MAX} characters. Nothing was sent.`;

const SUPPORT_REFUSAL_MESSAGE = {
  invalid_thread_ref: "That is not a support reference.",
  invalid_reply: REPLY_TOO_LONG,
  invalid_status: "Choose Open, Answered or Closed.",
  support_not_found: "That conversation no longer exists. Closed conversations go after 12 months.",
  support_body_invalid: REPLY_TOO_LONG,
  support_status_invalid: "Choose Open, Answered or Closed.",
};

/**
 * These names are looked up first in the detail of a refusal and then in its error; see
 * offersRefusal.
 */
const OFFERS_REFUSAL_MESSAGE = {
  unknown_pack: "One of those packs no longer exists.",
  pack_not_published: "Only a pack customers can already see can be unlisted. Nothing was changed.",
  cover_too_large: "The cover is too large for the Marketplace (2 MB at most). Nothing was changed.",
  cover_not_a_picture: "The cover must be a PNG, JPG or WebP picture. Nothing was changed.",
  cover_missing: "This pack has no cover to send. Choose one first. Nothing was changed.",
};

/**
 * For a failure that is known by its code alone. After a change whose answer was lost, use
 * changeUnconfirmed instead: the general sentences for `network-unavailable` and
 * `operation-failed` say that nothing was changed.
 */
export function ownerFailure(code: OwnerErrorCode): OwnerFailure {
  return { ok: false, code, message: OWNER_ERROR_MESSAGE[code] };
}

/**
 * Other sentences for two codes of the general table. The keys have to remain codes from there, as
 * changeUnconfirmed returns them as such.
 */
const LOST_ANSWER_MESSAGE = {
  "network-unavailable":
    "Tavro could not connect just now, and cannot tell whether that was done. Look again before you repeat it.",
  "operation-failed":
    "Tavro could not read the answer, and cannot tell whether that was done. Look again before you repeat it.",
};

/** For a change that was sent: the service may have made it. */
export function changeUnconfirmed(code: keyof typeof LOST_ANSWER_MESSAGE): OwnerFailure {
  // Only the message differs from what ownerFailure gives for the same code.
  return { ok: false, code, message: LOST_ANSWER_MESSAGE[code] };
}

/** Nobody knows whether the service has acted. */
export function isUnconfirmed({ message }: OwnerFailure): boolean {
  // The code cannot decide this, for `network-unavailable` also comes from ownerFailure, where
  // nothing was changed. So the sentence is compared: true for
  // `changeUnconfirmed("network-unavailable")`, false for `ownerFailure("network-unavailable")`.
  return Object.values(LOST_ANSWER_MESSAGE).includes(message);
}

/** The console closes, and the account stays signed in. */
export function isRoleLost({ code }: OwnerFailure): boolean {
  // Neither `unauthenticated` nor `two-step-required` counts: they ask the person to do something
  // and do not say that the role is gone.
  return code === "forbidden";
}

/** A fault of the service, never a denial. */
export function isAuthorityUnavailable({ code }: OwnerFailure): boolean {
  // Has a code apart from `forbidden`, so no failure is both this and a lost role.
  return code === "authority-unavailable";
}

/**
 * Takes the error name unchecked. `uid_taken` gives the sentence about short names, and an unknown
 * name "That change was refused. Nothing was changed."; the code is `community-refused` both
 * times.
 */
export function communityRefusal(error: unknown): OwnerFailure {
  return refusal("community-refused", COMMUNITY_REFUSAL_MESSAGE, error);
}

/**
 * Works as communityRefusal does, with the table and the code of support.
 */
export function supportRefusal(error: unknown): OwnerFailure {
  return refusal("support-refused", SUPPORT_REFUSAL_MESSAGE, error);
}

/**
 * The detail goes first, as the order of the names decides: with the error `unknown_pack` and the
 * detail `cover_missing`, the sentence about the cover wins. A detail without a row leaves the
 * choice to the error.
 */
export function offersRefusal(error: unknown, detail?: unknown): OwnerFailure {
  return refusal("offers-refused", OFFERS_REFUSAL_MESSAGE, detail, error);
}

/** The store's reasons are passed on, as plain text: only they can say what is wrong with a pack. */
export function publishRefusal(error: unknown, details?: unknown): OwnerFailure {
  // The sentence for the error name opens the message, and the reasons follow it.
  const failure = refusal("publish-refused", PUBLISH_REFUSAL_MESSAGE, error);
  // A reason of more than 300 characters is left out whole and not cut. Empty ones would only
  // leave double spaces in the joined message.
  const reasons = rowsOrNone(anyText)(details).filter(
    (reason) => reason !== "" && reason.length <= 300 && !reason.startsWith("orphaned object"),
  );
  // Cut to five after the filter, so that a dropped reason takes no place: of seven reasons with
  // one empty, six remain and the first five are shown.
  return { ...failure, message: [failure.message, ...reasons.slice(0, 5)].join(" ") };
}

/**
 * Not a refusal, since the release may be live. `what` is set between a colon and a full stop, so
 * pass a bare clause without its own full stop. The reference lets support find the case.
 */
export function publishUnconfirmed(what: string, reference: string): OwnerFailure {
  const message = `Tavro could not confirm whether the release went out: ${what}. It may be live. Support reference: ${reference}.`;
  // Built by hand, because the general sentence for this code has no room for the cause and the
  // reference.
  return { ok: false, code: "publish-unconfirmed", message };
}

/** The first of the names that has a row. */
function refusal(code: OwnerErrorCode, table: Record<string, string>, ...names: unknown[]): OwnerFailure {
  // Names without a row drop out, and the first sentence left is taken. If none is left, the
  // default steps in with the general sentence for the code, so a failure has a message even when
  // the service sent no name at all.
  const [message = OWNER_ERROR_MESSAGE[code]] = rowsOrNone(anyText)(
    names.map((name) => memberOf(table, name)),
  );
  return { ok: false, code, message };
}
