/*
 * Draws the side panel where a person settles what goes with a question apart from the entries
 * that match it. The pins live in the pinned-context store and the budget mode in the assistant
 * store or the conversation, so the panel itself keeps no copy of a choice. Pinning, unpinning and
 * changing the budget share one useAttempt, whose problem appears at the foot of the panel. The
 * rows of pins are looked up among all loaded entries, while the picker offers just the shown ones
 * that the assistant reads.
 */
import { useMemo } from "react";

import {
  type AssistantConversation,
  CONTEXT_BUDGET_MODES,
  type ContextBudgetMode,
} from "../../../common/ai/assistant.ts";
import { LinkToEntry } from "../../editing/read-view/field-value.tsx";
import { entriesMeantBy } from "../../store/entry-index.ts";
import { shownEntryName } from "../../store/rules/visible-entries.ts";
import { useSpoilerThreshold, useShownEntries } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Segments } from "../../widgets/segments.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { useAttempt } from "../../widgets/use-attempt.ts";
import { EntryPicker } from "../entry-picker.tsx";
import { isReadByAssistant } from "../read-by-ai.ts";
import { contextBudgetModeOf, setContextBudgetMode, useAssistantStore } from "./assistant-store.ts";
import { usePinnedContextStore } from "./pinned-context-store.ts";

/**
 * The Record type demands an entry for each budget mode, so a mode added to the union does not
 * compile until it has a label and a note here. The word counts are display text: editing them
 * does not alter how much is sent.
 */
const BUDGETS: Readonly<Record<ContextBudgetMode, { label: string; note: string }>> = {
  tight: { label: "Tight", note: "About 3,000 words of your entries go with each question." },
  balanced: { label: "Balanced", note: "About 6,000 words of your entries go with each question." },
  wide: { label: "Wide", note: "About 12,000 words of your entries go with each question." },
};

interface ContextPanelProps {
  /**
   * May be undefined, and the panel then shows the mode that the store holds for the next
   * conversation.
   */
  conversation: AssistantConversation | undefined;
  onClose: () => void;
}

/** What goes with a question besides the entries that match it. */
export function ContextPanel({ conversation, onClose }: ContextPanelProps) {
  const { pinnedIds, pin, unpin } = usePinnedContextStore();
  const nextMode = useAssistantStore((state) => state.nextBudgetMode);
  // Unfiltered on purpose of the lookup below: searched among the shown entries alone, a pin on a
  // hidden entry would be reported as gone.
  const entries = useWorldStore((world) => world.entries);
  const threshold = useSpoilerThreshold();
  const visible = useShownEntries();
  // The filter runs again only when the list of shown entries changes, not on each render that a
  // pin or a problem causes.
  const pinnable = useMemo(() => visible.filter(isReadByAssistant), [visible]);
  const { problem, attempt } = useAttempt();
  // An existing conversation answers for its own mode; nextBudgetMode counts only while there is
  // none.
  const mode = conversation ? contextBudgetModeOf(conversation) : nextMode;

  return (
    <aside className="hvk-ask__context" aria-label="Context" data-testid="halvek-context-panel">
      <header className="ask-line">
        <h2 className="hvk-heading hvk-heading--small">Context</h2>
        <IconButton small className="hvk-end" icon="x" label="Close the context" onClick={onClose} />
      </header>
      <section className="ask-stack">
        <h3 className="hvk-eyebrow">Pinned entries</h3>
        <p className="hvk-note">Tavro reads these with every question about this world.</p>
        <ul>
          {pinnedIds.map((id) => {
            // Used just for the label of the unpin button, which falls back to “Unpin it” where no
            // name comes back.
            const name = shownEntryName(entries, id, threshold);
            // A pin tells no type, and all that share its id are read.
            const rows = entriesMeantBy(entries, id);
            return (
              <li key={id} className="ask-line">
                {rows.map(({ type }) => (
                  <LinkToEntry key={type} id={id} types={[type]} />
                ))}
                {rows.length === 0 && <span className="hvk-note">An entry that is gone</span>}
                <IconButton
                  small
                  className="hvk-end"
                  icon="pin-off"
                  label={`Unpin ${name ?? "it"}`}
                  onClick={() => void attempt(() => unpin(id), "The entry was not unpinned.")}
                />
              </li>
            );
          })}
        </ul>
        <EntryPicker
          label="Pin an entry"
          among={pinnable}
          takenIds={pinnedIds}
          onPick={(id) => void attempt(() => pin(id), "The entry was not pinned.")}
        />
      </section>
      <section className="ask-stack">
        <h3 className="hvk-eyebrow">In this conversation</h3>
        <Segments
          label="How much of the world goes with a question"
          value={mode}
          options={CONTEXT_BUDGET_MODES.map((value) => ({ value, label: BUDGETS[value].label }))}
          onChange={(chosen) => void attempt(() => setContextBudgetMode(chosen), "The choice was not kept.")}
        />
        <p className="hvk-note">{BUDGETS[mode].note}</p>
      </section>
      {problem && (
        <SeverityNotice severity="danger" live>
          {problem}
        </SeverityNotice>
      )}
    </aside>
  );
}
