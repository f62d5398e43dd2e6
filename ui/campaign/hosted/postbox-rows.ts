/** What players sent, as the game master is shown it. It is a stranger's text, so it is never shown raw. */
import type { HeldContribution } from "../../../common/campaign/hosted/wire-types.ts";
import { isDateText } from "../../../common/campaign/hosted/wire-values.ts";
import type { RelayedMaterial } from "../store/sessions.ts";
import type { FailedReading } from "./answer-reading.ts";
import {
  CANNOT_REACH,
  COULD_NOT_READ,
  noteAbout,
  OUTAGE_SENTENCE,
  type TableNote,
  tableRefusalSentence,
  TURNED_DOWN,
  UNREADABLE_SENTENCE,
  withheldSentence,
} from "./table-messages.ts";

/**
 * Counts code points left after cleaning, not string length, so an emoji of one code point uses up
 * one of the 4000 although its length is 2.
 */
export const POSTBOX_LIMIT = 4000;
const KIND_LIMIT = 64;

/** Controls, and marks that hide or turn text. Joiners stay: emoji and several scripts are written with them. */
const INVISIBLE = /(?![\t\n])\p{Cc}|[\u061C\u200B\u200E\u200F\u202A-\u202E\u2060-\u2069\uFEFF\u{E0001}]/gu;

/**
 * The \r\n pairs are turned into \n first because \r is itself a control character that INVISIBLE
 * removes. A lone \r simply disappears, so "a\rb" becomes "ab" while "a\r\nb" keeps its line
 * break.
 */
export const visibleText = (raw: string): string => raw.replaceAll("\r\n", "\n").replace(INVISIBLE, "");

/**
 * Compares the result with the text after its line endings were evened out, not with raw, so
 * Windows line endings alone do not set hadInvisible. Array.from splits by code point, so the cut
 * never leaves half a surrogate pair.
 */
function cleaned(raw: string, limit: number) {
  const lines = raw.replaceAll("\r\n", "\n");
  const visible = visibleText(raw);
  const characters = Array.from(visible);
  return {
    text: characters.slice(0, limit).join(""),
    shortened: characters.length > limit,
    hadInvisible: visible !== lines,
  };
}

export function postboxNoteText(body: string): { text: string; note: string | null } {
  const { text, shortened, hadInvisible } = cleaned(body, POSTBOX_LIMIT);
  if (text.trim() === "") return { text: "", note: "This note has nothing in it that Tavro can show." };
  const notes = [
    shortened && `Only the first ${POSTBOX_LIMIT} characters are shown here.`,
    hadInvisible && "Tavro removed some invisible characters that would have changed how this reads.",
  ];
  // With neither note the join gives an empty string, which becomes null, so a caller can take
  // null to mean there is nothing to tell.
  return { text, note: notes.filter(Boolean).join(" ") || null };
}

/** The newest first. */
export function lettersOf(contributions: readonly HeldContribution[], kept: readonly RelayedMaterial[]) {
  // Fetching may have failed, and what the campaign has kept is there all the same.
  const fetchedUids = new Set(contributions.map(({ contributionUid }) => contributionUid));
  // Kept material is reshaped into the form of a fetched letter. Where both exist the fetched one
  // is used, so no letter is listed twice.
  const earlier = kept
    .filter(({ materialUid }) => !fetchedUids.has(materialUid))
    .map(({ materialUid, fromPlayerUid, kind, text, receivedAtIso }) => ({
      contributionUid: materialUid,
      participantUid: fromPlayerUid,
      kind,
      body: text,
      writtenAtIso: receivedAtIso,
    }));
  const keptUids = new Set(kept.map(({ materialUid }) => materialUid));
  // A fetched note or ledger entry that is missing from kept counts as too much. So kept must
  // already include the latest pull, or new letters would be counted too. Other kinds, and
  // whatever "gm" sent, never count.
  const isTooMuch = ({ contributionUid, participantUid, kind }: HeldContribution) =>
    participantUid !== "gm" && (kind === "note" || kind === "ledger") && !keptUids.has(contributionUid);
  // Whoever sends without end buries nobody else's letter.
  const beyond = contributions.filter(isTooMuch);
  const usual = contributions.filter((letter) => !isTooMuch(letter));
  // Reversing the whole list puts the surplus last: beyond [a, b], earlier [k] and usual [x, y]
  // come out as y, x, k, b, a.
  return { letters: [...beyond, ...earlier, ...usual].toReversed(), isTooMuch: beyond.length > 0 };
}

/**
 * Exactly one of whenIso and whenNote is null. A null kind means its name had nothing visible in
 * it.
 */
export interface PostboxRow {
  contributionUid: string;
  author: string;
  kind: string | null;
  whenIso: string | null;
  whenNote: string | null;
  text: string;
  textNote: string | null;
}

/**
 * A Map finds only its own entries, so a sent kind such as "constructor" gets no label by
 * accident, as it could from a plain object.
 */
const KIND_LABELS = new Map([
  ["note", "Note"],
  ["ledger", "For the party’s ledger"],
]);

export function postboxRow(
  { contributionUid, participantUid, kind, body, writtenAtIso }: HeldContribution,
  authorOf: (participantUid: string) => string,
): PostboxRow {
  // The check comes first because toISOString throws on an invalid date, and one bad letter would
  // then stop the rows from being built.
  const when = isDateText(writtenAtIso)
    ? { whenIso: new Date(writtenAtIso).toISOString(), whenNote: null }
    : { whenIso: null, whenNote: "Tavro could not read when this was sent." };
  const row = { contributionUid, author: authorOf(participantUid), ...when };
  // The body of a class choice is not shown; a fixed text points to where it is handled.
  if (kind === "class-choice") {
    const text = "A choice for their character. Save it, or set it aside, under Your table on this tab.";
    return { ...row, kind: "Class choice", text, textNote: null };
  }
  const { text, note } = postboxNoteText(body);
  // A kind without a label is the sender's own text, so it is cleaned and cut to 64 characters
  // like a body.
  return {
    ...row,
    kind: KIND_LABELS.get(kind) ?? (cleaned(kind, KIND_LIMIT).text || null),
    text,
    textNote: note,
  };
}

/**
 * There is no default case, so under strict type checking a new outcome without a message is a
 * compile error.
 */
export function postboxFailureMessage(reading: FailedReading): TableNote {
  switch (reading.outcome) {
    case "refused":
      return noteAbout(
        reading,
        "Tavro could not open the postbox.",
        `${tableRefusalSentence(reading.code) ?? TURNED_DOWN} Asking again will get the same answer. If you are not sure why, contact support.`,
      );
    case "unreachable":
      return noteAbout(
        reading,
        CANNOT_REACH,
        `${OUTAGE_SENTENCE} Nothing has been lost: anything your players have sent is still in the postbox, waiting to be read.`,
      );
    case "withheld":
      return noteAbout(
        reading,
        "Tavro did not ask.",
        `${withheldSentence(reading.because)} Nothing was sent.`,
      );
    case "unreadable-reply":
      return noteAbout(
        reading,
        COULD_NOT_READ,
        `Nothing in the postbox has been changed or lost. ${UNREADABLE_SENTENCE}`,
      );
  }
}
