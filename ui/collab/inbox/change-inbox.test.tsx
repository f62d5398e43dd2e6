// @vitest-environment happy-dom
import { readFile, rm, writeFile } from "node:fs/promises";

import { act, fireEvent, screen, waitFor, within } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";

import type { ParsedEntry } from "../../../common/entries.ts";
import type { ProposedObject } from "../../../common/collab/proposals.ts";
import type { WorldRole } from "../../../common/collab/roles.ts";
import { giveIdentities } from "../../../test/hosted-world.ts";
import { editOf, newEntry, proposalOf, proposedFile, withFields } from "../../../test/made-proposals.ts";
import { pageOnCore } from "../../../test/page-on-core.ts";
import { proposalsStandIn } from "../../../test/services/collaboration-proposals.ts";
import { collaborationStandIn } from "../../../test/services/collaboration.ts";
import { PEOPLE } from "../../../test/services/frame/accounts.ts";
import { startStandIns } from "../../../test/services/frame/stand-ins.ts";
import { signIn } from "../../../test/signed-in.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { recordBeforeNextLoad, useInboxStore } from "./inbox-store.ts";

/**
 * Each of these entries starts with the summary "Old.", so a test can tell from that word whether
 * anything was written.
 */
const IDS = ["ford", "mill", "pond"] as const;
const FILES = Object.fromEntries(
  IDS.map((id) => [`places/${id}.md`, `---\nid: ${id}\nname: The ${id}\nsummary: Old.\n---\nIt is there.\n`]),
);
const INBOX = "/vodeziz-eviz?tab=inbox";

type Places = Record<(typeof IDS)[number], ParsedEntry>;

/** Ada's inbox in an ordinary world, with what Bram has sent, by its intent. */
async function inboxWith(proposals: (places: Places) => Record<string, ProposedObject[]>) {
  const standIns = await startStandIns();
  // Runs when the test ends, whether it passed or not. By then the page, which the tests hold with
  // "await using", has been disposed, so the services outlive their client.
  onTestFinished(() => standIns[Symbol.asyncDispose]());
  const service = await standIns.use(collaborationStandIn);
  const delivered = await standIns.use(proposalsStandIn);
  const [ada, bram] = [PEOPLE.ada, PEOPLE.bram].map(({ email }) => standIns.accounts.byEmail(email)!);
  const tavro = await pageOnCore({
    files: FILES,
    route: INBOX,
    env: standIns.env,
    async prepare(bridge) {
      // Comes first, because hosting and each proposal need the world's uid, and the entries below
      // must be loaded with their identities already in place.
      const worldUid = await giveIdentities(bridge);
      service.grant(service.host(worldUid, ada!), bram!, "editor");
      const places = await Promise.all(
        IDS.map(async (id) => [id, await bridge.loadEntry(`places/${id}.md`)]),
      );
      // The key of each record becomes the intent of a set, and the tests find its button and tick
      // box by that name.
      for (const [intent, objects] of Object.entries(proposals(Object.fromEntries(places) as Places))) {
        const changeSet = proposalOf(objects, { author: bram!.id, intent });
        delivered.proposals.push({
          worldUid,
          authorAccountId: bram!.id,
          authorRoleAtDelivery: "editor",
          changeSet,
        });
      }
      await signIn(bridge);
    },
  });
  // Rejects if no set appears, so this helper needs at least one proposal that the inbox will
  // list.
  await screen.findAllByTestId("change-set");
  // Adds to the page object itself instead of copying it, so its disposal still works for "await
  // using".
  return Object.assign(tavro, { service, delivered });
}

/** As Bram found the entry, before Ada wrote its summary. */
const earlier = (entry: ParsedEntry) => withFields(entry, { summary: "Older." });
/**
 * Reads the page's store, not the disk. It is undefined for an entry that the world does not have
 * yet.
 */
const shownSummary = (id: string) => useWorldStore.getState().getEntryById(id)?.entry["summary"];

async function press(name: string | RegExp, role = "button"): Promise<void> {
  const control = await screen.findByRole(role, { name });
  // A click on a disabled control would be lost without an error, and the test would fail much
  // later. Controls can be disabled for a while as decisions and loads run, so this waits for
  // them.
  await waitFor(() => expect(control.matches(":disabled, [aria-disabled=true]")).toBe(false));
  fireEvent.click(control);
}

test("ticked sets are accepted with what follows from them, and a conflict waits for the owner", async () => {
  await using tavro = await inboxWith(({ ford, mill, pond }) => {
    // Kept in a variable because the edit of the mill has to name this very object as its cause.
    const cause = editOf(ford, { summary: "Deep." });
    return {
      Flood: [cause, editOf(mill, { summary: "Wet." }, cause)],
      Build: [newEntry("place", "weir", { name: "The weir", summary: "New." })],
      Drain: [{ ...editOf(earlier(pond), { summary: "Dry." }), label: "A harmless puddle" }],
      Echo: [editOf(mill, { summary: "Wet." })],
      // Ada's world says so already, by her own hand.
      Guess: [editOf(earlier(pond), { summary: "Old." })],
    };
  });
  // Five sets were sent and four are listed. The one called Guess proposes "Old." for the pond,
  // which says that already.
  expect(screen.getAllByTestId("change-set")).toHaveLength(4);
  expect(screen.getAllByTestId("change-set")[0]?.textContent).toContain("Bram Oster");
  for (const intent of ["Flood", "Build", "Drain"]) await press(`Tick ${intent}`, "checkbox");
  await press("Accept ticked sets");
  await screen.findByText(
    /^Accepted 3 entries from the sets you ticked\. 1 ticked set needs you to look first/,
  );
  // The three accepted entries are the ford, the mill that follows from it, and the new weir. The
  // pond keeps "Old.", because its proposal started from "Older." and so conflicts with what the
  // owner wrote since.
  expect(["ford", "mill", "weir", "pond"].map(shownSummary)).toEqual(["Deep.", "Wet.", "New.", "Old."]);

  await press(/^Drain/);
  await screen.findByRole("region", { name: "The pond" });
  await press(/^Park it/, "radio");
  await press("Park this entry");
  await press("Check again");
  // Only the parked set is left. Flood and Build were accepted, and Echo asks for "Wet.", which
  // the mill has said since Flood went in.
  await waitFor(() => expect(screen.getAllByTestId("change-set")).toHaveLength(1));
  await press("Decide now");
  // A function because the same decision is made twice, once when it must fail and once when it
  // must go through.
  const takeTheirs = async () => {
    await press(/^Take theirs/, "radio");
    await press("Take their version");
  };
  // Where Ada's own version cannot be kept, it stays.
  const copies = `${tavro.dataFolder}/personal-sync-kept`;
  // A plain file now stands at the path under which the owner's versions are kept, so the copy
  // cannot be made there. The decision must then fail before the entry is touched.
  await writeFile(copies, "");
  await takeTheirs();
  await screen.findByText(/^Nothing was written/);
  expect(await tavro.read("places/pond.md")).toContain("Old.");
  await rm(copies);
  await takeTheirs();
  await screen.findByText("Written into your world: Summary. Your own version is in the Bin.");
  expect(await tavro.read("places/pond.md")).toContain("Dry.");
  // The default is evaluated only if the list has no first item, so an empty Bin fails with this
  // message and not with a type error further down.
  const [{ id, scope } = expect.fail("The Bin is empty.")] = await tavro.bridge.listTrash();
  const restored = await tavro.bridge.restoreTrashItem(id, scope);
  const [copy] = restored.ok ? restored.item.files : [];
  // Proves that the Bin held the owner's text from before the decision, not the accepted one.
  expect(await readFile(`${tavro.dataFolder}/${copy!.path}`, "utf8")).toContain("Old.");
  // Nobody decided about the echo, and Bram is told all the same that the world has it. About the guess he learns nothing.
  const intentOf = new Map(
    tavro.delivered.proposals.map(({ changeSet }) => [changeSet.changesetUid, changeSet.intent]),
  );
  const answered = () =>
    new Set(tavro.delivered.verdicts.map(({ changesetUid }) => intentOf.get(changesetUid)));
  // Polled, because the verdicts reach the service after the page has already shown the result. A
  // set is compared, so their order and number do not matter here.
  await expect.poll(answered).toEqual(new Set(["Flood", "Build", "Echo", "Drain"]));
});

// Both proposals were new when they were sent. Accepting the first gives the world a weir, so the
// second can no longer be created and must be held.
test("what was proposed twice as new is no longer new once the first is accepted", async () => {
  const weir = (more: string) => [newEntry("place", "weir", { name: "The weir", summary: more })];
  await using tavro = await inboxWith(() => ({ Build: weir("New."), Finish: weir("New, with a lock.") }));
  await press(/^Build/);
  await press("Accept");
  await waitFor(() => expect(shownSummary("weir")).toBe("New."));
  await press(/^Finish/);
  await screen.findByText(/^Your world has an entry of this name already/);
  expect(screen.getByTestId("change-kind-badge").textContent).toBe("Held");
  expect(screen.getByRole("button", { name: "Accept" }).matches(":disabled, [aria-disabled=true]")).toBe(
    true,
  );
  // Being held does not hide the proposal: the owner can still read what it says before turning it
  // down.
  expect(screen.getByText("New, with a lock.")).toBeTruthy();
  await press("Keep mine");
  // One verdict is for the accepted set and one for the refused set, so the author hears about
  // both.
  await expect.poll(() => tavro.delivered.verdicts.length).toBe(2);
});

// The edit is empty and its base already contains the new body, so there is no field to compare or
// accept. Refusing is the one answer left, and it has to reach the author.
test("an entry that was proposed with its change already in it is shown, and its author gets an answer", async () => {
  await using tavro = await inboxWith(({ ford }) => ({
    Hum: [editOf(withFields(ford, { body: "It is there. It hums.\n" }), {})],
  }));
  await screen.findByText(/^Bram Oster proposed this entry just as it is in their own copy/);
  expect(screen.getByRole("button", { name: "Accept" }).matches(":disabled, [aria-disabled=true]")).toBe(
    true,
  );
  // Ticking the set must not get round the disabled button, so accepting ticked sets has to skip
  // it as well.
  await press(/^Tick/, "checkbox");
  await press("Accept ticked sets");
  await screen.findByText(/^Nothing was accepted\. 1 ticked set needs you to look first/);
  await press("Keep mine");
  await expect.poll(() => tavro.delivered.verdicts[0]?.objects).toMatchObject([{ wholeRejected: true }]);
  await press("Check again");
  await screen.findByText("You have decided everything that was sent to you.");
});

// The entries start with the body "It is there." One proposal changes a few words of it and the
// other replaces the sentence.
test("a text of the owner's that gives way to an accepted one is in the Bin, but not for every corrected word", async () => {
  await using tavro = await inboxWith(({ ford, mill }) => ({
    Correct: [editOf(ford, { body: "It was there, once.\n" })],
    Rewrite: [editOf(mill, { body: "A small correction.\n" })],
  }));
  for (const intent of ["Correct", "Rewrite"]) await press(`Tick ${intent}`, "checkbox");
  await press("Accept ticked sets");
  await screen.findByText("Accepted 2 entries from the sets you ticked.");
  // An array must match in length too, so this also proves that the small correction of the ford
  // left nothing in the Bin.
  expect(await tavro.bridge.listTrash()).toMatchObject([
    { label: expect.stringMatching(/^Your version of The mill/) },
  ]);
});

test("a decision that the core turned away can be made again, and an outage never looks empty", async () => {
  await using tavro = await inboxWith(({ ford }) => ({ Flood: [editOf(ford, { summary: "Deep." })] }));
  // Refusing and accepting are tried in turn, since both rest on the listing that the new sign-in
  // has outdated.
  for (const button of ["Keep mine", "Accept"]) {
    // Whoever has signed out meanwhile must be shown the listing again.
    await tavro.bridge.accountSignOut();
    await signIn(tavro.bridge);
    // Read before the press, so that the wait below can tell a fresh load from the one already on
    // the screen.
    const { generation } = useInboxStore.getState();
    await press(button);
    await waitFor(() => expect(useInboxStore.getState().generation).toBeGreaterThan(generation));
    expect(screen.getByTestId("change-result").dataset["tone"]).toBe("danger");
  }
  // Neither attempt may leave a trace: no verdict was sent and the ford still has its old summary.
  expect([tavro.delivered.verdicts, shownSummary("ford")]).toEqual([[], "Old."]);
  // A renewed token is the same sign-in.
  await tavro.bridge.accountRefreshSession();
  // Works without another load of the listing, which a refreshed token does not outdate.
  await press("Accept");
  await screen.findByText("Written into your world: Summary.");

  tavro.service.server.fault({ kind: "drop" });
  await press("Check again");
  // The state must say that the service is unavailable. An inbox that merely looked empty would
  // tell the owner that nothing is waiting.
  expect((await screen.findByTestId("change-inbox-state")).dataset["kind"]).toBe("unavailable");
});

test("whoever decides after the world has changed hands is told so, and nothing is written", async () => {
  await using tavro = await inboxWith(({ ford }) => ({ Flood: [editOf(ford, { summary: "Deep." })] }));
  const { accounts, worlds, grant } = tavro.service;
  const [world] = [...worlds.values()];
  // Changes the role at the service alone. The page does not hear of it until it next asks.
  const becomes = (role: WorldRole) => grant(world!, accounts.byEmail(PEOPLE.ada.email)!, role);
  for (const button of ["Keep mine", "Accept"]) {
    // The button is awaited before the role changes, unlike in the press helper, so that the click
    // comes from a page that still takes this account for the owner.
    const control = await screen.findByRole("button", { name: button });
    await waitFor(() => expect(control.matches(":disabled, [aria-disabled=true]")).toBe(false));
    becomes("admin");
    fireEvent.click(control);
    await screen.findByText(/^This world has another owner now/);
    await screen.findByText(/You are here as admin\. Proposals go to the world’s owner/);
    await screen.findByText("Nothing to review.");
    // Gives the ownership back and reloads, so the second button starts from the same screen as
    // the first.
    becomes("owner");
    await press("Check again");
    await screen.findByText(/You are here as owner\. Nothing enters your world until you accept it/);
    await screen.findByRole("region", { name: "The ford" });
  }
  expect([tavro.delivered.verdicts, shownSummary("ford")]).toEqual([[], "Old."]);
});

test("a proposal of many entries with many fields is drawn as it comes into view", async () => {
  // With 100 entries of 100 fields each, drawing everything would make about 10,000 rows. The test
  // allows fewer than 1,000.
  const fields = Object.fromEntries(Array.from({ length: 100 }, (_, place) => [`field_${place}`, "Wet."]));
  const entries = Array.from({ length: 100 }, (_, place) => newEntry("place", `pool-${place}`, fields));
  await using _tavro = await inboxWith(() => ({ Flood: entries }));
  // The count covers all entries, including those that are not drawn yet.
  await screen.findByText(/0 of 100 entries decided/);
  // All of them at once would hold up the window.
  expect(screen.getByTestId("change-set-review").querySelectorAll("tr").length).toBeLessThan(1000);
});

test("a picture that could not be fetched is shown once it can be", async () => {
  // This first proposal is there to open the inbox. The world, the author and the delivery details
  // of the second are copied from it.
  await using tavro = await inboxWith(({ ford }) => ({ Flood: [editOf(ford, { summary: "Deep." })] }));
  const { delivered, service } = tavro;
  const { declared, bytes, reference } = proposedFile("bell.png", "bell");
  const { worldUid, authorAccountId, changeSet } = delivered.proposals[0]!;
  const objects = [newEntry("place", "weir", { name: "The weir", crest: reference })];
  const withPicture = proposalOf(objects, {
    author: changeSet.author,
    intent: "Build",
    binaries: [declared],
  });
  const { changesetUid } = withPicture;
  const { binaryId } = declared;
  // The bytes are delivered apart from the proposal and are tied to it by the ids of the change
  // set and the file, so the two must agree.
  delivered.files.push({ worldUid, accountId: authorAccountId, changesetUid, binaryId, bytes });
  delivered.proposals.push({ ...delivered.proposals[0]!, changeSet: withPicture });
  // Drops only the requests for the file. The listing still loads, which lets the proposal appear
  // without its picture.
  const lift = service.server.fault({ kind: "drop", on: /^GET .*binary/ });
  await press("Check again");
  await press(/^Build/);
  // Uses the query form, which gives null for a missing picture instead of throwing, so the wait
  // below can try again.
  const picture = () => screen.queryByRole("img", { name: "bell.png" });
  await screen.findByText(/does not hold a verified copy/);
  lift();
  // The fault is gone by now, and asking again must fetch the file anew instead of staying with
  // the earlier failure.
  await press("Check again");
  await waitFor(() => expect(picture()).not.toBeNull());
});

test("what the spoiler filter hides is neither shown nor accepted unseen", async () => {
  await using tavro = await inboxWith(({ ford, mill }) => ({
    "Unmask the miller": [
      editOf(ford, { summary: "The miller did it.", field_spoilers: { summary: "hidden" } }),
      editOf(mill, { spoiler_level: "hidden", summary: "A smugglers’ den." }),
    ],
  }));
  const review = screen.getByTestId("change-set-review");
  // Checks first that both texts are on the screen. Otherwise their absence after the filter is
  // set would prove nothing.
  expect(review.textContent).toMatch(/miller did it.*den/);
  // The store is changed from outside React, so act is needed to have the page drawn again before
  // the next line reads it.
  act(() => useSettingsStore.setState(({ view }) => ({ view: { ...view, spoilerThreshold: "public" } })));
  // Searches the markup, not just the text, so a name left in an attribute or a label counts as
  // shown. The pattern also covers the intent of the set, which mentions the miller.
  expect(screen.getByRole("tabpanel").outerHTML).not.toMatch(/mill|den\./);
  for (const accept of within(review).getAllByRole("button", { name: "Accept" })) {
    expect(accept.matches(":disabled")).toBe(true);
  }
  // Matched by its beginning alone, because the intent that normally follows is hidden now.
  await press(/^Tick/, "checkbox");
  await press("Accept ticked sets");
  await screen.findByText(
    /^Nothing was accepted\. 1 ticked set was left alone because of your spoiler filter/,
  );
  expect([shownSummary("ford"), shownSummary("mill")]).toEqual(["Old.", "Old."]);

  await press("Keep my version");
  // The dialog's button has the same name as the one that opened it, so the search is confined to
  // the dialog.
  fireEvent.click(
    within(await screen.findByRole("alertdialog")).getByRole("button", { name: "Keep my version" }),
  );
  await expect.poll(() => tavro.delivered.verdicts.length).toBe(2);
  // Looking for a word from the hidden text must give the same answer as looking for one that is
  // nowhere, or the search would reveal it.
  fireEvent.change(screen.getByLabelText("Search the changes"), { target: { value: "miller" } });
  await screen.findByText("Nothing matches what you are looking for.");
});

// The edit of the ford has three fields and two entries depend on it. Taking one field is enough
// to bring in both, while the ford itself stays open for the rest.
test("what follows from a change is in place after the first part of it, and the rest can still be taken", async () => {
  await using _tavro = await inboxWith(({ ford, mill }) => {
    const cause = editOf(ford, { summary: "Deep.", name: "Weir", id: "weir" });
    const created = {
      ...newEntry("place", "weir", { name: "The weir" }),
      causedByObjectUid: cause.objectUid,
    };
    return { Flood: [cause, editOf(mill, { summary: "Wet." }, cause), created] };
  });
  await press("Field by field", "switch");
  // The first press takes the tick away, so only the summary is written. The later press on the
  // same box puts it back and the name is written.
  await press("Take Name", "checkbox");
  await press("Accept");
  await waitFor(() => expect(shownSummary("mill")).toBe("Wet."));
  await press("Check again");
  // The message of the first decision has to be gone, so that what follows is read from the new
  // listing.
  await waitFor(() => expect(screen.queryByText("Written into your world: Summary.")).toBeNull());
  // The mill and the new weir are decided. The ford is the third and still waits for its name.
  await screen.findByText(/2 of 3 entries decided/);
  await press("Take Name", "checkbox");
  await press("Accept");
  await screen.findByText("Written into your world: Name.");
  await screen.findByText(/3 of 3 entries decided/);
  // Its new id is held, so not everything was accepted.
  expect(screen.getByTestId("change-decision-line").textContent).toMatch(/^Your world is up to date/);
});

// Each row gives the radio, its confirming button, the name that the ford must end up with and the
// verdict that the author must get.
test.each([
  ["Take theirs", "Take their version", "Weir", { acceptedFields: ["summary", "name"], rejectedFields: [] }],
  ["Keep mine", "Keep your version", "The ford", { acceptedFields: ["summary"], rejectedFields: ["name"] }],
])(
  "after the owner took a part and wrote on, %s decides about the rest",
  async (choice, confirm, name, told) => {
    await using tavro = await inboxWith(({ ford }) => ({
      Flood: [editOf(ford, { summary: "Deep.", name: "Weir" })],
    }));
    await press("Field by field", "switch");
    await press("Take Name", "checkbox");
    await press("Accept");
    await screen.findByText("Written into your world: Summary.");
    // The hash of the loaded file is handed back on saving, so the core can tell that the owner's
    // edit is based on the current text.
    const { frontmatter, byteHash } = (await tavro.bridge.loadEntry("places/ford.md"))!;
    // Rewrites the very summary that was accepted a moment ago, so the entry now differs from both
    // the old text and the proposal.
    const mine = { ...frontmatter, summary: "Deep and cold." };
    await tavro.bridge.saveEntry("place", "ford", mine, "It is mine.\n", byteHash);
    await press("Check again");
    await press(new RegExp(`^${choice}`), "radio");
    await press(confirm);
    // At once: the decision is still being recorded.
    await press("Check again");
    await screen.findByText("You have decided everything that was sent to you.");
    // The last verdict speaks for the entry as a whole. It lists the summary as accepted in both
    // rows, although that was decided earlier and the owner has since rewritten it.
    expect(tavro.delivered.verdicts.at(-1)?.objects).toMatchObject([told]);
    const written = await tavro.bridge.loadEntry("places/ford.md");
    // The owner's summary and body must survive either choice. Only the name depends on it.
    expect(written).toMatchObject({
      body: "It is mine.\n",
      frontmatter: { summary: "Deep and cold.", name },
    });
  },
);

test("without a service the inbox says that its changes are made up", async () => {
  // What never got its answer in another world does not hold this one up.
  void recordBeforeNextLoad(new Promise(() => {}));
  await using _tavro = await pageOnCore({ files: FILES, route: INBOX });
  await screen.findAllByTestId("change-set");
  expect(screen.getByTestId("change-inbox-banner").textContent).toContain("This is not a shared world");
});
