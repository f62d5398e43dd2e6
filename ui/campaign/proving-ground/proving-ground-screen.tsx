/*
 * Picks one of three views for the proving ground: a waiting view for a live-table player who has
 * no table yet, the play view once the stepper stands at "play" with a table active, and the setup
 * in the remaining cases. The table and the stepper live in separate stores, and two effects tie
 * them to the open world and to each other. The two dialogs can lie over whichever view is shown,
 * but need an active table.
 */
import { useEffect } from "react";

import { useAiStatus } from "../../ai/ai-status.tsx";
import { useWorldStore } from "../../store/world-store.ts";
import { Page } from "../../widgets/page.tsx";
import { BoardEditorDialog } from "./board-editor.tsx";
import { useProvingGroundLedgerStore } from "./ledger-store.ts";
import { AwaitingTable } from "./live-parts.tsx";
import { useLiveTableStore } from "./live-table-store.ts";
import { PlayView } from "./play-view.tsx";
import { useProvingGroundSessionStore } from "./session-store.ts";
import { useProvingGroundSetupStore } from "./setup-store.ts";
import { ConfirmPlay, SetupView } from "./setup-view.tsx";

export function ProvingGroundScreen() {
  const { active } = useProvingGroundSessionStore();
  const { stepper, confirming, boardEditorOpen, reset } = useProvingGroundSetupStore();
  const isAwaitingTable = useLiveTableStore(({ mode }) => mode === "player") && !active;
  const ai = useAiStatus();

  // Until a world has loaded, the core may still answer for the one before.
  const world = useWorldStore(({ status, path }) => (status === "loading" ? null : path));
  // Runs on mount and again when the world's path changes; the null that stands for loading makes
  // it wait. The three calls are started together and none is awaited.
  useEffect(() => {
    if (world === null) return;
    void useProvingGroundSessionStore.getState().load();
    void useProvingGroundSessionStore.getState().readRulesAgain();
    void useProvingGroundLedgerStore.getState().load();
  }, [world]);

  const isPlaying = stepper.stage === "play";
  // A world reset sets `active` to null in the session store while the stepper may still say
  // "play", so the stage has to be taken back here.
  useEffect(() => {
    if (isPlaying && !active) reset();
  }, [isPlaying, active, reset]);

  // PlayView is keyed by the table's id, so going to another table mounts it afresh and carries no
  // local state over.
  return (
    <Page className="proving" narrow={!isPlaying} data-testid="proving-ground">
      {isAwaitingTable ? (
        <AwaitingTable />
      ) : isPlaying && active ? (
        <PlayView key={active.metadata.id} session={active} ai={ai} />
      ) : (
        <SetupView ai={ai} />
      )}
      {active && confirming && <ConfirmPlay session={active} />}
      {active && boardEditorOpen && <BoardEditorDialog session={active} />}
    </Page>
  );
}
