import { writeFile } from "node:fs/promises";
import { join } from "node:path";

import type { Page } from "playwright-core";
import { expect, test } from "vitest";

import type { WireAnswer } from "../common/campaign/hosted/table-calls.ts";
import type { PublicationPayload } from "../common/campaign/shared-payload.ts";
import type { Campaign } from "../ui/campaign/store/campaign-record.ts";
import { newScene, newSceneItem } from "../ui/campaign/store/scene-pieces.ts";
import { CAMPAIGN_FILE, campaignOf, filesOf, mapOf, playerOf, tokenAt } from "./hosted-campaign.ts";
import { launchTavro, resizeWindow } from "./launch-tavro.ts";
import { campaignStandIn } from "./services/campaign.ts";
import { PEOPLE } from "./services/frame/accounts.ts";
import { startStandIns } from "./services/frame/stand-ins.ts";
import { signInWindow } from "./signed-in.ts";
import { worldOnDisk } from "./world-on-disk.ts";

const IVEN = "3b241101-e2bb-4255-8caf-4136c566a962";
const SPARK = "7c9e6679-7425-40de-944b-e07fc1f90ae7";
const CELL_PX = 40;
const PATIENT = { timeout: 20_000 };

const entry = (id: string, name: string, fields: string) => `---\nid: ${id}\nname: ${name}\n${fields}\n---\n`;

function valueOf<Value>(answer: WireAnswer<Value>): Value {
  if (answer.outcome !== "ok") throw new Error(answer.reason);
  return answer.value;
}

/** Every cell has a colour of its own, so any pixel tells where it came from. */
async function paintMap(page: Page): Promise<Uint8Array> {
  const bytes = await page.evaluate(async (size) => {
    const canvas = new OffscreenCanvas(8 * size, 6 * size);
    const context = canvas.getContext("2d")!;
    for (let cell = 0; cell < 48; cell++) {
      const [cx, cy] = [cell % 8, Math.floor(cell / 8)];
      context.fillStyle = `rgb(${64 + cx * 8} ${96 + cy * 8} 72)`;
      context.fillRect(cx * size, cy * size, size, size);
    }
    return [...new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer())];
  }, CELL_PX);
  return Uint8Array.from(bytes);
}

function cellsIn(page: Page, tiles: Uint8Array[]): Promise<string[]> {
  return page.evaluate(
    async (pictures) => {
      const cells = new Set<string>();
      for (const bytes of pictures) {
        const tile = await createImageBitmap(new Blob([Uint8Array.from(bytes)]));
        const context = new OffscreenCanvas(tile.width, tile.height).getContext("2d")!;
        context.drawImage(tile, 0, 0);
        const { data } = context.getImageData(0, 0, tile.width, tile.height);
        for (let at = 0; at < data.length; at += 4)
          if (data[at + 3] !== 0) cells.add(`${(data[at]! - 64) / 8},${(data[at + 1]! - 96) / 8}`);
      }
      return [...cells].toSorted();
    },
    tiles.map((tile) => [...tile]),
  );
}

test("an evening at a hosted table, from going live to the end of the session", async () => {
  await using standIns = await startStandIns();
  const service = await standIns.use(campaignStandIn);
  const map = mapOf("images/gate.png", CELL_PX, {
    tokens: [
      tokenAt(1, 1, { name: "Iven", side: "party", ownerPlayerId: "Bram" }),
      tokenAt(7, 5, { name: "Mud eel" }),
    ],
  });
  const scene = newScene({
    title: "Toll at Sundry Gate",
    status: "ready",
    mapMode: true,
    audio: { assetRef: "sounds/rain.ogg", name: "Rain", loop: true, volume: 0.5 },
    items: [
      newSceneItem({ kind: "map", mapRef: map.map_uid, initiallyShown: true }),
      newSceneItem({ kind: "text", text: "The toll-book’s last page", initiallyShown: false }),
    ],
  });
  const told = {
    capability: "view",
    disclosedAtIso: "",
    sessionUid: null,
    origin: "gm-access-grant",
  } as const;
  const campaign = campaignOf([scene], {
    maps: [map],
    players: [playerOf("Bram", { primaryEntryUid: IVEN }), playerOf("Cleo")],
    ownedObjects: [{ objectUid: IVEN, ownerPlayerUid: "Bram", visibility: { grants: [] } }],
    disclosures: { entries: [{ ...told, audience: { kind: "party" }, objectUid: SPARK }] },
  });
  await using home = await worldOnDisk({
    ...filesOf(campaign),
    "images/gate.png": "",
    "sounds/rain.ogg": "OggS rain",
    "characters/iven.md": entry(
      "iven",
      "Iven Marl",
      `object_uid: ${IVEN}\nclasses: [{ id: first, class: "[[mage]]", level: 1 }]`,
    ),
    "classes/mage.md": entry(
      "mage",
      "Mage",
      `class_levels: [{ features: [{ id: cantrip, type: choose_entries, count: 1, options: ["[[spark]]"] }] }]`,
    ),
    "spells/spark.md": entry("spark", "Spark", `object_uid: ${SPARK}`),
  });
  await using tavro = await launchTavro({
    dataFolder: home.dataFolder,
    env: { ...standIns.env, HALVEK_COMPANION_URL: "https://play.tavro.test" },
  });
  const { page } = tavro;
  const press = (name: string | RegExp) => page.getByRole("button", { name, exact: true }).click();
  const tab = (name: string) => page.getByRole("tab", { name }).click();
  const saved = async () => (JSON.parse(await home.read(CAMPAIGN_FILE)) as { campaign: Campaign }).campaign;
  await writeFile(join(home.world, map.art.path), await paintMap(page));
  await resizeWindow(page, { width: 1440, height: 900 });
  await signInWindow(page);

  await press(/^Play$/i);
  await page.getByRole("link", { name: /^Campaign/ }).click();
  await press("The Eleven Days");
  await press("Go live");
  await page.getByRole("button", { name: /^Live · closes/ }).waitFor();
  const { uid } = service.table();

  await press("Invite a player");
  await page.getByText(`https://play.tavro.test/#/play/scene?session=${uid}`).waitFor();
  await press("Admit somebody…");
  await expect
    .poll(() => page.getByLabel("Account id").evaluate((field) => field === document.activeElement))
    .toBe(true);
  const [bram, cleo] = [service.deviceOf(PEOPLE.bram), service.deviceOf(PEOPLE.cleo)];
  for (const { accountUid } of [bram, cleo]) {
    await page.getByLabel("Account id").fill(accountUid);
    await page.keyboard.press("Enter");
    await press("Admit");
  }
  await page.getByText("All 2 players are seated").waitFor();

  await tab("Scene");
  await page.getByRole("radio", { name: "Run" }).click();
  await press("Put it on the table");
  const cellsOfCleo = async () => {
    const tiles = await Promise.all(
      valueOf(await cleo.listTiles(uid)).map((tile) => cleo.fetchMedia(uid, tile)),
    );
    return cellsIn(
      page,
      tiles.flatMap((tile) => (tile.outcome === "ok" ? [tile.value.body] : [])),
    );
  };
  const piecesOfCleo = async () => valueOf(await cleo.snapshot(uid)).tokens.length;
  await expect.poll(piecesOfCleo, PATIENT).toBe(1);
  expect(await cellsOfCleo()).toEqual(["0,0", "0,1", "1,0", "1,1", "2,0", "2,1"]);
  expect(JSON.stringify(await cleo.currentGeneration(uid))).not.toMatch(/last page|Iven Marl/);

  // The block around the last cell, where the eel lies.
  await press("Uncover");
  const board = page.getByRole("application");
  for (const key of ["Shift+ArrowRight", "Shift+ArrowRight", "Shift+ArrowDown", "Enter"])
    await board.press(key);
  await expect.poll(piecesOfCleo, PATIENT).toBe(2);
  const uncovered = (await saved()).maps[0]!.fog.revealed.flatMap(({ x, y, w, h }) =>
    Array.from({ length: w * h }, (_, index) => `${x + (index % w)},${y + Math.floor(index / w)}`),
  );
  expect(await cellsOfCleo()).toEqual(uncovered.toSorted());

  await press("Ping");
  await board.press("Enter");
  // It is drawn only once the table's channel has taken it.
  await page.locator(".hvk-board__ping").waitFor({ state: "attached" });

  await press("Play to the table");
  await expect
    .poll(async () => valueOf(await bram.snapshot(uid)).playback, PATIENT)
    .toMatchObject([{ playing: true, volume: 0.5 }]);
  const [track] = valueOf(await bram.snapshot(uid)).playback;
  expect(Buffer.from(valueOf(await bram.fetchMedia(uid, track!.sessionMediaUid)).body).toString()).toBe(
    "OggS rain",
  );

  const share = valueOf(await bram.currentGeneration(uid)) as { bytes: string };
  const { character, choices } = (JSON.parse(share.bytes) as PublicationPayload).character!;
  const { assignment, feature, candidates } = choices![0]!;
  const choice = { v: 1, character, assignment, feature, options: [candidates![0]!.option], values: [] };
  const send = (device: typeof bram, kind: string, body: string) =>
    device.postContribution(uid, { contributionUid: crypto.randomUUID(), participantUid: "", kind, body });
  await send(bram, "class-choice", JSON.stringify(choice));
  await send(cleo, "note", "I pocket the key.");
  await tab("Players");
  await page.getByText("I pocket the key.").waitFor();
  await page.getByRole("button", { name: /^Save/ }).click();
  await expect.poll(() => home.read("characters/iven.md"), PATIENT).toContain("[[spark]]");

  await send(cleo, "note", "Good night.");
  await press(/^Live · closes/);
  await page.getByRole("menuitem", { name: "End session…" }).click();
  await page
    .getByRole("alertdialog")
    .or(page.getByRole("dialog"))
    .getByRole("button", { name: "End session" })
    .click();
  await page.getByRole("button", { name: "Go live" }).waitFor();
  expect(await cleo.currentGeneration(uid)).toMatchObject({ code: "session-not-live" });
  await expect.poll(saved, PATIENT).toMatchObject({
    sessions: [{ sessionUid: uid, endedAtIso: expect.any(String), sceneUidsPlayed: [scene.scene_uid] }],
    relayedMaterial: [{ text: "I pocket the key." }, { text: "Good night." }],
  });
});
