/*
 * Lists stored translations, and lets the reader reopen one, delete one or clear the history. The
 * entries come from the translator store and are filtered at each drawing, by hidden language and
 * by spoiler threshold. Of what is left the first 30 are shown until the rest is asked for.
 * Reopening, deleting and clearing are left to `translating.ts`; the rail draws again when the
 * store's history or open result changes.
 */
import { useState } from "react";

import { ENGLISH, type TranslatorHistoryEntry } from "../../../common/languages/translator.ts";
import { textOrEmpty } from "../../../common/unknown-values.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { relativeTimeText } from "../../widgets/relative-time.ts";
import type { WorldLanguage } from "../world-languages.ts";
import {
  clearHistory,
  deleteFromHistory,
  isTranslationHeldBack,
  pairOf,
  reopenTranslation,
} from "./translating.ts";
import { useTranslatorStore } from "./translator-store.ts";

const FIRST_SHOWN = 30;

async function askToClear(): Promise<void> {
  const question =
    "This forgets your earlier translations in every world on this computer. The words that you accepted stay.";
  const words = {
    title: "Clear the history",
    okLabel: "Clear history",
    cancelLabel: "Keep it",
    danger: true,
  };
  // The history is cleared only after the dialog was answered with yes.
  if (await confirmDialog(question, words)) await clearHistory();
}

/** Earlier translations, newest first. Those of a language that the reader chose not to see are left out. */
export function HistoryRail({
  languages,
  hiddenIds,
}: {
  languages: readonly WorldLanguage[];
  hiddenIds: readonly string[];
}) {
  const history = useTranslatorStore((state) => state.history);
  // Undefined while no result is open, and then no row is marked as the current one.
  const openId = useTranslatorStore((state) => state.result?.historyId);
  const [showsAll, setShowsAll] = useState(false);
  const threshold = useSpoilerThreshold();
  // Filtered before the cut, so entries left out take up no places and are not counted: with 42
  // left, 30 are drawn and the button says "Show 12 older".
  const entries = history.filter(
    (entry) => !hiddenIds.includes(pairOf(entry).languageId) && !isTranslationHeldBack(entry, threshold),
  );
  const shown = showsAll ? entries : entries.slice(0, FIRST_SHOWN);
  return (
    <aside className="translator-history" aria-label="History">
      <div className="language-head">
        <h2 className="hvk-eyebrow">History</h2>
        {entries.length > 0 && (
          <Button size="small" look="quiet" onClick={() => void askToClear()}>
            Clear…
          </Button>
        )}
      </div>
      {entries.length === 0 && <p className="hvk-note">Your translations are kept here, on this computer.</p>}
      <ul>
        {shown.map((entry) => (
          <HistoryRow key={entry.id} entry={entry} languages={languages} isOpen={entry.id === openId} />
        ))}
      </ul>
      {shown.length < entries.length && (
        <Button look="link" onClick={() => setShowsAll(true)}>
          Show {entries.length - shown.length} older
        </Button>
      )}
    </aside>
  );
}

function HistoryRow(props: {
  entry: TranslatorHistoryEntry;
  languages: readonly WorldLanguage[];
  isOpen: boolean;
}) {
  const { entry, languages, isOpen } = props;
  // An entry can name a language that is not in `languages`. The row then shows the bare ids in
  // place of names.
  const language = languages.find(({ id }) => id === pairOf(entry).languageId);
  const nameOf = (id: string) =>
    id === ENGLISH ? "English" : (languages.find((one) => one.id === id)?.name ?? id);
  // `id` is unknown because it comes from a stored entry. One that is not among the choices is
  // shown as it stands.
  const labelOf = (id: unknown, choices: readonly { id: string; name: string }[] = []) =>
    choices.find((choice) => choice.id === id)?.name ?? textOrEmpty(id);
  // Empty labels are dropped, so an entry without register and mode gets no chips.
  const labels = [
    labelOf(entry.register, language?.registers),
    labelOf(entry.mode, language?.translation_modes),
  ].filter(Boolean);
  // The delete button stands beside the row's button, not in it, since HTML allows no button
  // inside another. `|| undefined` leaves `aria-current` off the rows that are not open.
  return (
    <li>
      <button
        type="button"
        className="translator-history__row"
        aria-current={isOpen || undefined}
        title={`${entry.input}\n→ ${entry.translation}`}
        onClick={() => reopenTranslation(entry)}
      >
        <span className="hvk-clip">{entry.input}</span>
        <span className="hvk-note hvk-clip">
          {nameOf(entry.source_language)} → {nameOf(entry.target_language)} ·{" "}
          {relativeTimeText(entry.timestamp)}
        </span>
        {labels.length > 0 && (
          <span className="hvk-actions">
            {labels.map((label, position) => (
              <Chip key={position}>{label}</Chip>
            ))}
          </span>
        )}
      </button>
      <IconButton small icon="x" label="Delete entry" onClick={() => void deleteFromHistory(entry.id)} />
    </li>
  );
}
