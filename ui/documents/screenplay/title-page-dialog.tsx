/*
 * Edits the title page of a screenplay in a form, one text area for each known key. What is typed
 * is held as changes beside the fields read at opening, and reaches the controller's body only
 * when the form is confirmed.
 */
import { useState } from "react";

import type { EntryEditController } from "../../editing/form/edit-controller.ts";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { keepingUntouched } from "./kept-script.ts";
import { parseScript } from "./read-script.ts";
import { TITLE_PAGE_KEYS, titlePageFields, titleValue } from "./title-page.ts";
import { setTitlePageFields } from "./write-script.ts";

export function TitlePageDialog({
  controller,
  onClose,
}: {
  controller: EntryEditController;
  onClose: () => void;
}) {
  const [fields] = useState(() => titlePageFields(parseScript(controller.body).titlePage));
  // Holds touched keys only. A cleared field stays here as an empty string, which "??" does not
  // replace with the old value.
  const [changes, setChanges] = useState<ReadonlyMap<string, string>>(new Map());
  const examples: Readonly<Record<string, string>> = { Title: controller.draft.name, Credit: "Written by" };
  const apply = () => {
    const { body } = controller;
    // The body is read at this moment, not at opening. Setting fields rewrites the whole script,
    // so keepingUntouched restores the blocks that did not change, and with no changes the body is
    // left alone.
    if (changes.size > 0) controller.setBody(keepingUntouched(body)(setTitlePageFields(body, changes)));
    onClose();
  };
  return (
    <FormDialog
      title="Title page"
      text="It is kept at the top of the screenplay’s file, and printed before the first page."
      actLabel="Set the title page"
      busyLabel="Setting it…"
      onAct={apply}
      onDismiss={onClose}
      wide
      testId="title-page"
    >
      <div className="hvk-fields desk-title-fields">
        {TITLE_PAGE_KEYS.map((key) => (
          <TextAreaField
            key={key}
            label={key}
            optional
            wide={key === "Title"}
            rows={1}
            placeholder={examples[key]}
            value={changes.get(key) ?? titleValue(fields, key)}
            onChange={(text) => setChanges(new Map(changes).set(key, text))}
          />
        ))}
      </div>
    </FormDialog>
  );
}
