/*
 * Shows a notice on entries marked for follow-up and lets the writer clear that mark. The click
 * reads the entry from the world store, saves it without the mark, and shows a failure under the
 * notice, which stays so that the click can be repeated.
 */
import { useState } from "react";

import { withReason } from "../../../common/display-words.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import type { ShownEntry } from "../../store/rules/visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";

/** Says that an entry still waits for its content, until its writer says that it is complete. */
export function StubBanner({ entry: row }: { entry: ShownEntry }) {
  const [isSaving, setSaving] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);
  // Only the boolean true counts, so a text such as "true" shows no banner. This return has to
  // stay below the hooks, which must run on every render.
  if (row.entry["needs_followup"] !== true) return null;

  async function markComplete(): Promise<void> {
    setSaving(true);
    setProblem(null);
    try {
      const { getEntryById, updateEntry } = useWorldStore.getState();
      // The entry given to the banner is the one prepared for a reader and can have fields
      // withheld. The save therefore starts from the store's entry.
      const whole = getEntryById(row.entry.id, row.type);
      if (!whole) throw new Error("The entry is no longer in this world.");
      // Takes the key out altogether instead of setting it to false.
      const { needs_followup: _done, ...entry } = whole.entry;
      await updateEntry({ ...whole, entry: entry as LoadedEntry["entry"] });
    } catch (error) {
      setProblem(withReason("The entry was not marked complete.", error));
    } finally {
      setSaving(false);
    }
  }

  return (
    <div className="read-stub" role="status">
      <SeverityNotice
        severity="warn"
        actions={
          <Button size="small" busy={isSaving} onClick={() => void markComplete()}>
            Mark complete
          </Button>
        }
        data-testid="stub-banner"
      >
        <strong>This is a placeholder.</strong> Fill in details or mark it complete when you're done. Tavro's
        checks list every placeholder under "Marked for follow-up".
      </SeverityNotice>
      {problem && (
        <SeverityNotice severity="danger" live>
          {problem}
        </SeverityNotice>
      )}
    </div>
  );
}
