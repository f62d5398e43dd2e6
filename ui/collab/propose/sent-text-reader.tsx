/*
 * Lets the writer unfold the text of a sent change and compares it, field by field, with what was
 * there before. The text is requested through the bridge when the button is pressed, not when the
 * card appears, and is requested again at each opening. The objects and files that come back go
 * through the inbox's change reader, which supplies the labels and fields for the tables.
 */
import { useState } from "react";

import type { SentText } from "../../../common/collab/submission.ts";
import { useAccountStore } from "../../account/account-store.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { Button } from "../../widgets/button.tsx";
import { ValueCells } from "../inbox/change-field-table.tsx";
import { useChangeReader } from "../inbox/shown-changes.ts";

/** What its author wrote: until this copy of the world has it too, they may have it nowhere else. */
export function SentTextReader({ changesetUid }: { changesetUid: string }) {
  /** Null where this computer has it no more. */
  const [text, setText] = useState<SentText | null>();
  const [isOpen, setOpen] = useState(false);
  // Decides just the wording when there is no text: a missing session calls for signing in,
  // otherwise the text is reported as no longer kept.
  const isSignedOut = useAccountStore(({ session }) => ["signed-out", "revoked"].includes(session.status));
  async function open(): Promise<void> {
    // A failed read is logged and resolves to undefined, because the catch handler returns
    // nothing. It then becomes null below and looks the same as a missing text.
    const read = await bridge()
      .readSentText(changesetUid)
      .catch((error: unknown) => console.warn("[propose-change] readSentText failed:", error));
    setText(read ?? null);
    // Opened after the read has finished; opening earlier would show the note about missing text
    // while the answer is still on its way.
    setOpen(true);
  }
  return (
    <>
      <div className="hvk-actions">
        <Button size="small" onClick={() => (isOpen ? setOpen(false) : void open())}>
          {isOpen ? "Hide what you wrote" : "Read what you wrote"}
        </Button>
      </div>
      {isOpen &&
        (text ? (
          <Entries text={text} />
        ) : (
          <p className="hvk-note">
            {isSignedOut ? "Sign in again to read it." : "This computer no longer keeps its text."}
          </p>
        ))}
    </>
  );
}

function Entries({ text: { objects, files } }: { text: SentText }) {
  const { show } = useChangeReader();
  return objects.map((object) => {
    // An object for which the reader yields no fields gets a note instead of an empty table.
    const { label, fields } = show({ ...object, offeredFields: [] }, files);
    return (
      <section key={object.objectUid} aria-label={label} data-testid="sent-text">
        <h4 className="propose-title">{label}</h4>
        {fields.length === 0 ? (
          <p className="hvk-note">It was sent as it is in your copy.</p>
        ) : (
          <table className="hvk-table hvk-compare">
            <thead>
              <tr>
                <th className="hvk-compare__field">Field</th>
                <th>Before</th>
                <th>As you wrote it</th>
              </tr>
            </thead>
            <tbody>
              {fields.map((field) => (
                <tr key={field.change.field}>
                  <td className="hvk-compare__field">{field.label}</td>
                  <ValueCells field={field} />
                </tr>
              ))}
            </tbody>
          </table>
        )}
      </section>
    );
  });
}
