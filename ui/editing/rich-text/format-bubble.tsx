import type { Editor } from "@tiptap/core";
import { BubbleMenu } from "@tiptap/react/menus";
import { memo, useEffect } from "react";
import { FormatTools } from "./format-tools.tsx";

const MENU = "formatBubble";
const PLACE = {
  strategy: "fixed",
  placement: "top",
  offset: 8,
  flip: true,
  shift: { padding: 8 },
} as const;
const onPage = () => document.body;

/** The tools float at the selection. Drawn once: the text around it changes at every key press. */
export const FormatBubble = memo(function FormatBubble({ editor }: { editor: Editor }) {
  useEffect(() => {
    // A press on a tool makes the menu ignore the next loss of focus, such as to a dialog that then opens.
    const hide = ({ event }: { event: FocusEvent }) => {
      const isOwn =
        event.relatedTarget instanceof Element && event.relatedTarget.closest(".hvk-editor__bubble");
      if (!isOwn) editor.view.dispatch(editor.state.tr.setMeta(MENU, "hide"));
    };
    editor.on("blur", hide);
    return () => void editor.off("blur", hide);
  }, [editor]);
  return (
    <BubbleMenu
      editor={editor}
      pluginKey={MENU}
      className="hvk-menu hvk-editor__bubble"
      appendTo={onPage}
      updateDelay={100}
      options={PLACE}
    >
      <FormatTools editor={editor} />
    </BubbleMenu>
  );
});
