import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { gzipSync } from "node:zlib";

import type { Page } from "playwright-core";
import { expect, test } from "vitest";

import type { RunningCombatant } from "../ui/campaign/store/encounter-record.ts";
import { newScene, newSceneItem } from "../ui/campaign/store/scene-pieces.ts";
import {
  cellsOn,
  centreOf,
  dragPiece,
  humming,
  openPlainBrowser,
  type Phone,
  seriousFaultsOf,
} from "./companion-browser.ts";
import { campaignOf, filesOf, mapOf, playerOf, tokenAt } from "./hosted-campaign.ts";
import { launchTavro, resizeWindow } from "./launch-tavro.ts";
import { BARE_MAP, BRAMS_CHAIR, sceneSaying, scriptedTable, WHOLE_FRAME } from "./scripted-table.ts";
import { accountStandIn } from "./services/account.ts";
import { campaignStandIn } from "./services/campaign.ts";
import { companionStandIn } from "./services/companion.ts";
import { PEOPLE } from "./services/frame/accounts.ts";
import { startStandIns } from "./services/frame/stand-ins.ts";
import { signInWindow } from "./signed-in.ts";
import { worldOnDisk } from "./world-on-disk.ts";

/**
 * Fixed, because the campaign record and the entry files must name the same object. The last test
 * also uses this one as the id of a table that does not exist.
 */
const IVEN = "3b241101-e2bb-4255-8caf-4136c566a962";
const SPARK = "7c9e6679-7425-40de-944b-e07fc1f90ae7";
/**
 * Relative to the working directory, so the tests have to be started from the project's root.
 */
const PICTURE = "resources/brand/icon.png";
const FILM = "resources/brand/scenes/ask-tavro-scribe.webm";

/**
 * `fields` goes into the front matter as it stands, one "key: value" to a line, and must be valid
 * YAML by itself.
 */
const entry = (id: string, name: string, fields: string, body = "") =>
  `---\nid: ${id}\nname: ${name}\n${fields}\n---\n${body}`;

/**
 * A visible foe by default, whose id serves as both names. `rest` is spread last, so whatever the
 * caller gives replaces the default, such as `side: "party"` for Pilot.
 */
function fighter(id: string, rest: Partial<RunningCombatant>): RunningCombatant {
  const flags = { hiddenAtStart: false, revealed: true, defeated: false };
  return {
    id,
    realName: id,
    shownName: id,
    side: "foe",
    healthBar: "shown",
    conditions: [],
    ...flags,
    ...rest,
  };
}

/**
 * Builds the campaign as a map from file path to text. Besides what everybody may see it holds
 * things meant for Bram alone: the whisper, his character and his hit points. The first test later
 * searches for them in what Cleo received, so their wording matters there.
 */
function eveningAtTheGate() {
  // Players are to see the pieces at 1,1 and 2,0. The one at 7,5 must stay off their phones, and
  // the test checks for exactly the other two.
  const map = mapOf("images/gate.png", 64, {
    tokens: [
      tokenAt(1, 1, { name: "Iven", side: "party", ownerPlayerId: "Bram" }),
      tokenAt(2, 0),
      tokenAt(7, 5),
    ],
  });
  const forBram = {
    grants: [{ audience: { kind: "player", playerUid: "Bram" }, capability: "view" }],
  } as const;
  // Puts the two texts one under the other, at 5 to 45 and 55 to 95 percent of the height. Both
  // are shown from the start, so if the whisper is missing on a phone, that is due to its grant.
  const at = (yPct: number) => ({
    placement: { xPct: 3, yPct, widthPct: 45, heightPct: 40 },
    initiallyShown: true,
  });
  const scene = newScene({
    title: "Toll at Sundry Gate",
    status: "ready",
    mapMode: true,
    audio: { assetRef: "sounds/hum.wav", name: "Hum", loop: true, volume: 0.5 },
    items: [
      newSceneItem({ kind: "map", mapRef: map.map_uid, initiallyShown: true }),
      newSceneItem({ kind: "text", text: "The toll-keeper will not come out.", ...at(5) }),
      newSceneItem({ kind: "text", text: "A whisper: trust no ferryman.", visibility: forBram, ...at(55) }),
    ],
  });
  const told = {
    capability: "view",
    disclosedAtIso: "",
    sessionUid: null,
    origin: "gm-access-grant",
  } as const;
  // Wader stands at index 0 and acts first, and one "Next turn" makes it Pilot's turn. The maximum
  // of 377 occurs nowhere else in this campaign, which makes it easy to search for in Cleo's data.
  const order = [
    fighter("Wader", { hp: { current: 5, max: 10, temp: 0 } }),
    fighter("Pilot", { side: "party", ownerPlayerId: "Bram", hp: { current: 12, max: 377, temp: 5 } }),
  ];
  const campaign = campaignOf([scene], {
    maps: [map],
    players: [playerOf("Bram", { primaryEntryUid: IVEN }), playerOf("Cleo")],
    ownedObjects: [{ objectUid: IVEN, ownerPlayerUid: "Bram", visibility: { grants: [] } }],
    disclosures: { entries: [{ ...told, audience: { kind: "party" }, objectUid: SPARK }] },
    runningEncounter: {
      encounter_uid: crypto.randomUUID(),
      round: 3,
      turnIndex: 0,
      order,
      delayed: [],
      log: [],
    },
  });
  // The picture and the sound are empty here because this map holds text. The test writes the real
  // bytes over them before it starts the app. The mage class leaves one choice open with Spark as
  // its one option, which Bram makes on his phone.
  return {
    ...filesOf(campaign),
    "images/gate.png": "",
    "sounds/hum.wav": "",
    "characters/iven.md": entry(
      "iven",
      "Iven Marl",
      `object_uid: ${IVEN}\nclasses: [{ id: first, class: "[[mage]]", level: 1 }]`,
      "He *owes* the harbourmaster a life.",
    ),
    "classes/mage.md": entry(
      "mage",
      "Mage",
      `class_levels: [{ features: [{ id: cantrip, type: choose_entries, count: 1, options: ["[[spark]]"] }] }]`,
    ),
    "spells/spark.md": entry("spark", "Spark", `object_uid: ${SPARK}`, "A light that fits in a palm."),
  };
}

/** The bodies of all answers, whoever sent them. */
function answersTo(page: Page) {
  // Each body is asked for as soon as its answer arrives, since a browser may no longer have it
  // after the page moves on. A body that cannot be read counts as empty, so that it does not spoil
  // the whole collection.
  const answers: { url: string; body: Promise<Buffer> }[] = [];
  // Only answers from here on are heard, so this must be called before the page goes anywhere.
  page.on("response", (answer) =>
    answers.push({ url: answer.url(), body: answer.body().catch(() => Buffer.of()) }),
  );
  return (pattern: RegExp) =>
    Promise.all(answers.filter(({ url }) => pattern.test(url)).map(({ body }) => body));
}

async function expectAccessible({ page }: Phone): Promise<void> {
  // Soft, so a fault is recorded and the test goes on. One run then reports the faults of every
  // page it reaches.
  expect.soft(await seriousFaultsOf(page)).toEqual([]);
}

test("two players and a Co-DM sit at a real Tavro’s table, each in a plain browser", async () => {
  await using standIns = await startStandIns();
  await standIns.use(companionStandIn);
  const service = await standIns.use(campaignStandIn);
  await using home = await worldOnDisk(eveningAtTheGate());
  await writeFile(join(home.world, "images/gate.png"), await readFile(PICTURE));
  await writeFile(join(home.world, "sounds/hum.wav"), humming());
  await using tavro = await launchTavro({ dataFolder: home.dataFolder, env: standIns.env });
  await using browser = await openPlainBrowser(standIns);
  const gm = tavro.page;
  const press = (name: string | RegExp) => gm.getByRole("button", { name, exact: true }).click();
  const tab = (name: string) => gm.getByRole("tab", { name }).click();
  await resizeWindow(gm, { width: 1440, height: 900 });
  await signInWindow(gm);
  await gm.evaluate(() => (location.hash = "/campaign"));
  await press("The Eleven Days");
  await press("Go live");
  await tab("Players");
  // Reads the link off the host's Players tab, which therefore has to be open.
  const linkTo = (route: string) => gm.getByText(`/#/${route}?session=`).first().innerText();

  const [bram, cleo, coDm] = await Promise.all([browser.phone(), browser.phone(), browser.phone()]);
  const answersToCleo = answersTo(cleo.page);
  const guests = [
    [bram, PEOPLE.bram, "play/scene"],
    // She was sent the wrong one.
    [cleo, PEOPLE.cleo, "codm/stage"],
    [coDm, PEOPLE.owner, "codm/stage"],
  ] as const;
  // The guests can sign in side by side. Admitting them goes one by one below, because the host
  // has a single form for it.
  await Promise.all(
    guests.map(async ([phone, person, route]) => {
      await phone.page.goto(await linkTo(route));
      await phone.signIn(person);
    }),
  );
  for (const [phone] of guests) {
    const accountUid = await phone.page.getByTestId(/-host-account-uid$/).innerText();
    // The Co-DM comes last in `guests`, so the form is switched to the other role after both
    // players have been admitted with the usual one.
    if (phone === coDm) {
      await expectAccessible(coDm);
      await press("Add somebody else…");
      await gm.getByRole("radio", { name: /Co-DM/ }).check();
    }
    await gm.getByLabel("Account id").fill(accountUid);
    await gm.keyboard.press("Enter");
    await press("Admit");
    // The wording depends on the role and on whether anything is on stage yet, so one of the three
    // is enough.
    await phone.sees(/At the table|Nothing has been put out|Running the table/);
  }

  // The host's own account opens a player's link here. It must be told whose table this is and not
  // be put in the queue.
  const own = await browser.phone();
  await own.page.goto(await linkTo("play/scene"));
  await own.signIn(PEOPLE.ada);
  await own.sees("This is your own table");
  // Without a chair, the players' pages lead to the Co-DM's.
  await coDm.page.evaluate(() => (location.hash = location.hash.replace("codm/stage", "play/scene")));

  await tab("Scene");
  await gm.getByRole("radio", { name: "Run" }).click();
  await press("Choose a Scene…");
  await gm.getByRole("menuitem", { name: /Toll at Sundry Gate/ }).click();
  await bram.sees("trust no ferryman");
  await cleo.sees("The toll-keeper will not come out.");
  await press("Play to the table");
  for (const phone of [bram, cleo]) {
    await phone.sees("Tap a square to ping it.");
    expect(await cellsOn(phone)).toEqual(["1,1", "2,0"]);
    // `naturalWidth` stays 0 until the picture has been loaded, so this waits for the image itself
    // and not just its element. The sound is checked likewise, by its clock moving.
    await phone.page.waitForFunction(
      () => document.querySelector<HTMLImageElement>(".map-tile")?.naturalWidth,
    );
    await phone.sees("Ambience is playing.");
    await phone.page.waitForFunction(() => document.querySelector("audio")!.currentTime > 0);
  }

  await dragPiece(bram, [1, 1], [2, 1]);
  await bram.sees("Moved. Your token is on the new square");
  // Each attempt makes Cleo's page read the table again, in place of waiting for its timer. Bram's
  // piece went from 1,1 to 2,1, and the other stayed.
  await expect.poll(() => cleo.look().then(() => cellsOn(cleo))).toEqual(["2,1", "2,0"]);
  // Cleo has no piece, and her page must not mark Bram's as hers.
  expect(await cleo.page.locator("[data-testid=player-token][data-mine=true]").count()).toBe(0);
  // The wait starts before the tap and is awaited after it, so that a ping which shows only
  // briefly is not missed.
  const pinged = bram.page.locator("[data-testid=player-ping][data-cell='0,1']").waitFor();
  // The map has eight columns and six rows, so the middle of cell 0,1 lies at 0.5/8 of the width
  // and 1.5/6 of the height.
  const { x, y } = await centreOf(cleo.page, 0, 1);
  await cleo.page.touchscreen.tap(x, y);
  await pinged;
  await expectAccessible(bram);

  await expectAccessible(coDm);
  await coDm.tab("Board");
  await coDm.press("Left");
  await coDm.sees("Column 2, row 1");
  await expectAccessible(coDm);
  await coDm.tab("Fight");
  await bram.tab("Fight");
  await bram.sees("Wader is acting");
  // The service gets the request, but its reply is lost, so the phone cannot tell whether the turn
  // moved. The fault is lifted before the second press, which must find that the turn has already
  // moved. Two moves would have passed both fighters and begun round 4, while Bram later still
  // sees round 3 with Pilot acting.
  const findAnswers = service.server.fault({ kind: "lose-answer", on: /^POST .*control/ });
  await coDm.press("Next turn →");
  await coDm.sees("Nobody knows whether that landed.");
  findAnswers();
  await coDm.press("Next turn →");
  await coDm.sees("this one changed nothing");
  await expectAccessible(coDm);

  await bram.tab("Notes");
  await bram.page.getByLabel("Your note").fill("I pocket the key.");
  await bram.press("Send to your GM");
  await bram.sees("Sent. Your GM decides");
  await expectAccessible(bram);
  await bram.tab("Character");
  await bram.page.getByRole("radio", { name: /Spark/ }).check();
  await expectAccessible(bram);
  await bram.press("Send to your GM");
  await bram.sees("Sent to your DM.");
  await bram.tab("What I know");
  await bram.sees("A light that fits in a palm.");
  await expectAccessible(bram);
  await bram.page.getByRole("link", { name: /Iven Marl/ }).tap();
  // The asterisks around "owes" in the file must have become emphasis, or this text would not
  // match.
  await bram.sees("He owes the harbourmaster a life.");
  await bram.tab("Fight");
  await bram.sees("Round 3 · tell the GM what Pilot does");
  await bram.sees("of 377 HP · +5 temp");
  // The last of these buttons belongs to Pilot, the second in the order, so Bram sees the
  // condition on his own fighter.
  await coDm.page.getByRole("button", { name: "+ Condition" }).last().tap();
  await coDm.page.getByLabel("Condition").fill("Slowed");
  await coDm.page.getByLabel("Its value").fill("2");
  await coDm.press("Add");
  await coDm.sees("The table has it.");
  await bram.sees("Slowed 2");
  await expectAccessible(bram);

  await tab("Players");
  await gm.getByText("I pocket the key.").waitFor();
  await gm.getByRole("button", { name: /^Save/ }).click();
  // The file had no link to Spark at first, so this text can come only from the choice that Bram
  // sent and the host saved.
  await expect.poll(() => home.read("characters/iven.md")).toContain("[[spark]]");

  await cleo.tab("Fight");
  await cleo.sees("Pilot is acting");
  let seenByCleo = "";
  for (const name of ["Scene", "What I know", "Fight", "Sessions", "Notes"]) {
    await cleo.tab(name);
    // Waits for the new tab's heading, as otherwise the content of the tab before could be
    // collected twice and this one missed.
    await cleo.page.getByRole("heading", { name, level: 1 }).waitFor();
    seenByCleo += await cleo.page.content();
  }
  // Covers what the service sent to her browser as well, since a page can receive a secret without
  // showing it.
  const sentToCleo = (await answersToCleo(/\/campaign\/session/)).join("\n");
  for (const text of [seenByCleo, sentToCleo]) {
    // Guards the next check, which would pass on an empty text too.
    expect(text).toContain("The toll-keeper will not come out.");
    // Looks for the whisper, Bram's character, his note and his hit points. The two forms of 377
    // cover the page's wording and raw data such as "max":377.
    expect(text).not.toMatch(/ferryman|Iven|harbourmaster|pocket the key|of 377|max\W+377|player:Bram/);
  }
  // Everything that she has loaded by now, the sign-in library too.
  const scripts = (await answersToCleo(/\.js$/)).map((script) => gzipSync(script).length);
  // Makes sure that scripts were caught at all before their size is judged. The limit is for their
  // sum in bytes after gzip, not for each one.
  expect(scripts.length).toBeGreaterThan(1);
  expect(scripts.reduce((sum, size) => sum + size)).toBeLessThan(250_000);

  await press(/^Live · closes/);
  await gm.getByRole("menuitem", { name: "End session…" }).click();
  await gm
    .getByRole("alertdialog")
    .or(gm.getByRole("dialog"))
    .getByRole("button", { name: "End session" })
    .click();
  for (const [phone] of guests) await phone.sees("The GM has ended this session.");
});

test("a new player keeps what was shown and typed through every trouble of an evening", async () => {
  await using standIns = await startStandIns();
  const { url } = await standIns.use(companionStandIn);
  const [service, account] = [await standIns.use(campaignStandIn), await standIns.use(accountStandIn)];
  // Plays the host straight against the service, with no app window, so the test decides when
  // anything changes.
  const table = await scriptedTable(service);
  await using browser = await openPlainBrowser(standIns);
  const phone = await browser.phone();
  const { page } = phone;
  const note = page.getByLabel("Your note");
  const reconnecting = page.getByTestId("player-phase-banner");

  // The first stylesheet request fails, once. The page must fetch it again by itself: the `flex`
  // awaited below comes about only when the styles have been applied.
  await page.route("**/*.css", (request) => request.abort(), { times: 1 });
  await page.goto(`${url}/#/timeline`);
  await phone.sees("Timeline is desktop-only");
  await page.waitForFunction(
    () => getComputedStyle(document.querySelector(".hvk-companion")!).display === "flex",
  );
  await page.getByRole("link", { name: "Return to Browser" }).tap();
  // The link is pasted with words in front of it, and the page has to pick it out.
  await page.getByLabel("Or paste the link here").fill(`Tonight! ${url}/#/play/scene?session=${table.uid}`);
  await expectAccessible(phone);
  await phone.press("Join game");
  const newcomer = { email: "dara@tavro.test", password: "a-long-way-to-the-gate" };
  await phone.press("I have no account yet");
  await page.getByLabel("Email", { exact: true }).fill(newcomer.email);
  await page.getByLabel("Password").fill(newcomer.password);
  await expectAccessible(phone);
  await phone.press("Make my account");
  await page.getByLabel("Code").waitFor();
  const firstCode = account.lastMail(newcomer.email).code;
  await phone.press("Send a new code");
  await phone.sees("A new code is on its way");
  // The new code must differ from the first, or the next step could pass with the old mail.
  expect(account.lastMail(newcomer.email).code).not.toBe(firstCode);
  // Puts a space after the third character, so 123456 would become "123 456". The field has to
  // take a code that is typed in groups.
  await page.getByLabel("Code").fill(account.lastMail(newcomer.email).code.replace(/^.../, "$& "));
  await phone.press("Confirm");
  await table.admit(await page.getByTestId("player-host-account-uid").innerText());
  await phone.sees("You are at the table. Nothing has been put out yet.");

  const tile = `tile-0-0-8-6-${"0".repeat(32)}`;
  // The files are uploaded before the publication that names them, so that the phone does not ask
  // for something that is not there yet.
  await table.upload(tile, "image/png", await readFile(PICTURE), "tile");
  await table.gm.syncTiles(table.uid, BRAMS_CHAIR, [tile]);
  await table.upload("gate", "image/png", await readFile(PICTURE));
  const picture = { projectionUid: "art", kind: "image", assetProjectionUid: "gate", placement: WHOLE_FRAME };
  const recaps = [{ session: 1, text: "You paid the toll **twice**." }];
  // The kinship is written on Una alone, with Odo as her parent. Odo's page has to work out the
  // other direction and list her as his child.
  const entries = [
    { projectionUid: "odo", fields: { name: "Odo Pell", trade: ["tolls", "eels"] }, body: "Keeps the gate." },
    { projectionUid: "una", fields: { name: "Una Pell" }, kin: [{ to: "odo", relation: "parent" }] },
  ];
  const onStage = { projectionUid: "map", kind: "map", mapProjectionUid: "gate", placement: WHOLE_FRAME };
  const scene = sceneSaying("Fog rolls in.", picture, onStage);
  await table.publish({ scene, map: BARE_MAP, payload: { recaps, entries } });
  await page.reload();
  await phone.sees("Fog rolls in.");
  // The state that the phone must keep. It is checked again with the line down and after a scene
  // that cannot be shown.
  const expectAllShown = async () => {
    for (const id of ["stage-art-image", "player-tile"]) await page.getByTestId(id).waitFor();
    await phone.sees("Fog rolls in.");
  };
  await expectAllShown();

  // The right half of the map is covered, and over a slow line its picture is still the old one.
  const holdTiles = service.server.fault({ kind: "stall", on: "GET /campaign/session/tiles" });
  // Three strips, each 4 wide and 2 high, start at rows 4, 2 and 0. Together they uncover columns
  // 0 to 3 in all six rows, the left half of the map.
  await table.publish({
    scene,
    map: { ...BARE_MAP, revealed: [4, 2, 0].map((y) => ({ x: 0, y, w: 4, h: 2 })) },
    payload: { recaps, entries },
  });
  const halvesInSight = () =>
    page.locator(".map-tile, .audience-board image").evaluateAll((pictures) =>
      pictures.map((picture) => {
        // `elementsFromPoint` skips elements that take no pointer events, so this is switched on
        // for the measurement.
        picture.style.pointerEvents = "auto";
        const { left, top, width, height } = picture.getBoundingClientRect();
        // Asks at a quarter and at three quarters of the width whether the picture is there.
        // Elements underneath others are listed too, so a cover laid on top would still give true.
        // The expected false on the right means that the picture itself is cut off.
        return [0.25, 0.75].map((share) =>
          document.elementsFromPoint(left + share * width, top + height / 2).includes(picture),
        );
      }),
    );
  await expect
    .poll(() => phone.look().then(halvesInSight))
    .toEqual([
      [true, false],
      [true, false],
    ]);
  holdTiles();
  await page.reload();

  await page.getByRole("link", { name: "Sessions, 1 new" }).tap();
  await phone.sees("You paid the toll twice.");
  await expectAccessible(phone);
  await page.getByRole("link", { name: "What I know, 2 new" }).tap();
  await page.getByRole("link", { name: /Odo Pell/ }).tap();
  await page.getByTestId("player-family-children").getByText("Una Pell").waitFor();
  await expectAccessible(phone);

  // The note arrives and its answer is lost; then the line goes altogether.
  await phone.tab("Notes");
  await note.fill("I bribe the guard.");
  const loseAnswer = service.server.fault({ kind: "lose-answer", on: "POST /campaign/session/contribution" });
  await phone.press("Send to your GM");
  await phone.sees("it does not know whether that arrived");
  loseAnswer();
  const dropLine = service.server.fault({ kind: "drop" });
  await phone.sees("Trying to reach the table…");
  await phone.tab("Scene");
  await expectAllShown();
  await expectAccessible(phone);
  dropLine();
  await phone.sees("At the table");
  // The note is still the same one after the phone has loaded the tab again.
  await page.reload();
  await phone.tab("Notes");
  await phone.press("Send to your GM");
  await phone.sees("Sent. Your GM decides");
  // The array must match in length as well: the note was sent twice, before and after the lost
  // answer, and may have arrived only once.
  expect(service.table().postbox).toMatchObject([{ body: "I bribe the guard." }]);
  await note.fill("And then I");

  await phone.tab("Scene");
  // The kind is one that the page does not know. It must then keep the last scene whole and not
  // show the readable half of the new one.
  await table.publish({ scene: sceneSaying("Half a Scene.", { ...picture, kind: "hologram" }) });
  await phone.sees("Trying to reach the table…");
  await expectAllShown();
  expect(await page.content()).not.toContain("Half a Scene.");

  // Imitates a phone being put away and taken out again. `configurable` lets the second call
  // redefine the property, and the event is needed because the page is not told otherwise.
  const setHidden = (value: boolean) =>
    page.evaluate((hidden) => {
      Object.defineProperty(document, "hidden", { value: hidden, configurable: true });
      document.dispatchEvent(new Event("visibilitychange"));
    }, value);
  await setHidden(true);
  await table.upload("film", "video/webm", await readFile(FILM), "video");
  const film = { ...picture, kind: "video", assetProjectionUid: "film", loop: true };
  await table.publish({ scene: sceneSaying("The gate opens.", film) });
  // Leaves 222 seconds, under four minutes, so that the page warns of the end and offers to ask
  // for more time.
  service.table().expiresAt = Date.now() + 222_000;
  await setHidden(false);
  await page.getByTestId("stage-frame").getByText("The gate opens.").waitFor();
  await reconnecting.waitFor({ state: "detached" });
  await page.locator("video[controls][src*='/campaign/media/']").waitFor();
  // This starts the film that the host controls, which has no controls on the phone. The film in
  // the scene has them, and the selectors tell the two apart by that.
  await table.gm.setPlayback(table.uid, {
    sessionMediaUid: "film",
    playing: true,
    positionMs: 0,
    loop: true,
    volume: 0,
  });
  await phone.look();
  await page.waitForFunction(
    () => document.querySelector<HTMLVideoElement>("video:not([controls])")?.currentTime,
  );
  await expectAccessible(phone);
  await phone.press("Ask to keep it open");
  await phone.sees("You asked your GM to keep it open.");
  await table.gm.extendSession(table.uid);
  await phone.sees("Your GM is keeping the table open.");

  // Ends her sign-in on the service's side, with the page still open. The half-written note from
  // before must outlast this, the new sign-in and a reload.
  standIns.accounts.endSessionsOf(standIns.accounts.byEmail(newcomer.email)!);
  await phone.sees("You are not signed in any more.");
  await phone.signIn(newcomer);
  await phone.tab("Notes");
  await page.reload();
  expect(await note.inputValue()).toBe("And then I");

  await table.gm.endSession(table.uid);
  await phone.sees("The GM has ended this session.");
  await phone.sees("And then I");
  await expectAccessible(phone);
  await phone.press("Sign out");
  await phone.sees("Sign in to join the table");
  // Signing out has to hold after a reload, so nothing may be left that would let her back in.
  await page.reload();
  await phone.sees("Sign in to join the table");
});

test("a player in the desktop window sits at somebody else’s table through the core", async () => {
  await using standIns = await startStandIns();
  const service = await standIns.use(campaignStandIn);
  const table = await scriptedTable(service);
  await table.admit(service.deviceOf(PEOPLE.bram).accountUid);
  // The generation returned here ties the piece declared next to this very publication.
  const generation = await table.publish({ scene: sceneSaying("Fog rolls in."), map: BARE_MAP });
  await table.gm.declareToken(table.uid, {
    generation,
    tokenProjectionUid: "iven",
    ownerAudienceKey: BRAMS_CHAIR,
  });
  // Players may move their pieces only once the host allows it, so this comes before the arrow key
  // below.
  await table.gm.setMovement(table.uid, true);
  await using home = await worldOnDisk({ "places/gate.md": entry("gate", "Gate", "") });
  await using tavro = await launchTavro({ dataFolder: home.dataFolder, env: standIns.env });
  const { page } = tavro;
  await signInWindow(page, PEOPLE.bram);
  await page.evaluate(() => (location.hash = "/play"));
  // The first link has a letter of another one in it, and the service does not say that there is no such table.
  for (const pasted of [IVEN, table.uid]) {
    await page.getByLabel("Or paste the link here").fill(pasted);
    await page.keyboard.press("Enter");
    if (pasted === IVEN) await page.getByText("Has your GM let you in already?").click();
  }

  // The piece is moved by keyboard here and has to end on 2,1 at the service's word, which
  // exercises the way through the core.
  await page.getByRole("img", { name: "Your piece" }).press("ArrowRight");
  await page.locator("[data-token=iven][data-cell='2,1']").waitFor();
  await page.getByRole("link", { name: "Notes" }).click();
  await page.getByLabel("Your note").fill("We take the ferry.");
  await page.getByRole("button", { name: "Add to the party’s ledger" }).click();
  await page.getByTestId("player-ledger").getByText("We take the ferry.").waitFor();
  // Exactly one contribution is expected, marked as a ledger entry and credited to his place at
  // the table.
  expect(service.table().postbox).toMatchObject([{ participantUid: "bram", kind: "ledger" }]);
});
