import { useMemo, useState } from "react";

import { StubCreateDialog } from "../../editing/rich-text/stub-create-dialog.tsx";
import { useVisibleEntries } from "../../store/use-visible-entries.ts";
import { Button } from "../../widgets/button.tsx";
import { NameTally, notEntriesYetCandidates, searchedText } from "./name-candidates.ts";

interface NotEntriesYetPanelProps {
  body: string;
  isScript: boolean;
  isReadOnly: boolean;
  onLink: (text: string, id: string) => void;
  onCreated: (id: string) => void;
}

export function NotEntriesYetPanel({
  body,
  isScript,
  isReadOnly,
  onLink,
  onCreated,
}: NotEntriesYetPanelProps) {
  const entries = useVisibleEntries();
  const [tally] = useState(() => new NameTally());
  const candidates = useMemo(
    () => notEntriesYetCandidates(searchedText(body, isScript), entries, tally),
    [body, isScript, entries, tally],
  );
  const [creating, setCreating] = useState<string | null>(null);
  if (candidates.length === 0 && creating === null) return null;
  return (
    <section className="hvk-stack hvk-stack--tight" aria-label="Not entries yet">
      <h2 className="hvk-eyebrow">Not entries yet</h2>
      {candidates.map(({ text, count, match }) => (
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
              match ? `Link to ${match.entry.name}` : "Create a placeholder entry with this name and link it"
            }
            onClick={() => (match ? onLink(text, match.entry.id) : setCreating(text))}
          >
            {match ? "Link" : "Create"}
          </Button>
        </div>
      ))}
      {creating !== null && (
        <StubCreateDialog
          initialName={creating}
          onDismiss={() => setCreating(null)}
          onCreated={(id) => {
            setCreating(null);
            onLink(creating, id);
            onCreated(id);
          }}
        />
      )}
    </section>
  );
}
