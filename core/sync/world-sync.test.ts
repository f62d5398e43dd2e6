import { execFileSync } from "node:child_process";
import { cp, mkdir, readdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";

import { describe, expect, test } from "vitest";

import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import { TEST_PACK } from "../../test/packs/build-pack.ts";
import { PEOPLE } from "../../test/services/frame/accounts.ts";
import type { ServiceRequest, StandInServer } from "../../test/services/frame/server.ts";
import { turnHistoryOn } from "../../test/history-on.ts";
import { signIn, signInAs } from "../../test/signed-in.ts";
import { type Computer, entriesIn, fileOf, placeFile, twoComputers } from "../../test/synced-computers.ts";
import { LAST_SYNC_FOLDER } from "./sync-base.ts";
import { canBeNamedHere, MAX_BYTES } from "./world-listing.ts";

const NOTHING = { pushed: 0, pulled: 0, deleted: 0, conflicts: [] };
const CONTENTS = "select=path%2Ccontent";

const MOMENTS = {
  fetching: { on: CONTENTS, isIt: ({ query }: ServiceRequest) => query.get("select")?.includes("content") },
  sending: {
    on: "POST /rest/v1/personal_sync_files",
    isIt: ({ json }: ServiceRequest) => Array.isArray(json),
  },
};

const identityOf = async (computer: Computer, id: string) =>
  parseMarkdownUncached(await computer.read(placeFile(id))).data.object_uid;

/** Does something between the computer's look at both sides and the end of its sync. */
async function syncAround(
  computer: Computer,
  server: StandInServer,
  meanwhile: () => Promise<unknown>,
  heldAt: keyof typeof MOMENTS = "fetching",
) {
  const { on, isIt } = MOMENTS[heldAt];
  const lift = server.fault({ kind: "stall", on, times: 1 });
  server.received.length = 0;
  const running = computer.bridge().personalSyncRun();
  await expect.poll(() => server.received.some(isIt)).toBe(true);
  await meanwhile();
  lift();
  return running;
}

test("files arrive byte for byte, and what does not sync is neither sent nor taken for removed", async () => {
  const { desk, laptop } = await twoComputers();
  const odd = {
    "notes/windows.csv": Buffer.from([0x63, 0xe9, 0x0d, 0x0a]),
    "notes/nul.txt": Buffer.from("a\0b"),
    'notes/Zoë "Red", (the 2nd) & 5%.md': Buffer.from("\uFEFFmarked"),
    "images/map.PNG": Buffer.alloc(MAX_BYTES, 7),
  };
  for (const [path, bytes] of Object.entries(odd)) await desk.put(path, bytes);
  for (const path of ["notes.docx", ".halvek-notes/a.md"]) await desk.put(path, "stays here");
  expect(await desk.sync()).toMatchObject({ pushed: 4 });
  expect(await laptop.sync()).toMatchObject({ pulled: 4 });
  for (const [path, bytes] of Object.entries(odd))
    expect(bytes.equals(await laptop.bytesOf(path))).toBe(true);

  const large = ["images/map.PNG", "images/new.png", "_assets/generated/place/mill/batch-0/candidate-00.png"];
  for (const path of large) await desk.put(path, Buffer.alloc(MAX_BYTES + 1));
  await desk.erase("notes/nul.txt");
  await symlink("windows.csv", join(desk.world, "notes/nul.txt"));
  const skipped = [{ path: "images/map.PNG" }, { path: "images/new.png" }, { path: "notes/nul.txt" }];
  expect(await desk.sync()).toMatchObject({ ...NOTHING, skipped });
  expect(await laptop.sync()).toMatchObject(NOTHING);
});

test("a name that this computer does not allow keeps nothing else from syncing", async () => {
  const { desk, server } = await twoComputers();
  const path = `notes/${"道".repeat(100)}.md`;
  const json = [{ path, hash: "0", deleted: false }];
  server.fault({ kind: "refuse", status: 200, json, on: "select=path%2Chash", times: 1 });
  const reason = expect.stringContaining("allows no such file name");
  expect((await desk.sync()).skipped).toContainEqual({ path, reason });

  expect(canBeNamedHere(path, "win32")).toBe(true);
  for (const name of ["What now?.md", "a: b.md", "notes./a.md", "Con.md"])
    expect([name, canBeNamedHere(name, "win32"), canBeNamedHere(name, "linux")]).toEqual([name, false, true]);
});

test("a download that fails and a save made meanwhile are decided by the next sync", async () => {
  const { desk, laptop, server } = await twoComputers();
  await desk.save("harbour", "From the desk.");
  await desk.save("tower", "New.");
  await desk.sync();
  server.fault({ kind: "refuse", status: 200, json: [], on: CONTENTS, times: 1 });
  expect(await laptop.sync()).toMatchObject({ ...NOTHING, skipped: [{}, {}] });

  const result = await syncAround(laptop, server, () => laptop.save("harbour", "Typed meanwhile."));
  expect(result).toMatchObject({ pushed: 0, pulled: 1, skipped: [{ path: placeFile("harbour") }] });
  expect(await laptop.bodyOf("harbour")).toBe("Typed meanwhile.");
  expect(await laptop.sync()).toMatchObject({ conflicts: [placeFile("harbour")] });
  expect(await laptop.bodyOf("harbour")).toBe("From the desk.");
  expect(await laptop.binText()).toContain("Typed meanwhile.");
});

test.for([{ history: false }, { history: true }])(
  "what is written after a sync that lost the line is newer than what that sync had sent (history: $history)",
  async ({ history }) => {
    const { desk, laptop, server } = await twoComputers({ history });
    for (const [kind, text] of [
      ["lose-answer", "Sent."],
      ["drop", "Not sent."],
    ] as const) {
      await desk.save("mill", text);
      const lift = server.fault({ kind, on: MOMENTS.sending.on });
      expect(await desk.bridge().personalSyncRun()).toMatchObject({ ok: false });
      lift();
    }
    await desk.save("mill", "Newer.");
    expect(await desk.sync()).toMatchObject({ ...NOTHING, pushed: 1 });
    await laptop.sync();
    for (const computer of [desk, laptop]) expect(await computer.bodyOf("mill")).toBe("Newer.");
  },
);

test("what was written in a note of another program stays, also when an older computer fills a new copy", async () => {
  const { desk, laptop } = await twoComputers();
  await desk.put(placeFile("ford"), "---\nid: ford\ntype: place\nname: ford\n---\nFrom an editor.\n");
  for (const computer of [desk, laptop]) await computer.sync();
  await desk.save("ford", "Written here since.");
  await desk.bridge().personalSyncDeleteCopy();
  for (const computer of [laptop, desk, laptop]) await computer.sync();
  expect([await desk.bodyOf("ford"), await laptop.bodyOf("ford")]).toEqual(
    Array(2).fill("Written here since."),
  );
});

test("a copy that was started anew, or another account's, removes and replaces nothing unseen", async () => {
  const { desk, laptop } = await twoComputers();
  await laptop.save("tower", "Only the laptop has it.");
  await laptop.sync();
  expect(await desk.bridge().personalSyncDeleteCopy()).toEqual({ ok: true, removed: true });
  await desk.sync();
  expect(await laptop.sync()).toMatchObject({ ...NOTHING, pushed: 1 });

  await laptop.save("mill", "In Ada's copy.");
  await laptop.sync();
  await signInAs(PEOPLE.owner)(desk.bridge());
  expect(await desk.sync()).toMatchObject({ same: 0, pulled: 0 });
  await signInAs(PEOPLE.owner)(laptop.bridge());
  await laptop.sync();
  expect(await laptop.bodyOf("mill")).toBe("In Ada's copy.");
  expect(await laptop.binText()).toContain("As it began.");

  await desk.bridge().accountSignOut();
  expect(await desk.bridge().personalSyncRun()).toMatchObject({ reason: "signed-out" });
  await signIn(desk.bridge());
  await rm(join(desk.world, "_world/world.yaml"));
  await mkdir(join(desk.world, "_world/world.yaml"));
  expect(await desk.bridge().personalSyncDeleteCopy()).toMatchObject({ reason: "failed" });
});

test.for([{ history: false }, { history: true }])(
  "a text that another device replaced without having seen it is in the Bin (history: $history)",
  async ({ history }) => {
    const { desk, laptop, server } = await twoComputers({ history });
    await desk.save("harbour", "Sent first.");
    await laptop.save("harbour", "Sent in the same moment.");
    await syncAround(laptop, server, () => desk.sync(), "sending");
    expect(await desk.sync()).toMatchObject({ pulled: 1, kept: 1 });
    expect(await desk.binText()).toContain("Sent first.");

    // The desk has only received this one, and the laptop falls back to an old backup of it. The later text stays.
    const old = await laptop.bytesOf(placeFile("mill"));
    await laptop.sync();
    await laptop.save("mill", "Newer.");
    await laptop.sync();
    await desk.sync();
    await laptop.bridge().personalSyncDeleteCopy();
    await laptop.put(placeFile("mill"), old);
    await laptop.sync();
    await desk.sync();
    expect(await desk.bodyOf("mill")).toBe("Newer.");
    expect(await desk.binText()).toContain("As it began.");
    await laptop.sync();
    expect(await laptop.bodyOf("mill")).toBe("Newer.");
  },
);

test("an ordinary arrival fills no Bin, and what another device sent during the sync is not sent over", async () => {
  const { desk, laptop, server } = await twoComputers();
  await desk.save("mill", "From the desk.");
  await desk.sync();
  await desk.save("harbour", "From the desk.");
  await laptop.save("harbour", "From the laptop.");
  const result = await syncAround(laptop, server, () => desk.sync());
  expect(result).toMatchObject({ pushed: 0, pulled: 1, skipped: [{ path: placeFile("harbour") }] });
  expect(await laptop.binText()).toBe("");
  expect(await laptop.sync()).toMatchObject({ conflicts: [placeFile("harbour")] });
});

test("what another program removed elsewhere is in this computer's Bin, and what Tavro removed or renamed is there only once", async () => {
  const { desk, laptop } = await twoComputers({ places: ["harbour", "mill", "quay", "tower"] });
  await desk.save("harbour", "Erased by hand.");
  await desk.sync();
  await laptop.sync();
  await desk.erase(placeFile("harbour"));
  await desk.moveToBin("mill");
  await desk.save("quay", "Changed once more before it went.");
  await desk.moveToBin("quay");
  // As a rename leaves it: the same object under another id.
  await desk.put(placeFile("keep"), (await desk.read(placeFile("tower"))).replaceAll("tower", "keep"));
  await desk.erase(placeFile("tower"));
  await desk.sync();
  expect(await laptop.sync()).toMatchObject({ deleted: 3, kept: 1 });
  expect(await laptop.binText()).toContain("Erased by hand.");
});

test("what came back from the Bin elsewhere is not told as removed, nor a world that was marked complete as unseen", async () => {
  const { desk, laptop } = await twoComputers();
  await desk.moveToBin("mill");
  for (const computer of [desk, laptop]) await computer.sync();
  const [item] = await desk.bridge().listTrash();
  await desk.bridge().restoreTrashItem(item!.id, item!.scope, item!.token);
  await desk.sync();
  expect(await laptop.sync()).toMatchObject({ deleted: 0 });
  expect(await laptop.bodyOf("mill")).toBe("As it began.");

  await turnHistoryOn(desk.bridge());
  await desk.save("mill", "New.");
  await desk.sync();
  expect(await laptop.sync()).not.toHaveProperty("kept");
});

test("an entry that was renamed elsewhere and written in here is there once, and the Bin has what was written", async () => {
  const { desk, laptop } = await twoComputers();
  await desk.put(placeFile("old-mill"), (await desk.read(placeFile("mill"))).replaceAll("mill", "old-mill"));
  await desk.erase(placeFile("mill"));
  await laptop.save("mill", "Changed on the laptop.");
  await desk.sync();
  expect(await laptop.sync()).toMatchObject({ conflicts: [placeFile("old-mill")] });
  expect(await laptop.bodyOf("mill")).toBeNull();
  expect(await laptop.binText()).toContain("Changed on the laptop.");
  for (const computer of [desk, laptop]) expect(await computer.sync()).toMatchObject(NOTHING);
});

test("a row cannot write into git's folder, and more rows than one page are all seen", async () => {
  const { desk, laptop, server } = await twoComputers();
  const json = [{ path: "a/.GIT/hooks/x.md", hash: "1", deleted: false }];
  server.fault({ kind: "refuse", status: 200, json, on: "select=path%2Chash", times: 1 });
  const message = expect.stringContaining("refusing a path outside the world");
  expect(await laptop.bridge().personalSyncRun()).toMatchObject({ message });

  await Promise.all(Array.from({ length: 1001 }, (_, index) => desk.put(`notes/${index}.txt`, "x")));
  await desk.sync();
  expect(await desk.sync()).toMatchObject(NOTHING);
});

test("pictures travel a few at a time, for a slow line must get each request through in time", async () => {
  const { desk, laptop, server } = await twoComputers();
  for (let number = 0; number < 12; number++) await desk.put(`images/${number}.png`, `picture ${number}`);
  server.received.length = 0;
  expect(await desk.sync()).toMatchObject({ pushed: 12 });
  expect(await laptop.sync()).toMatchObject({ pulled: 12 });
  const sent = server.received.map(({ json }) => (Array.isArray(json) ? json.length : 0));
  const fetched = server.received
    .filter(MOMENTS.fetching.isIt)
    .map(({ query }) => query.get("path")?.split(",").length ?? 0);
  expect([Math.max(...sent), Math.max(...fetched)]).toEqual([5, 10]);
});

test("packs that two computers installed or removed at once are known on both as they are", async () => {
  const { desk, laptop } = await twoComputers();
  const file = "_config/installed-packs.yaml";
  const list = (...packs: string[]) => `installed: [${packs.map((uid) => `{ pack_uid: ${uid} }`).join()}]\n`;
  const known = async ({ read }: Computer) => (await read(file)).match(/(?<=pack_uid: )[\w-]+/g)?.toSorted();
  const settle = async () => {
    for (const computer of [desk, laptop, desk]) expect(await computer.sync()).not.toHaveProperty("kept");
    return [await known(desk), await known(laptop)];
  };
  await desk.put(file, list("ferry"));
  await laptop.put(file, list("bestiary"));
  expect(await settle()).toEqual([
    ["bestiary", "ferry"],
    ["bestiary", "ferry"],
  ]);
  await desk.put(file, list("bestiary"));
  await laptop.put(file, list("bestiary", "ferry", "inns"));
  expect(await settle()).toEqual([
    ["bestiary", "inns"],
    ["bestiary", "inns"],
  ]);
});

test("with history, the other computer knows the packs too, and can remove them", async () => {
  const { desk, laptop } = await twoComputers({ history: true });
  expect(await desk.installPack()).toMatchObject({ kind: "installed" });
  await desk.sync();
  expect(await laptop.sync()).not.toHaveProperty("skipped");
  expect(await laptop.bridge().marketplaceUninstallPack(TEST_PACK)).toMatchObject({
    kind: "uninstalled",
    plan: { remove: [{ entry_id: "ada" }], kept: [] },
  });
  for (const computer of [laptop, desk]) await computer.sync();
  expect(await desk.bridge().marketplaceInstalledPacks()).toEqual([]);
  expect(await desk.picturesShown()).toEqual({});
});

test("with history, settings reach the other computer, and what each computer notes for itself is no complaint", async () => {
  const { desk, laptop } = await twoComputers({ history: true });
  const variables = (name: string) =>
    `version: 1\nvariables: [{ name: ${name}, type: integer, scope: global }]\n`;
  const gregorian = (await desk.read("calendars/gregorian.yaml")).replace(/object_uid.*\n/, "");
  const addCalendarInUse = async (id: string) => {
    await desk.put(`calendars/${id}.yaml`, gregorian.replace("id: gregorian", `id: ${id}`));
    await desk.put("calendars/_config.json", JSON.stringify({ active_calendar_id: id }));
  };
  await addCalendarInUse("wall");
  for (const computer of [desk, laptop]) await computer.sync();
  expect(await laptop.read("calendars/_config.json")).toContain("wall");

  // The new one takes the place of the one in use, which leaves in the same sync.
  await addCalendarInUse("flood");
  await desk.erase("calendars/wall.yaml");
  await desk.put("_world/variables.yaml", variables("tide"));
  await laptop.put("_world/variables.yaml", variables("tide").replace("integer", "string"));
  await desk.put("_world/hosting.yaml", "hosting_version: 1\n");
  await desk.put("anchors.json", "[{");
  await desk.sync();
  expect(await laptop.sync()).toMatchObject({
    conflicts: ["_world/variables.yaml"],
    deleted: 1,
    skipped: [{ path: "anchors.json" }],
  });
  expect(await laptop.read("calendars/_config.json")).toContain("flood");
  expect(await laptop.read("_world/variables.yaml")).toBe(variables("tide"));
  expect(await laptop.bridge().listTrash()).toContainEqual(
    expect.objectContaining({ label: expect.stringContaining("copy of Variables") }),
  );
  await desk.put("anchors.json", "[]");
  for (const computer of [desk, laptop]) await computer.sync();
  for (const computer of [desk, laptop]) {
    expect(await computer.sync()).toMatchObject(NOTHING);
    expect(await computer.sync()).not.toHaveProperty("skipped");
  }
});

test("a picture that one computer moved while the other added one is found at its new place", async () => {
  const { desk, laptop } = await twoComputers();
  const list = "_world/asset-manifest.yaml";
  const crest = await desk.addPicture("crest", "A crest");
  for (const computer of [desk, laptop]) await computer.sync();
  await laptop.put("images/arms.png", "A crest");
  await laptop.erase(crest);
  await laptop.put(list, (await laptop.read(list)).replace(crest, "images/arms.png"));
  const seal = await desk.addPicture("seal", "A seal");
  for (const computer of [desk, laptop, desk]) await computer.sync();
  for (const { read } of [desk, laptop]) {
    const places = (await read(list)).match(/images\/.*/g)?.toSorted();
    expect(places).toEqual(["images/arms.png", seal].toSorted());
  }
});

test("with history, arrivals land as one recorded change and both computers come to rest", async () => {
  const { desk, laptop } = await twoComputers({ history: true });
  await desk.save("tower", "New.");
  await desk.moveToBin("mill");
  await desk.put("images/map.png", "a picture");
  await desk.put("_enums/winds.yaml", "id: winds\nname: Winds\nvalues: []\n");
  await desk.put("notes.txt", "Not recordable.");
  await desk.sync();
  expect(await laptop.sync()).toMatchObject({ pulled: 3, deleted: 1, skipped: [{ path: "notes.txt" }] });
  expect(await laptop.read("_world/asset-manifest.yaml")).toContain("images/map.png");
  expect(await laptop.binText()).toContain("id: mill");
  expect(JSON.stringify(await laptop.bridge().worldActivityHistory())).toContain("You, from your phone");

  await desk.erase("_enums/winds.yaml");
  await desk.save("tower", "Changed after the laptop took it.");
  await desk.save("mill", "Built again.");
  expect(await desk.sync()).toMatchObject({ ...NOTHING, pushed: 3 });
  await laptop.sync();
  expect([await laptop.bodyOf("mill"), await laptop.bodyOf("tower")]).toEqual([
    "Built again.",
    "Changed after the laptop took it.",
  ]);
  for (const computer of [desk, laptop]) expect(await computer.sync()).toMatchObject(NOTHING);
});

test("with history, what was removed here and written in elsewhere comes back with those words", async () => {
  const { desk, laptop } = await twoComputers({ history: true });
  await desk.moveToBin("mill");
  await laptop.save("mill", "Written in.");
  for (const computer of [desk, laptop, desk, laptop, desk]) await computer.sync();
  for (const computer of [desk, laptop]) expect(await computer.bodyOf("mill")).toBe("Written in.");
});

describe.each([{ history: false }, { history: true }])("history: $history", ({ history }) => {
  const syncAll = async (...computers: Computer[]) => {
    for (const computer of computers) await computer.sync();
  };

  test("a pack's pictures and a person's show on both computers, also when both installed the pack", async () => {
    const { desk, laptop } = await twoComputers({ history });
    await laptop.installPack();
    await desk.addPicture("crest", "A crest");
    await syncAll(desk, laptop, desk);
    const ada = { "characters/ada.md": "A picture of Ada" };
    for (const computer of [desk, laptop]) {
      expect(await computer.picturesShown()).toEqual(ada);
      expect(await computer.read("_world/asset-manifest.yaml")).toContain("images/crest.png");
    }
    for (const computer of [desk, laptop]) expect(await computer.sync()).toMatchObject(NOTHING);

    const both = await twoComputers({ history });
    for (const computer of [both.desk, both.laptop]) await computer.installPack();
    await both.laptop.save("mill", "Ada's, says [[ada]].");
    await syncAll(both.desk, both.laptop, both.desk, both.laptop);
    for (const computer of [both.desk, both.laptop]) {
      expect(await computer.picturesShown()).toMatchObject(ada);
      expect(await computer.bodyOf("mill")).toBe("Ada's, says [[ada]].");
    }
  });

  test.for([{ takesMark: true }, { takesMark: false }])(
    "what was written since a backup stays when the world's folder comes back from it (a disk that takes the mark: $takesMark)",
    async ({ takesMark }) => {
      const { desk, laptop } = await twoComputers({ history });
      if (!takesMark) {
        await rm(join(laptop.world, LAST_SYNC_FOLDER), { recursive: true });
        await laptop.put(LAST_SYNC_FOLDER, "");
      }
      const backup = `${laptop.folder}/backup`;
      await cp(laptop.world, backup, { recursive: true });
      await desk.save("mill", "Newest words.");
      await laptop.save("tower", "Newest words.");
      await syncAll(desk, laptop, desk);
      // What was sent in the last minutes is watched in any case.
      const folder = `${desk.dataFolder}/personal-sync`;
      for (const name of await readdir(folder)) {
        if (!name.endsWith(".marks.json")) continue;
        const marks = JSON.parse(await readFile(join(folder, name), "utf8"));
        await writeFile(join(folder, name), JSON.stringify({ ...marks, sent: [] }));
      }
      await rm(laptop.world, { recursive: true });
      await cp(backup, laptop.world, { recursive: true });
      await laptop.killAndRestart();
      await syncAll(laptop, desk);
      const entries = [desk, laptop].flatMap(({ bodyOf }) => [bodyOf("mill"), bodyOf("tower")]);
      for (const text of await Promise.all(takesMark ? entries : [desk.binText()]))
        expect(text).toContain("Newest words.");
    },
  );

  test("what came back from the Bin since a backup stays, and what was removed since stays removed", async () => {
    const { desk, laptop } = await twoComputers({ history, places: ["harbour", "mill", "quay"] });
    await laptop.moveToBin("mill");
    await laptop.sync();
    const backup = `${laptop.folder}/backup`;
    await cp(laptop.world, backup, { recursive: true });
    const [mill] = await laptop.bridge().listTrash();
    await laptop.bridge().restoreTrashItem(mill!.id, mill!.scope, mill!.token);
    await laptop.save("quay", "Written in before it went.");
    await syncAll(laptop, desk);
    await desk.moveToBin("quay");
    await syncAll(desk, laptop);
    await laptop.killAndRestart(async () => {
      await rm(laptop.world, { recursive: true });
      await cp(backup, laptop.world, { recursive: true });
    });
    await syncAll(laptop, desk, laptop);
    for (const { world } of [desk, laptop])
      expect((await readdir(`${world}/places`)).toSorted()).toEqual(["harbour.md", "mill.md"]);
  });

  test("what an emptied file held is in the other computer's Bin", async () => {
    const { desk, laptop } = await twoComputers({ history });
    await desk.put(placeFile("ford"), "---\nid: ford\nname: Ford\n---\nHere the road wades.\n");
    await desk.say("High tide");
    await syncAll(desk, laptop, desk);
    for (const path of [placeFile("mill"), placeFile("ford"), "_world/variables.yaml"])
      await desk.put(path, "");
    await syncAll(desk, laptop);
    const everything = `${await laptop.binText()}${await laptop.read("_world/variables.yaml")}`;
    for (const text of ["As it began.", "Here the road wades.", "High tide"])
      expect(everything).toContain(text);
  });

  test("a pack that both installed is there once, with all that either did to it before they synced", async () => {
    const { desk, laptop } = await twoComputers({ history });
    const people = ["Bo", "Cy", "Di", "Eli", "Fay"];
    await desk.installPack(...people);
    // A newer version has more.
    await laptop.installPack(...people, "Gus");
    for (const [computer, renamed, written, removed] of [
      [laptop, "ada", "bo", "cy"],
      [desk, "di", "eli", "fay"],
    ] as const) {
      await computer.rename(renamed, `${renamed}-of-the-river`, "character");
      await computer.save(written, "Written before they synced.", "character");
      await computer.moveToBin(removed, "character");
    }
    await syncAll(desk, laptop, desk, laptop);
    for (const computer of [desk, laptop]) {
      const entries = await entriesIn(computer.world);
      const left = Object.keys(entries).filter((path) => path.startsWith("characters/"));
      expect(left.toSorted()).toEqual(
        ["ada-of-the-river", "bo", "di-of-the-river", "eli", "gus"].map((id) => fileOf("character", id)),
      );
      for (const id of ["bo", "eli"])
        expect(await computer.bodyOf(id, "character")).toBe("Written before they synced.");
      expect(await computer.picturesShown()).toEqual({
        "characters/ada-of-the-river.md": "A picture of Ada",
      });
      for (const id of ["ada", "di"])
        expect(await computer.read("_config/installed-packs.yaml")).toContain(`entry_id: ${id}-of-the-river`);
      expect(await computer.sync()).toMatchObject(NOTHING);
    }
  });

  test("what was hidden on one computer stays so when the entry was changed or renamed on the other", async () => {
    const { desk, laptop } = await twoComputers({ history, places: ["ford", "harbour", "mill", "quay"] });
    const body = "> [spoiler:hidden] As it began.\n\nWritten beside it.";
    for (const id of ["ford", "harbour", "mill"])
      await laptop.save(id, body, "place", { field_spoilers: { name: "hidden" } });
    await desk.save("mill", "As it began.\n\nWritten on the desk.");
    await desk.rename("harbour", "old-harbour");
    await desk.save("quay", "As it began.", "place", { spoiler_level: "hidden" });
    await laptop.rename("quay", "old-quay");
    await desk.sync();
    const { conflicts } = await laptop.sync();
    expect(conflicts).toContain(placeFile("mill"));
    expect(await laptop.binText()).toContain("Written beside it.");
    await syncAll(desk, laptop);
    for (const computer of [desk, laptop]) {
      expect(await computer.bodyOf("mill")).toBe("> [spoiler:hidden] As it began.\n\nWritten on the desk.");
      for (const id of ["ford", "mill", "old-harbour"])
        expect(await computer.read(placeFile(id))).toMatch(
          /name: hidden[^]*> \[spoiler:hidden\] As it began/,
        );
      expect(await computer.read(placeFile("old-quay"))).toContain("spoiler_level: hidden");
      expect(await computer.sync()).toMatchObject(NOTHING);
    }
  });

  test("what was shown or brought back elsewhere just after it was sent stays so", async () => {
    const { desk, laptop } = await twoComputers({ history, places: ["ford", "mill", "quay"] });
    const [text, secret] = ["As it began.", "> [spoiler:hidden] As it began."];
    const earlier = await desk.read(placeFile("ford"));
    await laptop.save("ford", "Spoilt.", "place", { spoiler_level: "hidden" });
    await laptop.save("mill", secret);
    await laptop.save("quay", text, "place", { spoiler_level: "hidden" });
    await syncAll(laptop, desk);
    // The world's own file changes with it.
    if (!history) await turnHistoryOn(desk.bridge());
    await desk.bringBack("ford", earlier);
    await desk.save("mill", text);
    await desk.save("quay", text, "place", { spoiler_level: "public" });
    await syncAll(desk, laptop, desk);
    for (const computer of [desk, laptop]) {
      for (const id of ["ford", "mill"]) expect(await computer.bodyOf(id)).toBe(text);
      expect(await computer.read(placeFile("quay"))).toContain("spoiler_level: public");
      expect(await computer.read(placeFile("ford"))).not.toContain("hidden");
    }
    expect(await laptop.binText()).toContain("Spoilt.");
  });

  test("what was hidden stays so where another computer sent an older text at once, or filled a new copy", async () => {
    const { desk, laptop, server } = await twoComputers({ history });
    const secret = "> [spoiler:hidden] As it began.";
    await desk.save("mill", "As it began.\n\nWritten on the desk.");
    await laptop.save("mill", secret);
    await syncAround(desk, server, () => laptop.sync(), "sending");
    await syncAll(laptop, desk);

    await laptop.save("harbour", secret);
    await laptop.sync();
    await desk.save("harbour", "As it began.\n\nWritten on the desk.");
    await desk.bridge().personalSyncDeleteCopy();
    await syncAll(desk, laptop, desk);
    for (const computer of [desk, laptop])
      for (const id of ["mill", "harbour"])
        expect(await computer.bodyOf(id)).toBe(`${secret}\n\nWritten on the desk.`);
  });

  test("a copied file that each computer gave an identity of its own is there once", async () => {
    const { desk, laptop } = await twoComputers({ history });
    const mill = await desk.read(placeFile("mill"));
    const fromUid = String(await identityOf(desk, "mill"));
    const answer = async ({ put, bridge }: Computer) => {
      await put(placeFile("copy"), mill.replaceAll("mill", "copy"));
      return bridge().identityReidentify({ path: placeFile("copy"), fromUid });
    };
    for (const computer of [desk, laptop]) expect(await answer(computer)).toMatchObject({ ok: true });
    await syncAll(desk, laptop, desk);
    for (const computer of [desk, laptop]) {
      const entries = Object.keys(await entriesIn(computer.world));
      expect(entries).toEqual(["copy", "harbour", "mill"].map(placeFile));
    }
    // What is copied into its place is another one.
    const before = await identityOf(desk, "copy");
    await desk.rename("copy", "inn");
    expect(await answer(desk)).toMatchObject({ ok: true });
    expect(await identityOf(desk, "copy")).not.toBe(before);
  });

  test("two pictures of one name that were added at once stay two, each with its entry", async () => {
    const { desk, laptop } = await twoComputers({ history });
    for (const [computer, id] of [
      [desk, "mill"],
      [laptop, "harbour"],
    ] as const) {
      const path = await computer.addPicture("portrait", `A picture of the ${id}`);
      const { asset_uid } = JSON.parse(JSON.stringify(await computer.bridge().assetManifestLoad())).assets.at(
        -1,
      );
      await computer.save(id, `![](${path})`, "place", { images: [{ path, asset_uid }] });
    }
    await syncAll(desk, laptop, desk);
    for (const computer of [desk, laptop]) {
      expect(await computer.picturesShown()).toEqual({
        [placeFile("mill")]: "A picture of the mill",
        [placeFile("harbour")]: "A picture of the harbour",
      });
      const [, path = ""] = /\((.*)\)/.exec((await computer.bodyOf("harbour"))!) ?? [];
      expect(await computer.read(path)).toBe("A picture of the harbour");
      expect(await computer.sync()).toMatchObject(NOTHING);
    }
  });

  test("an entry that was renamed on one computer and written in on the other is one, whichever syncs first", async () => {
    const { desk, laptop } = await twoComputers({ history });
    await desk.put(placeFile("ford"), "---\nid: ford\nname: Ford\n---\nAdded by another program.\n");
    await syncAll(desk, laptop);
    await laptop.save("ford", "Written in Tavro.");
    const [mill, harbour] = await Promise.all(["mill", "harbour"].map((id) => identityOf(desk, id)));
    await desk.rename("mill", "water-mill");
    await laptop.save("mill", "Written on the laptop.");
    await desk.save("harbour", "Written on the desk.");
    await laptop.rename("harbour", "old-harbour");
    await laptop.save("harbour", "Another one, by the [[old-harbour]].");
    await syncAll(desk, laptop, desk);
    for (const computer of [desk, laptop]) {
      expect(await identityOf(computer, "water-mill")).toBe(mill);
      expect(await identityOf(computer, "old-harbour")).toBe(harbour);
      expect(await computer.bodyOf("mill")).toBeNull();
      expect(await computer.bodyOf("old-harbour")).toBe("Written on the desk.");
      expect(await computer.bodyOf("harbour")).toBe("Another one, by the [[old-harbour]].");
      expect(await computer.bodyOf("ford")).toBe("Written in Tavro.");
      expect(await computer.sync()).toMatchObject(NOTHING);
    }
    expect(await laptop.binText()).toContain("Written on the laptop.");
  });

  test("two new entries of one name stay two, and links lead to the one that was meant", async () => {
    const { desk, laptop } = await twoComputers({ history });
    for (const computer of [desk, laptop]) {
      await computer.save("ford", computer === desk ? "Of the desk." : "Of the laptop.");
      await computer.save(computer === desk ? "mill" : "harbour", "By the [[ford]].");
    }
    const tie = "id: tie\nfrom_entry_id: ford\nto_entry_id: harbour\ntype: near\nscore: 5\n";
    await laptop.put("relationships/tie.yaml", `${tie}created_at: '2026-05-07'\nupdated_at: '2026-05-07'\n`);
    await syncAll(desk, laptop, desk);
    for (const computer of [desk, laptop]) {
      expect(await computer.bodyOf("ford")).toBe("Of the desk.");
      expect(await computer.bodyOf("ford-2")).toBe("Of the laptop.");
      expect(await computer.bodyOf("mill")).toBe("By the [[ford]].");
      expect(await computer.bodyOf("harbour")).toBe("By the [[ford-2]].");
      expect(await computer.read("relationships/tie.yaml")).toContain("from_entry_id: ford-2\n");
      expect(await computer.sync()).toMatchObject(NOTHING);
    }
  });

  test("a map's drawing arrives, and of two that were drawn at once none is lost", async () => {
    const { desk, laptop } = await twoComputers({ history });
    const file = "images/maps/coast.map.svg";
    await desk.draw("coast", "The coast");
    await syncAll(desk, laptop);
    expect(await laptop.read(file)).toBe("The coast");
    await laptop.draw("coast", "With a bay");
    await syncAll(laptop, desk);
    expect(await desk.read(file)).toBe("With a bay");

    await desk.draw("coast", "With a bay and a pier");
    await laptop.draw("coast", "With a bay and a wreck");
    await syncAll(desk, laptop);
    expect(await laptop.read(file)).toBe("With a bay and a pier");
    expect(await laptop.binText()).toContain("With a bay and a wreck");
    for (const computer of [desk, laptop]) expect(await computer.sync()).toMatchObject(NOTHING);
  });

  test("a type that was removed elsewhere stays with the entry that was written meanwhile", async () => {
    const { desk, laptop } = await twoComputers({ history });
    await desk.addSongs();
    await desk.save("eel", "Pull, sisters.", "song");
    await syncAll(desk, laptop);
    await desk.removeSongs();
    await laptop.save("eel", "Pull, sisters, pull.", "song");
    await syncAll(desk, laptop, laptop, desk, desk, laptop);
    for (const computer of [desk, laptop]) {
      expect(await computer.hasSongs()).toBe(true);
      expect(await computer.bodyOf("eel", "song")).toBe("Pull, sisters, pull.");
      expect(await computer.sync()).toMatchObject(NOTHING);
    }
  });

  test("a calendar in use here outlives its removal elsewhere", async () => {
    const { desk, laptop } = await twoComputers({ history });
    const path = "calendars/mine.yaml";
    // A world has its first calendar when somebody asks for them.
    await desk.bridge().calendarsList();
    const gregorian = await desk.read("calendars/gregorian.yaml");
    await desk.put(path, gregorian.replace("id: gregorian", "id: mine").replace(/object_uid.*\n/, ""));
    await syncAll(desk, laptop, desk);
    await laptop.put("calendars/_config.json", JSON.stringify({ active_calendar_id: "mine" }));
    await desk.erase(path);
    await syncAll(desk, laptop, desk);
    for (const { read } of [desk, laptop]) expect(await read(path)).toContain("id: mine");
    for (const computer of [desk, laptop]) expect(await computer.sync()).toMatchObject(NOTHING);
  });
});

test("words that git has brought back are a change like any other, and no backup", async () => {
  const { desk, laptop } = await twoComputers({ places: ["mill"] });
  const git = (...args: string[]) =>
    execFileSync("git", ["-c", "user.name=Ada", "-c", "user.email=ada@localhost", ...args], {
      cwd: desk.world,
    });
  git("init", "--quiet");
  for (const body of ["Old words.", "Newest words."]) {
    await desk.save("mill", body);
    for (const computer of [desk, laptop]) await computer.sync();
    git("add", ".");
    git("commit", "--quiet", "-m", body);
  }
  git("revert", "--no-edit", "HEAD");
  for (const computer of [desk, laptop]) {
    await computer.sync();
    expect(await computer.bodyOf("mill")).toBe("Old words.");
  }
});

test("with history, a note that another program put into both folders is one entry", async () => {
  const { desk, laptop } = await twoComputers({ history: true });
  for (const computer of [desk, laptop]) {
    await computer.put(placeFile("ford"), "Here the road wades through the river.\n");
    await computer.bridge().identityResolveOnLoad(computer.world);
  }
  expect(await identityOf(laptop, "ford")).toBe(await identityOf(desk, "ford"));
});

test("with history, an entry that a backup lacks comes back as the same one, and what was hidden elsewhere meanwhile stays so", async () => {
  const { desk, laptop } = await twoComputers({ history: true, places: ["mill"] });
  await desk.save("tower", "Ada is the heir.");
  await desk.sync();
  await laptop.sync();
  // The history lies in a hidden folder, and stays as it is.
  for (const path of [placeFile("tower"), LAST_SYNC_FOLDER])
    await rm(join(desk.world, path), { recursive: true });
  await laptop.save("tower", "> [spoiler:hidden] Ada is the heir.");
  for (const computer of [desk, laptop, desk]) await computer.sync();
  expect(await readdir(`${desk.world}/places`)).toEqual(["mill.md", "tower.md"]);
  expect(await desk.bodyOf("tower")).toBe("> [spoiler:hidden] Ada is the heir.");
});

test("with history, what cannot be saved here holds up nothing else, and a relationship written by hand arrives", async () => {
  const { desk, laptop } = await twoComputers({ history: true, places: ["harbour", "mill", "quay"] });
  const edge = (to: string) =>
    `id: tie\nfrom_entry_id: mill\n${to}type: mentor\nscore: 5\nvalid_from: 1204-03-15\ncreated_at: 2026-05-07\n`;
  await desk.put("relationships/tie.yaml", edge("to_entry_id: harbour\n"));
  await desk.put("relationships/half.yaml", edge("").replace("tie", "half"));
  await desk.erase("calendars/gregorian.yaml");
  const quay = await desk.read(placeFile("quay"));
  await desk.erase(placeFile("quay"));
  await desk.put(placeFile("Quay"), quay.replace("id: quay", "id: Quay"));
  await desk.put("notes/a.yaml", "a: 1");
  await laptop.put("notes/a.yaml", "a: 2");
  // Each computer keeps its own list of pictures, so this one is not missed.
  await desk.put("_world/asset-manifest.yaml", "assets: []\n");
  await desk.sync();
  const leftAlone = [
    placeFile("Quay"),
    "calendars/gregorian.yaml",
    "notes/a.yaml",
    "relationships/half.yaml",
  ];
  const skipped = leftAlone.map((path) => ({ path }));
  expect(await laptop.sync()).toMatchObject({ ...NOTHING, pulled: 1, skipped });
  expect(await laptop.read("relationships/tie.yaml")).toContain("valid_from: '1204-03-15'");
  expect(await readdir(laptop.dataFolder)).not.toContain("personal-sync-kept");
});

test("with history, an entry is the same one on both computers, under a new name too", async () => {
  const { desk, laptop } = await twoComputers({ history: true });
  const mill = await identityOf(laptop, "mill");
  const naming = {
    "_world/halvek-pinned-context.yaml": "entries: [{ entry_id: mill }]\n",
    "_config/installed-packs.yaml":
      "installed: [{ pack_uid: p, entries: [{ key: k, entry_type: place, entry_id: mill }] }]\n",
    "_packs/registry.yaml":
      "version: 1\npacks: [{ pack_id: mine, entry_ids: [{ type: place, id: mill }] }]\n",
    "_world/variables.yaml":
      "version: 1\nvariables: [{ name: home, type: entry-reference, target_type: place, scope: global, default: mill }]\n",
    "_world/sim-presets.yaml":
      "version: 1\npresets: [{ id: p, name: P, values: { global: {}, perCharacter: {}, perFaction: {}, perPlace: { mill: {} } }, relationships: {} }]\n",
    "_config/lore-review-ignores.yaml":
      "version: 1\nignores: [{ kind: finding, finding_id: 'near::mill::x', ignored_at: '2026-03-01T18:00:00.000Z' }]\n",
  };
  for (const [path, text] of Object.entries(naming)) await laptop.put(path, text);

  await desk.save("tower", "New.");
  await desk.rename("mill", "water-mill");
  await desk.put(placeFile("ford"), "---\nid: ford\nname: Ford\n---\nAdded by another program.\n");
  await desk.sync();
  expect(await laptop.sync()).toMatchObject({ pulled: 3, deleted: 0 });
  for (const id of ["tower", "ford"]) expect(await identityOf(laptop, id)).toBe(await identityOf(desk, id));
  expect(await identityOf(laptop, "water-mill")).toBe(mill);
  expect([await laptop.bodyOf("mill"), await laptop.binText()]).toEqual([null, ""]);
  for (const path of Object.keys(naming)) expect(await laptop.read(path)).toContain("water-mill");
  await desk.sync();
  expect(await desk.read("_world/variables.yaml")).toContain("water-mill");
  for (const computer of [desk, laptop]) expect(await computer.sync()).toMatchObject(NOTHING);
});

test("with history, a renamed entry stays the same one, though its old name is taken or its text was changed here", async () => {
  const { desk, laptop } = await twoComputers({ history: true });
  const [mill, harbour] = await Promise.all(["mill", "harbour"].map((id) => identityOf(laptop, id)));
  await desk.rename("mill", "water-mill");
  await desk.save("mill", "Another mill.");
  await desk.rename("harbour", "old-harbour");
  await laptop.save("harbour", "Changed on the laptop.");
  await desk.sync();
  expect(await laptop.sync()).toMatchObject({ conflicts: [placeFile("old-harbour")] });
  expect(await identityOf(laptop, "water-mill")).toBe(mill);
  expect(await identityOf(laptop, "old-harbour")).toBe(harbour);
  expect(await laptop.bodyOf("harbour")).toBeNull();
  expect(await laptop.binText()).toContain("Changed on the laptop.");
  expect(await laptop.bodyOf("mill")).toBe("Another mill.");
  expect(await identityOf(laptop, "mill")).toBe(await identityOf(desk, "mill"));
  for (const computer of [desk, laptop]) expect(await computer.sync()).toMatchObject(NOTHING);
});

test("with history, an entry that takes the name of another one is not written over it", async () => {
  const { desk, laptop } = await twoComputers({ history: true, places: ["harbour", "mill", "tower"] });
  const [harbour, mill] = await Promise.all(["harbour", "mill"].map((id) => identityOf(laptop, id)));
  await desk.moveToBin("tower");
  await desk.rename("mill", "tower");
  await desk.rename("harbour", "mill");
  await desk.save("mill", "Of the harbour.");
  await laptop.save("harbour", "Changed on the laptop.");
  await desk.sync();
  await laptop.sync();
  expect([await identityOf(laptop, "tower"), await identityOf(laptop, "mill")]).toEqual([mill, harbour]);
  expect([await laptop.bodyOf("mill"), await laptop.bodyOf("harbour")]).toEqual(["Of the harbour.", null]);
  expect(await laptop.binText()).toContain("Changed on the laptop.");

  // Two that swapped their names are the same ones still.
  await desk.rename("mill", "between");
  await desk.rename("tower", "mill");
  await desk.rename("between", "tower");
  await desk.sync();
  expect(await laptop.sync()).toMatchObject({ pulled: 2, deleted: 0, conflicts: [] });
  expect([await identityOf(laptop, "tower"), await identityOf(laptop, "mill")]).toEqual([harbour, mill]);
  expect(await laptop.bodyOf("tower")).toBe("Of the harbour.");
  for (const computer of [desk, laptop]) expect(await computer.sync()).toMatchObject(NOTHING);
});

test("with history, a new entry is not taken for the removed one that had its name", async () => {
  const { desk, laptop } = await twoComputers({ history: true });
  await desk.moveToBin("mill");
  await desk.sync();
  await laptop.sync();
  // The laptop learns of this removal and of the new harbour at once.
  await desk.moveToBin("harbour");
  for (const id of ["mill", "harbour"]) await desk.save(id, `Another ${id}.`);
  await desk.sync();
  expect(await laptop.sync()).toMatchObject({ conflicts: [] });
  for (const id of ["mill", "harbour"]) {
    expect(await laptop.bodyOf(id)).toBe(`Another ${id}.`);
    expect(await identityOf(laptop, id)).toBe(await identityOf(desk, id));
  }
  for (const computer of [desk, laptop]) expect(await computer.sync()).toMatchObject(NOTHING);
});

test.for([{ history: false }, { history: true }])(
  "an entry that each computer renamed in its own way is one, under the name in the account (history: $history)",
  async ({ history }) => {
    const { desk, laptop } = await twoComputers({ history });
    const mill = await identityOf(desk, "mill");
    await desk.rename("mill", "water-mill");
    await laptop.rename("mill", "windmill");
    for (const computer of [desk, laptop]) await computer.sync();
    for (const computer of [desk, laptop]) {
      expect(await identityOf(computer, "water-mill")).toBe(mill);
      expect(await computer.bodyOf("windmill")).toBeNull();
      expect(await computer.sync()).toMatchObject(NOTHING);
    }
  },
);

test("with history, a refusal after some changes were brought in does not say that nothing was changed", async () => {
  const { desk, laptop, server } = await twoComputers({ history: true });
  await desk.rename("mill", "water-mill");
  await desk.save("harbour", "From the desk.");
  await desk.sync();
  const result = await syncAround(laptop, server, () => laptop.save("harbour", "Typed meanwhile."));
  expect(result).toMatchObject({ ok: false, message: expect.stringMatching(/^Only some of the changes/) });
  expect(await laptop.bodyOf("water-mill")).toBe("As it began.");
  expect(await laptop.bodyOf("harbour")).toBe("Typed meanwhile.");
  expect(await laptop.sync()).toMatchObject({ conflicts: [placeFile("harbour")] });
  expect(await laptop.binText()).toContain("Typed meanwhile.");
});

test("with history, an entry that takes a removed one's name in other letter case comes with the next sync, and holds up no other", async () => {
  const { desk, laptop } = await twoComputers({ history: true });
  await desk.moveToBin("mill");
  await desk.put(placeFile("Mill"), "---\nid: Mill\nname: Mill\n---\nAnother mill.\n");
  await desk.save("harbour", "New.");
  await desk.sync();
  expect(await laptop.sync()).toMatchObject({ ok: true });
  expect(await laptop.bodyOf("harbour")).toBe("New.");
  await laptop.sync();
  expect([await laptop.bodyOf("mill"), await laptop.bodyOf("Mill")]).toEqual([null, "Another mill."]);
  for (const computer of [desk, laptop]) expect(await computer.sync()).toMatchObject(NOTHING);
});

test("where history began on both computers before a sync, an entry stays the same one on each, whoever edits it", async () => {
  const { desk, laptop } = await twoComputers();
  const body = "Here the road wades through the river.";
  await desk.put(placeFile("ford"), `---\nid: ford\nname: Ford\n---\n${body}\n`);
  for (const computer of [desk, laptop]) await computer.sync();
  for (const computer of [desk, laptop]) await turnHistoryOn(computer.bridge());
  const identities = () => Promise.all([desk, laptop].map((computer) => identityOf(computer, "ford")));
  const before = await identities();
  await desk.sync();
  expect(await laptop.sync()).toMatchObject({ deleted: 0 });
  for (const [writer, reader] of [
    [desk, laptop],
    [laptop, desk],
  ] as const) {
    await writer.save("ford", `${await writer.bodyOf("ford")} Mostly.`);
    await writer.sync();
    expect(await reader.sync()).toMatchObject({ pulled: 1, deleted: 0 });
  }
  expect(await laptop.bodyOf("ford")).toBe(`${body} Mostly. Mostly.`);
  expect(await identities()).toEqual(before);
  for (const computer of [desk, laptop]) expect(await computer.sync()).toMatchObject(NOTHING);
});

test("a note that was under way while history began on both computers is there once", async () => {
  const { desk, laptop } = await twoComputers();
  await desk.put(placeFile("ford"), "---\nid: ford\nname: Ford\n---\nHere the road wades.\n");
  await desk.sync();
  await turnHistoryOn(laptop.bridge());
  await laptop.sync();
  await turnHistoryOn(desk.bridge());
  for (const computer of [desk, laptop, desk]) await computer.sync();
  for (const computer of [desk, laptop]) {
    const entries = Object.keys(await entriesIn(computer.world));
    expect(entries).toEqual(["ford", "harbour", "mill"].map(placeFile));
  }
});

test.for([
  ["desk", false],
  ["laptop", false],
  ["desk", true],
  ["laptop", true],
] as const)(
  "a copied file that got its own identity on one computer and was written in on the other is there once (the %s syncs first, history: %s)",
  async ([first, history]) => {
    const { desk, laptop } = await twoComputers({ history });
    const mill = await desk.read(placeFile("mill"));
    await desk.put(placeFile("copy"), mill.replaceAll("mill", "copy"));
    for (const computer of [desk, laptop]) await computer.sync();
    await laptop.save("copy", "Written on the laptop.");
    const fromUid = String(await identityOf(desk, "mill"));
    await desk.bridge().identityReidentify({ path: placeFile("copy"), fromUid });
    const order = first === "desk" ? [desk, laptop, desk] : [laptop, desk, laptop];
    for (const computer of order) await computer.sync();
    for (const computer of [desk, laptop]) {
      const entries = Object.keys(await entriesIn(computer.world));
      expect(entries).toEqual(["copy", "harbour", "mill"].map(placeFile));
    }
  },
);

test("with history, a copied file arrives as an entry of its own", async () => {
  const { desk, laptop } = await twoComputers({ history: true });
  await desk.put(placeFile("copy"), (await desk.read(placeFile("mill"))).replace("id: mill", "id: copy"));
  await desk.sync();
  expect(await laptop.sync()).toMatchObject({ pulled: 1 });
  await laptop.save("copy", "Can be saved.");
  await laptop.sync();

  // The desk still has to say which of its two files is the original.
  expect(await desk.sync()).toMatchObject({ pulled: 0, deleted: 0 });
  const fromUid = String(await identityOf(desk, "copy"));
  await desk.bridge().identityReidentify({ path: placeFile("copy"), fromUid });
  await desk.sync();
  expect(await desk.bodyOf("copy")).toBe("Can be saved.");
  expect(await identityOf(desk, "copy")).toBe(await identityOf(laptop, "copy"));
});

test("with history, a picture that was removed can arrive again", async () => {
  const { desk, laptop } = await twoComputers({ history: true });
  const path = "images/map.png";
  const syncBoth = () => desk.sync().then(() => laptop.sync());
  await desk.put(path, "a picture");
  await syncBoth();
  for (const computer of [desk, laptop]) await computer.erase(path);
  await syncBoth();
  await desk.put(path, "a picture");
  await syncBoth();
  expect(await laptop.read(path)).toBe("a picture");
});

test("with history, a refused landing changes nothing and says why, and another program's text is kept", async () => {
  const { desk, laptop, server } = await twoComputers({ history: true });
  for (const id of ["harbour", "mill"]) await desk.save(id, "From the desk.");
  await desk.sync();
  await laptop.save("tower", "New.");
  expect(await syncAround(laptop, server, () => laptop.save("harbour", "Typed meanwhile."))).toMatchObject({
    message: expect.stringMatching(/^The changes from your other device were not.*saved to your account\.$/),
  });
  expect(await laptop.bodyOf("mill")).toBe("As it began.");

  const path = placeFile("harbour");
  await laptop.put(path, `${await laptop.read(path)}By another program.`);
  expect(await laptop.bridge().personalSyncRun()).toMatchObject({ pulled: 2, conflicts: [path] });
  expect(await laptop.bodyOf("harbour")).toBe("From the desk.");
  expect(await laptop.binText()).toContain("By another program.");
});
