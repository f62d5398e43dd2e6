/* The page of a pack with 2,000 entries. */
import { benchWorld, report, timeOf } from "../kit.mjs";
import { framesWhile, inBarePage, inTavro, timeToScreen } from "../window.mjs";
import { newManifest } from "../../../ui/studio/shared/archetypes.ts";

/**
 * Creates a pack that holds every entry of a new world, then opens its page, selects everything
 * and types in its search field. Typing the same words in a lone input gives the floor for the
 * frames. The steps depend on their order: the pack must exist before its page is opened, and the
 * search runs while all entries are still selected.
 */
const { root, entries } = await benchWorld(2000);
const members = entries.map(({ type, id }) => ({ type, id }));
const choices = {
  name: "Large",
  description: "",
  version: "1.0.0",
  audience: "Everyone",
  archetype: "starter",
  systems: [],
};
/**
 * The allowlist comes after the spread and so replaces the one from `newManifest`, if there is
 * any. The set leaves each type in it once.
 */
const manifest = {
  ...newManifest("large", choices, []),
  entry_type_allowlist: [...new Set(members.map(({ type }) => type))],
};

/**
 * Eleven keys, 60 ms apart, so frames are gathered for well over half a second.
 */
const type = (page, box) => framesWhile(page, () => box.pressSequentially("an old name", { delay: 60 }));

const floor = await inBarePage("<input>", (page) => type(page, page.locator("input")));
await inTavro(
  root,
  async (page) => {
    // The callback runs in the page and sees nothing of this module, so manifest and members
    // travel as its argument.
    await page.evaluate(
      async ([pack, refs]) => {
        await devadidov.packRegistryCreate(
          { pack_id: "large", pack_archetype: "starter", world_id: "pack/large" },
          pack,
        );
        await devadidov.packRegistrySetMembership("large", refs);
      },
      [manifest, members],
    );
    const reading = await timeOf(() => page.evaluate(() => devadidov.packRegistryList()), 3);
    const opening = await timeToScreen(page, "#/owner/content/large", "[data-testid=cs-contents]");
    const selecting = await framesWhile(page, async () => {
      await page.getByRole("checkbox", { name: "Select all" }).check();
      // The frames are counted until this text shows. It has to match the size of the world made
      // above.
      await page.getByText("2,000 entries selected").waitFor();
    });
    const typing = await type(page, page.getByPlaceholder("Search the pack"));

    report("Opening the pack", { value: opening, floor: reading, floorIs: "reading the list of packs" });
    const floorIs = "an empty page";
    report("A frame while searching it", { value: typing.median, floor: floor.median, floorIs, target: 1.1 });
    report("  the slowest of twenty", {
      value: typing.slowest5Percent,
      floor: floor.slowest5Percent,
      floorIs,
    });
    report("A slow frame while all are selected", {
      value: selecting.slowest5Percent,
      floor: floor.slowest5Percent,
      floorIs,
    });
  },
  { env: { HALVEK_OWNER_GATE_STUB: "owner" } },
);
