/*
 * Draws a toolbar whose buttons change the selected text of the editor. Each button comes from one
 * row of `TOOLS`, which pairs a command with an optional test of whether its form applies already.
 * A hook runs these tests against the editor's current state and returns booleans in the order of
 * `TOOLS`, so a button finds its own by index. A click then runs the command on the same editor.
 */
import { memo } from "react";
import type { Editor } from "@tiptap/core";
import { useEditorState } from "@tiptap/react";
import { keysText } from "../../services/shortcuts-keys.ts";
import { IconButton } from "../../widgets/icon-button.tsx";
import type { IconName } from "../../widgets/icon.tsx";
import { isHiddenPassageAround } from "./hidden-passages.ts";
import { linkSelection } from "./wiki-link-suggestion.ts";

interface Tool {
  /**
   * Also the React key of the button, so no two tools may share an icon.
   */
  icon: IconName;
  label: string;
  shortcut?: string;
  /**
   * Without it the button gets no pressed state at all, rather than one that is false.
   */
  isOn?: (editor: Editor) => boolean;
  run: (editor: Editor) => void;
}

const TOOLS: readonly Tool[] = [
  {
    icon: "bold",
    label: "Bold",
    shortcut: keysText("B"),
    isOn: (editor) => editor.isActive("bold"),
    run: (editor) => editor.chain().focus().toggleBold().run(),
  },
  {
    icon: "italic",
    label: "Italic",
    shortcut: keysText("I"),
    isOn: (editor) => editor.isActive("italic"),
    run: (editor) => editor.chain().focus().toggleItalic().run(),
  },
  {
    icon: "heading",
    label: "Heading",
    isOn: (editor) => editor.isActive("heading"),
    // The test names no level, so a heading of level 3 becomes a paragraph too, not a heading of
    // level 2.
    run: (editor) => {
      if (editor.isActive("heading")) editor.chain().focus().setParagraph().run();
      else editor.chain().focus().setHeading({ level: 2 }).run();
    },
  },
  {
    icon: "quote",
    label: "Quote",
    isOn: (editor) => editor.isActive("blockquote"),
    run: (editor) => editor.chain().focus().toggleBlockquote().run(),
  },
  {
    icon: "list",
    label: "List",
    isOn: (editor) => editor.isActive("bulletList"),
    run: (editor) => editor.chain().focus().toggleBulletList().run(),
  },
  {
    icon: "link",
    label: "Link an entry",
    shortcut: "[[",
    run: linkSelection,
  },
  {
    icon: "eye-off",
    label: "Hide the passage from players",
    isOn: (editor) => isHiddenPassageAround(editor.state),
    // Asks the state at the moment of the click, not the boolean that was last drawn.
    run: (editor) => {
      if (isHiddenPassageAround(editor.state)) editor.chain().focus().showPassage().run();
      else editor.chain().focus().hidePassage().run();
    },
  },
];

/** The buttons that give words their form. Those that apply to the selection look pressed. */
export const FormatTools = memo(function FormatTools({ editor }: { editor: Editor }) {
  const on = useEditorState({
    editor,
    // The array is new each time, but the hook compares contents, so the toolbar is drawn again
    // only when a boolean flips.
    selector: ({ editor: current }) => TOOLS.map((tool) => tool.isOn?.(current) ?? false),
  });
  return (
    <div className="hvk-editor__tools" role="toolbar" aria-label="Form of the text">
      {TOOLS.map(({ icon, label, shortcut, isOn, run }, index) => (
        <IconButton
          key={icon}
          small
          icon={icon}
          label={label}
          shortcut={shortcut}
          pressed={isOn && on[index]}
          // The selection is lost when the button takes the focus.
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => run(editor)}
        />
      ))}
    </div>
  );
});
