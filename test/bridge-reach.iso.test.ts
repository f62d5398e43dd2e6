/** The table of messages against both its ends. */
import { readdirSync, readFileSync } from "node:fs";
import { expect, test } from "vitest";

import { bridgeCalls } from "../common/bridge/calls.ts";
import { startWindowlessCore } from "./windowless-core.ts";
import { worldOnDisk } from "./world-on-disk.ts";

/**
 * Pairs of a member's name, which the page's code uses, and its description, which holds the
 * `kind` and the `channel`.
 */
const members = Object.entries(bridgeCalls);

/** Members that the core answers and no screen asks, by the reason. */
const WITHOUT_SCREEN = {
  "the screens read these together with their tokens, to save over them": [
    "calendarsConfigGetActive",
    "calendarsList",
    "crossrefIgnoresList",
    "loreReviewIgnoresList",
    "namingIgnoresList",
    "relationshipsList",
    "ruleIntegrityIgnoresList",
    "schemasListAll",
    "simPresetsList",
    "variablesList",
  ],
  "the screens do the same through another member": [
    "accountGetAccount",
    "assistantConversationsGet",
    "importAttachment",
    "importAttachmentFromPath",
    "listReviewable",
    "loadAllEntries",
    "packRegistryAddMember",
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
    "treeLayoutSetFilters",
    "writeAnchors",
  ],
  "nothing makes a game joinable, so an invitation could only be refused": ["discordInviteFriend"],
};

// Only members of the kinds `request` and `send` are held against the channels that a running core
// listens on; the rest are left out. A failure lists members by name, which is easier to look up
// than a channel.
test("the core takes every message that the page can send", async () => {
  await using home = await worldOnDisk({});
  await using core = await startWindowlessCore(home);
  const unheard = members.filter(
    ([, member]) =>
      (member.kind === "request" || member.kind === "send") && !core.channels.includes(member.channel),
  );
  expect(unheard.map(([name]) => name)).toEqual([]);
});

// Use is judged by words and not by parsing: `devadidov?.accountMfaEnrol()` yields `devadidov` and
// `accountMfaEnrol`. A name in a comment therefore counts as well. Tests, testing helpers and the
// gallery are left out, since a mention there does not put a member on a screen.
test("every member of the bridge is used by the page, or is known not to be", () => {
  const files = readdirSync("ui", { recursive: true, encoding: "utf8" }).filter(
    (path) => /\.tsx?$/.test(path) && !/\.test\.|testing|^gallery/.test(path),
  );
  const words = new Set(files.flatMap((path) => readFileSync(`ui/${path}`, "utf8").match(/\w+/g) ?? []));
  // The comparison works both ways. A new member that no screen names fails until it is listed
  // above with a reason, and a listed one fails as soon as a screen names it. Both sides are
  // sorted, so the order within the lists is free, but a name listed twice would fail.
  expect(
    members
      .map(([name]) => name)
      .filter((name) => !words.has(name))
      .toSorted(),
  ).toEqual(Object.values(WITHOUT_SCREEN).flat().toSorted());
});
