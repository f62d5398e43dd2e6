// @vitest-environment happy-dom
import { readFile, writeFile } from "node:fs/promises";

import { act, fireEvent, screen, within } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore } from "../../../test/page-on-core.ts";
import { proposalsStandIn } from "../../../test/services/collaboration-proposals.ts";
import { collaborationStandIn } from "../../../test/services/collaboration.ts";
import { PEOPLE } from "../../../test/services/frame/accounts.ts";
import { type StandIns, startStandIns } from "../../../test/services/frame/stand-ins.ts";
import { signInAs } from "../../../test/signed-in.ts";
import { useAccountStore } from "../../account/account-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { changeDraft } from "./draft-store.ts";
import { type DraftEntry, requestOf } from "./proposal-draft.ts";
import { rememberedChanges, rememberSentChange } from "./sent-changes.ts";

/**
 * The world's manifest and the hosted world must carry the same id, or the page would not find
 * itself in a shared world.
 */
const WORLD_UID = "0b7e2a3c-1111-4222-8333-444455556666";
/**
 * Mira has no object_uid, so a draft entry without one finds her by her id, and one that names an
 * identity does not find her at all.
 */
const FILES = {
  "_world/world.yaml": `world_uid: ${WORLD_UID}\nmanifest_version: 1\n`,
  "characters/mira.md": "---\nid: mira\nname: Mira\n---\nShe sails.",
};
/**
 * Each wait may take a minute, because the page runs on a real core with files and services behind
 * it.
 */
const PATIENTLY = { timeout: 60_000 };

const press = async (name: string, role = "button") =>
  fireEvent.click(await screen.findByRole(role, { name }, PATIENTLY));
const type = (field: HTMLElement, value: string) => fireEvent.change(field, { target: { value } });
/**
 * A missing element gives undefined and the poll tries again, so callers can ask before the
 * element is there. The matcher that follows has to be awaited.
 */
const textOf = (testId: string) => expect.poll(() => screen.queryByTestId(testId)?.textContent, PATIENTLY);

/**
 * Ada owns the hosted world and Bram is made an editor of it. The world is returned so that a test
 * can close it or take Bram out later.
 */
async function hostForBram(standIns: StandIns) {
  const service = await standIns.use(collaborationStandIn);
  const world = service.host(WORLD_UID, standIns.accounts.byEmail(PEOPLE.ada.email)!);
  service.grant(world, standIns.accounts.byEmail(PEOPLE.bram.email)!, "editor");
  return { service, world };
}

/**
 * Fills in the three things that a send asks for, a purpose, an entry and the answer about AI, and
 * leaves the sending to the caller. The name is looked for inside the dialog, so a field on the
 * page behind it cannot be taken instead.
 */
async function writeProposal(name: string): Promise<void> {
  type(await screen.findByLabelText("What is this change for?", {}, PATIENTLY), `Add ${name}`);
  await press("New entry…");
  type(within(await screen.findByRole("dialog")).getByLabelText("Name"), name);
  await press("Add to the proposal");
  await press("No, I wrote it myself", "radio");
}

test(
  "a collaborator proposes, keeps a refused draft, throws a waiting one away, and reads the verdict",
  { timeout: 240_000 },
  async () => {
    // Disposal runs in reverse order: the page closes before the services it talks to.
    await using standIns = await startStandIns();
    const { proposals, verdicts } = await standIns.use(proposalsStandIn);
    const { service, world } = await hostForBram(standIns);
    await using tavro = await pageOnCore({
      files: FILES,
      env: standIns.env,
      prepare: signInAs(PEOPLE.bram),
      route: "/vodeziz-eviz?tab=propose",
    });
    // Everything is still missing here, and the purpose is the first thing checked.
    await press("Send to the owner");
    await textOf("propose-problem").toContain("Say what this change is for.");

    await writeProposal("Éowyn St. Clair");
    const picture = `${tavro.folder}/portrait.gif`;
    await writeFile(picture, "GIF89a");
    // The choice is prepared before the press, which asks for a file at once.
    tavro.choose(picture);
    await press("Attach a picture…");
    await screen.findByRole("button", { name: "Remove portrait.gif" }, PATIENTLY);
    // One that is pasted would stay on this computer.
    const pasted = { files: [new File(["GIF89a"], "a.gif", { type: "image/gif" })], getData: () => "" };
    fireEvent.paste(screen.getByTestId("propose-entry-text"), { clipboardData: pasted });
    await screen.findByText(/The owner gets only the pictures and files that you attach/, {}, PATIENTLY);
    // Mira is still the only entry: the new one lives in the draft and has not been written into
    // the world.
    expect(useWorldStore.getState().entries).toHaveLength(1);
    // Another program corrects an entry that the proposal renames.
    const mira = { entryType: "character", entryId: "mira", fields: {}, attachments: [], create: false };
    // Keeps the new entry and puts a single fresh version of Mira behind it, so each call replaces
    // the one before and the new entry stays first.
    const propose = (entry: Partial<DraftEntry>) =>
      changeDraft(useWorldStore.getState().path!, (draft) => ({
        ...draft,
        entries: [...draft.entries.filter(({ create }) => create), { ...mira, ...entry }],
      }));
    // Written for another entry, which had this one's name.
    propose({ objectUid: "another", fields: { name: "Mirabel" } });
    // The row named mira has no object_uid equal to "another", and no other row has it either. The
    // request therefore goes out without a row from the disk, and is answered as an entry that is
    // not there.
    await press("Send to the owner");
    await textOf("propose-answer").toContain("does not have the entry mira");
    propose({ fields: { name: "Mira Vane" } });
    // The proposal holds only a new name. The request is put together at the send, so this later
    // text has to travel with it.
    await writeFile(`${tavro.world}/characters/mira.md`, "---\nid: mira\nname: Mira\n---\nShe sails well.");
    world.closedAt = "2026-01-01";
    await press("Send to the owner");
    await textOf("propose-answer").toContain("The owner has stopped sharing this world.");

    // Going to another page and back takes the form down, so the send that follows proves that the
    // refused draft was kept outside it.
    world.closedAt = null;
    await tavro.go("/browser");
    await tavro.go("/vodeziz-eviz?tab=propose");
    await press("Send to the owner");
    await textOf("propose-answer").toContain("Sent to the owner");
    const { changesetUid, objects, binaries, aiAssisted } = proposals[0]!.changeSet;
    // The accent, the spaces and the dot of "Éowyn St. Clair" come down to a plain file name, and
    // the one attached picture goes along.
    expect([objects[0]?.proposed?.frontmatter["id"], binaries?.length, aiAssisted]).toEqual([
      "eowyn-st-clair",
      1,
      false,
    ]);
    expect(objects[1]?.proposed).toMatchObject({
      frontmatter: { name: "Mira Vane" },
      body: "She sails well.",
    });

    // From here on new proposals get no answer and end in the outbox, while other calls still
    // work.
    service.server.fault({ kind: "drop", on: "POST /vodeziz-eviz/proposals" });
    await writeProposal("Tam");
    await press("Send to the owner");
    await textOf("propose-answer").toContain("Waiting in your outbox");
    await press("Sent changes", "tab");
    await textOf("sent-change").toContain("The owner has not decided yet.");
    await press("Outbox", "tab");

    // What was turned down lies nowhere else, so its author can go on with it.
    const outbox = `${tavro.dataFolder}/halvek-collab-submission-outbox.json`;
    // Changes the state in the stored file itself. The replacement depends on the exact spacing
    // and touches the first match only; without a match, the button to write it again would never
    // come.
    await writeFile(
      outbox,
      (await readFile(outbox, "utf8")).replace('"state": "pending"', '"state": "refused"'),
    );
    await press("Check again");
    await press("Write it again");
    await expect
      .poll(() => screen.queryByLabelText<HTMLInputElement>("What is this change for?")?.value, PATIENTLY)
      .toBe("Add Tam");
    // The dropped call is still in force, so the rewritten proposal waits once more and can be
    // thrown away.
    await press("Send to the owner");
    await textOf("propose-answer").toContain("Waiting in your outbox");
    await press("Outbox", "tab");
    await press("Throw away…");
    await press("Throw it away");
    await textOf("submission-outbox").toContain("Nothing is waiting to be sent.");

    const { objectUid } = objects[0]!;
    const at = new Date().toISOString();
    // The verdict names the delivered change set and its first object. One field taken and one
    // turned down is what makes it partly taken.
    verdicts.push({
      changesetUid,
      worldUid: WORLD_UID,
      proposalAttestation: "seen",
      reportKey: "key",
      decidedAt: at,
      recordedAt: at,
      decidedByAccountId: "ada",
      objects: [{ objectUid, acceptedFields: ["name"], rejectedFields: ["body"], wholeRejected: false }],
    });
    await press("Sent changes", "tab");
    // Text content joins neighbouring elements without a space, hence "takenTaken".
    await textOf("sent-change-entry").toContain(
      "Éowyn St. Clair ◐ Partly takenTaken: Name · Not taken: Text",
    );
    // Every call fails now. The verdict known so far must stay on the page, with a note that there
    // may be more.
    const lift = service.server.fault({ kind: "drop" });
    await press("Check again");
    await textOf("sent-change").toMatch(/Not taken: Text.*whether the owner has decided more/);

    // The connection has to be back first, or the page could only report a failed call and not the
    // lost membership.
    lift();
    world.members.delete(standIns.accounts.byEmail(PEOPLE.bram.email)!.id);
    await press("Room", "tab");
    await screen.findByText(/this account is not a member now/, {}, PATIENTLY);
  },
);

test("a draft whose send arrived just before Tavro was killed is not offered a second time", async () => {
  await using standIns = await startStandIns();
  const { proposals } = await standIns.use(proposalsStandIn);
  await hostForBram(standIns);
  await using tavro = await pageOnCore({
    files: FILES,
    env: standIns.env,
    prepare: signInAs(PEOPLE.bram),
    route: "/browser",
  });
  // What the page keeps and sends when Send is pressed. It never hears the answer.
  const draft = {
    intent: "Mend Mira",
    aiAssisted: false,
    entries: [
      {
        entryType: "character",
        entryId: "mira",
        fields: {},
        body: "She rows.",
        attachments: [],
        create: false,
      },
    ],
    sendingSince: new Date().toISOString(),
  };
  const { path, entries } = useWorldStore.getState();
  // Stored while another page is open, so the proposal page meets it on its first look, as it
  // would after a restart.
  localStorage.setItem(`halvek.collab.proposal-draft:${path}`, JSON.stringify(draft));
  // Sent past the page, straight over the bridge: the proposal arrives, but the stored draft still
  // says that it is being sent.
  expect(await tavro.bridge.submitProposal(requestOf(draft, entries))).toMatchObject({
    outcome: "delivered",
  });

  await tavro.go("/vodeziz-eviz?tab=propose");
  await textOf("propose-answer").toContain("Sent to the owner");
  expect(screen.queryByTestId("propose-entry")).toBeNull();
  await press("Sent changes", "tab");
  await textOf("sent-change").toContain("Mend Mira");
  // Still one: opening the page settled the old send and did not repeat it.
  expect(proposals).toHaveLength(1);
});

test("whoever signs in next finds an empty proposal and no titles of what was sent, and the writer their own again", async () => {
  await using standIns = await startStandIns();
  await hostForBram(standIns);
  await using _tavro = await pageOnCore({
    files: FILES,
    env: standIns.env,
    prepare: signInAs(PEOPLE.bram),
    route: "/vodeziz-eviz?tab=propose",
  });
  const intent = () => screen.findByLabelText<HTMLInputElement>("What is this change for?", {}, PATIENTLY);
  const shown = () => expect.poll(async () => (await intent()).value, PATIENTLY);
  // The sign-in finishes on its own time, and the next line needs an identity that is not null.
  await expect.poll(() => useAccountStore.getState().identity, PATIENTLY).not.toBeNull();
  const bram = useAccountStore.getState().identity!;
  const becomes = (identity: typeof bram | null) => act(() => useAccountStore.setState({ identity }));
  const sent = () => rememberedChanges().map((change) => change.intent);
  rememberSentChange({
    changesetUid: "pv2-1",
    intent: "Bram's twist",
    world: useWorldStore.getState().path!,
    sentAt: "2026-01-01",
    entryCount: 1,
    newEntries: [],
  });
  type(await intent(), "Bram's secret");
  // Losing the identity alone, with the session left as it is, does not count as signing out, so
  // draft and titles stay.
  becomes(null);
  await shown().toBe("Bram's secret");
  expect(sent()).toEqual(["Bram's twist"]);
  // Another user id is another person: both are hidden, not deleted, as Bram's return shows.
  becomes({ ...bram, userId: "cleo" });
  await shown().toBe("");
  expect(sent()).toEqual([]);
  becomes(bram);
  await shown().toBe("Bram's secret");
  expect(sent()).toEqual(["Bram's twist"]);

  // A real sign-out sets the session as well, and that is what empties the desk.
  const signOut = () =>
    act(() => useAccountStore.setState({ identity: null, session: { status: "signed-out" } }));
  signOut();
  await shown().toBe("");
  expect(sent()).toEqual([]);
  // Written while nobody is signed in, so it goes to whoever signs in next.
  type(await intent(), "Cleo's plan");
  becomes({ ...bram, userId: "cleo" });
  await shown().toBe("Cleo's plan");

  // What finds another one begun waits for the next look at a free desk.
  signOut();
  await shown().toBe("");
  type(await intent(), "Bram's second");
  // Bram already has a draft begun, so his own is shown and the text written while signed out is
  // held back.
  becomes(bram);
  await shown().toBe("Bram's secret");
  // With no purpose and no entries the draft no longer counts as begun, which frees the desk.
  // Leaving the tab and coming back is the next look that brings the held text in.
  type(await intent(), "");
  await shown().toBe("");
  await press("Outbox", "tab");
  await press("Propose", "tab");
  await shown().toBe("Bram's second");
});
