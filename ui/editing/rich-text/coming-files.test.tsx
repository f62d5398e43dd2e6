// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import type { Editor } from "@tiptap/core";
import { closeHistory } from "@tiptap/pm/history";
import { useState } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { useNotificationStore } from "../../services/notifications.ts";
import { resetWorldStores } from "../../store/world-reset.ts";
import { FAKE_WORLD, installFakeBridge } from "../../store/testing/fake-bridge.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { WikiLinkTextField } from "./wiki-link-text-field.tsx";

/** Lets the next file into the world, or refuses it. */
let land: (isRefused?: "refused") => Promise<void>;
/**
 * What the field last passed on, with `images` beside it. Both live outside of React so that a
 * test can read them between two steps.
 */
let text = "";
let images: readonly unknown[] = [];
/** What has come into the world. */
let bytes: string[];

beforeEach(async () => {
  const core = installFakeBridge({ entries: [] });
  await useWorldStore.getState().loadInto(FAKE_WORLD);
  // One entry for each import that waits, in the order in which they were asked for. `land` opens
  // the first.
  const gates: ((isRefused: boolean) => void)[] = [];
  let count = 0;
  bytes = [];
  core.answer("assetsImportIntent", () => async (asked) => {
    bytes.push(new TextDecoder().decode((asked as { bytes: Uint8Array }).bytes));
    const isRefused = await new Promise<boolean>((open) => void gates.push(open));
    if (isRefused) return { ok: false, status: "write-failed", error: "The disk is full" };
    const { frontmatter } = (asked as { entry: { frontmatter: object } }).entry;
    // Counted behind the gate: `picture-1` is the first to land, and a refusal uses up no number.
    const id = `picture-${++count}`;
    const relativePath = `images/${id}.png`;
    const saved = await core.bridge.saveEntryIntent({
      intent: "",
      subsystem: "",
      members: [
        {
          type: "asset",
          id,
          frontmatter: { ...frontmatter, id, file_path: relativePath },
          body: "",
          derivation: "authored",
        },
      ],
    });
    if (!saved.ok) return saved;
    const { byteHash: token, ...entry } = saved.results[0]!;
    return {
      ok: true,
      relativePath,
      bytesCopied: 1,
      sourceFilename: id,
      assetUid: id,
      entry: { ...entry, token },
    };
  });
  vi.stubGlobal(
    "Image",
    class {
      onload = () => {};
      set src(_address: string) {
        queueMicrotask(() => this.onload());
      }
    },
  );
  land = async (isRefused) => {
    // A rejected promise makes `waitFor` try again, so a test may call `land` before the import
    // has been asked for. It returns once the gate is open, not once the picture is in the text,
    // which is why the tests then wait for that themselves.
    await waitFor(() => (gates.length > 0 ? gates.shift()!(isRefused !== undefined) : Promise.reject()));
  };
});
afterEach(async () => {
  cleanup();
  await useWorldStore.getState().closeWorld();
  resetWorldStores();
  vi.unstubAllGlobals();
});

function Form({ stored }: { stored: string }) {
  const [value, setValue] = useState(stored);
  const hearText = (next: string) => setValue((text = next));
  const pictures = {
    // A getter, because a change to `images` renders nothing by itself: a plain property would
    // keep the list of the last render.
    get images() {
      return images;
    },
    onChange: (next: unknown[]) => void (images = next),
  };
  return <WikiLinkTextField label="Body" value={value} onChange={hearText} pictures={pictures} />;
}

function open(stored: string): Editor {
  text = stored;
  images = [];
  render(<Form stored={stored} />);
  const { editor } = screen.getByRole("textbox", { name: "Body" }) as HTMLElement & { editor: Editor };
  act(() => void editor.commands.focus("end"));
  return editor;
}

const type = (editor: Editor, words: string) =>
  act(() => editor.view.dispatch(editor.state.tr.insertText(words)));

function paste({ view }: Editor, html: string): void {
  const clipboardData = new DataTransfer();
  if (html === "") clipboardData.items.add(new File(["shot"], "image.png", { type: "image/png" }));
  else clipboardData.setData("text/html", html);
  fireEvent.paste(view.dom, { clipboardData });
}

const levelOf = (id: string) => useWorldStore.getState().getEntryById(id, "asset")?.entry["spoiler_level"];
const picture = (letter: string) => `<img src="data:image/png;base64,${btoa(letter)}">`;
/**
 * One picture is in the midst of a sentence and one at the end of a hidden paragraph, so that both
 * the place and the spoiler level of each can be told apart.
 */
const chapter = `<p>She sat with a ${picture("a")} pencil.</p><p style="display:none">Odo did it.${picture("b")}</p><p>The end</p>`;

test("pictures stand where the pasted text had them while one writes on, and one undo takes all of it away", async () => {
  const editor = open("Before. ");
  paste(editor, chapter);
  // As after half a second.
  editor.view.dispatch(closeHistory(editor.state.tr));
  type(editor, " of it");
  // No link is in the text while the pictures are on their way, and the spaces on both sides of
  // the first have become one.
  const words = "Before. She sat with a pencil.\n\n> [spoiler:hidden] Odo did it.\n\nThe end of it";
  expect(text).toBe(words);
  const whole = words
    .replace("pencil.", "pencil.\n\n[[picture-1]]")
    .replace("did it.", "did it.\n>\n> [[picture-2]]");
  await land();
  await land();
  await waitFor(() => expect(text).toBe(whole));
  expect(editor.state.selection.$from.parent.textContent).toBe("The end of it");
  expect(images).toMatchObject([{ spoiler_level: "public" }, { spoiler_level: "hidden" }]);
  expect([levelOf("picture-1"), levelOf("picture-2")]).toEqual(["public", "hidden"]);
  // Only the typed words go. The arrival was dispatched with `addToHistory` off and is no step of
  // its own, so the next undo takes the pasted text and both pictures together.
  act(() => void editor.commands.undo());
  expect(text).toBe(whole.replace(" of it", ""));
  act(() => void editor.commands.undo());
  expect([text, images]).toEqual(["Before. ", []]);
  act(() => void editor.commands.redo());
  expect([text, images.length]).toEqual([whole.replace(" of it", ""), 2]);
});

test("what is taken back before its pictures have come returns with them", async () => {
  const editor = open("Before.");
  // The async `act` lets the microtask run in which `exchangeLinks` asks for the files. Undone
  // sooner, the links would be gone before anything was asked for.
  await act(async () => paste(editor, chapter));
  act(() => void editor.commands.undo());
  expect(editor.getText()).toBe("Before.");
  await land();
  await land();
  await waitFor(() => expect(levelOf("picture-2")).toBe("hidden"));
  expect(text).toBe("Before.");
  // The link returns under its old slug, and `files` still holds the asset that landed meanwhile,
  // so nothing has to be imported again.
  act(() => void editor.commands.redo());
  await waitFor(() => expect(text).toMatch(/\[\[picture-1\]\][^]*\[\[picture-2\]\]/));
  expect(images).toMatchObject([{ spoiler_level: "public" }, { spoiler_level: "hidden" }]);
});

test("pictures that a word processor only names in its page come from its RTF, if all are there", async () => {
  const named = (letter: string) => `<p>${letter}</p><p><img src="file:///tmp/${letter}.png"></p>`;
  const clipboardData = new DataTransfer();
  clipboardData.setData("text/html", named("a") + named("b"));
  // The hex digits are broken by a line end and mix upper and lower case: 6f 6E gives `on`, 2f
  // gives `/`. The metafile between them is passed over, which leaves two pictures for the two
  // that the page names.
  clipboardData.setData("text/rtf", "{\\pict\\pngblip\n6f\n6E}{\\pict\\wmetafile8 00}{\\pict\\jpegblip 2f}");
  const editor = open("");
  fireEvent.paste(editor.view.dom, { clipboardData });
  await land();
  await land();
  await waitFor(() => expect(text).toBe("a\n\n[[picture-1]]\n\nb\n\n[[picture-2]]"));
  expect(bytes).toEqual(["on", "/"]);

  // Now the page names one picture while the RTF still holds two. The numbers do not match, so
  // none is taken and a notice says so.
  clipboardData.setData("text/html", named("a"));
  fireEvent.paste(editor.view.dom, { clipboardData });
  expect(useNotificationStore.getState().events[0]?.message).toContain("1 picture did not come");
});

test("a screenshot pasted into a hidden passage stays there when one goes on elsewhere", async () => {
  const editor = open("Open.\n\n> [spoiler:hidden] Below.");
  paste(editor, "");
  // 6 is the end of `Open.`, outside of the hidden passage. The level has to come from where the
  // link stands, not from the caret.
  act(() => void editor.commands.setTextSelection(6));
  await land();
  await waitFor(() => expect(text).toContain("[[picture-1]]"));
  type(editor, "!");
  expect(text).toBe("Open.!\n\n> [spoiler:hidden] Below.\n>\n> [[picture-1]]");
  expect(images).toMatchObject([{ spoiler_level: "hidden" }]);
  expect(levelOf("picture-1")).toBe("hidden");
});

test("a picture that cannot come leaves nothing in the text, and one undo still takes the paste away", async () => {
  const editor = open("Before. ");
  paste(editor, `<p>One.</p><p>${picture("a")}</p><p>Two.</p>`);
  await land("refused");
  // The stored text never held the picture, so the refusal shows only in what is drawn: the wait
  // is for the placeholder to go.
  await waitFor(() => expect(editor.view.dom.textContent).not.toContain("Adding…"));
  expect(text).toBe("Before. One.\n\nTwo.");
  act(() => void editor.commands.undo());
  expect(text).toBe("Before. ");
});

test("whoever leaves a text before its picture has come is told where that is", async () => {
  paste(open("Before."), "");
  // The view is destroyed but still in `waiting`, so the file that lands finds its link there.
  // Nothing is dispatched to such a view; a notice is pushed in its place.
  cleanup();
  await land();
  await waitFor(() =>
    expect(useNotificationStore.getState().events[0]?.message).toContain("among the world’s assets"),
  );
});
