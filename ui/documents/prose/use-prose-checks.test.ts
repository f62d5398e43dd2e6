// @vitest-environment happy-dom
import { act, renderHook } from "@testing-library/react";
import { Editor } from "@tiptap/core";
import { expect, onTestFinished, test, vi } from "vitest";

import { MarkdownSession } from "../../editing/rich-text/markdown-session.ts";
import { useProseChecks } from "./use-prose-checks.ts";

test("half a link is no lapse while it is being typed", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const editor = new Editor(new MarkdownSession("", {}).editorOptions);
  onTestFinished(() => editor.destroy());
  const { result, unmount } = renderHook(() => useProseChecks(editor));
  onTestFinished(unmount);
  // Types, then lets a second pass on the fake clock, which covers both the pause and the steps of
  // the check that follows it.
  const messagesAfter = async (typed: string) => {
    act(() => void editor.commands.insertContent(typed));
    await act(() => vi.advanceTimersByTimeAsync(1000));
    return result.current.findings.map(({ message }) => message);
  };
  // The open brackets would count as unbalanced, but the caret still stands in the link, so no
  // check runs.
  expect(await messagesAfter("Nobody on [[long")).toEqual([]);
  act(() => void editor.commands.splitBlock());
  // With the caret in a new paragraph, the same brackets are plain text and get reported.
  expect(await messagesAfter("They")).toEqual(["This paragraph opens a square bracket it never closes."]);
});
