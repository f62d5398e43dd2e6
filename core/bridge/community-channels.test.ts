import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";

import { expect, test } from "vitest";

import type { Devadidov } from "../../common/bridge/devadidov.ts";
import { accountStandIn } from "../../test/services/account.ts";
import { communityStandIn } from "../../test/services/community.ts";
import { PEOPLE } from "../../test/services/frame/accounts.ts";
import { startStandIns } from "../../test/services/frame/stand-ins.ts";
import { signIn, signInAs } from "../../test/signed-in.ts";
import { startWindowlessCore } from "../../test/windowless-core.ts";
import { worldOnDisk } from "../../test/world-on-disk.ts";
import { ACHIEVEMENT_OUTBOX_FILENAME, createAchievementOutbox } from "../community/achievement-outbox.ts";

/**
 * The id doubles as the name, so a later search for one word finds a leak of either.
 */
const savePlace = (bridge: Devadidov, id: string) =>
  bridge.saveEntry("place", id, { id, type: "place", name: id }, "");

// Three runs of the core share one data folder. Ada's actions are queued in the first, must wait
// untouched while Bram uses the second, and are delivered in the third.
test("achievements are neither lost nor counted twice across kills and changes of account", async () => {
  await using standIns = await startStandIns();
  const accountService = await standIns.use(accountStandIn);
  const { server, state } = await standIns.use(communityStandIn);
  await using home = await worldOnDisk({
    "quests/ferry.md": "---\nid: ferry\ntype: quest\nname: Ferry\n---\n",
  });
  const start = () => startWindowlessCore({ dataFolder: home.dataFolder, env: standIns.env });
  // Opens an outbox of its own on the data folder instead of asking the core, so it can also count
  // while no core is running.
  const queued = async () => (await createAchievementOutbox(home.dataFolder).load()).length;
  const countedFor = ({ email }: { email: string }) =>
    state.standingOf(standIns.accounts.byEmail(email)!).actions.map(({ eventType }) => eventType);

  // The service counts the first action, and the core dies before it hears so.
  await using first = await start();
  await signIn(first.bridge);
  // The request still gets through and is counted; it is the answer that is held back until
  // answerAgain is called.
  const answerAgain = server.fault({ kind: "stall-after", bytes: 0 });
  expect(await savePlace(first.bridge, "saltmarsh-inn")).toMatchObject({ ok: true });
  // One saved place queues two actions, entry_created and place_recorded. The first has been
  // counted but not answered, so it must stay queued: two waiting, one counted.
  await expect.poll(async () => [await queued(), countedFor(PEOPLE.ada)]).toEqual([2, ["entry_created"]]);
  // Signing out with two actions waiting must not throw them away.
  await first.bridge.accountSignOut();
  await first.kill();
  answerAgain();

  await using second = await start();
  // Ada's two actions are still in the outbox at this point and must not be credited to Bram.
  await signInAs(PEOPLE.bram)(second.bridge);
  // The world holds one quest, ferry; "no-such-quest" here and "gone" below name nothing in it.
  // The four calls end in three receipts but two counted actions, so a receipt does not by itself
  // mean that something more was counted.
  await second.bridge.simulationRunFinished("no-such-quest");
  await second.bridge.simulationRunFinished("ferry");
  await second.bridge.simulationRunFinished("ferry");
  await second.bridge.importReviewApplied(["gone", "ferry"]);
  await expect
    .poll(() => state.standingOf(standIns.accounts.byEmail(PEOPLE.bram.email)!).receipts.size)
    .toBe(3);
  expect(countedFor(PEOPLE.bram).toSorted()).toEqual(["import_applied", "simulation_completed"]);
  // Bram's actions have left the queue, and the two that remain are Ada's.
  await expect.poll(queued).toBe(2);
  // Ada's place is still waiting in this file, so the check has something to find if names were
  // ever written to it.
  expect(await readFile(join(home.dataFolder, ACHIEVEMENT_OUTBOX_FILENAME), "utf8")).not.toContain(
    "saltmarsh",
  );

  // Ada is back, but her connections are dropped and the core is killed. Failed sending must leave
  // both actions queued for the next run.
  const refuseNoMore = server.fault({ kind: "drop" });
  await signIn(second.bridge);
  await second.kill();
  refuseNoMore();

  // Nobody signs in during this run: the queue empties on the sign-in kept from the run before.
  await using third = await start();
  await expect.poll(queued).toBe(0);
  // The first run already had entry_created counted, yet it stayed queued and went out again. It
  // must still appear once.
  expect(countedFor(PEOPLE.ada)).toEqual(["entry_created", "place_recorded"]);
  expect(server.received.map(({ bytes }) => String(bytes)).join()).not.toMatch(/saltmarsh|ferry/);

  // Not even a sign-in service that has fallen silent holds up a save.
  accountService.server.fault({ kind: "stall" });
  expect(await savePlace(third.bridge, "mill")).toMatchObject({ ok: true });
});

// The places and the map lie on disk beforehand, so the expected list, which is exact, contains no
// entry_created. An action reported in excess fails the test just as a missing one does.
test("a word, an entry type, a theme, a picture, a pin and a relationship each reach the service", async () => {
  await using standIns = await startStandIns();
  await standIns.use(accountStandIn);
  const { state } = await standIns.use(communityStandIn);
  await using home = await worldOnDisk({
    "places/inn.md": "---\nid: inn\ntype: place\nname: Inn\n---\n",
    "places/mill.md": "---\nid: mill\ntype: place\nname: Mill\n---\n",
    "maps/coast.md": "---\nid: coast\ntype: map\nname: Coast\n---\n",
  });
  await using core = await startWindowlessCore({ dataFolder: home.dataFolder, env: standIns.env });
  const { bridge } = core;
  core.drop(home.dataFolder);
  await signIn(bridge);

  await bridge.saveVocabularyEntry("marsh", "vetha", { id: "vetha", headword: "vetha" }, "", "absent");
  await bridge.schemasSave(
    { id: "ship", name: "Ship", folder: "ships", sort_order: 99, custom: true, fields: [] },
    "absent",
  );
  // The current settings are read and spread in first, so that the theme is the one thing that
  // changes.
  await bridge.updateAccessibility({ ...(await bridge.getSettings()).accessibility, theme: "vellum" });
  const sourcePath = join(home.dataFolder, "crest.svg");
  await writeFile(sourcePath, '<svg xmlns="http://www.w3.org/2000/svg"/>');
  const entry = { type: "asset", idBase: "crest", avoidIds: [], frontmatter: { name: "Crest" }, body: "" };
  await bridge.assetsImportIntent({ lane: "image", sourcePath, destSubfolder: "crests", entry });
  // The pin links to the inn already in the world. Saving the map with it is what should yield
  // map_pin_linked.
  const pins = [{ id: "pin", x: 0.5, y: 0.5, linked_entry: "[[inn]]" }];
  await bridge.saveEntry("map", "coast", { id: "coast", type: "map", name: "Coast", pins }, "");
  await bridge.relationshipsSave(
    { from_entry_id: "inn", to_entry_id: "mill", type: "ally", score: 50 },
    "absent",
  );

  const { actions } = state.standingOf(standIns.accounts.byEmail(PEOPLE.ada.email)!);
  await expect
    .poll(() => actions.map(({ eventType }) => eventType).toSorted())
    .toEqual([
      "asset_added",
      "custom_schema_saved",
      "language_word_coined",
      "map_pin_linked",
      "relationship_created",
      "theme_applied",
    ]);
});

test("every answer of the community service ends as a word", async () => {
  await using standIns = await startStandIns();
  await standIns.use(accountStandIn);
  const { server } = await standIns.use(communityStandIn);
  await using home = await worldOnDisk({});
  await using core = await startWindowlessCore({ dataFolder: home.dataFolder, env: standIns.env });
  const { bridge } = core;
  // A refusal says more than the kind, so it wins where there is one; an answer with kind "ok" and
  // no refusal gives "ok".
  const wordOf = (answer: { kind: string; refusal?: string }) => answer.refusal ?? answer.kind;
  const vote = () => bridge.communityCastVote("next", "maps");
  const report = () => bridge.communitySubmitFeedback("bug", "It broke", "", "");
  const write = () => bridge.communitySupportOpen("Hello", "Anybody there?");

  expect([await vote(), await bridge.communityScore(), await write()].map(wordOf)).toEqual([
    "signed-out",
    "signed-out",
    "signed-out",
  ]);
  await signIn(bridge);
  // Each of these must be turned down inside the core. The emoji takes two code units, so 101 of
  // them have a length of 202. The cast on "delete" gets an action past the compiler that its type
  // does not allow.
  const unsent = [
    await bridge.communityCastVote("Next", "maps"),
    await bridge.communitySubmitFeedback("bug", "😀".repeat(101), "", ""),
    await bridge.communitySupportOpen("a\tb", "x"),
    await bridge.communitySupportAct("SP-ABC234", "delete" as never),
    await bridge.communitySetBadgeShowcase(["one", "one"]),
    await bridge.communityAttachDiagnostics("FB-ABC234", "never-issued"),
  ];
  expect(unsent.map(wordOf)).toEqual([
    "poll-not-found",
    "invalid-submission",
    "subject-invalid",
    "not-found",
    "duplicate-badge",
    "invalid-bundle",
  ]);
  // Covers the three signed-out calls as well: none of the nine requests so far, nor signing in,
  // has reached the community service.
  expect(server.received).toEqual([]);

  // The word depends on the call, the status and the body together. A vote answered 409 gives
  // "change-forbidden" when the body names that error and "poll-not-open" when it is empty, while
  // an unknown error under 403 becomes "unreachable".
  for (const [ask, status, json, word] of [
    [vote, 409, { error: "change-forbidden" }, "change-forbidden"],
    [vote, 409, {}, "poll-not-open"],
    [vote, 403, { error: "other" }, "unreachable"],
    [vote, 200, { outcome: "cast" }, "bad-response"],
    [report, 403, { error: "account-not-active" }, "account-not-active"],
    [report, 401, {}, "session-invalid"],
    [write, 429, { error: "rate-limited" }, "rate-limited"],
    [write, 200, { ref: "sp-1" }, "unreachable"],
    [bridge.communityAnnouncements, 204, undefined, "unreachable"],
    [bridge.communityAnnouncements, 200, [], "bad-response"],
    [bridge.communityPolls, 401, {}, "ok"],
  ] as const) {
    server.fault({ kind: "refuse", status, json, times: 1 });
    expect([status, wordOf(await ask())]).toEqual([status, word]);
  }
  // Announcements never carry the token, and the polls were asked for again without it.
  expect(server.received.slice(-4).map(({ bearer }) => bearer !== undefined)).toEqual([
    false,
    false,
    true,
    false,
  ]);
});
