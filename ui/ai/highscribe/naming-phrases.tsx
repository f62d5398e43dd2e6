/*
 * Lists the names doubted by the naming warnings it is given, minus those on the world's ignore
 * list, and lets the person add to that list. Warnings and ignores are reduced to the same kind of
 * key, which serves both to filter and to merge duplicates. Confirming an ignore writes to the
 * ignores store, whose change renders the list again without that row.
 */
import { namingIgnoreKey } from "../../../common/review-findings.ts";
import { LinkToEntry } from "../../editing/read-view/field-value.tsx";
import { useNamingIgnoresStore } from "../../editing/warnings/finding-stores.ts";
import type { WorldWarnings } from "../../editing/warnings/use-world-warnings.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { useLoaded } from "../../store/world-data.ts";
import { Button } from "../../widgets/button.tsx";
import { CollapsibleSection } from "../../widgets/section.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { useAttempt } from "../../widgets/use-attempt.ts";

/**
 * Limits the rows, not the count: with 130 phrases the heading says 130, and 100 rows are drawn
 * with a note below them.
 */
const MOST_PHRASES = 100;

/** The names that the naming check doubts, each once. They need no AI. */
export function NamingPhrases({ warnings }: { warnings: WorldWarnings }) {
  useLoaded(useNamingIgnoresStore);
  const { ignores, upsertIgnore } = useNamingIgnoresStore();
  const { problem, attempt } = useAttempt();
  const ignored = new Set(ignores.map(namingIgnoreKey));
  // A later warning with the same key replaces the value but keeps the first one's place. If a
  // phrase is doubted for the same reason in entry a and then in b, there is one row, and it links
  // to b.
  const phrases = new Map(
    warnings.naming.flatMap(({ source, entryId, message }) => {
      if (source?.kind !== "naming") return [];
      const { phrase, issueType: type } = source;
      const key = namingIgnoreKey({ phrase, type });
      // The second key has no type, so an ignore stored without one covers the phrase for every
      // type of issue.
      return ignored.has(key) || ignored.has(namingIgnoreKey({ phrase }))
        ? []
        : [[key, { phrase, type, entryId, message }] as const];
    }),
  );
  if (phrases.size === 0) return null;

  // The ignore is stored with its type, so the same phrase can still be listed for another type of
  // issue.
  async function ignoreNamingPhrase(phrase: string, type: string): Promise<void> {
    const isConfirmed = await confirmDialog(
      `Add "${phrase}" to this world's list of names to ignore? It is saved with your world and stays ignored next time.`,
      { title: "Permanently ignore", okLabel: "Add to ignores", cancelLabel: "Cancel" },
    );
    if (!isConfirmed) return;
    await attempt(
      () => upsertIgnore({ phrase, type, ignored_at: new Date().toISOString() }),
      "Nothing was changed:",
    );
  }
  return (
    <CollapsibleSection
      title="Doubtful names"
      defaultOpen={false}
      description="From the naming check, which runs on this computer"
      aside={<span className="hvk-count">{phrases.size}</span>}
    >
      {problem && (
        <SeverityNotice severity="danger" live>
          {problem}
        </SeverityNotice>
      )}
      <ul className="highscribe__rows">
        {[...phrases].slice(0, MOST_PHRASES).map(([key, { phrase, type, entryId, message }]) => (
          <li key={key} className="ask-line">
            <div>
              “{phrase}” in <LinkToEntry id={entryId} />
              <p className="hvk-note">{message}</p>
            </div>
            <Button
              size="small"
              look="quiet"
              className="hvk-end"
              onClick={() => void ignoreNamingPhrase(phrase, type)}
            >
              Ignore…
            </Button>
          </li>
        ))}
      </ul>
      {phrases.size > MOST_PHRASES && <p className="hvk-note">These are the first {MOST_PHRASES}.</p>}
    </CollapsibleSection>
  );
}
