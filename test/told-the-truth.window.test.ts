/** One evening in which things are hidden, disguised, whispered and lost. After each, everybody reads what is so. */
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";

import { expect, test } from "vitest";

import { atCentre } from "../ui/campaign/board/board-marks.tsx";
import { newScene, newSceneItem } from "../ui/campaign/store/scene-pieces.ts";
import { cellsOn, dragPiece, openPlainBrowser, type Phone } from "./companion-browser.ts";
import { campaignOf, filesOf, mapOf, playerOf, tokenAt } from "./hosted-campaign.ts";
import { launchTavro, resizeWindow } from "./launch-tavro.ts";
import { campaignStandIn } from "./services/campaign.ts";
import { companionStandIn } from "./services/companion.ts";
import { PEOPLE } from "./services/frame/accounts.ts";
import { startStandIns } from "./services/frame/stand-ins.ts";
import { signInWindow } from "./signed-in.ts";
import { worldOnDisk } from "./world-on-disk.ts";

/**
 * These ids tie the files to the campaign: each stands as object_uid in an entry's front matter,
 * and again where the campaign refers to that entry.
 */
const IVEN = "3b241101-e2bb-4255-8caf-4136c566a962";
const CORVIN = "7c9e6679-7425-40de-944b-e07fc1f90ae7";
/**
 * For what has to travel from one screen through the service to another, which can take longer
 * than the default wait of a poll.
 */
const PATIENT = { timeout: 20_000 };

const character = (id: string, name: string, uid: string, body: string) =>
  `---\nid: ${id}\nname: ${name}\nobject_uid: ${uid}\n---\n${body}`;

/**
 * Builds the world as a record of paths and contents: the campaign's own files, the map picture
 * and the two characters. The names, lines and ids in it are what the test later looks for, or
 * makes sure is absent.
 */
function evening() {
  const map = mapOf("images/gate.png", 64, {
    tokens: [
      tokenAt(1, 1, { name: "Iven", side: "party", ownerPlayerId: "Bram" }),
      tokenAt(0, 0, { name: "Corvin Vale", entryRef: CORVIN }),
    ],
  });
  const rung = { label: "", lines: ["He poles without a sound."], includesEntryProse: false };
  // Only Bram is granted this, so the text item that carries it is the whisper, and Cleo must
  // never be sent it.
  const toBram = { audience: { kind: "player", playerUid: "Bram" }, capability: "view" } as const;
  // Stacks the items in one column. With a height of 28, those at 2, 34 and 66 end at 30, 62 and
  // 94 and do not overlap.
  const at = (yPct: number) => ({ placement: { xPct: 3, yPct, widthPct: 45, heightPct: 28 } });
  // The title gives away a name and a plot. It is for the game master alone, and the last check of
  // the test looks for "drowns" in what Cleo was sent.
  const scene = newScene({
    title: "Corvin drowns them",
    status: "ready",
    mapMode: true,
    items: [
      newSceneItem({ kind: "map", mapRef: map.map_uid, initiallyShown: true }),
      newSceneItem({
        kind: "entry",
        entryRef: CORVIN,
        ladder: { rungs: [{ ...rung, shownName: "A hooded ferryman" }] },
        andKnow: true,
        ...at(2),
      }),
      newSceneItem({ kind: "text", text: "Trust no ferryman.", visibility: { grants: [toBram] }, ...at(34) }),
      newSceneItem({ kind: "text", text: "The bell rings.", ...at(66) }),
    ],
  });
  // Bram owns Iven without any grant, so what he reads of him follows from ownership. Cleo has no
  // character.
  const campaign = campaignOf([scene], {
    maps: [map],
    players: [playerOf("Bram", { primaryEntryUid: IVEN }), playerOf("Cleo")],
    ownedObjects: [{ objectUid: IVEN, ownerPlayerUid: "Bram", visibility: { grants: [] } }],
  });
  // Two kinds of secret: the owner may read the hidden spoiler, but not the passage for the game
  // master.
  const secrets = "> [spoiler:hidden] He sold the bell.\n\n> [audience:dm] He dies tonight.";
  return {
    ...filesOf(campaign),
    "images/gate.png": "",
    "characters/iven.md": character("iven", "Iven Marl", IVEN, `[[corvin]] raised him.\n\n${secrets}`),
    "characters/corvin.md": character("corvin", "Corvin Vale", CORVIN, "He keeps the ferry."),
  };
}

test("fog, a disguise, a whisper and a lost line: everybody is told what is so", async () => {
  // What is declared with "await using" is closed in reverse order, so the phones and the window
  // go before the services they talk to.
  await using standIns = await startStandIns();
  await standIns.use(companionStandIn);
  const service = await standIns.use(campaignStandIn);
  await using home = await worldOnDisk(evening());
  // The picture is binary, so it is copied over its file once the world is on disk, and before the
  // window opens that world.
  await writeFile(join(home.world, "images/gate.png"), await readFile("resources/brand/icon.png"));
  await using tavro = await launchTavro({ dataFolder: home.dataFolder, env: standIns.env });
  await using browser = await openPlainBrowser(standIns);
  const gm = tavro.page;
  const press = (name: string | RegExp) => gm.getByRole("button", { name, exact: true }).click();
  const tab = (name: string) => gm.getByRole("tab", { name }).click();
  const reads = (text: string | RegExp) => gm.getByText(text).first().waitFor();
  await resizeWindow(gm, { width: 1440, height: 900 });
  await signInWindow(gm);
  await gm.evaluate(() => (location.hash = "/campaign"));
  await press("The Eleven Days");
  await press("Go live");
  await tab("Players");
  const link = await gm.getByText("/#/play/scene?session=").first().innerText();
  // The phones sign in side by side. Promise.all keeps the order of the list, so the names fit
  // whoever finishes first.
  const [bram, cleo] = await Promise.all(
    [PEOPLE.bram, PEOPLE.cleo].map(async (person) => {
      const phone = await browser.phone();
      await phone.page.goto(link);
      await phone.signIn(person);
      return phone;
    }),
  );
  // One after the other, because both account ids go through the same field.
  for (const person of [PEOPLE.bram, PEOPLE.cleo]) {
    await gm.getByLabel("Account id").fill(service.deviceOf(person).accountUid);
    await gm.keyboard.press("Enter");
    await press("Admit");
  }
  await reads("All 2 players are seated");

  // His own character: all of its text but what is marked for the game master, and the master is told so.
  await reads("It is theirs: they read its text at every spoiler level, except passages marked for you");
  await bram!.tab("What I know");
  await bram!.page.getByRole("link", { name: /Iven Marl/ }).tap();
  // The link to Corvin turns into "Someone", as Bram does not know him yet.
  await bram!.sees("Someone raised him.");
  await bram!.sees("He sold the bell.");
  // Looks at the whole markup, so a secret that is merely out of sight would fail too.
  expect(await bram!.page.content()).not.toMatch(/dies tonight|Corvin/);
  await bram!.tab("Scene");

  await tab("Scene");
  await gm.getByRole("radio", { name: "Run" }).click();
  await press("Put it on the table");
  // The cells come in the order of the tokens in evening(): Iven first, then Corvin.
  const pieces = (phone: Phone) => phone.look().then(() => cellsOn(phone));
  await expect.poll(() => pieces(bram!), PATIENT).toEqual(["1,1", "0,0"]);

  // Bram walks into the dark, and the room behind him closes.
  await dragPiece(bram!, [1, 1], [5, 4]);
  await bram!.sees("Moved. Your token is on the new square");
  await expect.poll(() => pieces(cleo!), PATIENT).toEqual(["5,4", "0,0"]);
  const board = gm.getByRole("application");
  // Each call starts with Home and Page Up, so the keys that follow count from the same place,
  // wherever the last call ended.
  const onBoard = async (tool: string, ...keys: string[]) => {
    await press(tool);
    for (const key of ["Home", "PageUp", ...keys, "Enter"]) await board.press(key);
  };
  await onBoard("Cover", "ArrowRight", "ArrowDown");
  await expect.poll(() => pieces(cleo!), PATIENT).toEqual([]);
  // The dark takes Corvin from Bram as well, but his own piece stays in his sight.
  await expect.poll(() => pieces(bram!), PATIENT).toEqual(["5,4"]);
  // An answer that is lost on the way: the piece has moved, and he is told that nobody knows.
  const find = service.server.fault({ kind: "lose-answer", on: /^POST .*token-move/ });
  await dragPiece(bram!, [5, 4], [6, 4]);
  await bram!.sees("it does not know whether that move was made");
  find();
  await expect.poll(() => pieces(bram!), PATIENT).toEqual(["6,4"]);
  // The same words are awaited again further down, so this notice has to be gone first, or it
  // would pass for the next one.
  await bram!.page.getByTestId("player-move-notice").waitFor({ state: "detached" });
  // A line that is cut moves no piece, also not on the game master's board, which goes on asking.
  const whereBramStands = board.locator(`[data-side=party][transform="${atCentre({ cx: 6, cy: 4 })}"]`);
  // The master's board must have caught up before the line is cut, or it could not show the piece
  // at 6,4 afterwards.
  await whereBramStands.waitFor();
  const connect = service.server.fault({ kind: "drop" });
  const looks = () => service.server.received.filter(({ path }) => path.endsWith("/snapshot")).length;
  const looksBefore = looks();
  // A move that never left the phone: once the line is back, the map says where the piece stands.
  await dragPiece(bram!, [6, 4], [7, 4]);
  await bram!.sees("it does not know whether that move was made");
  await bram!.sees("Trying to reach the table…");
  // More than one above the earlier count means at least two new requests: the asking went on
  // after the line was cut.
  await expect.poll(looks, PATIENT).toBeGreaterThan(looksBefore + 1);
  expect(await whereBramStands.count()).toBe(1);
  connect();
  await bram!.page.getByTestId("player-move-notice").waitFor({ state: "detached" });
  expect(await pieces(bram!)).toEqual(["6,4"]);
  await onBoard("Uncover", "ArrowRight", "ArrowDown");
  await onBoard("Uncover", "Shift+ArrowRight", "ArrowRight", "Shift+ArrowDown");
  for (const phone of [bram!, cleo!]) await expect.poll(() => pieces(phone), PATIENT).toEqual(["6,4", "0,0"]);

  // A whisper.
  const piece = (name: string) => gm.getByRole("listitem").filter({ hasText: name });
  // These buttons all have the same name, and only the description tells which item one belongs
  // to.
  const show = (name: string) =>
    gm.getByRole("button", { name: "Put it on the stage", description: name }).click();
  await piece("Trust no ferryman.").getByText("Only Bram may see this.").waitFor();
  const told = bram!.page.getByRole("status").filter({ hasText: "Your GM shows" });
  // Read before the whisper is shown, since the announcement counts as made only if this text
  // changes.
  const before = await told.textContent();
  await show("Trust no ferryman.");
  await bram!.sees("Trust no ferryman.");
  expect(await told.textContent()).not.toBe(before);

  // A line that only hangs.
  const answer = service.server.fault({ kind: "stall" });
  await show("The bell rings.");
  await reads("Your table does not answer. Still trying…");
  await reads("Reconnecting…");
  answer();
  await reads("On the table now");
  // The press made during the silence is not lost: the line arrives without a second one.
  for (const phone of [bram!, cleo!]) await phone.sees("The bell rings.");
  // Reads the share that the service holds for Cleo in the current generation, not what her screen
  // shows, so anything sent but not displayed is found as well.
  const sentToCleo = () =>
    JSON.stringify(
      service
        .table()
        .generations.get(service.table().current ?? 0)
        ?.shares.get("player:Cleo"),
    );
  expect(sentToCleo()).not.toMatch(/Trust no ferryman|Corvin|Iven/);

  // A disguise, which the game master is told that this press undoes.
  await piece("Corvin Vale").getByText("they learn that “A hooded ferryman” is Corvin Vale").waitFor();
  // His row needs fewer words now, but the next one stays under the pointer.
  const next = async () => Math.round((await piece("The bell rings.").boundingBox())!.y);
  const under = await next();
  await show("Corvin Vale");
  // The stage keeps the disguise, while the entry itself, under its own text, is what she now
  // knows.
  await cleo!.sees("A hooded ferryman");
  expect(await next()).toBe(under);
  await cleo!.tab("What I know");
  await cleo!.sees("He keeps the ferry.");
  // They know him now, so there is nothing left to warn of.
  await piece("Corvin Vale").getByRole("button", { name: "Take it off the stage" }).click();
  await piece("Corvin Vale").getByRole("button", { name: "Put it on the stage" }).waitFor();
  expect(await piece("Corvin Vale").innerText()).not.toContain("disguise");

  // The recap that they are sent does not say what the game master calls the Scene.
  await tab("Sessions");
  await press("Start from the journal");
  // Typed into whatever has the focus, so the button before it has to leave the focus in the
  // recap.
  await gm.keyboard.type(" They crossed.");
  await press("Share with the players");
  await cleo!.tab("Sessions");
  // [^]* also runs over line breaks, so the journal's line and the typed one may stand in
  // different paragraphs.
  await cleo!.sees(/Put a Scene on the table\.[^]* They crossed\./);
  expect(sentToCleo()).not.toContain("drowns");
});
