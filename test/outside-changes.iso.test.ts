// @vitest-environment happy-dom
import { execFileSync } from "node:child_process";
import { readdir, rename, rm, utimes } from "node:fs/promises";
import { join } from "node:path";

import { act, fireEvent, screen } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";

import { turnHistoryOn } from "./history-on.ts";
import { pageOnCore } from "./page-on-core.ts";
import { useCalendarsStore } from "../ui/store/calendars-store.ts";
import { useSchemasStore } from "../ui/store/schemas-store.ts";
import { useVariablesStore } from "../ui/store/variables-store.ts";
import { useWorldStore } from "../ui/store/world-store.ts";

/**
 * Asks the store each time, because a state held in a variable would not show what a later reading
 * brought in.
 */
const world = () => useWorldStore.getState();
/**
 * Gives a name and a body but no identity, as a file has that was written without Tavro.
 */
const file = (name: string, text: string) => `---\nname: ${name}\n---\n${text}\n`;

test("who comes back to Tavro finds what another program wrote, also while Tavro was in front", async () => {
  await using tavro = await pageOnCore({
    files: { "characters/ann.md": file("Ann", "A cook."), "assets/gate.md": file("Gate", "Of wood.") },
  });
  await screen.findByText("A cook.");
  const readings = vi.spyOn(world(), "takeInChanges");
  const textOf = (id: string) => world().getEntryById(id)?.body.trim();

  // The file's time is then set to the start of 1970, so the change has to be found although the
  // file looks older than the last look.
  await tavro.write("characters/ann.md", file("Ann", "A boatwoman."));
  // As programs do that keep two computers in step.
  await utimes(join(tavro.world, "characters/ann.md"), 0, 0);
  fireEvent.focus(window);
  expect(await screen.findByText("A boatwoman.")).toBeDefined();
  await tavro.write("assets/gate.md", file("Gate", "Of iron."));
  fireEvent.focus(window);
  await expect.poll(() => textOf("gate")).toBe("Of iron.");

  // The variables are loaded before the file is written, so "tide" can only come from a later
  // reading.
  await useVariablesStore.getState().load();
  await tavro.write(
    "_world/variables.yaml",
    "version: 1\nvariables:\n  - { name: tide, type: boolean, scope: global }\n",
  );
  fireEvent.focus(window);
  await expect.poll(() => useVariablesStore.getState().variables).toMatchObject([{ name: "tide" }]);
  // The last reading is awaited before the spy is cleared, so that its work does not reach into
  // the next part.
  await readings.mock.results.at(-1)?.value;

  // What Tavro itself has saved is no reason to read a large world again.
  readings.mockClear();
  await act(() => world().updateEntry({ ...world().getEntryById("ann")!, body: "Ours." }));
  // The focus makes Tavro ask the core. The question below is put after that one, so its answer
  // means that the first has been answered too, and a missing call then proves something.
  fireEvent.focus(window);
  // The core answers in turn.
  await tavro.bridge.worldWrittenSince(0);
  expect(readings).not.toHaveBeenCalled();
});

test("what another program wrote is found after the clock was set back, too", async () => {
  // Only Date is faked, two hours ahead (2 × 3,600,000 ms); timers go on as usual. The world is
  // thus first read at a time that still lies in the future for the file system.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 2 * 3_600_000 });
  onTestFinished(() => void vi.useRealTimers());
  await using tavro = await pageOnCore({ files: { "characters/ann.md": file("Ann", "A cook.") } });
  await screen.findByText("A cook.");
  // From here the clock is right again, so the next file gets a time about two hours before the
  // last look.
  vi.useRealTimers();
  await tavro.write("characters/ann.md", file("Ann", "A boatwoman."));
  fireEvent.focus(window);
  expect(await screen.findByText("A boatwoman.")).toBeDefined();
});

test("a drive that is pulled out takes nothing from the screens, and is read again once it is back", async () => {
  // No file is newer than the last look.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 2 * 3_600_000 });
  onTestFinished(() => void vi.useRealTimers());
  await using tavro = await pageOnCore({
    files: {
      "characters/ann.md": file("Ann", "A cook."),
      "_world/variables.yaml": "version: 1\nvariables:\n  - { name: tide, type: boolean, scope: global }\n",
    },
  });
  await screen.findByText("A cook.");
  // Reads both stores again and returns how many calendars and schemas they hold, a pair that can
  // be compared before and after the folder is gone.
  const readAnew = async () => {
    await Promise.all([useCalendarsStore, useSchemasStore].map((store) => store.getState().refresh()));
    return [useCalendarsStore.getState().calendars.length, useSchemasStore.getState().schemas.length];
  };
  const shown = await readAnew();
  // Two empty lists would be equal later as well and prove nothing.
  expect(shown).not.toContain(0);
  // Keeps the function and not its result, so each `variables()` gives the state of that moment.
  const variables = useVariablesStore.getState;
  await variables().load();

  // Renaming the folder takes the world away with its content whole, so that it can be put back
  // further down.
  await rename(tavro.world, `${tavro.world}-away`);
  await world().takeInChanges();
  // A reading that is on its way is waited for.
  await variables().load();
  expect(variables().variables).toMatchObject([{ name: "tide" }]);
  expect(await readAnew()).toEqual(shown);
  const detail = expect.stringContaining("is not there");
  // The list of campaigns tells the failure in its answer, whereas `worldWrittenSince` below
  // rejects. Both must name the same cause.
  expect(await tavro.bridge.campaignList()).toMatchObject({ outcome: "failed", detail });

  // What this leaves in the store is not checked. What counts is that "tide" is there once the
  // folder is back and the window has been focused.
  await variables().refresh();
  fireEvent.focus(window);
  // The core answers in turn.
  await expect(tavro.bridge.worldWrittenSince(0)).rejects.toThrow("is not there");
  await rename(`${tavro.world}-away`, tavro.world);
  fireEvent.focus(window);
  await expect.poll(() => variables().variables).toMatchObject([{ name: "tide" }]);
});

test("a branch from before Tavro knew the world is shown and saved in", async () => {
  await using tavro = await pageOnCore({ files: { "characters/ann.md": file("Ann", "A cook.") } });
  await screen.findByText("A cook.");
  // Takes away the schema files of the world and leaves what else lies in the folder, so the entry
  // must be read and saved without them.
  for (const name of await readdir(join(tavro.world, "_schemas")))
    if (name.endsWith(".yaml")) await rm(join(tavro.world, "_schemas", name));
  await tavro.write("characters/ann.md", file("Ann", "A girl."));
  fireEvent.focus(window);
  await screen.findByText("A girl.");
  await act(() => world().updateEntry({ ...world().getEntryById("ann")!, body: "Ours." }));
  expect(await tavro.read("characters/ann.md")).toContain("Ours.");
});

test("a world with history promises files from outside their identities, and keeps that", async () => {
  await using tavro = await pageOnCore({
    files: { "characters/ann.md": file("Ann", "A cook.") },
    prepare: turnHistoryOn,
    route: "/settings?topic=world",
  });
  const check = await screen.findByTestId("object-identities-check");
  // Written after the page has opened, so this entry has no identity when the check is pressed.
  await tavro.write("characters/bo.md", file("Bo", "A boatman."));
  fireEvent.click(check);
  await screen.findByText(/1 entry came in from outside\. With your next save Tavro gives each an identity/);
  expect(screen.queryByTestId("object-identities-run")).toBeNull();
  // Ann is saved, not Bo, and yet Bo's file must have its identity afterwards: one save serves the
  // files that came from outside.
  await act(() => world().updateEntry({ ...world().getEntryById("ann")!, body: "Ours." }));
  expect(await tavro.read("characters/bo.md")).toContain("object_uid");
});

test("a copied file holds up no save of a world with history once it is known which is the copy", async () => {
  await using tavro = await pageOnCore({
    files: { "characters/ann.md": file("Ann", "A cook."), "characters/bo.md": file("Bo", "A boatman.") },
    prepare: turnHistoryOn,
  });
  // Saves Bo, who is not the one copied, to show whether a clash between other files holds up his
  // save.
  const saveBo = (text: string) =>
    act(() => world().updateEntry({ ...world().getEntryById("bo")!, body: text }));
  // Name and address are passed with each call, so the commit does not depend on the settings of
  // the computer.
  const git = (...args: string[]) =>
    execFileSync("git", ["-c", "user.name=A", "-c", "user.email=a@b.c", ...args], { cwd: tavro.world });
  // The commit comes before the copy is made, so git knows the original under its path and not the
  // copy.
  git("init", "-q");
  git("add", "--all");
  git("commit", "-q", "-m", "All");

  // The copy is taken letter for letter, so it carries the identity of its original.
  await tavro.write("characters/ann copy.md", await tavro.read("characters/ann.md"));
  await saveBo("Still a boatman.");
  expect(await tavro.read("characters/bo.md")).toContain("Still a boatman.");
  await screen.findByText(/ann copy.md was a copy of/);

  // A calendar tells its refusal in another way.
  await tavro.write("characters/ann once more.md", await tavro.read("characters/ann.md"));
  const calendars = useCalendarsStore.getState();
  await calendars.load();
  const { calendar, draft } = calendars.openDraft("gregorian")!;
  await act(() => calendars.save({ ...calendar, name: "Ours" }, draft));
  expect(await tavro.read("calendars/gregorian.yaml")).toContain("name: Ours");

  // No version tells this one from its original.
  await tavro.write("characters/new.md", file("New", "Unknown."));
  // This save gives the new file an identity. The copy made next therefore claims the same one,
  // and neither file is in the commit above.
  await saveBo("A boatman all the same.");
  await tavro.write("characters/newer.md", await tavro.read("characters/new.md"));
  await expect(saveBo("Not yet.")).rejects.toThrow("Nothing was written");
  await screen.findByText("Two files claim to be the same thing");
});
