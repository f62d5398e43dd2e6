/*
 * Drives the session authority and the owner's checks against a world, a sign-in and a service
 * answer that each test sets by hand. `session` wires a real authority to a mutable `facts` object
 * whose functions read their values at call time, so a test steers the next question by assigning
 * to a field. A change of world or account is announced separately, by calling `worldChanged` or
 * `sessionMoved`. Two records, `asked` and `signInReads`, show how often the service and the
 * sign-in were consulted.
 */
import { describe, expect, test, vi } from "vitest";

import type { WorldRole } from "../../../common/collab/roles.ts";
import { worldOnDisk } from "../../../test/world-on-disk.ts";
import type { AuthActivation } from "../../account/access-token.ts";
import { createManifest } from "../../world/world-manifest.ts";
import { wireSessionAuthority } from "./local-facts.ts";
import type { MembershipRead } from "./membership-reader.ts";
import { checkOwnerAcceptance, historyActivationAuthority } from "./owner-checks.ts";
import { worldUidFor } from "./world-uid.ts";

const member = (role: WorldRole): MembershipRead => ({ outcome: "member", role });
const STRANGER: MembershipRead = { outcome: "not-a-member" };
const OUTAGE: MembershipRead = { outcome: "unreachable", reason: "the server answered 500" };
/**
 * The token carries the account's name, so an entry in `asked` shows whose token went out.
 */
const signInOf = (accountId: string) => ({ accountId, accessToken: `token of ${accountId}` });

/** An authority over facts that the test sets. */
function session(world = "tessmark") {
  const facts = {
    world,
    signIn: signInOf("ada") as AuthActivation | Error,
    answer: (() => member("owner")) as () => MembershipRead | Promise<MembershipRead>,
    signInReads: 0,
    asked: [] as string[],
    // These do nothing until an observer is registered; registering overwrites them, and from then
    // on a test announces a change by calling them.
    worldChanged: () => {},
    sessionMoved: () => {},
  };
  const authority = wireSessionAuthority(
    {
      worldRoot: () => facts.world,
      // The root doubles as the uid here, so one assignment to `world` moves both the folder and
      // its identity.
      worldUidFor: async (root) => root,
      async authActivation() {
        // Counted before the throw, so a failed read counts as well.
        facts.signInReads += 1;
        if (facts.signIn instanceof Error) throw facts.signIn;
        return facts.signIn;
      },
      onWorldChanged: (observer) => void (facts.worldChanged = observer),
      onAuthDiscontinuity: (observer) => void (facts.sessionMoved = observer),
    },
    {
      async readRole(worldUid, token) {
        facts.asked.push(`${worldUid} with the ${token}`);
        return facts.answer();
      },
    },
  );
  // `Object.assign` hands back the same object that the functions above close over. A spread copy
  // would leave them reading the old values.
  return Object.assign(facts, { authority });
}

describe("the session authority", () => {
  test("callers share one question, and a held activation costs none", async () => {
    const facts = session();
    // The second call starts while the first is still waiting, so it joins the shared attempt; the
    // later third call finds the activation held.
    const [one, other] = await Promise.all([
      facts.authority.ensureActivation(),
      facts.authority.ensureActivation(),
    ]);
    expect(one).toEqual({
      outcome: "active",
      activation: { worldUid: "tessmark", accountId: "ada", role: "owner", generation: 1 },
    });
    expect([other, await facts.authority.ensureActivation()]).toEqual([one, one]);
    expect([facts.asked.length, facts.signInReads]).toEqual([1, 1]);
  });

  test("only an unbroken membership keeps its generation", async () => {
    const facts = session();
    const generations = [];
    // Traced: the first editor gets 1 and the second confirms it; the refusal clears it; the
    // returning editor gets 2, the admin 3, and the outage clears again. `establish` is called
    // directly because `ensureActivation` would return a held activation without asking.
    for (const read of [
      member("editor"),
      member("editor"),
      STRANGER,
      member("editor"),
      member("admin"),
      OUTAGE,
    ]) {
      facts.answer = () => read;
      await facts.authority.establish();
      generations.push(facts.authority.currentActivation()?.generation);
    }
    expect(generations).toEqual([1, 1, undefined, 2, 3, undefined]);
  });

  test("an answer about the world that was left is dropped, and the new one is asked about", async () => {
    const facts = session();
    // The world moves while the question about the old one is still open, so the owner answer is
    // discarded as superseded and the loop in `ensureActivation` asks again, this time about
    // `elsewhere`.
    facts.answer = () => {
      facts.world = "elsewhere";
      facts.worldChanged();
      facts.answer = () => STRANGER;
      return member("owner");
    };
    expect(await facts.authority.ensureActivation()).toEqual({
      outcome: "inactive",
      because: "not-a-member",
      refusedScope: { worldUid: "elsewhere", accountId: "ada" },
    });
    // One sign-in read serves both attempts, since only the world changed.
    expect([facts.authority.currentActivation(), facts.signInReads]).toEqual([null, 1]);
  });

  test("a refusal that lands late leaves a newer activation standing", async () => {
    const facts = session();
    // The nested `establish` takes a newer epoch and installs the editor before the outer refusal
    // returns. The answer has to be replaced first, or the nested call would run this same
    // function without end.
    facts.answer = async () => {
      facts.answer = () => member("editor");
      await facts.authority.establish();
      return STRANGER;
    };
    expect(await facts.authority.establish()).toEqual({ outcome: "superseded" });
    expect(facts.authority.currentActivation()?.role).toBe("editor");
  });

  test("it gives up on a session that never stops moving", async () => {
    const facts = session();
    // Every answer moves the session before it is given, so each of the three permitted attempts
    // is overtaken.
    facts.answer = () => (facts.sessionMoved(), member("owner"));
    expect(await facts.authority.ensureActivation()).toMatchObject({ because: "superseded" });
    expect(facts.asked).toHaveLength(3);
  });

  test("another account is asked about with its own token", async () => {
    const facts = session();
    await facts.authority.ensureActivation();
    // The new sign-in is in place before the move is announced, so whatever reads after the
    // announcement finds bram. The generation counter carries on from ada's 1.
    facts.signIn = signInOf("bram");
    facts.sessionMoved();
    expect(facts.authority.currentActivation()).toBeNull();
    expect(await facts.authority.ensureActivation()).toMatchObject({
      activation: { accountId: "bram", generation: 2 },
    });
    expect(facts.asked.at(-1)).toBe("tessmark with the token of bram");
  });

  test("a sign-in that could not be verified at the start counts once the network is back", async () => {
    const facts = session();
    facts.signIn = new Error("no answer");
    expect(await facts.authority.ensureActivation()).toMatchObject({ because: "unreachable" });
    // No move is announced here: the failed read must not be remembered as the answer.
    facts.signIn = signInOf("ada");
    expect(await facts.authority.ensureActivation()).toMatchObject({ outcome: "active" });
  });
});

test.each<[role: WorldRole, refusal: string, hasEnded: boolean]>([
  ["editor", "not-a-member", true],
  ["editor", "role-may-not-propose", true],
  // It was never allowed to, so this says nothing new, and asking again would go round for ever.
  ["viewer", "role-may-not-propose", false],
  ["editor", "too-large", false],
])("a held role of %s after the refusal %s: ended is %s", async (role, refusal, hasEnded) => {
  const facts = session();
  facts.answer = () => member(role);
  const { authority } = facts;
  const askAgain = vi.fn<() => void>();
  authority.onOwnRoleChanged(askAgain);
  await authority.ensureActivation();
  // Noted twice on purpose: the first ends the role, and the second finds nothing held, so
  // observers are told once.
  authority.noteRefusal(refusal);
  authority.noteRefusal(refusal);
  expect(authority.currentActivation() === null).toBe(hasEnded);
  expect(askAgain).toHaveBeenCalledTimes(hasEnded ? 1 : 0);
});

describe("the owner's checks", () => {
  async function identifiedWorld() {
    const home = await worldOnDisk({});
    await createManifest(home.world);
    const facts = session((await worldUidFor(home.world)) ?? "");
    return Object.assign(home, { facts });
  }

  // An outage proves nothing about the role, so the acceptance is refused but the activation
  // stays. In the last row the service also answers `not-a-member`, yet the code is
  // `world-mismatch`, because the worlds are compared first.
  test.each([
    { now: member("owner"), code: undefined, stillHeld: true },
    { now: member("admin"), code: "not-owner", stillHeld: false },
    { now: STRANGER, code: "no-membership", stillHeld: false },
    { now: OUTAGE, code: "owner-unverified", stillHeld: true },
    { now: STRANGER, open: "elsewhere", code: "world-mismatch", stillHeld: false },
  ])("an acceptance goes by the service's word now: $code", async ({ now, open, code, stillHeld }) => {
    await using home = await identifiedWorld();
    await home.facts.authority.ensureActivation();
    // The world is swapped without an announcement, so it is the fresh question that finds the
    // held activation out of date.
    Object.assign(home.facts, { answer: () => now }, open && { world: open });
    expect(await checkOwnerAcceptance(home.facts.authority, home.world)).toMatchObject(
      code ? { ok: false, code } : { ok: true },
    );
    expect(home.facts.authority.currentActivation() !== null).toBe(stillHeld);
  });

  test("a folder without an identity is refused unasked", async () => {
    await using home = await worldOnDisk({});
    const facts = session();
    expect(await checkOwnerAcceptance(facts.authority, home.world)).toMatchObject({
      code: "world-unidentified",
    });
    // The missing identity ends the check before the service is consulted.
    expect(facts.asked).toEqual([]);
  });

  test("history is not turned on in the copy of a collaborator", async () => {
    await using home = await identifiedWorld();
    const refusalAs = async (role: WorldRole) => {
      home.facts.answer = () => member(role);
      // `establish` asks even while a role is held; otherwise the second call would still see the
      // editor.
      await home.facts.authority.establish();
      return historyActivationAuthority(home.facts.authority, home.world, home.dataFolder);
    };
    expect(await refusalAs("editor")).toContain("collaborator’s copy");
    expect(await refusalAs("owner")).toBeNull();
  });
});
