/** Roles change and the world changes hands while people work, and nobody's Tavro is told. */
import { randomUUID } from "node:crypto";
import { rename, rm, symlink, writeFile } from "node:fs/promises";

import { expect, test } from "vitest";

import {
  collaboratorAlone,
  type Computer,
  hostedOnOneComputer,
  hostedWorld,
} from "../../../test/hosted-world.ts";
import { PEOPLE } from "../../../test/services/frame/accounts.ts";
import { editOf, newEntry, proposalOf } from "../../../test/made-proposals.ts";

const FILES = {
  "places/ford.md": "---\nid: ford\nname: The Ford\nsummary: Shallow.\n---\nCarts cross.\n",
  "places/mill.md": "---\nid: mill\nname: The Mill\nsummary: Old.\n---\nIt turns.\n",
};

test("a changed role is noticed as soon as a screen asks", async () => {
  const { service, world, owner, collaborator } = await hostedWorld(FILES);
  const rolesNow = () =>
    Promise.all(
      [owner, collaborator].map(async ({ bridge }) => {
        const status = await bridge.collaborationStatus();
        return status.state === "active" ? status.role : status.state;
      }),
    );
  expect(await rolesNow()).toEqual(["owner", "editor"]);
  service.grant(world, collaborator.account, "commenter");
  expect(await rolesNow()).toEqual(["owner", "commenter"]);
  service.grant(world, collaborator.account, "owner");
  service.grant(world, owner.account, "admin");
  expect(await rolesNow()).toEqual(["admin", "owner"]);
});

test("a decision is told before the world is handed over, and else stays owed until its owner has it back", async () => {
  const { service, world, worldUid, owner, bram, delivered } = await hostedOnOneComputer(FILES, {
    role: "admin",
  });
  const listChangeOf = async (id: string) => {
    const entry = (await owner.bridge.loadEntry(`places/${id}.md`))!;
    const changeSet = proposalOf([editOf(entry, { summary: "New." })], { author: bram.id });
    const sender = { authorAccountId: bram.id, authorRoleAtDelivery: "editor" } as const;
    delivered.proposals.push({ worldUid, ...sender, changeSet });
    await owner.bridge.loadChangeReview();
    return () => owner.bridge.rejectReviewedObject(changeSet.changesetUid, changeSet.objects[0]!.objectUid);
  };

  const refuseFord = await listChangeOf("ford");
  const lift = service.server.fault({ kind: "drop", on: /^POST .*verdict/ });
  await refuseFord();
  const roster = await owner.bridge.membershipOverview();
  const ref = roster.outcome === "ok" ? roster.members.find(({ isYou }) => !isYou)!.ref : "";
  expect(await owner.bridge.offerOwnership(ref)).toMatchObject({ code: "decisions-owed" });
  lift();
  expect(await owner.bridge.offerOwnership(ref)).toMatchObject({ outcome: "ok" });
  expect(delivered.verdicts).toHaveLength(1);

  const refuseMill = await listChangeOf("mill");
  const reconnect = service.server.fault({ kind: "drop", on: /^POST .*verdict/ });
  await refuseMill();
  const refuseTooLate = await listChangeOf("ford");
  service.grant(world, bram, "owner");
  service.grant(world, owner.account, "admin");
  reconnect();
  expect(await refuseTooLate()).toMatchObject({ status: "not-owner" });
  await owner.restart();
  await expect.poll(() => owner.core.output()).toContain("1 not attempted");
  expect(await owner.bridge.unreportedDecisions()).toEqual({ outcome: "none" });
  service.grant(world, owner.account, "owner");
  await owner.restart();
  await expect.poll(() => delivered.verdicts.length).toBe(2);
});

test("a new entry that two owners accepted one after the other does not lock its author out", async () => {
  const { service, world, collaborator, delivered } = await collaboratorAlone(FILES);
  const { bridge, home } = collaborator;
  const keel = { entryType: "place", entryId: "keel", frontmatter: { name: "Keel" }, body: "It creaks.\n" };
  const sent = await bridge.submitProposal({ intent: "Add Keel", entries: [{ ...keel, create: true }] });
  const changesetUid = sent.outcome === "delivered" ? sent.changesetUid : "";
  const { objectUid } = delivered.proposals[0]!.changeSet.objects[0]!;
  const acceptAs = (canonicalObjectUid: string, at: string) =>
    delivered.verdicts.push({
      changesetUid,
      worldUid: world.worldUid,
      proposalAttestation: "seen",
      reportKey: canonicalObjectUid,
      decidedAt: at,
      recordedAt: at,
      decidedByAccountId: "ada",
      objects: [
        {
          objectUid,
          acceptedFields: ["name"],
          rejectedFields: [],
          wholeRejected: false,
          acceptedCreate: { canonicalObjectUid, entryType: "place", entryId: "keel" },
        },
      ],
    });
  const [first, second] = [randomUUID(), randomUUID()];
  acceptAs(first, "2026-01-01T00:00:00.000Z");
  expect(await bridge.readGranularVerdicts(changesetUid)).toMatchObject({ outcome: "decided" });
  // The copy that the author is given comes from the second owner.
  acceptAs(second, "2026-01-02T00:00:00.000Z");
  await writeFile(
    `${home.world}/places/keel.md`,
    `---\nobject_uid: ${second}\nid: keel\nname: Keel\n---\nIt creaks.\n`,
  );
  const lift = service.server.fault({ kind: "drop", on: /^GET .*verdict/ });
  const edit = { intent: "Mend Keel", entries: [{ ...keel, body: "It sails.\n" }] };
  expect(await bridge.submitProposal(edit)).toMatchObject({ code: "awaiting-canonical-content" });
  lift();
  expect(await bridge.submitProposal(edit)).toMatchObject({ outcome: "delivered" });
});

test("a later owner sees what was decided before, and makes no second object of an entry", async () => {
  const { standIns, service, delivered, world, worldUid, owner, collaborator } = await hostedWorld(FILES, {
    history: true,
  });
  const { id: authorAccountId } = standIns.accounts.byEmail(PEOPLE.cleo.email)!;
  const ford = (await owner.bridge.loadEntry("places/ford.md"))!;
  const [keel, refused, open] = [
    newEntry("place", "keel", { name: "Keel" }),
    editOf(ford, { summary: "Deep." }),
    editOf(ford, { summary: "Dry." }),
  ].map((object) => {
    const changeSet = proposalOf([object], { author: authorAccountId });
    delivered.proposals.push({ worldUid, authorAccountId, authorRoleAtDelivery: "editor", changeSet });
    return [changeSet.changesetUid, object.objectUid] as const;
  });
  const listedBy = async ({ bridge }: Computer) => {
    const review = await bridge.loadChangeReview();
    const verdicts = review.ok ? review.reconciliation.map(({ verdict }) => verdict) : [];
    return [keel, refused, open].map((change) => {
      const verdict = verdicts.find(({ changesetUid }) => changesetUid === change?.[0]);
      return [verdict?.withheld ? "settled" : "open", verdict?.ruledElsewhere];
    });
  };
  const acceptKeel = async ({ bridge }: Computer) => {
    const allowed = await bridge.authorizeSingle(...keel!, undefined);
    if (!allowed.ok) throw new Error(allowed.reason);
    expect(await bridge.saveCoupledEntries("Accept", allowed.authorization, undefined)).toMatchObject({
      ok: true,
    });
    return (await bridge.loadEntry("places/keel.md"))!.frontmatter["object_uid"];
  };
  await listedBy(owner);
  const first = await acceptKeel(owner);
  await owner.bridge.rejectReviewedObject(...refused!);
  service.grant(world, owner.account, "admin");
  service.grant(world, collaborator.account, "owner");
  await collaborator.bridge.collaborationStatus();

  const others = [
    ["settled", "refused"],
    ["open", undefined],
  ];
  // It is not in this copy, which is the one that counts now.
  expect(await listedBy(collaborator)).toEqual([["open", "taken"], ...others]);
  expect(await acceptKeel(collaborator)).toBe(first);
  // As in a copy that came without the records of its decisions.
  await rm(`${collaborator.home.world}/.halvek/${worldUid}/collab-dispositions.json`);
  expect(await listedBy(collaborator)).toEqual([["settled", "taken"], ...others]);
});

test("collaboration comes back when a locked keyring is opened", async () => {
  const { owner } = await hostedOnOneComputer(FILES);
  const keyring = owner.env["TAVRO_TEST_KEYRING"]!;
  const stateOf = async ({ bridge }: Computer) => (await bridge.collaborationStatus()).state;
  await owner.core.kill();
  await rename(keyring, `${keyring}-locked`);
  await symlink(".", keyring);
  await owner.restart();
  expect(await stateOf(owner)).toBe("signed-out");
  // In one step: a keyring that is not there at all would be given another key.
  await rename(`${keyring}-locked`, keyring);
  // The first question waits until all that a sign-in needs is loaded.
  await stateOf(owner);
  await expect.poll(() => stateOf(owner)).toBe("active");
});
