/** What the World Builder's three views are made of. */
import { useId, type ReactNode } from "react";

import { entryRoute } from "../../store/entry-route.ts";
import { textsIn } from "../../store/rules/stored-values.ts";
import { Button } from "../../widgets/button.tsx";
import { Facts } from "../../widgets/facts.tsx";
import { LinkPicker } from "../../widgets/link-picker.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { humanizeLabel, optionLabel } from "../../widgets/labels.ts";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { displayFieldValue } from "../answers/answer-values.ts";
import { isDevelopable } from "../library/field-questions.ts";
import { CATEGORIES, type QuestionCategory } from "../../../common/world-builder/question.ts";
import { ownValue } from "../../../common/unknown-values.ts";
import { THEMES, type QuestionRow, type Surroundings } from "../offers.ts";
import { questionApplies } from "../question-engine.ts";
import { isSameSubject, subjectLabel, type NamedEntry } from "../session/session.ts";
import type { SnapshotEntry, WorldBuilderSnapshot } from "../snapshot.ts";

/**
 * The generated id ties the section to its heading, which gives the region an accessible name. A
 * fixed id would clash, since a page can hold several of these sections.
 */
export function WorldBuilderSection(props: { title: string; hint?: ReactNode; children: ReactNode }) {
  const id = useId();
  return (
    <section className="hvk-stack" aria-labelledby={id}>
      <h2 className="hvk-heading" id={id}>
        {props.title}
      </h2>
      {props.hint && <p className="hvk-note">{props.hint}</p>}
      {props.children}
    </section>
  );
}

/**
 * One list item, so it belongs inside a list element. The title's id also names the group of
 * actions: buttons that all read "Answer" can then be told apart by the row they belong to.
 */
export function Row({
  title,
  actions,
  children,
}: {
  title: ReactNode;
  actions?: ReactNode;
  children?: ReactNode;
}) {
  const id = useId();
  return (
    <li className="wb-row">
      <div>
        <p className="wb-row__title" id={id}>
          {title}
        </p>
        {children}
      </div>
      {actions && (
        <div className="hvk-actions" role="group" aria-labelledby={id}>
          {actions}
        </div>
      )}
    </li>
  );
}

interface QuestionRowsProps {
  rows: readonly QuestionRow[];
  isBusy: boolean;
  onAnswer: (row: QuestionRow) => void;
}

/**
 * Rows are keyed by their place, so when the list changes React reuses the items in position.
 * `Row` holds no state apart from its generated id, so nothing of one question lingers on the
 * next. A row that already carries a session id reads "Answer now" instead of "Answer".
 */
export function QuestionRows({
  rows,
  isBusy,
  onAnswer,
  namesSubjects,
}: QuestionRowsProps & { namesSubjects?: boolean }) {
  return (
    <ul>
      {rows.map((row, place) => (
        <Row
          key={place}
          title={namesSubjects ? `${subjectLabel(row.subject)}: ${row.text}` : row.text}
          actions={
            <Button size="small" disabled={isBusy} onClick={() => onAnswer(row)}>
              {row.sessionId ? "Answer now" : "Answer"}
            </Button>
          }
        >
          {row.why && <p className="hvk-note">{row.why}</p>}
        </Row>
      ))}
    </ul>
  );
}

/**
 * Subjects are named only when the rows differ in subject, which is tested against the first row:
 * for subjects A, A, B each row gets its prefix, for A, A none does. Reading `rows[0]` relies on
 * the empty list having returned already.
 */
export function KeptQuestionsList(props: QuestionRowsProps) {
  const { rows } = props;
  if (rows.length === 0) return null;
  return (
    <WorldBuilderSection
      title={rows.length === 1 ? "You saved this question for later" : "You saved these questions for later"}
    >
      <QuestionRows
        {...props}
        namesSubjects={rows.some(({ subject }) => !isSameSubject(subject, rows[0]!.subject))}
      />
    </WorldBuilderSection>
  );
}

/**
 * Takes the nullable problem text as its child, so callers can pass their state straight in; null
 * renders nothing.
 */
export function Problem({ children }: { children: string | null }) {
  return (
    children && (
      <SeverityNotice severity="danger" live>
        {children}
      </SeverityNotice>
    )
  );
}

/** A topic is a theme or a single category; any other word is none. */
export function categoriesOf(topic: string): readonly QuestionCategory[] | undefined {
  // Finding the word in `CATEGORIES` also narrows it from a plain string to the category type. A
  // category wins over a theme of the same name, and a word that is neither gives undefined.
  const category = CATEGORIES.find((one) => one === topic);
  return category ? [category] : THEMES.get(topic)?.categories;
}

export function TopicSelect({
  value,
  onChange,
  around,
}: {
  value: string;
  onChange: (topic: string) => void;
  around: Surroundings;
}) {
  // The categories that at least one question applicable to the world belongs to, each held once
  // however many questions share it. Only these are offered under "One topic", in the order of
  // `CATEGORIES`, so no category is listed without a question behind it. Themes are listed without
  // this test.
  const asked = new Set(
    around.library.questions
      .filter((one) => questionApplies(one, around.context, "world"))
      .map(({ category }) => category),
  );
  // A value that `categoriesOf` does not know is handed on as undefined, so a stale or mistyped
  // topic is treated as no choice. Clearing the select is turned back into a string for
  // `onChange`.
  return (
    <SelectField
      label="Topic"
      emptyLabel="Anything"
      value={categoriesOf(value) && value}
      onChange={(topic) => onChange(topic ?? "")}
      options={[
        { group: "Themes", choices: [...THEMES].map(([topic, { label }]) => ({ value: topic, label })) },
        {
          group: "One topic",
          choices: CATEGORIES.filter((one) => asked.has(one)).map((one) => ({
            value: one,
            label: humanizeLabel(one),
          })),
        },
      ]}
    />
  );
}

export function SubjectPicker(props: {
  label: string;
  snapshot: WorldBuilderSnapshot;
  disabled?: boolean;
  onPick: (entry: NamedEntry) => void;
}) {
  // Limits the picker to the schemas that questions can be asked about.
  const types = props.snapshot.schemas.map(({ id }) => id).filter(isDevelopable);
  // The value stays null, so the picker acts as a command and not as a field: a choice goes out
  // through `onPick` and is not held here. A change to no entry is ignored.
  return (
    <LinkPicker
      label={props.label}
      value={null}
      types={types}
      disabled={props.disabled}
      onChange={(entry) => entry && props.onPick(entry)}
    />
  );
}

/**
 * Field ids that are left out of the recorded facts. They are matched by id and not by the
 * displayed name, so a field whose id is missing here shows up as soon as it has a value.
 */
const UNTOLD_FIELDS = new Set([
  "id",
  "name",
  "entry_type",
  "world",
  "spoiler_level",
  "hero_image",
  "images",
  "created_at",
  "modified_at",
  "updated",
  "stub",
  "needs_followup",
  "object_uid",
]);

/**
 * Turns an entry into pairs of label and text for the rail, aliases first and then the schema's
 * fields in their own order. Ids inside values are replaced by entry names; an id without a name
 * is shown as it is, so the link stays visible.
 */
function recordedEntryFields({ type, shown }: SnapshotEntry, { fieldsOf, nameOf }: WorldBuilderSnapshot) {
  const { entry } = shown();
  const words = (value: unknown) => displayFieldValue(value, (id) => nameOf(id) ?? id);
  // Choice fields pass through `optionLabel` as well, because their stored value is an option and
  // not wording for the reader.
  const rows = fieldsOf(type)
    .filter(({ id }) => !UNTOLD_FIELDS.has(id))
    .map(
      ({ id, name, type: kind }) =>
        [
          name,
          kind === "choice" ? optionLabel(words(ownValue(entry, id))) : words(ownValue(entry, id)),
        ] as const,
    );
  // Rows whose text came out empty are dropped here, after formatting, so one test covers each
  // field type. If no row is left, `EntryFacts` says that only the name is recorded.
  return [["Also known as", words(textsIn(entry["aliases"]))] as const, ...rows].filter(
    ([, value]) => value !== "",
  );
}

/** What the world already says of an entry. */
export function EntryFacts({
  entry,
  snapshot,
  onTurnTo,
}: {
  entry: SnapshotEntry;
  snapshot: WorldBuilderSnapshot;
  onTurnTo: (entry: NamedEntry) => void;
}) {
  const facts = recordedEntryFields(entry, snapshot);
  // Each relationship gets its label before sorting, since the label breaks ties between equal
  // names: one entry tied by both "Ally" and "Rival" is listed under "Ally" first. A type the
  // snapshot does not define falls back to its humanized id. Such double ties are also why the
  // buttons are keyed by id and type together.
  const related = snapshot
    .relatedTo(entry.id)
    .map((row) => ({ ...row, label: snapshot.relationshipType(row.type)?.label ?? humanizeLabel(row.type) }))
    .toSorted(
      (one, other) => one.entry.name.localeCompare(other.entry.name) || one.label.localeCompare(other.label),
    );
  return (
    <>
      <section>
        <h2 className="hvk-eyebrow">Already recorded</h2>
        {facts.length > 0 ? <Facts facts={facts} /> : <p className="hvk-note">Only the name, so far.</p>}
        <a className="hvk-rail-link" href={`#${entryRoute(entry.id, entry.type)}`}>
          Open {entry.name}
        </a>
      </section>
      {related.length > 0 && (
        <section>
          <h2 className="hvk-eyebrow">Relationships</h2>
          {related.map(({ entry: other, type, label }) => (
            <button
              key={`${other.id} ${type}`}
              type="button"
              className="hvk-rail-link wb-related"
              data-entry-type={other.type}
              onClick={() => onTurnTo(other)}
            >
              <span className="hvk-dot" />
              <span className="hvk-clip">{other.name}</span>
              <span className="hvk-note hvk-end">{label}</span>
            </button>
          ))}
        </section>
      )}
    </>
  );
}
