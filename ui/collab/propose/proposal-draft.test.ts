/*
 * Follows a proposal from its draft to the owner's answer, using plain objects in place of a disk
 * or a service. The first tests lay a draft over entries that have changed since it was written,
 * and check what would be sent. The later ones read back what comes in return: verdicts, submit
 * answers and the outbox listing. Expected values are whole sentences or whole bodies, so a change
 * of wording or of blank lines shows here as well.
 */
import { expect, test } from "vitest";

import { mergeVerdictRecords } from "../../../common/collab/verdicts.ts";
import { toLoadedEntry } from "../../store/loaded-entry.ts";
import { readOutboxListing } from "./outbox-listing.ts";
import {
  changedFieldsOf,
  type DraftEntry,
  proposedStateOf,
  requestOf,
  withField,
  withFileAttached,
  withNewFilesNamed,
  withOwnersIdentities,
  withoutFile,
  withText,
} from "./proposal-draft.ts";
import { decisionOf, entryDecisionSentence, openFieldsOf } from "./sent-verdicts.ts";
import { readSubmitAnswer } from "./submit-answers.ts";

/**
 * Proposes nothing by itself: it has no fields and no body, and each test lays its own changes
 * over it.
 */
const MIRA: DraftEntry = {
  entryType: "character",
  entryId: "mira",
  fields: {},
  attachments: [],
  create: false,
};
/**
 * The cast lets a test give just the parts of a row that it needs. Because `parsed` is spread
 * last, it can replace the path and the empty frontmatter.
 */
const rowOf = (parsed: object) =>
  toLoadedEntry({ relativePath: "characters/mira.md", frontmatter: {}, ...parsed } as never);

test("a draft proposes what was changed in it, and undoes nothing that reached the disk since", () => {
  const frontmatter = { id: "mira", name: "Mira Vane", summary: "A pilot", title: "Captain", motto: null };
  const onDisk = rowOf({ type: "character", frontmatter, body: "Newer." });
  // A null in the draft takes the field away, as with `title`, while the null that was on disk
  // already, `motto`, is passed on. The draft has no body, so the newer one stays.
  expect(proposedStateOf({ ...MIRA, fields: { summary: "A ferrywoman", title: null } }, onDisk)).toEqual({
    frontmatter: { id: "mira", name: "Mira Vane", summary: "A ferrywoman", motto: null },
    body: "Newer.",
  });
  // The draft changed the first sentence and the disk the second. Both must survive, which needs
  // the text the draft began from and not just its result.
  const written = withText(MIRA, rowOf({ body: "She sails. She sings." }), "She rows. She sings.");
  const corrected = rowOf({ body: "She sails. She sings badly." });
  expect(proposedStateOf(written, corrected).body).toBe("She rows. She sings badly.");

  // The changed line is found by its text and not by its number: "Three" was the third line and is
  // the second by now.
  const reworded = withText(MIRA, rowOf({ body: "One\nTwo\nThree\nFour" }), "One\nTwo\nThird\nFour");
  const movedOn = rowOf({ body: "Two\nThree\nFour\nFive" });
  expect(proposedStateOf(reworded, movedOn).body).toBe("Two\nThird\nFour\nFive");
  // Two hundred new sentences stand where "One" was, and the correction must still land on
  // "Three".
  const rewritten = `${"Much is new. ".repeat(200)}\nTwo\nThree\nFour`;
  expect(proposedStateOf(reworded, rowOf({ body: rewritten })).body).toBe(
    rewritten.replace("Three", "Third"),
  );

  // The owner's copy has part of the addition already. The longer sentence must replace the
  // shorter one, not follow it.
  const wentOn = withText(MIRA, rowOf({ body: "She sails." }), "She sails. She sings, and rows.");
  const accepted = rowOf({ body: "She sails. She sings." });
  expect(proposedStateOf(wentOn, accepted).body).toBe("She sails. She sings, and rows.");

  const tagged = (...tags: string[]) => rowOf({ frontmatter: { tags } });
  // Against its base, the draft drops "pilot" and adds "ferry". The disk has lost "north" and
  // gained "crew" meanwhile. "north" is not brought back, because the draft only kept it and did
  // not add it.
  const retagged = withField(MIRA, tagged("pilot", "north"), "tags", ["north", "ferry"]);
  expect(proposedStateOf(retagged, tagged("pilot", "crew")).frontmatter).toEqual({ tags: ["ferry", "crew"] });
});

test("a draft stays with its entry when that gets another file name, and another entry the old one", () => {
  const row = (uid: string, id: string) =>
    rowOf({ id, type: "character", frontmatter: { object_uid: uid, id, name: uid }, body: "She sails." });
  const entries = [withText(MIRA, row("m", "mira"), "She rows.")];
  // The draft still says "mira", which is now the id of another entry. The `object_uid` decides,
  // so the request goes to "mira-vane".
  const world = [row("other", "mira"), row("m", "mira-vane")];
  expect(requestOf({ intent: "", aiAssisted: null, entries }, world).entries).toMatchObject([
    { entryId: "mira-vane", frontmatter: { object_uid: "m" }, body: "She rows." },
  ]);

  // Proposed as new, and taken: the owner's copy has it under an identity of theirs.
  const draft = { intent: "", aiAssisted: null, entries: [{ ...entries[0]!, create: true }] };
  const ownersCopy = [row("owners", "mira")];
  const followed = withOwnersIdentities(draft, { m: ["owners"] }, ownersCopy);
  expect(requestOf(followed, ownersCopy).entries).toEqual([
    {
      entryType: "character",
      entryId: "mira",
      frontmatter: { object_uid: "owners", id: "mira", name: "owners" },
      body: "She rows.",
    },
  ]);
  // With no identities to follow, the very same object comes back and not an equal copy.
  expect(withOwnersIdentities(draft, {}, ownersCopy)).toBe(draft);
});

test("a new entry is sent under a file name of its last name, which no other has", () => {
  // The first two clash with each other, the third with an entry that exists already. The last
  // name yields no file name, so that entry keeps its provisional id.
  const entries = ["Old Keel", "Old Keel", "Mira", "船"].map((name, place) => ({
    ...MIRA,
    entryId: `entry-${place}`,
    fields: { name },
    create: true,
  }));
  const draft = { intent: "", aiAssisted: null, entries };
  const sent = withNewFilesNamed(draft, [rowOf({ type: "character", frontmatter: { id: "mira" } })]);
  expect(sent.entries.map(({ entryId }) => entryId)).toEqual(["old-keel", "old-keel-2", "mira-2", "entry-3"]);
  // An id given by an earlier round does not stick: the name is looked at again, and "old-keel"
  // becomes "new-keel".
  const renamed = sent.entries.map((entry) => ({ ...entry, fields: { name: "New Keel" } })).slice(0, 1);
  expect(withNewFilesNamed({ ...draft, entries: renamed }, []).entries[0]?.entryId).toBe("new-keel");
});

test("what the owner left for later is open, and not turned down", () => {
  const frontmatter = { object_uid: "m", id: "mira", name: "Mira", summary: "A pilot" };
  const row = rowOf({ id: "mira", type: "character", frontmatter, body: "She sails." });
  // The summary equals the one on disk, so it is no change. Were it counted as one, it would be
  // listed as open beside the body.
  const fields = { name: "Mira Vane", summary: "A pilot" };
  const draft = { intent: "", aiAssisted: false, entries: [{ ...MIRA, fields, body: "She rows." }] };
  const sent = { changedFields: changedFieldsOf(draft, [row]) };
  const verdict = { objectUid: "m", acceptedFields: ["name"], rejectedFields: [], wholeRejected: false };
  const open = openFieldsOf(verdict, sent);
  expect([decisionOf(verdict, open), entryDecisionSentence(verdict, open, String)]).toEqual([
    "partial",
    "Taken: name · Still open: body",
  ]);
});

test("a file's link follows the text after one blank line, and leaves the text as it was", () => {
  // The bracket in the file name would upset the link's label, so the label is expected without
  // it.
  const file = {
    binaryId: crypto.randomUUID(),
    kind: "image",
    filename: "keel [old.png",
    byteSize: 1,
  } as const;
  const attached = withFileAttached({ ...MIRA, body: "See [[Keel]].\n\n\n" }, undefined, file);
  expect(attached.body).toBe(`See [[Keel]].\n\n![keel old.png](wr-binary:${file.binaryId})\n\n\n`);
  // Taking the file out must also take the blank line that came with it, and leave the three line
  // breaks at the end.
  expect(withoutFile(attached, file)).toMatchObject({ body: "See [[Keel]].\n\n\n", attachments: [] });
});

test("an answer that cannot be read is neither a delivery nor an empty outbox", () => {
  // The word "delivered" alone is not enough: without the rest of the answer it counts as no
  // answer.
  expect(readSubmitAnswer({ outcome: "delivered" })).toMatchObject({ outcome: "unreachable" });
  const items = [{ changesetUid: "a", standing: "flying", attempts: 0, entryCount: 1 }];
  expect(readOutboxListing({ outcome: "ok", items })).toMatchObject({ outcome: "unreadable" });
});

test("of each entry the latest ruling is told, and no copy of the world takes back what another one took", () => {
  // One value serves as report key and as both times, so two records of the same time also share
  // their key.
  const record = (
    recordedAt: string,
    ...rulings: [uid: string, taken: string[], wholeRejected: boolean, refused?: string[]][]
  ) => ({
    changesetUid: "a",
    proposalAttestation: "seen",
    reportKey: recordedAt,
    decidedAt: recordedAt,
    recordedAt,
    objects: rulings.map(([objectUid, acceptedFields, wholeRejected, rejectedFields = []]) => ({
      objectUid,
      acceptedFields,
      rejectedFields,
      wholeRejected,
    })),
  });
  // For "ford", the later record refuses everything, yet the name taken in "3" stays taken. For
  // "mira", the first record of "2" is told, not the older refusal in "1". The date is the latest
  // of all, "4", even though that record's refusal is not what is told.
  const { objects, decidedAt } = mergeVerdictRecords([
    record("2", ["mira", ["summary"], true]),
    record("1", ["mira", [], true], ["keel", [], true]),
    record("2", ["mira", ["body"], false]),
    record("4", ["ford", [], true]),
    record("3", ["ford", ["name"], false, ["body"]]),
  ]);
  expect([decidedAt, ...objects.map((verdict) => entryDecisionSentence(verdict, [], String))]).toEqual([
    "4",
    "Taken: summary · Not taken: the rest of this entry",
    "The owner kept their own version of this entry.",
    "Taken: name · Not taken: body",
  ]);
});
