import { expect, test } from "vitest";

import { HOSTILE_MARKUP } from "./hostile-answers.ts";
import { launchTavro } from "./launch-tavro.ts";
import { accountStandIn } from "./services/account.ts";
import { brokerStandIn } from "./services/broker.ts";
import { startStandIns } from "./services/frame/stand-ins.ts";
import { signInWindow } from "./signed-in.ts";
import { worldOnDisk } from "./world-on-disk.ts";

test("an answer streams in and outlives a restart; a review's finding shows on its entry and can be ignored", async () => {
  await using standIns = await startStandIns();
  await standIns.use(accountStandIn);
  const broker = await standIns.use(brokerStandIn);
  await using home = await worldOnDisk({
    "characters/hesper.md":
      "---\nname: Hesper Sallow\nborn: 1001\n---\nShe was 12 in the year of the Long Ebb.",
  });
  const options = { dataFolder: home.dataFolder, env: standIns.env };

  {
    await using tavro = await launchTavro(options);
    const { page } = tavro;
    // The listener is in place before the question is asked, so anything that the answer's markup
    // made the page fetch would be in this list.
    const fetched: string[] = [];
    page.on("request", (request) => fetched.push(request.url()));
    await page.getByRole("link", { name: "Ask Tavro" }).waitFor();
    await signInWindow(page);
    await page.getByRole("link", { name: "Ask Tavro" }).click();

    // Does nothing until the script reaches its pause and puts the promise's `resolve` here.
    let goOn = () => {};
    broker.script("assistant", async function* written() {
      // This piece breaks off inside a JSON string, so the page must draw the link from an answer
      // that cannot be parsed yet.
      yield '{"answer": "That is [[hesper|the bell-keeper]], who ';
      await new Promise<void>((resolve) => (goOn = resolve));
      // `slice(1)` drops the opening quote, because the string is open already; the closing quote
      // stays and ends it. For the markup `a"b` the piece would end in `a\"b"}`.
      yield `counts the tides. ${JSON.stringify(HOSTILE_MARKUP).slice(1)}}`;
    });
    await page.getByLabel("Your question").fill("Who is Hesper?");
    await page.keyboard.press("Enter");
    await page
      .getByTestId("halvek-streaming-answer")
      .getByRole("link", { name: "the bell-keeper" })
      .waitFor();
    goOn();
    await page.getByTestId("halvek-source-hesper").waitFor();
    expect(await page.evaluate(() => "wasRun" in globalThis)).toBe(false);
    expect(fetched.filter((address) => address.includes("outside"))).toEqual([]);
  }

  await using tavro = await launchTavro(options);
  const { page } = tavro;
  await page.getByRole("link", { name: "Ask Tavro" }).click();
  await page.getByTestId("halvek-route").waitFor();
  const railButton = page.getByRole("button", { name: "Conversations", exact: true });
  // `isVisible` answers at once and does not wait, so the route must have been drawn before it is
  // asked. Where the button is not shown, the list needs no opening.
  if (await railButton.isVisible()) await railButton.click();
  await page.getByRole("button", { name: "Who is Hesper?", exact: true }).click();
  await page.getByRole("link", { name: "the bell-keeper" }).click();
  await page.getByRole("heading", { name: "Hesper Sallow" }).waitFor();

  await page.getByRole("button", { name: "Tavro AI" }).click();
  await page.getByRole("menuitem", { name: "Check in Highscribe" }).click();
  await page.getByRole("button", { name: "Read 1 entry" }).click();
  const finding = page.getByTestId("highscribe-finding");
  await finding.getByText("She was 12 in the year of the Long Ebb.").waitFor();
  await finding.getByRole("link", { name: "Hesper Sallow" }).click();
  const issues = page.getByTestId("canon-issues");
  await issues.getByText("A number that nothing else bears out").waitFor();
  await issues.getByRole("button", { name: "Ignore", exact: true }).click();
  await issues.getByText("1 ignored").waitFor();
  // The choice is kept in the world's own folder. Its key joins the kind of check, the entry and
  // the start of the sentence. The entry has no `id` field, so `hesper` matches its file name and
  // not "Hesper Sallow".
  expect(await home.read("_config/lore-review-ignores.yaml")).toContain(
    "frontmatter-body::hesper::She was 12",
  );
});
