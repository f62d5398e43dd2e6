import { expect, test } from "vitest";

import { compareWithJournal } from "../core/history/journal/revision-catch-up.ts";
import { turnHistoryOnIn } from "./history-on.ts";
import { launchTavro } from "./launch-tavro.ts";
import { startStandIns } from "./services/frame/stand-ins.ts";
import { FERRY, sampleStoreStandIn } from "./services/store-samples.ts";
import { signInWindow } from "./signed-in.ts";
import { worldOnDisk } from "./world-on-disk.ts";

test.each(["an ordinary world", "a world with history"])(
  "in %s a pack is downloaded over a bad line, installed, edited and updated, then rolled back and uninstalled offline",
  async (kind) => {
    await using standIns = await startStandIns();
    const store = await standIns.use(sampleStoreStandIn);
    await using home = await worldOnDisk({ "places/mill.md": "---\nid: mill\nname: Mill\n---\n" });
    // The uid doubles as the mark of a world with history. Where it is null, the journal check at
    // the end compares null with null.
    const worldUid = kind === "a world with history" ? await turnHistoryOnIn(home.world) : null;
    await using tavro = await launchTavro({ ...home, env: standIns.env });
    const { page } = tavro;
    const go = (route: string) => page.evaluate((next) => void (location.hash = next), route);
    // Without `exact`, "Uninstall" would match "Uninstall…" as well, since names are otherwise
    // matched by part.
    const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
    // A file that cannot be read counts as null, so that a missing entry can stand in a list
    // beside the texts of others.
    const file = (id: string) => home.read(`characters/${id}.md`).catch(() => null);
    await signInWindow(page);

    await go("/marketplace");
    const card = page.getByTestId(`marketplace-pack-${FERRY}`);
    // The promise of `decode` rejects for a picture that cannot be drawn, so a broken cover fails
    // here.
    await card.locator("img").evaluate((cover: HTMLImageElement) => cover.decode());
    await card.click();

    store.server.fault({ kind: "stall-after", bytes: 6000, on: "/download", times: 1 });
    await press("⤓ Download");
    // Some bytes must have come before the line is cut, or there would be nothing to resume.
    await page.locator('[role="progressbar"]:not([aria-valuenow="0"])').waitFor();
    store.server.http.closeAllConnections();
    await press("Try again");
    await page.getByTestId("pack-contents").getByText("Character").waitFor();
    const downloads = store.server.received.filter(({ path }) => path.endsWith("/download"));
    // The first request asks for the whole pack, the second goes on at byte 6000, so what had come
    // before the cut is not fetched twice.
    expect(downloads.map(({ headers }) => headers.range)).toEqual([undefined, "bytes=6000-"]);
    await press("Install into current world");
    await page.getByText("The pack is in this world now.").waitFor();

    await page.getByRole("link", { name: "Show its entries" }).click();
    await page.locator('[data-key="character|brother-pell"]').press("Delete");
    await press("Move to Bin");
    await page.locator('[data-key="character|oda-wick"]').click();
    await page.getByTestId("pack-chip").click();
    await page.getByTestId("pack-chip-facts").getByText("Fernhollow Games").waitFor();
    await page.keyboard.press("Escape");
    await page.getByTestId("entry-mode-edit").click();
    await page.getByRole("textbox", { name: "Body" }).click();
    await page.keyboard.press("Control+End");
    await page.keyboard.type(" She hums.");
    await page.keyboard.press("Control+s");
    await page.getByText("Saved ✓").waitFor();
    const edited = await file("oda-wick");
    expect(edited).toContain("She hums.");

    await store.releaseUpdate();
    await go("/marketplace?tab=library");
    await press("⤓ Download update");
    await press("Review update…");
    const review = page.getByTestId("pack-update-review");
    expect(await review.getByTestId("pack-update-apply").isDisabled()).toBe(true);
    await review.getByRole("radiogroup", { name: "Oda Wick" }).getByText("Keep mine").click();
    await press("Update to v1.1.0");
    await page.getByTestId("pack-update-result").waitFor();
    // The edited entry is as it was to the letter, and the update did not bring back the deleted
    // one.
    expect([await file("oda-wick"), await file("brother-pell")]).toEqual([edited, null]);
    expect(await file("wren")).toContain("Bails the ferry");

    store.server.fault({ kind: "drop" });
    await page.reload();
    await page.getByText("Tavro could not reach the Marketplace.").waitFor();
    await press("Roll back to v1.0.0…");
    // A locator is looked up at each use, so `review` finds the questions of the rollback just as
    // it found those of the update.
    await review.getByRole("radiogroup", { name: "Oda Wick" }).getByText("Keep mine").click();
    await review.getByRole("radiogroup", { name: "Brother Pell" }).getByText("Leave deleted").click();
    await press("Roll back to v1.0.0");
    await page.getByText("v1.0.0 installed · v1.1.0 available").waitFor();
    expect([await file("oda-wick"), await file("wren"), await file("brother-pell")]).toEqual([
      edited,
      null,
      null,
    ]);

    const stairs = await home.read("places/tallow-stairs.md");
    await press("Uninstall…");
    await page.getByTestId("pack-uninstall").getByText("Oda Wick").waitFor();
    await press("Uninstall");
    await page.getByTestId("pack-uninstall-result").waitFor();
    // Read directly and not through `file`, which would hide why the reading failed.
    await expect(home.read("places/tallow-stairs.md")).rejects.toThrow("ENOENT");
    await page.getByTestId("pack-uninstall-result").getByRole("link", { name: "Open the Bin" }).click();
    await press("Restore Uninstalled pack: The Lantern Ferry");
    await page.getByRole("button", { name: "Restore Uninstalled pack" }).waitFor({ state: "detached" });
    await go("/browser");
    await page
      .locator('[data-key="place|tallow-stairs"] img')
      .evaluate((face: HTMLImageElement) => face.decode());
    expect([await file("oda-wick"), await home.read("places/tallow-stairs.md")]).toEqual([edited, stairs]);
    const journal = worldUid && (await compareWithJournal(home.world, worldUid)).status;
    expect(journal).toBe(worldUid && "in-sync");
  },
);
