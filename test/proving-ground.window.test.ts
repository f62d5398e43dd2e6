import { writeFile } from "node:fs/promises";
import { join } from "node:path";

import type { Page } from "playwright-core";
import { expect, test } from "vitest";

import { inviteCodeOf } from "../ui/campaign/proving-ground/table-invite.ts";
import { HOSTILE_MARKUP, OUTSIDE_ADDRESS } from "./hostile-answers.ts";
import { launchTavro } from "./launch-tavro.ts";
import { accountStandIn } from "./services/account.ts";
import { brokerStandIn } from "./services/broker.ts";
import { campaignStandIn } from "./services/campaign.ts";
import { PEOPLE } from "./services/frame/accounts.ts";
import { startStandIns } from "./services/frame/stand-ins.ts";
import { signInWindow } from "./signed-in.ts";
import { worldOnDisk } from "./world-on-disk.ts";

/**
 * `fields` goes into the front matter as it stands, so several fields are one string with a line
 * break between them, as for the gate plan.
 */
const entry = (id: string, name: string, fields: string, body = "") =>
  `---\nid: ${id}\nname: ${name}\n${fields}\n---\n${body}`;
/**
 * Exact, because a name otherwise matches as part of a longer one: "Join" would also find "Join a
 * table…", and a click on two matches throws.
 */
const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).click();
/**
 * The text may stand in several places, and waiting on a locator with more than one match throws,
 * hence `first()`.
 */
const sees = (page: Page, text: string) => page.getByText(text).first().waitFor();

/**
 * The pattern takes a button whose name begins with the whole word "Play", whatever follows it.
 */
async function enter(page: Page, person: { email: string; password: string }) {
  await signInWindow(page, person);
  await page.getByRole("button", { name: /^Play\b/ }).click();
  await page.getByRole("link", { name: "Proving Ground" }).click();
}

test("a play-test from its set-up to a guest at a live seat", async () => {
  await using standIns = await startStandIns();
  await standIns.use(accountStandIn);
  const broker = await standIns.use(brokerStandIn);
  const service = await standIns.use(campaignStandIn);
  // Each secret has a word of its own for the check after the guest's turn: `traitor` is a link to
  // a hidden entry, `cursed` a spoiler block, `bribes` a block for the DM, and `heron` the text of
  // a hidden rule. Only "Two coins" may reach the guest.
  await using home = await worldOnDisk({
    "rules/toll.md": entry(
      "toll",
      "The toll",
      "constraint: Two coins pass the gate.",
      "Paid to [[traitor]].\n\n> [spoiler:hidden] The coins are cursed.\n\n> [audience:dm] The guard takes bribes.\n",
    ),
    "rules/password.md": entry("password", "The password", "spoiler_level: hidden", "It is heron."),
    "characters/traitor.md": entry("traitor", "Osk the traitor", "spoiler_level: hidden"),
    "assets/gate.md": entry("gate", "Gate plan", "kind: image\nfile_path: assets/gate.png"),
  });
  // The same id and name as the host's rule but without its constraint, so the guest's own world
  // cannot be the source of "Two coins".
  await using abroad = await worldOnDisk({ "rules/toll.md": entry("toll", "The toll", "status: Enforced") });
  // Both windows start side by side; each promise is then awaited on its own line so that each
  // window gets its own disposal.
  const [started, startedAbroad] = [home, abroad].map(({ dataFolder }) =>
    launchTavro({ dataFolder, env: standIns.env }),
  );
  await using hosting = await started!;
  await using visiting = await startedAbroad!;
  const [host, guest] = [hosting.page, visiting.page];
  // The gate entry names a picture that does not exist yet. A clip of the running window gives a
  // real PNG for it, which must be written before the board picture is chosen.
  await writeFile(
    join(home.world, "assets/gate.png"),
    await host.screenshot({ clip: { x: 600, y: 60, width: 300, height: 150 } }),
  );
  await Promise.all([enter(host, PEOPLE.ada), enter(guest, PEOPLE.bram)]);
  // From then on a question whose button goes with its screen would hand the keyboard to the top of the screen.
  await host.locator("#main").press("Control+k");
  await host.getByTestId("command-palette").press("Escape");

  // The set-up.
  await host.getByLabel("Name of the table").fill("The toll at Sundry Gate");
  await press(host, "Next");
  await host.getByLabel("Name of seat 1").fill("Mira");
  await press(host, "Add a seat");
  await host.getByLabel("Name of seat 2").fill("Scout");
  await press(host, "Next");
  // The hidden rule is chosen too: the model must be given it on the host's own turn and must not
  // be given it on the guest's.
  for (const rule of ["The toll", "The password"]) await host.getByLabel(rule, { exact: true }).check();
  await press(host, "Next");
  await host.getByRole("textbox", { name: /Standing notes/ }).fill("It is night.");
  await press(host, "Next");
  await press(host, "Choose a board picture…");
  await host.getByRole("dialog").getByText("Gate plan").click();
  await press(host, "Mark a region");
  await host.getByLabel("Name of region 1").fill("Gatehouse");
  await press(host, "Add a token");
  await host.getByLabel("Name of token 1").fill("Mira");
  // With the whole page selected, and the wheel turned on the way.
  const piece = host.getByRole("button", { name: "Token Mira" });
  // A mouse press on selected content can start the browser's own drag of the selection, which
  // would take the place of moving the token.
  await piece.press("Control+A");
  await piece.hover();
  await host.mouse.down();
  const region = host.getByRole("button", { name: "Region Gatehouse", exact: true });
  const before = (await region.boundingBox())!;
  await host.mouse.wheel(0, 120);
  // The wheel takes effect a little later, so this waits until the region has really moved up
  // under the held token.
  await expect.poll(async () => (await region.boundingBox())!.y).toBeLessThan(before.y);
  // Boxes are measured from the window's edge, so the one taken before the scroll would now point
  // below the region.
  const { x, y, width, height } = (await region.boundingBox())!;
  await host.mouse.move(x + width / 2, y + height / 2, { steps: 3 });
  await host.mouse.up();
  await press(host, "Add a card");
  await host.getByLabel("Title of the card").fill("Rusty key");
  await press(host, "Begin play…");
  await press(host, "Begin play");

  // A refusal keeps the words; then a turn with dice, which stand when it must be taken again.
  broker.script(
    "proving-ground-turn",
    { refuse: "rate_limited" },
    "The lock is old.\n[[roll 2d6+1 | pick the lock]]",
    { refuse: "rate_limited" },
    "The gate swings open.",
  );
  // Focus has to arrive in Mira's box by itself, since the words below are typed at the keyboard
  // without a click. The comparison runs inside the page, where `document` exists.
  await expect
    .poll(() => host.getByLabel("Your turn, Mira").evaluate((box) => box === document.activeElement))
    .toBe(true);
  await host.keyboard.type("I pick the lock.");
  await host.keyboard.press("Control+Enter");
  await host.getByTestId("proving-turn-error").waitFor();
  // Nothing is typed again, so this works only if the refusal kept the words. The press uses up
  // two scripted answers: the one that asks for 2d6+1, and the refusal of the call after the roll.
  await press(host, "Take turn");
  await sees(host, "Tavro rolled 2d6");
  await host.getByTestId("proving-turn-error").waitFor();
  await press(host, "Take turn");
  await sees(host, "The gate swings open.");
  // With the `s` flag `.*` runs across line breaks, so the parts have to come in this order.
  // "Gatehouse" is there only if the drag ended inside the region.
  expect(broker.calls.at(-1)?.system).toMatch(
    /Two coins.*It is heron.*"Mira" \(a circle\) stands in "Gatehouse".*Rusty key/s,
  );

  // It is all there after a new start of the page.
  await press(host, "Leave table");
  await host.reload();
  await sees(host, "1 turn played");
  await press(host, "Return to table");
  await sees(host, "Tavro rolled 2d6 · turn 1");
  // One 2d6 makes two dice. Had the repeated turn rolled again, there would be more of them.
  expect(await host.getByRole("img", { name: /^Die showing [1-6]$/ }).count()).toBe(2);
  // Four calls were scripted and two of them refused, so the row and the ledger count the 2 that
  // were answered, although only one turn was played.
  expect(await host.getByRole("row", { name: /^Turns/ }).innerText()).toMatch(/^Turns\s+2\s/);
  expect((await home.read("_world/proving-ground-ledger.yaml")).match(/cost_usd: 0\.\d+/g)).toHaveLength(2);

  // A second Tavro takes over the Scout.
  await press(host, "Invite…");
  await press(host, "Go live");
  const code = await host.getByLabel("Live table code").innerText();
  await press(host, "Done");
  await press(guest, "Join a table…");
  // Typed in lower case, since a code must be accepted however its letters are written.
  await guest.getByLabel("Invite code").fill(code.toLowerCase());
  await guest.getByLabel("Your name at the table").fill("Scout");
  await press(guest, "Join");
  await sees(guest, "The gate swings open.");
  await guest.getByLabel("Your move, Scout").fill("I slip through.");
  // Its answer is lost, and then the line drops for both. Sent again, the move waits once.
  const findAnswer = service.server.fault({ kind: "lose-answer", on: /live\/action$/ });
  await press(guest, "Send to the host");
  await guest.getByRole("alert").getByText("cannot reach the live table service").waitFor();
  findAnswer();
  const mendLine = service.server.fault({ kind: "drop" });
  await sees(host, "cannot reach the live table service");
  mendLine();
  await press(guest, "Send to the host");
  await sees(guest, "Sent. The host will play it");
  await host.getByText("cannot reach the live table service").waitFor({ state: "detached" });
  // There is no `first()` here on purpose: a second match would throw, so this also shows that the
  // move sent twice waits only once.
  await host.getByText("Scout wants to act", { exact: true }).waitFor();
  broker.script("proving-ground-turn", "Nobody sees the Scout.");
  await press(host, "Play Scout’s turn");
  await sees(guest, "Nobody sees the Scout.");
  // Three ways by which a secret could get out: the prompt for the Scout's turn, every JSON body
  // the service received, and the guest's own screen.
  const reachedTheGuest = JSON.stringify([
    broker.calls.at(-1),
    service.server.received.map(({ json }) => json),
    await guest.getByTestId("proving-ground").innerText(),
  ]);
  // Shows that the rule did get across; without it the next check would also pass on text that
  // holds no rules at all.
  expect(reachedTheGuest).toContain("Two coins");
  expect(reachedTheGuest).not.toMatch(/heron|password|cursed|traitor|bribes/i);
  // The table closes although the first word of it never arrives.
  service.server.fault({ kind: "drop", on: "live/leave", times: 1 });
  await press(host, "Leave table");
  await press(guest, "Back to your tables");
  // Sitting at a live table must leave no session behind on the guest's side; only "Take a copy"
  // below is meant to make one.
  expect(await guest.evaluate(() => globalThis.devadidov?.provingGroundSessionList())).toEqual([]);

  // A stranger's invitation names an outside address wherever it can.
  const asked: string[] = [];
  // Attached before the first invitation is opened, as requests made earlier are not reported
  // afterwards.
  guest.on("request", (request) => asked.push(request.url()));
  const token = {
    id: "a",
    label: HOSTILE_MARKUP,
    shape: "square",
    colour: `url(${OUTSIDE_ADDRESS})`,
    x: 0.5,
    y: 0.5,
  } as const;
  // Two pictures the guest cannot show: an outside address leaves the table without a board, while
  // a plain file name is looked for in the guest's world and missed.
  for (const imageRef of [OUTSIDE_ADDRESS, "gate.png"]) {
    await press(guest, "Join a table…");
    await guest.getByLabel("Invite code").fill(
      inviteCodeOf({
        v: 1,
        title: "A gift",
        host: "Eve",
        seats: [{ name: "Eve", controller: "ai" }],
        rules: [
          { id: "toll", name: "The toll" },
          { id: "x", name: "Curfew" },
        ],
        standingNotes: HOSTILE_MARKUP,
        turnNumber: 1,
        transcript: [{ role: "assistant", content: HOSTILE_MARKUP }],
        summary: HOSTILE_MARKUP,
        board: { imageRef, tokens: [token] },
      }),
    );
    await press(guest, "Take a copy");
    await sees(
      guest,
      imageRef === OUTSIDE_ADDRESS ? "played in words alone" : "picture is not in this world",
    );
    await press(guest, "Leave table");
  }
  expect(asked.filter((address) => address.includes("outside.invalid"))).toEqual([]);
  expect(await guest.evaluate(() => "wasRun" in globalThis)).toBe(false);
});
