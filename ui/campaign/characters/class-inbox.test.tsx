// @vitest-environment happy-dom
import { fireEvent, screen } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore } from "../../../test/page-on-core.ts";
import { useEntryModeStore } from "../../store/editing-stores.ts";
import { addPlayer, changePlayer } from "../audience/roster.ts";
// Compiled now, and not while the test waits for its first button.
import "../campaign-screen.tsx";
import { heldCampaign } from "../held-campaign.ts";
import { newCampaign } from "../store/campaign-record.ts";
import { loadCampaign, saveCampaign } from "../store/campaign-store.ts";
import { changeClassTable, classTableOf } from "../store/class-table.ts";
import { addAccessRequests } from "./access-requests.ts";

/**
 * Takes a single digit, since a longer number would make the last group of the uid too long.
 */
const uid = (number: number) => `00000000-0000-4000-8000-00000000000${number}`;
/**
 * The id is the name in lower case, so both files made from "Gate" get the id "gate" and differ in
 * folder and uid. `rest` adds further lines to the front matter.
 */
const entry = (id: string, number: number, rest = "") =>
  `---\nid: ${id.toLowerCase()}\nname: ${id}\nobject_uid: ${uid(number)}\n${rest}\n---\nText.\n`;

/**
 * Has to agree with the files below: uid(1) is Tamsin, "a" is the assignment in her classes, and
 * "home" is the warden's feature, whose count of 2 leaves room for both entries.
 */
const choice = {
  receivedUid: "sent",
  fromPlayerUid: "ruth",
  characterId: uid(1),
  assignmentId: "a",
  featureId: "home",
  entryIds: ["gate", "mill"],
  values: [],
  receivedAt: "",
  sessionUid: null,
  status: "waiting",
} as const;

test("a player's choice is saved onto their character, and what they chose is shared as far as the game master says", async () => {
  // The choice belongs to the warden's first level. The second level gives nothing, but it has to
  // be there for Tamsin, at level 1, to have one to rise to.
  const features = "[{ id: home, type: choose_type, count: 2, entry_type: place }]";
  await using tavro = await pageOnCore({
    route: "/campaign?tab=players",
    files: {
      "characters/tamsin.md": entry("Tamsin", 1, 'classes: [{ id: a, class: "[[warden]]", level: 1 }]'),
      "classes/warden.md": entry("Warden", 2, `class_levels: [{ features: ${features} }, { features: [] }]`),
      // Ids are unique within a type only: this one is not what the player chose.
      "cultures/gate.md": entry("Gate", 5),
      "places/gate.md": entry("Gate", 3),
      "places/mill.md": entry("Mill", 4),
    },
    // The campaign is stored before the page is used. Access is answered with "none", so both
    // entries become open requests, "sent:gate" and "sent:mill".
    async prepare(bridge) {
      await bridge.worldIdentityAdopt();
      const roster = changePlayer(addPlayer(newCampaign(uid(9), "Days"), "ruth", "Ruth"), "ruth", (ruth) => ({
        ...ruth,
        primaryEntryUid: uid(1),
      }));
      const campaign = addAccessRequests(
        changeClassTable(roster, (table) => ({ ...table, received: [choice] })),
        choice,
        () => "none",
      );
      const place = await loadCampaign(bridge, uid(9));
      if (place.outcome === "absent") await saveCampaign(bridge, place.handle, campaign);
    },
  });
  fireEvent.click(await screen.findByRole("button", { name: "Days" }));
  fireEvent.click(await screen.findByRole("button", { name: "Save Tamsin’s choice" }));
  await screen.findByText("Saved onto Tamsin.");
  // The character's file gets a link by id, and not the name "Gate".
  expect(await tavro.read("characters/tamsin.md")).toContain("[[gate]]");

  // Two requests are on screen, each with its own controls, and index 0 is the one for the gate.
  fireEvent.click(screen.getAllByRole("radio", { name: "All of it" })[0]!);
  // `detail` carries the click count of the mouse event: 1 for a single press, 2 for the second
  // press of a double click. That second press must not share the mill.
  fireEvent.click(screen.getAllByRole("button", { name: "Share" })[0]!, { detail: 1 });
  // The other request has moved up by the time of a double click's second press.
  fireEvent.click(screen.getByRole("button", { name: "Share" }), { detail: 2 });
  // The whole share names uid(3), the place, and not uid(5), the culture with the same id. The
  // mill's request is still open, so the second press did nothing.
  expect(classTableOf(heldCampaign()!)).toMatchObject({
    received: [{ status: "saved" }],
    requests: [{ status: "shared", sharedAt: "full" }, { status: "open" }],
    wholeShares: [{ playerUid: "ruth", objectUid: uid(3) }],
    recordedLevels: [{ level: 1 }],
  });
  await screen.findByText(/Told directly/);
  // The entry that was open last was being written in.
  useEntryModeStore.getState().setMode("edit");
  // The link's address starts with "#", which is cut off to leave the route.
  await tavro.go(screen.getByRole("link", { name: "Level up…" }).getAttribute("href")!.slice(1));
  expect((await screen.findByRole("dialog")).textContent).toContain("Warden");
});
