// @vitest-environment happy-dom
import { act, fireEvent, screen, within } from "@testing-library/react";
import { expect, test, vi } from "vitest";

import { GREGORIAN_DEFINITION } from "../../../common/built-in-calendars.ts";
import { makeCampaign } from "../../../test/campaign-page.ts";
import { ANN, sessionWith } from "../../../test/builder-worlds.ts";
import { pageOnCore, press } from "../../../test/page-on-core.ts";
import { changeCampaign, heldCampaign } from "../../campaign/held-campaign.ts";
import { dateStatus, setCampaignDate } from "../../campaign/store/campaign-date.ts";
import { useNotificationStore } from "../../services/notifications.ts";
import { useCalendarsStore } from "../../store/calendars-store.ts";
import { newDrawing } from "../../maps/drawing/drawing.ts";
import { parseMapDrawing, serialiseMapDrawing } from "../../maps/files/drawing-file.ts";
import { serialiseSession } from "../../world-builder/session/session-text.ts";

/**
 * Reads the store outside React at the moment of the call, so the function itself can be handed to
 * `expect.poll` and gives fresh messages on each try.
 */
const notices = () => useNotificationStore.getState().events.map(({ message }) => message);
const event = (start: string) => `---\nname: Flood\ndate_start: ${start}\n---\n`;

test("dates follow a renamed month, and those that cannot are told of before anything is saved", async () => {
  const answer = { text: "1204 AD, March 2" };
  // The same words are given as two answers: under `characters.birth` they are a date, under
  // `characters.voice` they are plain text that happens to look like one.
  const session = sessionWith(ANN, { "characters.birth": answer, "characters.voice": answer });
  const waiting = `_world/world-builder/sessions/${session.id}.yaml`;
  const files = {
    [waiting]: serialiseSession(session),
    "events/flood.md": event("1204 AD, March 15"),
    "events/ebb.md": event("1204 AD, April 30"),
  };
  await using tavro = await pageOnCore({ files, route: "/calendars/gregorian" });
  fireEvent.change(await screen.findByDisplayValue("March"), { target: { value: "Thaw" } });
  // April.
  fireEvent.change(screen.getAllByDisplayValue("30")[0]!, { target: { value: "29" } });
  await press("Save");
  // The session's birth answer and flood.md both stand in March and can follow its new name, so
  // April 30 alone makes up the count of 1.
  await screen.findByText(/cannot read 1 date in this world/);
  await press("Not now");
  expect(await tavro.read("calendars/gregorian.yaml")).toContain("March");

  await press("Save");
  await press("Save anyway");
  await screen.findByRole("heading", { name: "Calendars" });
  expect(await tavro.read("calendars/gregorian.yaml")).toContain("Thaw");
  expect(await tavro.read("events/flood.md")).toContain("date_start: 1204 AD, Thaw 15");
  expect(await tavro.read("events/ebb.md")).toBe(files["events/ebb.md"]);
  // The birth answer becomes Thaw 2 while the voice answer keeps March 2. A plain search and
  // replace over the session file would change both and fail here.
  expect(await tavro.read(waiting)).toMatch(
    /characters.birth:\s+text: 1204 AD, Thaw 2\s+characters.voice:\s+text: 1204 AD, March 2/,
  );
});

test("a calendar that stays open after a save still knows which month is which", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const uid = "0b7e2a3c-1111-4222-8333-444455556666";
  // The campaign file holds a lone opening brace, so it cannot be parsed. Whether a save raises a
  // notice about campaigns thus shows whether their dates had to be changed.
  const files = {
    "events/flood.md": event("1204 AD, March 15"),
    "_world/world.yaml": `world_uid: ${uid}\nmanifest_version: 1\n`,
    [`.halvek/${uid}/campaigns/${uid}.json`]: "{",
  };
  await using tavro = await pageOnCore({ files, route: "/calendars/gregorian" });
  fireEvent.change(await screen.findByDisplayValue("March"), { target: { value: "Thaw" } });
  // Ctrl+S saves and leaves the calendar open, where the Save button goes on to the list of
  // calendars. The second round of edits below needs the same form still in place.
  fireEvent.keyDown(document.body, { key: "s", ctrlKey: true });
  await expect.poll(() => tavro.read("events/flood.md")).toContain("1204 AD, Thaw 15");
  // Save is disabled again once the form counts as saved. Editing before that would mix the second
  // change into the first save.
  await expect.poll(() => screen.getByRole("button", { name: "Save" })).toHaveProperty("disabled", true);

  // No campaign's days have moved.
  expect(notices()).toEqual([]);
  // The entry now says Thaw, not March. If the open page still compared with the calendar it first
  // loaded, it would look for March, and the date would not become Mire.
  fireEvent.change(screen.getByDisplayValue("Thaw"), { target: { value: "Mire" } });
  // Taking January out moves the third month to second place. Campaigns keep a month by its index,
  // so unlike the rename this save has to change their dates, and it runs into the broken file.
  await press("Remove month 1");
  await press("Save");
  await screen.findByRole("heading", { name: "Calendars" });
  expect(await tavro.read("events/flood.md")).toContain("1204 AD, Mire 15");
  await expect.poll(notices).toEqual([expect.stringContaining("some dates in campaigns could not follow")]);
});

test("dates on maps and in campaigns follow too, and a calendar that keeps its dates is saved without a look at them", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const path = "images/maps/isle.map.svg";
  const points = [
    [0, 0],
    [9, 0],
    [0, 9],
  ];
  // `label` reads like a date but is a name, so it must come through a change of calendar
  // untouched. `from`, `to` and the `at` of a shape are the real dates.
  const dated = (date: string) => ({
    kind: "region",
    id: "march",
    label: "1204 AD, March",
    from: date,
    to: "1300 AD",
    shapes: [{ at: date, points }],
  });
  const drawing = newDrawing();
  const region = { kind: "unknown", id: "march", raw: { ...dated("1204 AD, March 15"), points } } as const;
  const layers = [{ ...drawing.layers[0]!, items: [region] }];
  // The second drawing holds JSON that breaks off, so following the dates on maps raises a notice
  // as soon as it is tried. The test uses that to tell whether the maps were looked at.
  const files = {
    "maps/isle.md": `---\nname: Isle\ndrawing: ${path}\n---\n`,
    [path]: serialiseMapDrawing({ ...drawing, layers }),
    "maps/torn.md": "---\nname: Torn\ndrawing: images/maps/torn.map.svg\n---\n",
    "images/maps/torn.map.svg": '<tavro:document><![CDATA[{"from"]]></tavro:document>',
  };
  await using tavro = await pageOnCore({ files, route: "/campaign" });
  await makeCampaign();
  // `monthIndex` counts from zero, so 2 is March in the Gregorian calendar.
  const march = { year: 1204, monthIndex: 2, day: 15 };
  act(() => changeCampaign((campaign) => setCampaignDate(campaign, "gregorian", march)));

  const aboutMaps = expect.stringContaining("some dates on maps could not follow") as string;
  await tavro.go("/calendars/gregorian");
  // A description has no bearing on how dates are read or written, so this save must not raise the
  // notice that the torn map would cause.
  fireEvent.change(await screen.findByLabelText(/^Description/), { target: { value: "Our own." } });
  fireEvent.keyDown(document.body, { key: "s", ctrlKey: true });
  await expect.poll(() => screen.getByRole("button", { name: "Save" })).toHaveProperty("disabled", true);
  expect(await tavro.read("calendars/gregorian.yaml")).toContain("Our own.");
  expect(notices()).not.toContainEqual(aboutMaps);

  // The new era changes dates kept as words, and the removed January changes those kept as an
  // index, so one save puts both kinds to the test.
  fireEvent.change(screen.getByDisplayValue("AD"), { target: { value: "AW" } });
  await press("Remove month 1");
  await press("Save");
  await screen.findByRole("heading", { name: "Calendars" });
  const [layer] = parseMapDrawing(await tavro.read(path)).drawing!.layers;
  // The dates now end their year in AW, while the label that `dated` fills in still says AD.
  expect(layer!.items).toMatchObject([{ ...dated("1204 AW, March 15"), to: "1300 AW" }]);
  // With January gone March has index 1. Year and day stay as they were.
  expect(heldCampaign()!.worldClock!.now).toEqual({ ...march, monthIndex: 1 });
  expect(notices()).toContainEqual(aboutMaps);

  await tavro.go("/calendars/gregorian");
  // January went in the save before, so February is now month 1 and March is month 2. The dates in
  // March have nowhere to go, hence "Save anyway".
  await press("Remove month 2");
  await press("Save");
  await press("Save anyway");
  await screen.findByRole("heading", { name: "Calendars" });
  // And not in April, which has taken the place of March.
  await expect.poll(() => dateStatus(heldCampaign()!, useCalendarsStore.getState(), null).kind).toBe("unfit");
  await tavro.go("/campaign?tab=sessions");
  await press("Set the date…");
  // Index 1 would now pick April, so the field has to open with no month chosen.
  expect(await screen.findByLabelText("Month")).toHaveProperty("value", "");
});

test("a change that comes while its calendar moves to the Bin keeps nobody on its page", async () => {
  // JSON is also valid YAML, so the definition can be written to the .yaml file without a YAML
  // writer.
  const files = {
    "calendars/wall.yaml": JSON.stringify({ ...GREGORIAN_DEFINITION, id: "wall", name: "Wall" }),
  };
  await using tavro = await pageOnCore({ files, route: "/calendars/wall" });
  await press("Move to Bin");
  fireEvent.click(
    await within(await screen.findByRole("alertdialog")).findByRole("button", { name: "Move to Bin" }),
  );
  // The edit comes after the move is confirmed and before the page has left, so the form has
  // unsaved changes just as the calendar goes. The page must still move on to the list.
  fireEvent.change(screen.getByDisplayValue("Wall"), { target: { value: "Walls" } });
  await expect.poll(tavro.address).toBe("/calendars");
});
