import { useEffect, useId, useState } from "react";
import { useDictation } from "../../widgets/field-frame.ts";
import { Field, fieldAttributes, type FieldWords } from "../../widgets/field.tsx";
import { FormatTools } from "./format-tools.tsx";
import { InsertPicturesBar } from "./insert-pictures-bar.tsx";
import { appendSpoken } from "./insert-spoken.ts";
import { StubCreateDialog } from "./stub-create-dialog.tsx";
import { WikiLinkEditor, type WikiLinkEditorHandle } from "./wiki-link-editor.tsx";
import { followName, type WikiLinkAttributes } from "./wiki-link-node.ts";

export interface WikiLinkTextFieldProps extends FieldWords {
  /** Markdown; empty text when there is none. */
  value: string;
  onChange: (markdown: string) => void;
  rows?: number | undefined;
  placeholder?: string | undefined;
  voice?: boolean | undefined;
  /** The entry that is being edited. */
  entryId?: string | undefined;
  /** With the entry's own pictures, pictures can be put into the text. */
  pictures?: { images: readonly unknown[]; onChange: (images: unknown[]) => void } | undefined;
  readOnly?: boolean | undefined;
  "data-testid"?: string | undefined;
}

/**
 * A long text of an entry, with links that complete as one types. The main text, which can hold pictures, has its tools
 * in sight; they also float at the selection.
 */
export function WikiLinkTextField(props: WikiLinkTextFieldProps) {
  const { label, optional, hint, warning, error, help, fieldKey, wide = true, ...others } = props;
  const { value, onChange, rows = 4, voice = true, entryId, pictures, readOnly, ...control } = others;
  const id = useId();
  const [editor, setEditor] = useState<WikiLinkEditorHandle | null>(null);
  const dictate = useDictation();
  const [stub, setStub] = useState<WikiLinkAttributes | null>(null);
  const words = { label, optional, hint, warning, error, help, fieldKey, wide };

  // A label leads to its control by itself only when that is a native one.
  useEffect(() => {
    const caption = document.querySelector(`label[for="${id}"]`);
    const focus = () => editor?.focus();
    caption?.addEventListener("click", focus);
    return () => caption?.removeEventListener("click", focus);
  }, [id, editor]);

  const tools = !readOnly && (
    <>
      {pictures && editor && <FormatTools editor={editor.editor} />}
      {pictures && <InsertPicturesBar editor={editor} entryId={entryId} />}
      {voice &&
        editor &&
        dictate?.({
          value: "",
          onChange: (words) => appendSpoken(editor.editor, words),
          label: `Dictate “${label}”`,
        })}
    </>
  );
  return (
    <Field {...words} htmlFor={id} tools={tools}>
      <WikiLinkEditor
        {...control}
        {...fieldAttributes(id, words)}
        ref={setEditor}
        ariaLabel={label}
        value={value}
        onChange={onChange}
        entryId={entryId}
        readOnly={readOnly}
        minHeight={`${Math.round(Math.max(5, rows * 1.4) * 10) / 10}rem`}
        onCreateStub={(slug, display) => setStub({ slug, display })}
        pictures={pictures && (() => ({ images: pictures.images, onImagesChange: pictures.onChange }))}
      />
      {stub && (
        <StubCreateDialog
          initialName={stub.display ?? stub.slug}
          pinnedSlug={stub.slug}
          onDismiss={() => setStub(null)}
          onCreated={(id) => {
            setStub(null);
            followName(editor?.editor, id);
          }}
        />
      )}
    </Field>
  );
}
