/*
 * Lists the drafts of a pack that wait for a decision and lets the owner open, retry, save or
 * remove them. A queue row is turned into a brief, which gives the row its name on screen and is
 * what the retry buttons send off. Saving and removing both end in the same drop, which takes the
 * row off the queue and shows the queue that comes back. The row carries its draft, so a save has
 * to finish before the drop.
 */
import { useState } from "react";

import type { ReviewQueueEntry } from "../../../common/studio/drafting.ts";
import type { PackSummary } from "../../../common/studio/registry.ts";
import { textsOf } from "../../../common/unknown-values.ts";
import { MarkdownPreview } from "../../ai/wiki-linked-text.tsx";
import { bridge } from "../../bridge/devadidov.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { Facts } from "../../widgets/facts.tsx";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { useDraftRunStep } from "../draft-run/draft-run-card.tsx";
import { saveDraft } from "../draft-run/draft-saving.ts";
import { plannedIdOf } from "../draft-run/draft-run-store.ts";
import type { DraftBrief } from "../drafting/entry-pipeline.ts";
import { BODY } from "../shared/studio-entries.ts";
import { PortionedTable } from "../shared/studio-parts.tsx";
import { valueAsText } from "../shared/typed-values.ts";
import { usePackAnswer } from "../shared/use-answer.ts";
import { ReadProblem, useWork, WorkNotice } from "../shared/use-work.tsx";
import { DraftButton } from "./writing/brief-dialog.tsx";

/**
 * Picks the known texts out of the stored brief, then sets the id and type from the row itself,
 * after the spread, so that these win. An empty name falls back to a readable form of the entry
 * id, which gives the table and dialogs something to show.
 */
function briefOf(row: ReviewQueueEntry): DraftBrief {
  const { entry_id, entry_type, brief } = row;
  const texts = textsOf(brief, "name", "brief", "source_a_id", "source_b_id");
  return { ...texts, entry_id: plannedIdOf(row), entry_type, name: texts.name || humanizeLabel(entry_id) };
}

/**
 * The stored error is read through textsOf for its message alone, as the brief is above.
 */
const reasonOf = (row: ReviewQueueEntry): string => textsOf(row.last_error, "message").message;

export function ReviewQueueTab({ pack }: { pack: PackSummary }) {
  const queue = usePackAnswer("reviewQueueList", pack.pack_id, useDraftRunStep());
  const work = useWork();
  // Holds the row itself, not its id, so the dialog keeps its content even if the queue is read
  // again while it is open.
  const [opened, setOpened] = useState<ReviewQueueEntry | null>(null);
  // The answer to the removal is the new queue, so it is taken straight into view without a second
  // read.
  const drop = async (row: ReviewQueueEntry) =>
    queue.take(await bridge().reviewQueueRemove(row.entry_id, pack.pack_id));
  async function remove(row: ReviewQueueEntry): Promise<void> {
    const question = {
      title: `Remove ${briefOf(row).name}?`,
      okLabel: "Remove",
      cancelLabel: "Keep",
      danger: true,
    };
    // Asks only when a draft would be lost. A row without one goes at once, and a refusal leaves
    // the row where it is.
    if (!row.draft || (await confirmDialog("Its draft is kept nowhere else.", question))) await drop(row);
  }
  async function keep(row: ReviewQueueEntry): Promise<void> {
    // Comes first on purpose: if the save throws, the row stays in the queue and the dialog stays
    // open, with the draft still there. The empty object is for a row without a draft, for which
    // the dialog's save button is disabled.
    await saveDraft(pack, briefOf(row), row.draft ?? {});
    await drop(row);
    setOpened(null);
    work.setNote({ severity: "ok", text: `${briefOf(row).name} is in the pack, as an AI draft.` });
  }
  // Lets the table treat a queue that is not in yet as empty. The notice for an empty queue tests
  // queue.value itself, so it does not appear while the answer is still awaited.
  const rows = queue.value ?? [];
  return (
    <>
      <ReadProblem of={[queue]} />
      <WorkNotice work={work} />
      {queue.value?.length === 0 && (
        <EmptyState
          icon="inbox"
          title="Nothing waits for you"
          body="Drafts that fail, or whose names clash with your world’s, are kept here."
        />
      )}
      {rows.length > 1 && (
        <div>
          <DraftButton pack={pack} briefs={rows.map(briefOf)} label="Retry all" />
        </div>
      )}
      {rows.length > 0 && (
        <PortionedTable
          label="Review queue"
          rows={rows}
          rowKey={({ entry_id }) => entry_id}
          columns={[
            { key: "name", head: "Name", cell: (row) => briefOf(row).name },
            {
              key: "stage",
              head: "State",
              // Two looks for the stage: flagged is a warning, and any other value is shown as
              // failed.
              cell: ({ stage }) =>
                stage === "flagged" ? <Chip tone="warn">Flagged</Chip> : <Chip tone="danger">Failed</Chip>,
            },
            { key: "why", head: "Why", width: "45%", cell: reasonOf },
            {
              key: "actions",
              head: "",
              number: true,
              // Removing runs as tracked work, so while it is busy the Remove buttons of the other
              // rows are disabled too. Opening merely sets state and needs no such guard.
              cell: (row) => (
                <span className="studio-buttons">
                  <Button size="small" onClick={() => setOpened(row)}>
                    Open
                  </Button>
                  <DraftButton pack={pack} briefs={[briefOf(row)]} label="Retry" />
                  <Button
                    size="small"
                    look="quiet"
                    disabled={work.isBusy}
                    onClick={() => work.start(() => remove(row))}
                  >
                    Remove
                  </Button>
                </span>
              ),
            },
          ]}
        />
      )}
      {opened && (
        <FormDialog
          wide
          title={briefOf(opened).name}
          text={reasonOf(opened)}
          actLabel="Save into the pack"
          busyLabel="Saving…"
          canAct={opened.draft !== undefined}
          onAct={() => keep(opened)}
          onDismiss={() => setOpened(null)}
          testId="cs-queued"
        >
          <Facts
            facts={[
              ["Brief", briefOf(opened).brief],
              ["Confidence", humanizeLabel(opened.final_confidence ?? "not given")],
            ]}
          />
          <div className="studio-value">
            <MarkdownPreview
              compact
              value={opened.draft ? valueAsText(opened.draft[BODY]) : "No draft came of it."}
            />
          </div>
        </FormDialog>
      )}
    </>
  );
}
