/*
 * Edits a programme with its challenges, its bonus and its art brief in one dialog. EditorDialog
 * holds the whole programme as a single draft, and a change inside a challenge is folded back into
 * a new challenges array before it is merged. Blank optional parts are kept as null in the draft
 * and shown as empty text. The dialog edits the challenges that the draft brings and has no button
 * to add or remove one.
 */
import { OWNER_CHALLENGE_EVENT_TYPES, OWNER_PROGRAMME_CATEGORIES } from "../../../common/owner/vocabulary.ts";
import { SelectField } from "../../widgets/select-field.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import {
  actionLabel,
  categoryLook,
  type ChallengeDraft,
  type ProgrammeDraft,
} from "../model/community-forms.ts";
import type { Programmes } from "../model/community-rows.ts";
import { Choice, choicesOf, type Editing, EditorDialog, WholeNumberField } from "./community-parts.tsx";

/**
 * Worked out once at load. The label comes from categoryLook, which the programme card uses too,
 * so both name a category alike.
 */
const CATEGORIES = OWNER_PROGRAMME_CATEGORIES.map((value: string) => ({
  value,
  label: categoryLook(value).label,
}));
const STATES = choicesOf<string>({ active: "Active", retired: "Retired" });
/**
 * One select for each place in a challenge's eventTypes: the index here is the index there. The
 * labels also serve as React keys, so they must differ from one another.
 */
const ACTION_FIELDS = ["Action that counts", "A second that counts", "A third that counts"];

type Actions = Programmes["actions"];

export function ProgrammeDialog({
  programme,
  actions,
  onClose,
}: {
  programme: ProgrammeDraft;
  actions: Actions;
  onClose: () => void;
}) {
  // An empty or absent programmeUid marks a new programme. The draft goes out as it stands, with
  // only the operation's name added, so what the fields store is what is sent.
  return (
    <EditorDialog
      title={programme.programmeUid ? "Edit programme" : "New programme"}
      initial={programme}
      toRequest={(draft) => ({ ...draft, op: "community-save-programme" })}
      onClose={onClose}
    >
      {({ draft, edit }) => {
        // Gives the two bonus fields something to show while the draft holds null.
        const bonus = draft.bonus ?? { title: "", text: "" };
        // The bonus exists as long as either field has text. Clearing the title while the text is
        // still filled keeps it, and clearing both turns it back into null. Nothing is trimmed, so
        // a single space counts as text.
        const setBonus = (next: typeof bonus) => edit({ bonus: next.title + next.text === "" ? null : next });
        return (
          <>
            <TextField
              label="Title"
              wide
              autoFocus
              value={draft.title}
              onChange={(title) => edit({ title })}
            />
            <Choice
              label="Category"
              options={CATEGORIES}
              value={draft.category}
              onChange={(category) => edit({ category })}
            />
            <Choice
              label="State"
              options={STATES}
              value={draft.state}
              onChange={(state) => edit({ state })}
            />
            {draft.challenges.map((challenge, place) => (
              <ChallengeFields
                key={place}
                name={`Challenge ${place + 1}`}
                actions={actions}
                draft={challenge}
                edit={(change) =>
                  edit({ challenges: draft.challenges.with(place, { ...challenge, ...change }) })
                }
              />
            ))}
            <TextField
              label="Bonus title"
              optional
              value={bonus.title}
              onChange={(title) => setBonus({ ...bonus, title })}
            />
            <TextField
              label="Bonus text"
              optional
              hint="It earns no score."
              value={bonus.text}
              onChange={(text) => setBonus({ ...bonus, text })}
            />
            <TextAreaField
              label="Art brief"
              optional
              rows={2}
              value={draft.artBrief ?? ""}
              onChange={(typed) => edit({ artBrief: typed || null })}
            />
          </>
        );
      }}
    </EditorDialog>
  );
}

/**
 * Its edit takes a partial challenge. The dialog merges that over the challenge at its place, so
 * these fields need not know which one they belong to.
 */
function ChallengeFields({
  name,
  actions,
  draft,
  edit,
}: Editing<ChallengeDraft> & { name: string; actions: Actions }) {
  // Built at render, since the labels depend on the actions that came with the overview.
  const options = OWNER_CHALLENGE_EVENT_TYPES.map((value) => ({ value, label: actionLabel(value, actions) }));
  // Replaces the action at one place, or removes it when "None" is chosen, and the later ones move
  // up. The Set drops repeats: with a, b and c, choosing a in the third field leaves a and b. A
  // place past the end appends, so with only a chosen, a pick in the third field lands in the
  // second. The first field offers no empty choice.
  const setAction = (place: number, chosen: string | undefined) =>
    edit({ eventTypes: [...new Set(draft.eventTypes.toSpliced(place, 1, ...(chosen ? [chosen] : [])))] });
  return (
    <fieldset className="owner-wide owner-challenge">
      <legend className="hvk-eyebrow">{name}</legend>
      <TextField label="Title" value={draft.title} onChange={(title) => edit({ title })} />
      <TextField
        label="Description"
        wide
        value={draft.description}
        onChange={(description) => edit({ description })}
      />
      {ACTION_FIELDS.map((label, place) => (
        <SelectField
          key={label}
          label={label}
          allowEmpty={place > 0}
          emptyLabel="None"
          options={options}
          value={draft.eventTypes[place]}
          onChange={(chosen) => setAction(place, chosen)}
        />
      ))}
      <WholeNumberField
        label="Target"
        least={1}
        most={100}
        value={draft.target}
        onChange={(target) => edit({ target })}
      />
      <WholeNumberField
        label="Score"
        least={1}
        most={1000}
        value={draft.scorePoints}
        onChange={(scorePoints) => edit({ scorePoints })}
      />
      <TextField label="Glyph" voice={false} value={draft.glyph} onChange={(glyph) => edit({ glyph })} />
    </fieldset>
  );
}
