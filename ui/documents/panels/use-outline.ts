import type { Editor } from "@tiptap/core";
import { useCallback, useEffect, useState } from "react";

import type { OutlineHeading } from "./outline-panel.tsx";

const HEADINGS =
  ".hvk-editor__text > :is(h1, h2, h3, h4, h5, h6), .hvk-entry-body .hvk-prose-h2, [data-script=scene_heading]";
/** A heading that has come this near to the top of the sheet is the one being read. */
const READING_LINE = 160;

const headingsIn = (sheet: HTMLElement | null) =>
  [...(sheet?.querySelectorAll<HTMLElement>(HEADINGS) ?? [])].filter(
    (heading) => heading.textContent.trim() !== "",
  );

/**
 * The headings as the sheet shows them, so that the outline has names where the text has links, and nothing that the
 * reader chose not to see. `text` is what the sheet was drawn from.
 */
export function useOutline(sheet: HTMLElement | null, editor: Editor | null, text: string) {
  const [headings, setHeadings] = useState<readonly OutlineHeading[]>([]);
  const [current, setCurrent] = useState(-1);

  useEffect(() => {
    if (!sheet) return undefined;
    let elements: HTMLElement[] = [];
    const follow = () => {
      const line = sheet.getBoundingClientRect().top + READING_LINE;
      const standing = elements.filter((heading) => heading.isConnected);
      // By halves: to say where it stands, a heading out of sight must first be laid out.
      let [first, end] = [0, standing.length];
      while (first < end) {
        const middle = (first + end) >> 1;
        if (standing[middle]!.getBoundingClientRect().top < line) first = middle + 1;
        else end = middle;
      }
      setCurrent(first === 0 ? -1 : elements.indexOf(standing[first - 1]!));
    };
    const frame = requestAnimationFrame(() => {
      elements = headingsIn(sheet);
      setHeadings(
        elements.map(({ tagName, textContent }, index) => ({
          level: Number(tagName.slice(1)) || 1,
          text: textContent.trim(),
          index,
        })),
      );
      follow();
    });
    sheet.addEventListener("scrollend", follow);
    return () => {
      cancelAnimationFrame(frame);
      sheet.removeEventListener("scrollend", follow);
    };
  }, [sheet, editor, text]);

  const onJump = useCallback(
    (index: number) => {
      const heading = headingsIn(sheet)[index];
      if (!heading) return;
      editor
        ?.chain()
        .setTextSelection(editor.view.posAtDOM(heading, 0))
        .focus(null, { scrollIntoView: false })
        .run();
      heading.scrollIntoView({ block: "start" });
    },
    [sheet, editor],
  );
  return { headings, current, onJump };
}
