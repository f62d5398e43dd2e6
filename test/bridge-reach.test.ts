/** The table of messages against both its ends. */
import { readdirSync, readFileSync } from "node:fs";
import { expect, test } from "vitest";

import { bridgeCalls } from "../common/bridge/calls.ts";
import { imageCandidateCalls } from "../common/bridge/image-candidates.ts";
import { startWindowlessCore } from "./windowless-core.ts";
import { worldOnDisk } from "./world-on-disk.ts";

const members = Object.entries(bridgeCalls);

/** A list that can be saved: the screens read it together with its token, in the manner that all such lists share. */
const isSavedList = (name: string) =>
  name.endsWith("List") && Object.hasOwn(bridgeCalls, name.replace(/List$/, "Save"));

/** What else the core answers and no screen asks, by the reason. */
const WITHOUT_SCREEN = {
  "the screens read these together with their tokens, to save over them": [
    "calendarsConfigGetActive",
    "schemasListAll",
  ],
  "the screens do the same through another member": [
    "accountGetAccount",
    "assistantConversationsGet",
    "importAttachment",
    "importAttachmentFromPath",
    "listReviewable",
    "loadAllEntries",
    "packRegistryAddMember",
    "packRegistryRead",
    "planAcceptance",
    "readCalendarConfig",
    "relationshipsSave",
    "saveEntry",
    "storedDispositions",
    "variablesDelete",
    "worldManifestCreate",
    "worldManifestRead",
  ],
  "no screen has a use for it": [
    "accountConsumeRecoveryCode",
    "gameSystemApplyToFreshWorld",
    "getHasUnsavedChanges",
    "openExternal",
    "readAnchors",
    "recentFoldersAdd",
    "recentFoldersRemove",
    "schemasBundledIds",
    "sessionCaptureDetachWorker",
    "writeAnchors",
  ],
  "nothing makes a game joinable, so an invitation could only be refused": ["discordInviteFriend"],
};

test("every family is offered whole: none is left out, and none takes a name of another's", async () => {
  // Only a plain `name.ts` matches. A file such as `name.test.ts` has a second dot, gives no match
  // and is dropped as an empty list.
  const names = readdirSync("common/bridge").flatMap((file) => /^([\w-]+)\.ts$/.exec(file)?.[1] ?? []);
  const modules: object[] = await Promise.all(names.map((name) => import(`../common/bridge/${name}.ts`)));
  const families = modules
    .flatMap((module) => Object.entries(module))
    .flatMap(([name, family]) => (name.endsWith("Calls") ? Object.entries(family as object) : []));
  const offered = new Map<string, unknown>(members);
  // Compares the objects themselves. If two families share a name, the joined table can hold only
  // one of the two members, and the other is reported here; a family left out altogether finds
  // `undefined`.
  const lost = families.filter(([name, member]) => offered.get(name) !== member);
  // `bridgeCalls` ends in "Calls" too, so the search counts the joined table as a family. With 10
  // members in it, finding that table alone gives 10, which is not more than 10. The check thus
  // proves that separate families were found, and that the test did not merely compare the table
  // with itself.
  expect(families.length).toBeGreaterThan(members.length);
  expect(lost.map(([name]) => name)).toEqual([]);
});

// This core is started with no image server set, so the members for one must be exactly those that
// go unheard. Neither side is sorted: the joined table has to keep them in their family's own
// order.
test("the core takes every message that the page can send, but for those to an image server that nobody named", async () => {
  await using home = await worldOnDisk({});
  await using core = await startWindowlessCore(home);
  const unheard = members.filter(
    ([, member]) =>
      (member.kind === "request" || member.kind === "send") && !core.channels.includes(member.channel),
  );
  expect(unheard.map(([name]) => name)).toEqual(Object.keys(imageCandidateCalls));
});

// Lists that can be saved are excused by rule and need no line above: `variablesList` is passed
// over if the table also has `variablesSave`. `schemasListAll` does not end in "List", so it has
// to be named. Listing an excused member as well would fail, because it appears on one side only.
test("every member of the bridge is used by the page, or is known not to be", () => {
  const files = readdirSync("ui", { recursive: true, encoding: "utf8" }).filter(
    (path) => /\.tsx?$/.test(path) && !/\.test\.|testing|^gallery/.test(path),
  );
  const words = new Set(files.flatMap((path) => readFileSync(`ui/${path}`, "utf8").match(/\w+/g) ?? []));
  expect(
    members
      .map(([name]) => name)
      .filter((name) => !words.has(name) && !isSavedList(name))
      .toSorted(),
  ).toEqual(Object.values(WITHOUT_SCREEN).flat().toSorted());
});
