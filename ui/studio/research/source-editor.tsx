/*
 * Draws the form for a new or an existing source and connects its fields to useSourceForm, which
 * holds the values, the running work and its messages. Each edit is passed to change as a partial
 * form. Fetching, proposing a pedigree and saving share one busy value, which names the work that
 * runs, and the message of each appears next to its own button. Cancelling goes through a question
 * when there are unsaved changes.
 */
import { PEDIGREE_TYPES } from "../../../common/ai/proposals/studio-calls.ts";
import { inWords } from "../../../common/display-words.ts";
import type { SourcePedigreeMeta } from "../../../common/studio/research.ts";
import { isOneOf } from "../../../common/unknown-values.ts";
import { askToDiscard } from "../../ai/import-review/use-leave-question.ts";
import { Button } from "../../widgets/button.tsx";
import { ChipListField } from "../../widgets/chip-list-field.tsx";
import { CollapsibleSection } from "../../widgets/section.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Tag } from "../../widgets/tag.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { SOURCE_TYPE_NAMES } from "./source-form.ts";
import { UNSAVED_SOURCE, useSourceForm } from "./use-source-form.ts";

interface SourceEditorProps {
  /** Absent for a new source. */
  source: SourcePedigreeMeta | undefined;
  /** Null when the source's file cannot be read. */
  text: string | null;
  /**
   * Called directly by Cancel, and also handed to useSourceForm.
   */
  onClose: () => void;
}

export function SourceEditor({ source, text, onClose }: SourceEditorProps) {
  // An unreadable text is edited as an empty one. The warning at the text field looks at the text
  // passed in, so it still tells null from a text that is merely empty.
  const { form, others, busy, said, missing, change, ...editing } = useSourceForm(
    source,
    text ?? "",
    onClose,
  );
  // Gives a text field its value and its handler. The keys listed are the form's plain strings;
  // the kind, the topics and the parents are not free text and have handlers of their own.
  const line = (
    key:
      | "title"
      | "author"
      | "era"
      | "address"
      | "notes"
      | "text"
      | "translator"
      | "translationYear"
      | "translationLicence"
      | "originalLanguage",
  ) => ({
    value: form[key],
    // Typing "Homer" as the author calls change with { author: "Homer" } and leaves the other
    // fields to the hook.
    onChange: (typed: string) => change({ [key]: typed }),
  });
  // Shows the latest message only where its subject matches, so a failed fetch does not appear
  // beside the save button.
  const notice = (about: typeof busy) =>
    said &&
    said.about === about && (
      <SeverityNotice severity={said.severity} live>
        {said.text}
      </SeverityNotice>
    );
  // Parents already chosen are left out, so none can be picked twice: with sources a, b and c and
  // b chosen, a and c are offered. The tags look titles up in the full list instead, since a
  // chosen parent is missing here.
  const candidates = others.filter(({ id }) => !form.derivesFrom.includes(id));

  async function cancel(): Promise<void> {
    // An unchanged form closes without a question. Otherwise it closes only if the answer is to
    // discard.
    if (!editing.isChanged || (await askToDiscard(...UNSAVED_SOURCE))) onClose();
  }

  // The section is inert during a save, so that nothing can be typed meanwhile. The select for
  // parents keeps the value null because it only adds; the tags below it show and remove what was
  // chosen. A parent no longer in the library keeps its tag, so that it can be taken out. The key
  // of the translation section changes with the fetched text's suggested id, which mounts the
  // section anew. That makes defaultOpen count again, and the section opens when a fetch has
  // brought a translator.
  return (
    <section className="research" aria-label="Source" inert={busy === "save"}>
      <h2>{source?.title ?? "Add a source"}</h2>
      <div className="research__address">
        <TextField
          label="Web address"
          optional
          hint="A work on gutenberg.org, en.wikisource.org or archive.org fills this form. Or paste the text below."
          autoFocus={!source}
          {...line("address")}
        />
        <Button
          onClick={() => void editing.fetchText()}
          disabled={form.address.trim() === ""}
          busy={busy === "fetch"}
          busyLabel="Fetching…"
        >
          Fetch the text
        </Button>
      </div>
      {notice("fetch")}
      <div className="hvk-fields">
        <TextField label="Title" {...line("title")} />
        <TextField
          label="Author"
          hint="“Anonymous” or “Traditional” where there is none."
          {...line("author")}
        />
        <TextField label="Era" hint="When it was written: “13th century”, “1898”." {...line("era")} />
        <SelectField
          label="Kind"
          value={form.type}
          allowEmpty={false}
          options={PEDIGREE_TYPES.map((value) => ({ value, label: SOURCE_TYPE_NAMES[value] }))}
          onChange={(type) => isOneOf(PEDIGREE_TYPES, type) && change({ type })}
        />
        <ChipListField
          label="Topics"
          optional
          hint="Press Enter after each."
          values={form.topics}
          onChange={(topics) => change({ topics: [...topics] })}
        />
        <div>
          <SelectField
            label="Derives from"
            optional
            value={null}
            emptyLabel={others.length > 0 ? "Add a source…" : "No other sources yet"}
            disabled={candidates.length === 0}
            options={candidates.map(({ id, title }) => ({ value: id, label: title }))}
            onChange={(id) => id && change({ derivesFrom: [...form.derivesFrom, id] })}
          />
          <div className="research__parents">
            {form.derivesFrom.map((id) => (
              <Tag
                key={id}
                onRemove={() => change({ derivesFrom: form.derivesFrom.filter((other) => other !== id) })}
              >
                {others.find((other) => other.id === id)?.title ?? "A source that was removed"}
              </Tag>
            ))}
          </div>
        </div>
      </div>
      <div className="research__row">
        <Button
          onClick={() => void editing.proposePedigree()}
          disabled={form.text.trim() === ""}
          busy={busy === "pedigree"}
          busyLabel="Asking Tavro AI…"
        >
          Propose a pedigree
        </Button>
        <p className="research__quiet">
          Tavro AI reads the opening and suggests the era, the kind, the topics and what it derives from.
        </p>
      </div>
      {notice("pedigree")}
      <CollapsibleSection
        key={form.fetched?.suggestedId}
        title="Translation"
        defaultOpen={form.translator !== ""}
      >
        <div className="hvk-fields">
          <TextField label="Translator" {...line("translator")} />
          <TextField label="Year of the translation" optional {...line("translationYear")} />
          <TextField label="Licence of the translation" {...line("translationLicence")} />
          <TextField label="Original language" {...line("originalLanguage")} />
        </div>
      </CollapsibleSection>
      <TextAreaField label="Notes" optional rows={2} {...line("notes")} />
      <div className="research__text">
        <TextAreaField
          label="Text"
          rows={10}
          prose
          voice={false}
          warning={text === null ? "Its file could not be read. Paste or fetch the text again." : undefined}
          {...line("text")}
        />
      </div>
      {notice("save")}
      <div className="research__row">
        <Button
          look="primary"
          onClick={() => void editing.save()}
          disabled={missing.length > 0}
          busy={busy === "save"}
          busyLabel="Saving…"
        >
          Save source
        </Button>
        <Button look="quiet" onClick={() => void cancel()}>
          Cancel
        </Button>
        {missing.length > 0 && <p className="research__quiet">Still needed: {inWords(missing)}.</p>}
      </div>
    </section>
  );
}
