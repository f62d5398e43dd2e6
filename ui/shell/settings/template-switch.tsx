/*
 * Draws the steps of moving a world to another template: picking one, reviewing the plan, waiting,
 * and hearing of a failure. The components write nothing themselves and report to their parent
 * through callbacks. The chooser sends up a template id, and the review then takes a finished plan
 * and turns it into sentences. Types that typesToDecide names become radio choices, whose answers
 * live with the parent and come back as choices. Confirming is held back until those types have an
 * answer.
 */
import { useState, type ReactNode } from "react";

import { counted } from "../../../common/display-words.ts";
import type { SchemaFieldType, TemplateSummary } from "../../../common/schemas.ts";
import {
  typesToDecide,
  type TemplateSwitchChoice,
  type TemplateSwitchPreview,
} from "../../../common/template-switch.ts";
import { FIELD_KINDS } from "../../entries/field-kinds.ts";
import { Button } from "../../widgets/button.tsx";
import { moveBetweenRadios } from "../../widgets/radio-keys.ts";
import { RadioList } from "../../widgets/radio-list.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { TemplateCard } from "../worlds/new-world-template-card.tsx";
import type { SwitchChoices } from "./use-template-switch.ts";

export interface TemplateChooserProps {
  templates: readonly TemplateSummary[];
  /**
   * Shown in a live notice under the cards; undefined or an empty text shows no notice.
   */
  problem?: string | undefined;
  onPick: (templateId: string) => void;
  onCancel: () => void;
}

/**
 * Keeps the pick to itself until the button is pressed, so trying several cards costs the parent
 * nothing. A problem leaves the pick in place, and the same template can be sent again.
 */
export function TemplateChooser({ templates, problem, onPick, onCancel }: TemplateChooserProps) {
  // Null until a card is picked. Meanwhile the first card is the one marked reachable, so that the
  // keyboard has a way into the group; afterwards the picked card takes that role.
  const [picked, setPicked] = useState<string | null>(null);
  return (
    <div className="settings__switch" data-testid="game-system-chooser">
      <h3 className="hvk-heading">Switch to another template</h3>
      <p className="hvk-note">
        Pick one to see exactly what would change. Nothing is written until you confirm.
      </p>
      <div className="nw-cards" role="radiogroup" aria-label="Template" onKeyDown={moveBetweenRadios}>
        {templates.map((template, index) => (
          <TemplateCard
            key={template.id}
            template={template}
            selected={template.id === picked}
            reachable={picked === null ? index === 0 : template.id === picked}
            onPick={() => setPicked(template.id)}
          />
        ))}
      </div>
      {problem && (
        <SeverityNotice severity="danger" live>
          {problem}
        </SeverityNotice>
      )}
      <div className="hvk-actions">
        <Button
          look="primary"
          disabled={picked === null}
          onClick={() => picked !== null && onPick(picked)}
          data-testid="game-system-review"
        >
          See what changes
        </Button>
        <Button look="quiet" onClick={onCancel}>
          Cancel
        </Button>
      </div>
    </div>
  );
}

/**
 * An empty list gives an empty text, so callers check the length first and leave out the whole
 * line.
 */
const names = (types: readonly { name: string }[]): string => types.map(({ name }) => name).join(", ");

export interface TemplateSwitchReviewProps {
  plan: TemplateSwitchPreview;
  /**
   * Answers by type id. A missing key means that the person has not chosen yet.
   */
  choices: SwitchChoices;
  /**
   * Called with each pick in a decision; the parent must hand the answer back through choices, or
   * the radio stays as it was.
   */
  onDecide: (typeId: string, choice: TemplateSwitchChoice) => void;
  onConfirm: () => void;
  onCancel: () => void;
}

/** What the switch would do to this world, with a decision for every type that the person has shaped. */
export function TemplateSwitchReview(props: TemplateSwitchReviewProps) {
  const { plan, choices, onDecide, onConfirm, onCancel } = props;
  const { to, added, changed, removed, keptOld, stranded, enums, unreadable, backup } = plan;
  // These types are left out of the plain changed lines below and get a Decision instead, so that
  // a type is not listed twice.
  const undecided = typesToDecide(plan);
  // With nothing to decide, every() is true and the switch can be confirmed at once. Object.hasOwn
  // looks at the choices' own keys, so a type id such as "constructor" does not count as answered
  // by an inherited property.
  const isReady = undecided.every(({ id }) => Object.hasOwn(choices, id));
  return (
    <div className="settings__switch" data-testid="game-system-preview">
      <h3 className="hvk-heading">What changes with {to.name}</h3>
      {added.length > 0 && <Line title="New entry types">{names(added)}</Line>}
      {changed
        .filter(({ id }) => !undecided.some((type) => type.id === id))
        .map((type) => (
          <Line key={type.id} title={type.name}>
            {[
              `${fieldChanges(type)}.`,
              ...stranded.filter(({ id }) => id === type.id).map(strandedSentence),
            ].join(" ")}
          </Line>
        ))}
      {undecided.map(({ id, name }) => (
        <Decision key={id} id={id} name={name} plan={plan} choice={choices[id]} onDecide={onDecide} />
      ))}
      {removed.length > 0 && <Line title="To the Bin, since nothing uses them">{names(removed)}</Line>}
      {keptOld.length > 0 && <Line title="Stay, since this world uses them">{names(keptOld)}</Line>}
      {enums.added.length > 0 && <Line title="New pick lists">{enums.added.join(", ")}</Line>}
      {enums.replaced.length > 0 && <Line title="Updated pick lists">{enums.replaced.join(", ")}</Line>}
      {enums.keptYours.length > 0 && (
        <Line title="Pick lists that stay yours">{enums.keptYours.join(", ")}</Line>
      )}
      {unreadable.length > 0 && (
        <SeverityNotice severity="warn">
          Tavro cannot read these files, so it leaves them alone: {unreadable.join(", ")}
        </SeverityNotice>
      )}
      <p className="hvk-note">
        Your entries keep everything they hold.
        {backup === "git" && " A backup point in this world’s history comes first."}
      </p>
      <div className="hvk-actions">
        <Button look="primary" disabled={!isReady} onClick={onConfirm} data-testid="game-system-confirm">
          Switch to {to.name}
        </Button>
        <Button look="quiet" onClick={onCancel}>
          Keep the template
        </Button>
        {!isReady && <span className="hvk-note">Choose for each type first.</span>}
      </div>
    </div>
  );
}

/**
 * The title stands alone in its own element, with the colon outside it, so a test can find the
 * title by its exact text.
 */
function Line({ title, children }: { title: string; children: ReactNode }) {
  return (
    <p className="hvk-text">
      <b>{title}</b>: {children}
    </p>
  );
}

/**
 * Gives a clause without a full stop, since both callers add their own. Added Size and removed
 * Weight give "adds Size; takes away Weight".
 */
function fieldChanges({ fieldsAdded, fieldsRemoved }: TemplateSwitchPreview["changed"][number]): string {
  // An empty list yields false instead of a text, and the filter drops it, so no stray "; " is
  // left when just one side changed.
  const parts = [
    fieldsAdded.length > 0 && `adds ${fieldsAdded.join(", ")}`,
    fieldsRemoved.length > 0 && `takes away ${fieldsRemoved.join(", ")}`,
  ].filter((part) => part !== false);
  // A type can be in the plan although no field came or went. The join is then an empty text, and
  // this wording keeps the sentence from being blank.
  return parts.join("; ") || "has other settings for the same fields";
}

/**
 * Tells that values outlive their field. One entry with Weight gives "1 entry holds something
 * under Weight.", followed by the reassurance; counted picks the singular or plural wording.
 */
function strandedSentence({ fields, entries }: TemplateSwitchPreview["stranded"][number]): string {
  const holders = counted(entries, "entry holds", "entries hold");
  return `${holders} something under ${fields.join(", ")}. It stays in the entry, though no field asks for it any more.`;
}

/**
 * Explains a field that both versions have but describe differently. It becomes part of the note
 * under the template's option in a Decision.
 */
function redefinedSentence(field: TemplateSwitchPreview["reinterpreted"][number]["fields"][number]): string {
  // Both sides are put into words before they are compared, because two descriptions can differ
  // and still read the same. "X was A and becomes A" would tell the person nothing, so that case
  // gets the general sentence.
  const [was, now] = [inWords(field.was), inWords(field.now)];
  return was === now
    ? `${field.label} is set up differently there.`
    : `${field.label} was “${was}” and becomes “${now}”.`;
}

/** A field without a hint is described by its kind and range, "number from 1 to 20", and the kind as files name it. */
function inWords(description: string): string {
  // "number from 1 to 20" splits into the kind "number" and the range " from 1 to 20", which keeps
  // its leading space and so can be joined straight to a label. A hint of several ordinary words
  // does not match, and the empty kind sends it back unchanged.
  const [, kind = "", range = ""] = /^(\w+)((?: from| of| up to) [-\d].*)?$/.exec(description) ?? [];
  // A single word can match the pattern without being a kind, so it is looked up among the own
  // keys first; otherwise the description is shown as it came.
  return Object.hasOwn(FIELD_KINDS, kind) ? FIELD_KINDS[kind as SchemaFieldType].label + range : description;
}

/**
 * Gathers what the plan says about one type from its separate lists, by id, and asks for keep or
 * theirs. It holds no answer itself: choice comes from the parent.
 */
function Decision(props: {
  id: string;
  name: string;
  plan: TemplateSwitchPreview;
  choice: TemplateSwitchChoice | undefined;
  onDecide: (typeId: string, choice: TemplateSwitchChoice) => void;
}) {
  const { id, name, plan, choice, onDecide } = props;
  // Comes before the changed list, since an edited type also carries yourChanges, the sentence
  // about what the person did.
  const edited = plan.edited.find((type) => type.id === id);
  // Undefined when the type is in neither list, for example when it is there just because fields
  // are read differently. The paragraph is then left out, and the note on the option explains.
  const change = edited ?? plan.changed.find((type) => type.id === id);
  const reread = plan.reinterpreted.find((type) => type.id === id);
  // Takes the stranding that depends on this answer, so its sentence belongs beside "Use the
  // template's" and not in the text above.
  const left = plan.stranded.find((type) => type.id === id && type.onlyIfTheirs);
  return (
    <section className="settings__decision">
      <h4 className="hvk-heading hvk-heading--small">{name}</h4>
      {change && (
        <p className="hvk-text">
          {edited?.yourChanges} The template’s version {fieldChanges(change)}.
        </p>
      )}
      <RadioList<TemplateSwitchChoice>
        label={name}
        value={choice ?? null}
        onChange={(next) => onDecide(id, next)}
        options={[
          { value: "keep", label: "Keep mine" },
          {
            value: "theirs",
            label: "Use the template’s",
            note: [
              ...(reread?.fields ?? []).map(redefinedSentence),
              ...(left ? [strandedSentence(left)] : []),
            ].join(" "),
          },
        ]}
      />
    </section>
  );
}

/**
 * Shown while the switch runs. Its lines come from the plan alone and appear together; they do not
 * follow how far the work has come.
 */
export function TemplateSwitchProgress({ plan }: { plan: TemplateSwitchPreview }) {
  // A name can be missing from from, and the note then says "it was" in its place.
  const { to, from, added, changed, edited, backup } = plan;
  const updated = [...changed, ...edited];
  return (
    <div className="settings__switch" data-testid="game-system-switching">
      <p className="hvk-eyebrow">Changing template</p>
      <h3 className="hvk-heading">Switching to {to.name}</h3>
      {backup === "git" && <Spinner>Taking a backup point</Spinner>}
      {added.length > 0 && <Spinner>Adding {names(added)}</Spinner>}
      {updated.length > 0 && <Spinner>Updating {names(updated)}</Spinner>}
      <p className="hvk-note">
        Keep Tavro open. If it stops part-way, the world still opens as {from.name ?? "it was"}.
      </p>
    </div>
  );
}

/**
 * Shows the message as it was given and leaves the next step to the parent: another try, or
 * leaving the switch.
 */
export function TemplateSwitchFailed(props: { message: string; onRetry: () => void; onCancel: () => void }) {
  const { message, onRetry, onCancel } = props;
  return (
    <div className="settings__switch" data-testid="game-system-switch-failed">
      <p className="hvk-eyebrow">Changing template</p>
      <h3 className="hvk-heading">The switch did not finish</h3>
      <SeverityNotice severity="danger" live>
        {message}
      </SeverityNotice>
      <div className="hvk-actions">
        <Button onClick={onRetry}>Try again</Button>
        <Button look="quiet" onClick={onCancel}>
          Not now
        </Button>
      </div>
    </div>
  );
}
