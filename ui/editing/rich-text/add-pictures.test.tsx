// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import type { Editor } from "@tiptap/core";
import { afterEach, expect, test, vi } from "vitest";

import { FAKE_WORLD, installFakeBridge } from "../../store/testing/fake-bridge.ts";
import { resetWorldStores } from "../../store/world-reset.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { blocksToMarkdown } from "./markdown-out.ts";
import { WikiLinkTextField } from "./wiki-link-text-field.tsx";

// The rendered field is removed before the world is closed and the stores are reset, so that no
// mounted component reacts to either.
afterEach(async () => {
  cleanup();
  await useWorldStore.getState().closeWorld();
  resetWorldStores();
});

test("a picture put into a hidden passage is hidden there and among the entry's pictures, until that is undone", async () => {
  installFakeBridge({
    entries: [{ type: "asset", fields: { id: "lair", name: "Lair", file_path: "images/lair.png" } }],
  });
  await useWorldStore.getState().loadInto(FAKE_WORLD);
  // The mock only records calls and `images` stays empty. Each call therefore shows the list as
  // worked out from an empty one, which is why undo is expected to report [] and redo the one
  // picture again.
  const pictures = { images: [], onChange: vi.fn<(images: unknown[]) => void>() };
  const text = "> [spoiler:revealed] Below.\n\nAbove.";
  render(<WikiLinkTextField label="Body" value={text} onChange={() => {}} pictures={pictures} />);
  const { editor } = screen.getByRole("textbox", { name: "Body" }) as HTMLElement & { editor: Editor };
  // Puts the caret inside "Below.", within the revealed passage. The Markdown expected further
  // down shows that the picture becomes a paragraph of its own behind that word, still in the
  // quote, and does not split it.
  act(() => void editor.commands.setTextSelection(5));
  fireEvent.click(screen.getByRole("button", { name: "Insert image" }));
  fireEvent.click(await screen.findByRole("button", { name: "Lair" }));
  fireEvent.click(screen.getByRole("button", { name: "Put it in" }));
  // The list is changed some time after the click, so the assertions wait for the first call.
  await vi.waitFor(() => expect(pictures.onChange).toHaveBeenCalled());
  expect(pictures.onChange.mock.lastCall![0]).toMatchObject([
    { path: "images/lair.png", spoiler_level: "revealed" },
  ]);
  expect(blocksToMarkdown(editor.state.doc.children)).toBe(
    "> [spoiler:revealed] Below.\n>\n> [[lair]]\n\nAbove.",
  );
  // What one writes next stands below the picture.
  expect(editor.state.selection.$from.parent.childCount).toBe(0);
  act(() => void editor.commands.undo());
  expect(pictures.onChange.mock.lastCall![0]).toEqual([]);
  act(() => void editor.commands.redo());
  expect(pictures.onChange.mock.lastCall![0]).toMatchObject([{ spoiler_level: "revealed" }]);
});
