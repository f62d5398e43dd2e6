// @vitest-environment happy-dom
import { act, fireEvent, screen, within } from "@testing-library/react";
import { writeFile } from "node:fs/promises";
import { expect, test } from "vitest";

import { wordFile } from "../../../test/language-samples.ts";
import { turnHistoryOn } from "../../../test/history-on.ts";
import { pageOnCore } from "../../../test/page-on-core.ts";
import { accountStandIn } from "../../../test/services/account.ts";
import { brokerStandIn } from "../../../test/services/broker.ts";
import { startStandIns } from "../../../test/services/frame/stand-ins.ts";
import { signIn } from "../../../test/signed-in.ts";
import { useNotificationStore } from "../../services/notifications.ts";
import type { SpoilerThreshold } from "../../store/rules/spoilers.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { useWorldStore } from "../../store/world-store.ts";

/**
 * The folder bears the name of the language's file, so the words of languages/wall.md lie in
 * languages/wall/vocabulary.
 */
const WORDS = "languages/wall/vocabulary";
const FILES = {
  "languages/wall.md": "---\nname: Wallspeech\ntranslator_enabled: true\n---\n",
  [`${WORDS}/karn.md`]: wordFile("karn", "stone"),
};

/**
 * findByRole waits for the element and fails if several match. The tests therefore need no pauses
 * between steps, but a name has to fit exactly one element.
 */
const press = async (name: string | RegExp, role = "button") =>
  fireEvent.click(await screen.findByRole(role, { name }));
/**
 * Sets the whole value in one change event, replacing what the field held. It does not imitate
 * single keystrokes.
 */
const type = async (label: string, value: string) =>
  fireEvent.change(await screen.findByLabelText(label), { target: { value } });
/**
 * Looks only inside the dialog, because the page behind it can have a button of the same name,
 * such as “Move to Bin”.
 */
const answer = async (name: string | RegExp) =>
  fireEvent.click(await within(await screen.findByRole("alertdialog")).findByRole("button", { name }));
/**
 * Reads the words in the order they stand on the page, so comparing with an array checks the order
 * too. The links in the table of languages also have the class language-word, and .word-line keeps
 * them out.
 */
const listed = () =>
  [...document.querySelectorAll(".word-line .language-word")].map((word) => word.textContent);

// The same steps run with and without history. Only the last check differs, and it takes its
// expected result from whether `prepare` was given.
test.each([
  ["an ordinary world", undefined],
  ["a world with history", turnHistoryOn],
])("in %s a word is made, changed, moved to the Bin and restored", async (_name, prepare) => {
  await using tavro = await pageOnCore({ files: FILES, route: "/entries/wall", ...(prepare && { prepare }) });
  // The entry leads to its words, whether it is read or written.
  const toWords = async () => (await screen.findByTestId("language-vocabulary-link")).getAttribute("href");
  // The link is a hash address. It is compared between reading and writing the entry, and its
  // first character is cut off below because tavro.go takes the bare route.
  const address = await toWords();
  fireEvent.click(screen.getByTestId("entry-mode-edit"));
  await screen.findByTestId("entry-mode-read");
  expect(await toWords()).toBe(address);
  await tavro.go(address!.slice(1));
  await press("New word");
  await type("Headword", "Þorn");
  await type("English", "spike");
  await press("Save");
  await screen.findByRole("button", { name: "Saved" });
  // [^]* also runs across line breaks, so the pattern checks the order of the fields: id first,
  // first_used in quotes somewhere after it, and the runes directly before object_uid. The
  // headword “Þorn” gives the file name “thorn” and the four runes ᚦᛟᚱᚾ.
  expect(await tavro.read(`${WORDS}/thorn.md`)).toMatch(
    /^---\nid: thorn\n[^]*first_used: ['"][^]*runic: ᚦᛟᚱᚾ\nobject_uid/,
  );

  // The editor is still open after the first save. This second save has to reach the word just
  // made, which it can only do if the editor has learned the new id.
  await type("English", "thorn");
  await press("Save");
  await screen.findByRole("button", { name: /Þorn.*thorn/ });
  await press("Move to Bin");
  await answer("Move to Bin");
  // The list catches up some time after the dialog is answered, so it is polled and not read once.
  await expect.poll(listed).toEqual(["karn"]);

  const [item] = await tavro.bridge.listTrash();
  expect(item).toMatchObject({ kind: "vocabulary-word", label: "Þorn" });
  // Restoring goes through the store and not through a button, so act is needed for React to take
  // in the change before the test goes on.
  await act(() => useWorldStore.getState().restoreTrashItem(item!.id, "world"));
  await expect.poll(listed).toEqual(["karn", "Þorn"]);
  // The history names the word “Thorn”, while the Bin kept the headword “Þorn”. The text must be
  // there in the world with history and absent in the other.
  const activity = JSON.stringify(await tavro.bridge.worldActivityHistory());
  expect(activity.includes("Word “Thorn”")).toBe(prepare !== undefined);
});

// A language can be copied from its entry and from the context menu in the browser. Both ways have
// to give the notice.
test("whoever copies a language reads that its words stay with it", async () => {
  await using tavro = await pageOnCore({ files: FILES, route: "/entries/wall" });
  fireEvent.click(screen.getByTestId("entry-mode-edit"));
  await press("Duplicate");
  await screen.findByText("The words of “Wallspeech” were not copied. Its copy begins without any.");
  expect(await tavro.read("languages/wall-2.md")).toContain("Wallspeech (copy)");

  // Clears the notice of the first copy. Otherwise the last search could find that one and pass
  // without a second notice.
  useNotificationStore.setState({ events: [], current: null });
  await tavro.go("/browser");
  fireEvent.contextMenu(await screen.findByText("Wallspeech"));
  await press("Copy as new entry", "menuitem");
  fireEvent.click(await screen.findByTestId("new-entry-confirm"));
  await screen.findByText(/^The words of “Wallspeech” were not copied/);
});

test("a save replaces neither an existing word nor a change on the disk, and what was typed stays", async () => {
  await using tavro = await pageOnCore({ files: FILES, route: "/vocabulary/wall" });
  await press("New word");
  await type("Headword", "Kárn");
  await type("English", "flint");
  // The file name is typed by hand so that the new word surely meets the existing karn.md,
  // although its headword is spelt differently.
  await type("File name", "karn");
  await press("Save");
  await screen.findByText(/already exists/);
  // Any name will do here, since the pattern fits every button that has one. It also means that
  // this dialog may hold only one such button.
  await answer(/./);
  // Opening another word with unsaved changes asks first. “Keep editing” has to leave “flint” in
  // the field, and “Discard” below lets the other word open.
  await press(/karn.*stone/);
  await answer("Keep editing");
  expect(screen.getByLabelText("English")).toHaveProperty("value", "flint");

  await press(/karn.*stone/);
  await answer("Discard");
  await screen.findByDisplayValue("stone");
  await type("English", "pebble");
  // A string pattern replaces only the first match, so the extra field lands right after the
  // opening line of the front matter and the closing one is untouched.
  const theirs = wordFile("karn", "rock").replace("---\n", "---\nfrom_the_future: 1\n");
  // Written straight to the disk while the editor still holds the version it loaded. The save that
  // follows must notice the difference and leave the file exactly as it is here.
  await writeFile(`${tavro.world}/${WORDS}/karn.md`, theirs);
  await press("Save");
  await screen.findByText(/This word was changed elsewhere/);
  expect(await tavro.read(`${WORDS}/karn.md`)).toBe(theirs);
  await screen.findByDisplayValue("pebble");
  await press("Discard changes");
  await screen.findByDisplayValue("rock");

  await type("English", "pebble");
  // The disk changes once more after “rock” was loaded, this time in the name of the extra field,
  // so the next save meets a conflict again.
  await writeFile(`${tavro.world}/${WORDS}/karn.md`, theirs.replace("future", "past"));
  await press("Save");
  await press("Keep mine");
  await press("Save");
  // After “Keep mine” and a second save, the file must hold both the typed meaning and the field
  // that was added on the disk. The two halves of the pattern accept them in either order.
  await expect
    .poll(() => tavro.read(`${WORDS}/karn.md`))
    .toMatch(/from_the_past: 1[^]*pebble|pebble[^]*from_the_past: 1/);
});

test("the search crosses languages, but not into one that the spoiler filter hides", async () => {
  // Covers two ways for a word to be out of reach: “under” is a language with a spoiler level, and
  // “binned” has a word folder but no language file at all.
  const files = {
    ...FILES,
    "languages/under.md": "---\nname: Undertongue\nspoiler_level: hidden\n---\n",
    "languages/under/vocabulary/grul.md": wordFile("grul", "stone"),
    "languages/binned/vocabulary/orphan.md": wordFile("orphan", "stone"),
  };
  await using tavro = await pageOnCore({ files, route: "/vocabulary" });
  // Changes only the threshold and copies the rest of the view settings, so nothing else can
  // account for a different result.
  const showUpTo = (spoilerThreshold: SpoilerThreshold) =>
    act(async () =>
      useSettingsStore.setState(({ view }) => ({
        view: { ...view, spoilerThreshold },
      })),
    );
  await showUpTo("all");
  await type("Search every language", "stone");
  await expect.poll(listed).toEqual(["grul", "karn"]);
  await showUpTo("public");
  // Lowering the threshold also empties the search, so it has to be typed again before the second
  // check.
  expect(screen.getByLabelText("Search every language")).toHaveProperty("value", "");
  await type("Search every language", "stone");
  await expect.poll(listed).toEqual(["karn"]);
  await press(/karn/);
  await screen.findByTestId("word-editor");
  // Goes to the word by its address, past the list that no longer offers it. The language page has
  // to turn it away as well.
  await tavro.go("/vocabulary/under?word=grul");
  await screen.findByText("This language is not here");
});

test("a batch of pronunciations goes on past a word that fails, and only that one is tried again", async () => {
  await using standIns = await startStandIns();
  await standIns.use(accountStandIn);
  const broker = await standIns.use(brokerStandIn);
  const files = {
    ...FILES,
    [`${WORDS}/said.md`]: wordFile("said", "x", "pronunciation: SED\n"),
    [`${WORDS}/tesha.md`]: wordFile("tesha", "x"),
    [`${WORDS}/vel.md`]: wordFile("vel", "x"),
  };
  await using tavro = await pageOnCore({
    files,
    route: "/vocabulary/wall",
    env: standIns.env,
    prepare: signIn,
  });
  // The answers are used in the order of the requests: karn gets a pronunciation and tesha gets
  // text that holds none. The batch must still go on to vel.
  broker.script("translate-pronunciation", '{"pronunciation": "KARN"}', "No idea.");
  await screen.findByText("4 words");
  await press("More for Wallspeech");
  await press("Add pronunciations…", "menuitem");
  await answer("Add pronunciations");
  // The language has four words, but “said” already has a pronunciation and is left out of the
  // three. Karn and vel succeed, and tesha fails.
  await screen.findByText("2 of 3 words got a pronunciation.");
  await press("Try it again");
  await screen.findByText("1 of 1 word got a pronunciation.");
  // Four requests in all: three from the first batch and one from the retry, which asks for tesha
  // alone.
  expect(broker.calls.map(({ messages }) => messages[0]?.content).join(" ")).toBe(
    "Word: karn. Word: tesha. Word: vel. Word: tesha.",
  );
  expect(await tavro.read(`${WORDS}/tesha.md`)).toContain("pronunciation: TE-sha");
});
