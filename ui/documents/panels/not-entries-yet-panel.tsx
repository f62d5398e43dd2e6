/*
 * Offers names in the text that are not linked yet, in two lists: those that match an entry and
 * those that do not. The search runs in steps over the masked text with a tally that lives as long
 * as the panel. Linking goes straight to the parent's onLink; creating first opens a dialog, then
 * links the name to the new entry and reports its id.
 */
import { useCallback, useState } from "react";

import { StubCreateDialog } from "../../editing/rich-text/stub-create-dialog.tsx";
import { useInSteps } from "../../store/use-in-steps.ts";
import { useLastKnown } from "../../store/use-last-known.ts";
import { useShownEntries } from "../../store/use-visible-entries.ts";
import { Button } from "../../widgets/button.tsx";
import { type NameCandidate, NameTally, notEntriesYetCandidates, searchedText } from "./name-candidates.ts";

interface NotEntriesYetPanelProps {
  /** A text does not link to itself. */
  own: string;
  body: string;
  isScript: boolean;
  isReadOnly: boolean;
  onLink: (text: string, id: string) => void;
  onCreated: (id: string) => void;
}

export function NotEntriesYetPanel({
  own,
  body,
  isScript,
  isReadOnly,
  onLink,
  onCreated,
}: NotEntriesYetPanelProps) {
  const entries = useShownEntries();
  // Made once per mounted panel. Its counts carry over from one body to the next, so a finished
  // search leaves only changed paragraphs to read.
  const [tally] = useState(() => new NameTally());
  // Stays the same function until an input changes, so opening the dialog does not hand useInSteps
  // a new search.
  const find = useCallback(
    () => notEntriesYetCandidates(searchedText(body, isScript), entries, tally),
    [body, isScript, entries, tally],
  );
  const found = useLastKnown(useInSteps(find)) ?? [];
  // Without a match the left side is undefined, which differs from any id, so names without an
  // entry stay.
  const candidates = found.filter(({ match }) => match?.entry.id !== own);
  const [creating, setCreating] = useState<string | null>(null);
  // An open dialog keeps the panel rendered even if the last candidate goes meanwhile; returning
  // null would unmount it.
  if (candidates.length === 0 && creating === null) return null;
  // The order of true and false decides which list is which: matched names first.
  const [linkable, missing] = [true, false].map((isEntry) =>
    candidates.filter(({ match }) => (match !== null) === isEntry),
  );
  // An empty list gives false, which React renders as nothing, heading included.
  const lines = (label: string, names: readonly NameCandidate[] = []) =>
    names.length > 0 && (
      <section className="hvk-stack hvk-stack--tight" aria-label={label}>
        <h2 className="hvk-eyebrow">{label}</h2>
        {names.map(({ text, count, match }) => (
          <div key={text} className="desk-line">
            <span className="hvk-clip">{text}</span>
            {count > 1 && <span className="hvk-count">{` ×${count}`}</span>}
            <Button
              look="quiet"
              size="small"
              className="hvk-end"
              icon={match ? "link" : "plus"}
              disabled={isReadOnly}
              title={
                match
                  ? `Link to ${match.entry.name}`
                  : "Create a placeholder entry with this name and link it"
              }
              onClick={() => (match ? onLink(text, match.entry.id) : setCreating(text))}
            >
              {match ? "Link" : "Create"}
            </Button>
          </div>
        ))}
      </section>
    );
  return (
    <>
      {lines("Not linked yet", linkable)}
      {lines("Not entries yet", missing)}
      {creating !== null && (
        <StubCreateDialog
          initialName={creating}
          onDismiss={() => setCreating(null)}
          onCreated={(id) => {
            setCreating(null);
            // The name is still the one from this render, though the state was just set to null.
            // The link is asked for before the parent hears of the new entry.
            onLink(creating, id);
            onCreated(id);
          }}
        />
      )}
    </>
  );
}
