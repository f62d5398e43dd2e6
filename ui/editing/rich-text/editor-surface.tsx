import type { Editor } from "@tiptap/core";
import { useLayoutEffect, useRef, type CSSProperties } from "react";

interface EditorSurfaceProps {
  editor: Editor;
  className?: string;
  style?: CSSProperties;
}

/**
 * Where the editor's text stands. The library's own element also serves pieces of text that React draws, of which there
 * are none here, and builds all of the text a second time for them.
 */
export function EditorSurface({ editor, ...attributes }: EditorSurfaceProps) {
  const surface = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    surface.current?.append(editor.view.dom);
    // The view remembers the document that it stood in.
    editor.view.updateRoot();
  }, [editor]);
  return <div ref={surface} {...attributes} />;
}
