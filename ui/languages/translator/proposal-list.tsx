/*
 * Draws the coined words, each either to be read or to be edited. `ProposalList` shows the form
 * for a row that has an `editing` draft and the plain view for the others, with the row's error
 * and note below either. No component here keeps state of its own: buttons and fields call the
 * functions of `proposal-actions.ts` with the row's key, and the changed row comes back through
 * `rows`.
 */
import { displayWords } from "../../../common/display-words.ts";
import type { LanguageRegister } from "../../../common/languages/language-entry.ts";
import type { WordProposal } from "../../../common/languages/translator.ts";
import { hasText } from "../../../common/unknown-values.ts";
import { AiErrorNotice } from "../../ai/ai-error-actions.tsx";
import { Button } from "../../widgets/button.tsx";
import { ChipListField } from "../../widgets/chip-list-field.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { PART_OF_SPEECH_CHOICES } from "../parts-of-speech.ts";
import { RegisterBadge } from "../register-badge.tsx";
import { vocabularyRoute } from "../routes.ts";
import { choicesOf } from "../world-languages.ts";
import {
  acceptProposal,
  changeProposalRow,
  discardProposal,
  editProposal,
  regenerateProposal,
  typeProposal,
} from "./proposal-actions.ts";
import type { ProposalRow } from "./result-view.ts";

/**
 * What all rows have in common. The list hands it on whole to each row that is read, while the
 * form needs only the registers.
 */
interface Setting {
  languageId: string;
  registers: readonly LanguageRegister[];
  canUseAi: boolean;
}

/** The words that the model coined for a translation. */
export function ProposalList({ rows, ...setting }: Setting & { rows: readonly ProposalRow[] }) {
  if (rows.length === 0) return null;
  // Rows are told apart by `row.key` and not by headword, which an edit or a new answer can
  // change.
  return (
    <section className="translator-section" aria-label="New words">
      <div className="language-head">
        <h2 className="hvk-eyebrow">New words</h2>
        <span className="hvk-note">Only those that you accept join the language.</span>
      </div>
      <ul className="proposals">
        {rows.map((row) => (
          <li key={row.key} data-status={row.status} data-testid="proposal">
            {row.editing ? (
              <ProposalForm row={row} word={row.editing} registers={setting.registers} />
            ) : (
              <Proposal row={row} {...setting} />
            )}
            {row.error && <AiErrorNotice {...row.error} testId="proposal-error" where="Translator" />}
            {row.note && (
              <p className="hvk-note" role="status">
                {row.note}
              </p>
            )}
          </li>
        ))}
      </ul>
    </section>
  );
}

function Proposal({ row, languageId, registers, canUseAi }: Setting & { row: ProposalRow }) {
  // `word` is the row's settled word. A draft that is being typed is kept apart in `row.editing`.
  const { key, word, status, busy } = row;
  const { headword, context, part_of_speech, compounds_of } = word;
  // Missing parts are falsy and fall out before the join; an empty `compounds_of` gives 0, which
  // falls out too. With no part of speech, the context "of boats" and the roots "sun" and "stone",
  // the line reads "of boats · from sun + stone".
  const details = [
    part_of_speech && displayWords(part_of_speech),
    context,
    compounds_of?.length && `from ${compounds_of.join(" + ")}`,
  ];
  // The status decides what is offered. An accepted word links to its place in the vocabulary, and
  // can be neither accepted again nor edited here; a rejected one offers only its return. Any
  // other has all four buttons. A busy row has its buttons disabled, and Regenerate needs AI
  // besides. The last button runs `discardProposal` in both cases, but for an accepted word that
  // means a move to the Bin, so its icon and label say so.
  return (
    <div className="proposal">
      <div>
        <p>
          {status === "accepted" ? (
            <a className="language-word" href={`#${vocabularyRoute(languageId, word.id)}`}>
              {headword}
            </a>
          ) : (
            <span className="language-word">{headword}</span>
          )}{" "}
          {word.english} {word.register && <RegisterBadge id={word.register} registers={registers} />}
        </p>
        <p className="hvk-note">{details.filter(Boolean).join(" · ")}</p>
      </div>
      {status === "rejected" ? (
        <Button
          size="small"
          look="quiet"
          onClick={() => void changeProposalRow(key, { status: "proposed", note: null })}
        >
          Propose it again
        </Button>
      ) : (
        <div className="hvk-actions">
          {busy && <Spinner />}
          {status === "accepted" ? (
            <Chip tone="ok">Added</Chip>
          ) : (
            <>
              <Button
                size="small"
                icon="check"
                disabled={busy}
                aria-label={`Accept ${headword}`}
                onClick={() => void acceptProposal(key)}
              >
                Accept
              </Button>
              <IconButton
                small
                icon="pencil"
                label={`Edit ${headword}`}
                disabled={busy}
                onClick={() => typeProposal(key, word)}
              />
            </>
          )}
          <IconButton
            small
            icon="refresh-cw"
            label={`Regenerate ${headword}`}
            disabled={busy || !canUseAi}
            onClick={() => void regenerateProposal(key)}
          />
          <IconButton
            small
            icon={status === "accepted" ? "trash-2" : "x"}
            label={status === "accepted" ? `Move ${headword} to the Bin` : `Discard ${headword}`}
            disabled={busy}
            onClick={() => void discardProposal(key)}
          />
        </div>
      )}
    </div>
  );
}

function ProposalForm(props: { row: ProposalRow; word: WordProposal; registers: Setting["registers"] }) {
  const { row, word, registers } = props;
  // Each change goes into the row's draft in the store, and `row.word` is left alone. That is why
  // giving up needs no more than setting the draft to null.
  const setWord = (next: WordProposal) => typeProposal(row.key, next);
  // Gives a field its value and its handler by the name of the property. `compounds_of` is
  // excluded because it is a list and has a field of its own.
  const bind = (key: Exclude<keyof WordProposal, "compounds_of">) => ({
    value: word[key] ?? "",
    // The draft is copied with one property replaced, so what was typed in the other fields stays.
    // The value can be undefined, which the `?? ""` above shows as an empty field.
    onChange: (value: string | undefined) => setWord({ ...word, [key]: value }),
  });
  // Only these two must be filled in. The check guards the button and the submit handler alike.
  const isWhole = hasText(word.headword) && hasText(word.english);
  // The form's label takes the headword from `row.word`, so it does not change while a new one is
  // typed. The register field also appears when the language has no registers but the word names
  // one.
  return (
    <form
      className="hvk-fields"
      aria-label={`Edit ${row.word.headword}`}
      onSubmit={(event) => {
        // Keeps the browser from submitting the form and loading the page anew. The headword and
        // the English are trimmed only here, so that spaces can be typed on the way: " sun stone "
        // becomes "sun stone".
        event.preventDefault();
        if (isWhole)
          void editProposal(row.key, {
            ...word,
            headword: word.headword.trim(),
            english: word.english.trim(),
          });
      }}
    >
      <TextField label="Headword" autoFocus {...bind("headword")} />
      <TextField label="English" {...bind("english")} />
      <TextField label="Context" optional {...bind("context")} />
      <SelectField label="Part of speech" options={PART_OF_SPEECH_CHOICES} {...bind("part_of_speech")} />
      <ChipListField
        label="Built from"
        optional
        values={word.compounds_of ?? []}
        onChange={(roots) => setWord({ ...word, compounds_of: [...roots] })}
      />
      {(registers.length > 0 || row.word.register) && (
        <SelectField label="Register" options={choicesOf(registers)} {...bind("register")} />
      )}
      <div className="hvk-actions hvk-wide">
        <Button type="submit" size="small" disabled={!isWhole}>
          Use this word
        </Button>
        <Button size="small" look="quiet" onClick={() => typeProposal(row.key, null)}>
          Keep it as it was
        </Button>
      </div>
    </form>
  );
}
