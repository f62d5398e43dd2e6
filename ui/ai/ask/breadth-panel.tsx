/*
 * Lets the person narrow a question that matched too many entries. The chips toggle entries in a
 * local list of exclusions, and the button hands that list to the assistant store, which asks the
 * question behind the warning again. Once `proceeded` is true, a short note takes the place of the
 * chips.
 */
import { useState } from "react";

import type { BreadthWarning } from "../../../common/ai/assistant.ts";
import { entryKey } from "../../store/loaded-entry.ts";
import { shownEntryName } from "../../store/rules/visible-entries.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { FilterButton } from "../../widgets/filter-button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { useTypeName } from "../type-name.ts";
import { proceedWithBreadth, useAssistantStore } from "./assistant-store.ts";

interface BreadthPanelProps {
  /**
   * The message that carries the warning. The store looks it up in the open conversation and does
   * nothing when it is not there.
   */
  messageId: string;
  warning: BreadthWarning;
  proceeded: boolean;
}

/** A question matched many entries: the person takes out those that do not matter before anything is sent. */
export function BreadthPanel({ messageId, warning, proceeded }: BreadthPanelProps) {
  // Holds the entry objects of the warning itself, compared by reference, so two entries that
  // share an id but differ in type are taken out separately.
  const [excluded, setExcluded] = useState<BreadthWarning["entries"]>([]);
  const inFlight = useAssistantStore((state) => state.inFlight);
  const entries = useWorldStore((world) => world.entries);
  const threshold = useSpoilerThreshold();
  const typeName = useTypeName();

  // This return has to stay below the hooks, which React needs to run in the same order at every
  // render. The count is that of the warning, before exclusions: 40 matches with 3 taken out read
  // "40 matching entries (3 excluded)".
  if (proceeded) {
    return (
      <p className="hvk-note" data-testid="halvek-breadth-proceeded">
        Proceeded. Answered from {warning.entryCount} matching entries
        {excluded.length > 0 && ` (${excluded.length} excluded)`}.
      </p>
    );
  }
  // The two lists passed on are built from `excluded` in the same order, so an id and its type
  // share a position. With nothing taken out both are empty. The button is disabled while a
  // question runs, because a new ask aborts the running one.
  return (
    <SeverityNotice
      severity="warn"
      variant="banner"
      glyph=""
      className="ask-breadth"
      data-testid="halvek-breadth-panel"
    >
      <p>
        Your question matches <strong>{warning.entryCount}</strong>
        {" entries. Remove any that aren't relevant, then proceed."}
      </p>
      <div className="ask-breadth__chips" data-testid="halvek-breadth-chips">
        {warning.entries.map((entry) => {
          // The name is looked up in the open world under the present spoiler threshold first. The
          // one stored in the warning is used when that lookup gives null or undefined.
          const { id, name, type } = entry;
          const isOut = excluded.includes(entry);
          return (
            <FilterButton
              key={entryKey(type, id)}
              active={!isOut}
              entryType={type}
              title={isOut ? "Add back" : "Remove from this question"}
              onClick={() =>
                setExcluded(isOut ? excluded.filter((other) => other !== entry) : [...excluded, entry])
              }
              data-testid={`halvek-breadth-chip-${id}`}
            >
              {shownEntryName(entries, id, threshold, type) ?? name} ({typeName(type).toLowerCase()}){" "}
              <span aria-hidden="true">{isOut ? "+" : "✕"}</span>
            </FilterButton>
          );
        })}
      </div>
      <Button
        disabled={inFlight}
        onClick={() =>
          void proceedWithBreadth(messageId, {
            excludeEntryIds: excluded.map(({ id }) => id),
            excludeEntryTypes: excluded.map(({ type }) => type),
          })
        }
        data-testid="halvek-breadth-proceed"
      >
        {inFlight ? "Proceeding…" : "Proceed"}
      </Button>
    </SeverityNotice>
  );
}
