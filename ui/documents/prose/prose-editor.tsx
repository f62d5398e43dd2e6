/*
 * Ties the rich-text editor to the edit controller in both directions: what is typed goes out
 * through `setBody`, and changes of the controller's state come back through `receive` on the
 * editor's handle. The handle is kept in state, so that the subscription starts once the editor is
 * there, and is also passed on through `ref`. A link that asks for a new entry opens a dialog, and
 * the id of the created entry is handed to `followName`.
 */
import { memo, useEffect, useImperativeHandle, useRef, useState, type KeyboardEvent, type Ref } from "react";

import { listOrNone } from "../../../common/unknown-values.ts";
import { useEditController, useIsReadOnly } from "../../editing/form/use-edit-controller.ts";
import type { PictureList } from "../../editing/rich-text/add-pictures.ts";
import { StubCreateDialog } from "../../editing/rich-text/stub-create-dialog.tsx";
import { WikiLinkEditor, type WikiLinkEditorHandle } from "../../editing/rich-text/wiki-link-editor.tsx";
import { followName, type WikiLinkAttributes } from "../../editing/rich-text/wiki-link-node.ts";
import type { WritingCheck } from "../../editing/rich-text/writing-check-decorations.ts";
import type { EntryEditController } from "../../editing/form/edit-controller.ts";
import { isScreenplay } from "../books.ts";

function picturesOf(controller: EntryEditController): PictureList {
  return {
    images: listOrNone(controller.draft["images"]),
    // An emptied list is stored as undefined and not as `[]`, so taking away the last picture
    // leaves no empty list in the draft.
    onImagesChange: (images) => controller.patch("images", images.length > 0 ? images : undefined),
  };
}

interface ProseEditorProps {
  checks: readonly WritingCheck[];
  ref: Ref<WikiLinkEditorHandle>;
}

/** The text of the document on the desk. A key press draws nothing anew, not even this. */
export const ProseEditor = memo(function ProseEditor({ checks, ref }: ProseEditorProps) {
  const controller = useEditController();
  // Keeps the body of the first draw, so `value` stays the same while the text changes. Later
  // bodies reach the editor through `receive` alone.
  const [opened] = useState(controller.body);
  const [handle, setHandle] = useState<WikiLinkEditorHandle | null>(null);
  useImperativeHandle(ref, () => handle!, [handle]);
  useEffect(() => {
    // The body may have changed between the first draw and this effect, so the current one is
    // handed over before listening for more.
    handle?.receive(controller.body);
    return controller.state.subscribe(({ body, draft }) => {
      // A document that turns into a screenplay must not be read as markdown on the way.
      if (!isScreenplay({ entry: draft })) handle?.receive(body);
    });
  }, [controller, handle]);
  const [stub, setStub] = useState<WikiLinkAttributes | null>(null);
  // The selection at which Tab was last held back. It is a ref because nothing drawn depends on
  // it.
  const stayedAt = useRef<object>(undefined);
  /**
   * Many begin a paragraph with Tab. The page indents it anyway, and their next words must not go to a button. Whoever
   * presses it again wants to go on.
   */
  const stayInText = (event: KeyboardEvent) => {
    const selection = handle?.editor?.state.selection;
    const isIndent = event.key === "Tab" && !event.shiftKey && selection?.$from.parentOffset === 0;
    // A key press in the dialog bubbles up to here as well, so only one on the editor's own
    // element counts.
    if (!isIndent || !selection.empty || event.target !== handle?.editor?.view.dom) return;
    // Compared as objects: a second Tab with nothing done in between meets the same selection and
    // moves the focus on. Typing or moving the caret makes a new selection, and Tab is held back
    // once more.
    if (selection !== stayedAt.current) event.preventDefault();
    stayedAt.current = selection;
  };
  return (
    <div className="hvk-manuscript" onKeyDown={stayInText}>
      <WikiLinkEditor
        ref={setHandle}
        value={opened}
        onChange={(text) => controller.setBody(text)}
        ariaLabel="Text of the document"
        placeholder="Begin here. Type [[ to link an entry."
        minHeight="40vh"
        entryId={controller.id}
        checks={checks}
        readOnly={useIsReadOnly(controller)}
        inSteps
        onCreateStub={(slug, display) => setStub({ slug, display })}
        pictures={() => picturesOf(controller)}
        data-testid="desk-prose"
      />
      {stub && (
        <StubCreateDialog
          initialName={stub.display ?? stub.slug}
          pinnedSlug={stub.slug}
          onDismiss={() => setStub(null)}
          onCreated={(id) => {
            setStub(null);
            followName(handle?.editor, id);
          }}
        />
      )}
    </div>
  );
});
