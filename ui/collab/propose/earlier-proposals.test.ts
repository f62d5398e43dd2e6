/** One change after the other to one text, between two cores. The collaborator's copy stays as it was. */
import { cp, rm, writeFile } from "node:fs/promises";

import { expect, test } from "vitest";

import { type Computer, hostedWorld } from "../../../test/hosted-world.ts";
import { toLoadedEntry } from "../../store/loaded-entry.ts";
import { withEarlierEdits } from "./earlier-edits.ts";
import { type DraftEntry, requestOf, withField, withText } from "./proposal-draft.ts";
import { uidOfRow } from "./uid-of-row.ts";

/**
 * In milliseconds, so each test that takes these options has four minutes.
 */
const SLOW = { timeout: 240_000 };
const FILE = "characters/mira.md";
const FILES = { [FILE]: "---\nid: mira\nname: Mira\nsummary: A pilot\nborn: 1204-03-15\n---\nShe sails.\n" };
const MIRA: DraftEntry = {
  entryType: "character",
  entryId: "mira",
  fields: {},
  attachments: [],
  create: false,
};

/** As the tab for proposing does it. */
async function propose({ bridge }: Computer, passage: string, summary?: string): Promise<void> {
  // The file on disk lacks everything proposed so far, so the passage is appended to
  // `authors.body`. Appended to `row.body`, a second proposal would not contain the passage of the
  // first.
  const row = toLoadedEntry((await bridge.loadEntry(FILE))!);
  const { edits } = await bridge.earlierProposals([uidOfRow(row)]);
  const { authors } = withEarlierEdits(row, edits);
  const written = withText(MIRA, authors, `${authors.body}\n${passage}\n`);
  const entry = summary ? withField(written, authors, "summary", summary) : written;
  // The passage doubles as the intent, and `take` finds the proposal by it. Each passage in a test
  // therefore has to be different.
  const draft = { intent: passage, aiAssisted: false, entries: [entry] };
  expect(await bridge.submitProposal(requestOf(draft, [row], edits))).toMatchObject({ outcome: "delivered" });
}

/** Answers whether the owner was shown a conflict. */
async function take({ bridge }: Computer, intent: string): Promise<boolean> {
  const review = await bridge.loadChangeReview();
  const set = review.ok && review.sets.find((one) => one.intent === intent);
  if (!set) throw new Error(`${intent} is not in the inbox.`);
  // Looking at the first object is enough, since `propose` puts a single entry into each proposal.
  const [uid, { objectUid, disposition }] = [set.changeset_uid, set.objects[0]!];
  const isConflict = disposition === "conflicted";
  // A conflicted entry goes through a different authorization from one that fits. Either way
  // nothing is saved until saveCoupledEntries gets the authorization.
  const allowed = await (isConflict
    ? bridge.authorizeTakeTheirs(uid, objectUid)
    : bridge.authorizeSingle(uid, objectUid));
  if (!allowed.ok) throw new Error(allowed.reason);
  expect(await bridge.saveCoupledEntries(intent, allowed.authorization, undefined)).toMatchObject({
    ok: true,
  });
  return isConflict;
}

async function editAsOwner({ bridge }: Computer, change: (body: string) => string): Promise<void> {
  // The hash comes from the same load as the text that is changed, so the save names the exact
  // bytes it replaces.
  const { frontmatter, body, byteHash } = (await bridge.loadEntry(FILE))!;
  await bridge.saveEntry("character", "mira", frontmatter, change(body), byteHash);
}

test.each([{ history: true }, { history: false }])(
  "the second change goes on from the first, and a passage that the owner took back stays away: %o",
  SLOW,
  async (options) => {
    const { owner, collaborator } = await hostedWorld(FILES, options);
    const text = async () => (await owner.bridge.loadEntry(FILE))!.body;
    // Compared again after two rounds: neither proposing nor taking may touch the collaborator's
    // file. What they know of the owner's text has to come from earlierProposals.
    const before = await collaborator.home.read(FILE);
    await propose(collaborator, "She sings.", "A captain");
    expect(await take(owner, "She sings.")).toBe(false);
    await propose(collaborator, "She rows.");
    expect(await take(owner, "She rows.")).toBe(false);
    expect(await text()).toBe("She sails.\n\nShe sings.\n\nShe rows.\n");
    expect(await owner.home.read(FILE)).toContain("summary: A captain");
    expect(await collaborator.home.read(FILE)).toBe(before);

    // Two before the owner decides on either.
    await propose(collaborator, "She dives.");
    // Written while "She dives." still waits, so its text holds both passages. The owner's text
    // moves on when the first is taken, and the second must still fit without a conflict.
    await propose(collaborator, "She swims.");
    expect(await take(owner, "She dives.")).toBe(false);
    expect(await take(owner, "She swims.")).toBe(false);
    const all = "She sails.\n\nShe sings.\n\nShe rows.\n\nShe dives.\n\nShe swims.\n";
    expect(await text()).toBe(all);

    // The inbox shows the newer one first. It has the words of the older one, which has nothing left to decide then.
    await propose(collaborator, "She walks.");
    await propose(collaborator, "She runs.");
    await take(owner, "She runs.");
    expect(await text()).toBe(`${all}\nShe walks.\n\nShe runs.\n`);
    // toMatchObject compares the length of an array, so the empty objects pin the inbox at six
    // sets. With the newest first, "She walks." stands second, after "She runs.".
    expect(await owner.bridge.loadChangeReview()).toMatchObject({
      sets: [
        {},
        { intent: "She walks.", conflictCount: 0, objects: [{ offeredFields: [] }] },
        {},
        {},
        {},
        {},
      ],
    });

    // The owner rewrites: that conflict is a true one.
    await editAsOwner(owner, (body) => body.replace("She sings.", "She hums."));
    // Nothing tells the collaborator of the rewrite, so this proposal still goes on from a text
    // with "She sings.", while the owner's now says "She hums.".
    await propose(collaborator, "She sleeps.");
    const review = await owner.bridge.loadChangeReview();
    expect(review).toMatchObject({
      sets: [{ intent: "She sleeps.", objects: [{ disposition: "conflicted" }] }, {}, {}, {}, {}, {}, {}],
    });

    // They take everything back, and give a fresh copy.
    await editAsOwner(owner, () => "She sails.\n");
    // The old folder goes first, because cp would merge into it and leave behind files that the
    // owner's world does not have.
    await rm(collaborator.home.world, { recursive: true });
    await cp(owner.home.world, collaborator.home.world, { recursive: true });
    await propose(collaborator, "She wakes.");
    expect(await take(owner, "She wakes.")).toBe(false);
    // "She sleeps." is still undecided at this point. The check covers just a passage that the
    // owner had taken and then removed.
    expect(await text()).not.toContain("She sings.");
  },
);

test("what follows a text with a picture is no conflict, and the picture stays", SLOW, async () => {
  const { owner, collaborator } = await hostedWorld(FILES, { history: true });
  const picture = `${collaborator.home.folder}/keel.gif`;
  await writeFile(picture, "GIF89a");
  // stageProposalBinary is given a kind and no path, so the file has to be chosen before the call.
  collaborator.core.choose(picture);
  const staged = await collaborator.bridge.stageProposalBinary("image");
  if (!staged.ok) throw new Error(staged.reason);
  const text = async () => (await owner.bridge.loadEntry(FILE))!.body;
  await propose(collaborator, `Her keel: ![](${staged.reference})`);
  // This text still carries the staged reference, while the owner's text will have a path under
  // `images` once the picture is taken. That difference alone must not count as a conflict.
  await propose(collaborator, "She rows.");
  expect(await take(owner, `Her keel: ![](${staged.reference})`)).toBe(false);
  expect(await take(owner, "She rows.")).toBe(false);
  await propose(collaborator, "She dives.");
  expect(await take(owner, "She dives.")).toBe(false);
  // Taking the proposal replaces the staged reference with a path in the owner's world, so the
  // path is read from the saved text. A text without such a link makes the test fail here.
  const pathInText = async () => /!\[\]\((images.*)\)/.exec(await text())![1]!;
  const path = await pathInText();
  expect(await text()).toBe(`She sails.\n\nHer keel: ![](${path})\n\nShe rows.\n\nShe dives.\n`);
  expect(await owner.home.read(path)).toBe("GIF89a");

  // The owner takes the picture out, and the file is lost: a true conflict, and theirs brings it back.
  await editAsOwner(owner, () => "She sails.\n");
  await rm(`${owner.home.world}/${path}`);
  // The collaborator still counts on the text with the picture, which the owner has cut back to
  // "She sails.". `take` returns true here because it had to take theirs over the conflict.
  await propose(collaborator, "She wakes.");
  expect(await take(owner, "She wakes.")).toBe(true);
  // The path is looked up anew, so the check holds for the link that the text has now, whatever
  // name the restored file got.
  expect(await owner.home.read(await pathInText())).toBe("GIF89a");
});
