/** What a write that did not go through is told as. The service's own text is never shown. */
import { SUPPORT_BODY_MAX } from "../../../common/community/support.ts";

/**
 * Builds the lookup for one kind of write. `otherwise` is the sentence for each word without an
 * entry, so a new refusal still gets a readable text, and it has to be true of causes nobody
 * listed.
 */
function sentences(otherwise: string, byWord: Readonly<Record<string, string>>): (word: string) => string {
  return (word) => byWord[word] ?? otherwise;
}

/**
 * `voteRefusalMessage("poll-not-open")` gives the sentence about the closed window, while an
 * unlisted word gives the first one. That one also says what became of the choice, so the person
 * knows that it has to be made again.
 */
export const voteRefusalMessage = sentences(
  "Voting can’t be reached just now. Your choice was not recorded.",
  {
    "signed-out": "Sign in to cast your vote.",
    "session-invalid": "Your session has expired. Sign in again to vote.",
    "account-not-active": "This account can’t vote right now.",
    "poll-not-open": "This vote isn’t open. The window may have closed.",
    "change-forbidden": "This poll doesn’t allow changing your vote.",
  },
);

/**
 * Has no entry for a known issue that cannot be marked; such a word falls back to the first
 * sentence.
 */
export const affectedRefusalMessage = sentences(
  "The Community service can’t be reached just now. Nothing was changed.",
  {
    "signed-out": "Sign in to mark yourself affected.",
    "session-invalid": "Your session has expired. Sign in again to mark yourself affected.",
    "account-not-active": "This account can’t do that right now.",
  },
);

/**
 * The feedback store keeps the draft after a refusal, so the advice to check the fields and try
 * again costs no typing.
 */
export const feedbackRefusalMessage = sentences(
  "Feedback can’t be reached just now. Your report was not sent.",
  {
    "signed-out": "Sign in to send feedback.",
    "session-invalid": "Your session has expired. Sign in again to send feedback.",
    "account-not-active": "This account can’t send feedback right now.",
    "invalid-submission":
      "The report needs a summary within the length limits. Check the fields and try again.",
  },
);

/**
 * Diagnostics are attached after the report has been accepted, so these sentences speak of the
 * diagnostics alone and must not suggest that the report was lost. For "invalid-bundle" the store
 * drops the preview, which is why the advice is to prepare them again and not just to retry.
 */
export const diagnosticsRefusalMessage = sentences("The diagnostics couldn’t be attached just now.", {
  "session-invalid": "Your session expired before the diagnostics were attached. Sign in again to try.",
  "signed-out": "You were signed out before the diagnostics were attached.",
  "storage-unavailable": "The diagnostics service couldn’t be reached, so nothing was attached.",
  "submission-not-found": "The diagnostics couldn’t be matched to your report.",
  "invalid-bundle":
    "The prepared diagnostics are no longer available. Prepare them again if you’d like to send them.",
});

/**
 * The limit for a message comes from the shared constant and follows it. The 120 characters of a
 * subject and the 3 conversations a day are plain text here, so a change of those rules has to be
 * made in these sentences too.
 */
export const supportRefusalMessage = sentences(
  "It did not send: support cannot be reached just now. Nothing you wrote has been lost; try again when you are online.",
  {
    "signed-out": "Sign in to write to us.",
    "session-invalid": "Your session has expired. Sign in again, then send it.",
    "account-not-active": "This account is not active, so it cannot send messages. Email us instead.",
    "rate-limited": "That is a lot of messages in one hour. Please wait a little, then send it.",
    "too-many-threads":
      "You can start 3 new conversations a day. Add to one you already have, or try again tomorrow.",
    "subject-invalid": "Give it a subject of one line, up to 120 characters.",
    "body-invalid": `Write a message of up to ${SUPPORT_BODY_MAX} characters.`,
    "not-found": "That conversation could not be found.",
  },
);

/**
 * Takes the word that `saveProfile` answers; its null means that there is no refusal to tell, and
 * is not to be passed in. The lengths for handles and display names are written out and have to be
 * kept in step with the rules by hand.
 */
export const profileRefusalText = sentences("Your profile couldn’t be saved just now. Nothing was changed.", {
  "handle-taken": "That handle is already taken. Try another.",
  "handle-reserved": "That handle is reserved. Please choose a different one.",
  "handle-invalid":
    "Handles are 3 to 24 characters: letters, numbers, hyphens and underscores, starting and ending with a letter or number.",
  "display-name-too-long": "Display names are up to 60 characters.",
  "display-name-invalid": "Display names must be a single line of plain text.",
  "account-not-active": "This account can’t be edited right now.",
  "session-invalid": "Your session has expired. Sign in again to save your profile.",
  "signed-out": "Sign in to edit your profile.",
});

/**
 * Covers the refusals that `saveShowcase` leaves in `showcaseFlash`. A list with one badge twice
 * and a list that is too long have separate words, so the person learns which of the two to mend.
 * The 3 is part of the text and follows no constant.
 */
export const badgeRefusalText = sentences("Your badges couldn’t be saved just now. Nothing was changed.", {
  "too-many-badges": "You can show up to 3 badges.",
  "duplicate-badge": "Each badge can only take one slot.",
  "badge-not-earned": "You can only show badges you’ve earned.",
  "badge-uid-invalid": "That badge isn’t one Tavro recognises.",
  "account-not-active": "This account can’t be edited right now.",
  "session-invalid": "Your session has expired. Sign in again to change this.",
  "signed-out": "Sign in to choose which badges you show.",
});
