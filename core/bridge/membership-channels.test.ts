/*
 * Plays hosting, invitations and membership between two running apps, an owner's and a
 * collaborator's, that share one test service. The tests act through the two bridges and bend the
 * service where they need to, by changing its worlds and invitations directly or by faults that
 * drop, stall or lose an answer. They then look at what each side is told and at whether the
 * hosting record lies on disk. State builds up from step to step within a test, so the order of
 * its calls matters.
 */
import { existsSync } from "node:fs";

import { expect, test } from "vitest";

import type { Devadidov } from "../../common/bridge/devadidov.ts";
import type { Confirmed, LifecycleOutcome } from "../../common/collab/membership.ts";
import { turnHistoryOn } from "../../test/history-on.ts";
import { hostedWorld } from "../../test/hosted-world.ts";
import { PEOPLE } from "../../test/services/frame/accounts.ts";
import { signInAs } from "../../test/signed-in.ts";
import { hostingRecordPath } from "../world/hosting-record.ts";

const FILES = { "characters/mira.md": "---\nid: mira\nname: Mira\n---\nShe rows.\n" };

/**
 * Unwraps an answer that must be ok; otherwise it throws the whole answer as JSON, so a failed
 * test shows the refusal code.
 */
async function confirmed<Fields>(asked: Promise<LifecycleOutcome<Fields>>): Promise<Confirmed<Fields>> {
  const answer = await asked;
  if (answer.outcome !== "ok") throw new Error(JSON.stringify(answer));
  return answer;
}

async function refOf(bridge: Devadidov, { displayName }: { displayName: string }): Promise<string> {
  const { members } = await confirmed(bridge.membershipOverview());
  return members.find((member) => member.displayName === displayName)?.ref ?? "";
}

/**
 * The overview can succeed while its invitations part fails; that part then counts as no rows.
 */
async function invitationRefs(bridge: Devadidov): Promise<string[]> {
  const { invitations } = await confirmed(bridge.membershipOverview());
  return invitations.outcome === "ok" ? invitations.rows.map(({ ref }) => ref) : [];
}

test("the hosting record on disk follows only what the service has confirmed", async () => {
  const { service, worldUid, owner, collaborator } = await hostedWorld(FILES, { role: null });
  const { bridge } = owner;
  const isRecorded = () => existsSync(hostingRecordPath(owner.home.world));

  expect(await bridge.startHostingWorld()).toMatchObject({ because: "history-not-on" });
  await turnHistoryOn(bridge);
  // The service now holds this world as hosted by the other account, so the owner's start must be
  // refused and leave no record.
  service.host(worldUid, collaborator.account);
  expect(await bridge.startHostingWorld()).toMatchObject({ outcome: "refused", code: "already-hosted" });
  expect(isRecorded()).toBe(false);

  service.worlds.clear();
  expect(await bridge.startHostingWorld()).toEqual({ outcome: "ok", role: "owner" });
  expect(isRecorded()).toBe(true);
  expect(await bridge.collaborationStatus()).toEqual({ state: "active", role: "owner", reportsPending: 0 });

  // The close takes effect but its answer is lost. The record stays, as nothing was confirmed; the
  // next try hears already-closed, which is confirmation enough to remove it.
  service.server.fault({ kind: "lose-answer", on: "worlds/close", times: 1 });
  expect(await bridge.stopHostingWorld()).toMatchObject({ outcome: "unreachable" });
  expect(isRecorded()).toBe(true);
  expect(await bridge.stopHostingWorld()).toMatchObject({ code: "already-closed" });
  expect(isRecorded()).toBe(false);
  expect(await bridge.membershipOverview()).toMatchObject({ closed: true });
  await confirmed(bridge.reopenHostingWorld());
  expect(isRecorded()).toBe(true);
});

test("an invitation works once and for its invitee only, and its code is kept nowhere", async () => {
  const { service, world, owner, collaborator } = await hostedWorld(FILES, { role: null });
  const [ada, bram] = [owner.bridge, collaborator.bridge];
  expect(await bram.collaborationStatus()).toEqual({ state: "refused" });
  expect(await ada.inviteCollaborator("", "owner")).toMatchObject({ code: "role-may-not-be-granted" });

  const first = await confirmed(ada.inviteCollaborator(` ${PEOPLE.cleo.email} `, "editor"));
  // One invitation exists so far, so the first reference is the one just made. Replacing it issues
  // a new code and withdraws the old, which the collaborator then tries in vain.
  const replaced = await confirmed(ada.replaceInvitation((await invitationRefs(ada))[0]!));
  expect(replaced).toMatchObject({ inviteeKind: "email", previousOutcome: "withdrawn" });
  expect(await bram.acceptVodezizEvizInvitation(first.code)).toMatchObject({ code: "invitation-revoked" });

  // The link is meant for a third person, so the collaborator's account is turned down. It stays
  // pending through the sign-out until the right account signs in on the same app.
  collaborator.core.openLink(replaced.link);
  await expect.poll(bram.openedInvitation).toMatchObject({ pending: true });
  expect(await bram.acceptOpenedInvitation()).toMatchObject({ code: "invitation-not-for-you" });
  await bram.accountSignOut();
  expect(await bram.acceptOpenedInvitation()).toMatchObject({ because: "signed-out" });
  await signInAs(PEOPLE.cleo)(bram);

  // A link that is opened while another is being accepted is still there afterwards.
  const newer = await confirmed(ada.inviteCollaborator("", "viewer"));
  const asked = service.server.received.length;
  // Holds the accept open until lift is called, so that the second link can arrive in the middle
  // of it.
  const lift = service.server.fault({ kind: "stall", on: "invitations/accept" });
  const accepting = bram.acceptOpenedInvitation();
  await expect
    .poll(() => service.server.received.slice(asked).some(({ path }) => path.endsWith("accept")))
    .toBe(true);
  collaborator.core.openLink(newer.link);
  await bram.openedInvitation();
  lift();
  // The role tells the two apart: editor belongs to the replaced invitation, viewer to the newer
  // one, which is still pending.
  expect(await accepting).toEqual({ outcome: "ok", role: "editor" });
  expect(await bram.openedInvitation()).toMatchObject({ pending: true });
  expect(await bram.collaborationStatus()).toMatchObject({ state: "active", role: "editor" });
  expect(await bram.acceptVodezizEvizInvitation(replaced.code)).toMatchObject({
    code: "invitation-consumed",
  });

  // Whose invitee the service does not tell is not replaced by a link for anybody.
  await confirmed(ada.inviteCollaborator(PEOPLE.bram.email, "editor"));
  Object.assign(world.invitations.at(-1)!, { inviteeHint: "" });
  // Rows come oldest first: open is the viewer invitation, bound the one whose hint was just
  // blanked.
  const [open, bound] = await invitationRefs(ada);
  expect(await ada.replaceInvitation(bound!)).toMatchObject({ code: "malformed-request" });
  // With the revoke unanswered nobody can say whether the old code still works, so the outcome is
  // told as unknown and not as withdrawn.
  service.server.fault({ kind: "drop", on: "invitations/revoke" });
  expect(await ada.replaceInvitation(open!)).toMatchObject({
    previousWithdrawn: false,
    previousOutcome: "unknown",
  });

  const printed = owner.core.output() + collaborator.core.output();
  for (const { code } of [first, replaced, newer]) expect(printed).not.toContain(code);
});

test("members are named by references that go stale, and a world changes hands at once", async () => {
  const { service, owner, collaborator, worldUid } = await hostedWorld(FILES);
  const [ada, bram] = [owner.bridge, collaborator.bridge];

  // Only the proposals request fails, and once: the overview still lists the members and marks its
  // names part as unreachable.
  service.server.fault({ kind: "drop", on: "GET /vodeziz-eviz/proposals", times: 1 });
  const overview = await confirmed(ada.membershipOverview());
  expect(overview).toMatchObject({
    names: { outcome: "unreachable" },
    members: [
      { displayName: "Ada Fenwick", isYou: true },
      { displayName: "Bram Oster", role: "editor" },
    ],
  });
  for (const id of [owner.account.id, collaborator.account.id, worldUid]) {
    expect(JSON.stringify(overview)).not.toContain(id);
  }
  await ada.setDoverodizFolder(owner.home.world);
  // A reference from before the folder change and a raw account id are refused alike.
  for (const ref of [overview.members[1]!.ref, collaborator.account.id]) {
    expect(await ada.removeVodezizEvizMember(ref)).toMatchObject({ outcome: "stale-roster" });
  }
  expect(await bram.removeVodezizEvizMember(await refOf(bram, PEOPLE.ada))).toMatchObject({
    code: "role-may-not-manage-members",
  });
  expect(await bram.turnOnWorldHistory()).toMatchObject({ reason: "collaborator-copy" });

  // Taken after the folder change and good up to the last offer below: neither the role change nor
  // the offers make it stale.
  const ref = await refOf(ada, PEOPLE.bram);
  expect(await ada.offerOwnership(ref)).toMatchObject({ code: "target-not-admin" });
  await confirmed(ada.changeMemberRole(ref, "admin"));
  // Either side can end an offer, the owner by withdrawing it and the receiver by declining; after
  // both there is nothing left to accept.
  for (const end of [ada.withdrawOwnershipOffer, bram.declineOwnership]) {
    await confirmed(ada.offerOwnership(ref));
    await confirmed(end());
    expect(await bram.acceptOwnership()).toMatchObject({ code: "no-ownership-offer" });
  }
  await confirmed(ada.offerOwnership(ref));
  expect(await bram.membershipOverview()).toMatchObject({ ownershipOffer: { toIsYou: true } });
  expect(await bram.acceptOwnership()).toEqual({ outcome: "ok", previousOwnerLabel: "Ada Fenwick" });
  expect(await bram.collaborationStatus()).toMatchObject({ role: "owner" });
  expect(existsSync(hostingRecordPath(collaborator.home.world))).toBe(true);

  // The handover changes who may go: the new owner may not leave, while the former one, now an
  // admin, may.
  expect(await bram.leaveVodezizEviz()).toMatchObject({ code: "owner-may-not-leave" });
  expect(await ada.leaveVodezizEviz()).toMatchObject({ outcome: "ok", wasRole: "admin" });
  expect(await ada.collaborationStatus()).toEqual({ state: "refused" });
});
