import { useEffect, useRef, useState } from "react";
import { useLocation, useNavigate } from "react-router";

import { followBin } from "../../store/bin-store.ts";
import { useBinToastStore, type UndoableRow } from "../../store/bin-toast-store.ts";
import { markOpenWorld } from "../../store/open-world.ts";
import { Button } from "../../widgets/button.tsx";
import { ProgressBar } from "../../widgets/progress-bar.tsx";
import { Toast, ToastPlace } from "../../widgets/toast.tsx";
import { useToastTimer } from "../../widgets/toast-timer.ts";
import { leaveForms } from "../../services/close-guard.ts";
import { alertDialog } from "../../services/dialogs.tsx";
import { keysText } from "../../services/shortcuts-keys.ts";
import { withoutClassSentence } from "./bin-rows.ts";
import { restoreInSteps, ROWS_IN_A_STEP } from "./restore-in-steps.ts";

const BIN_ROUTE = "/trash";

/** Tells of everything that goes to the Bin, from wherever, and takes it back. The frame mounts it once. */
export function BinToast() {
  const { items: offered, message, seq, dismiss } = useBinToastStore();
  const navigate = useNavigate();
  // There the same things stand in the list, with more ways to go on.
  const items = useLocation().pathname === BIN_ROUTE ? null : offered;
  const isUndoing = useRef(false);
  const isStopped = useRef(false);
  /** Null too once the person has closed the news of it. */
  const [progress, setProgress] = useState<Progress | null>(null);
  const hold = useToastTimer(items === null || progress ? null : seq, dismiss);
  useEffect(followBin, []);

  async function undo(): Promise<void> {
    const rows = useBinToastStore.getState().items;
    if (!rows || isUndoing.current) return;
    isUndoing.current = true;
    isStopped.current = false;
    dismiss();
    const isSameWorld = markOpenWorld();
    if (rows.length > ROWS_IN_A_STEP) setProgress({ done: 0, total: rows.length });
    const { failed, skipped, left } = await undoRemoval(rows, (done) => {
      setProgress((shown) => shown && { ...shown, done });
      return !isStopped.current && isSameWorld();
    });
    setProgress(null);
    isUndoing.current = false;
    if (left.length > 0 && isSameWorld()) useBinToastStore.getState().show(left);
    if (failed.length > 0) await tellFailures(failed);
    if (skipped.length > 0) await alertDialog(withoutClassSentence(skipped), { title: "Undo" });
  }
  const canUndo = items !== null && !items.every(isKeptCopy);
  useUndoKeys(canUndo ? undo : null);

  if (progress) {
    const stop = () => void (isStopped.current = true);
    return <UndoProgress {...progress} onStop={stop} onDismiss={() => setProgress(null)} />;
  }
  if (!items) return null;
  return (
    <ToastPlace>
      <div className="hvk-bin-toast" {...hold}>
        <Toast key={seq} icon="trash-2" onDismiss={dismiss} data-testid="bin-toast">
          <span data-testid="bin-toast-message">{message ?? removalSentence(items)}</span>
          <span className="hvk-bin-toast__ways">
            {canUndo && (
              <Button
                look="link"
                title={keysText("Z")}
                data-testid="bin-toast-undo"
                onClick={() => void undo()}
              >
                Undo
              </Button>
            )}
            <Button
              look="link"
              data-testid="bin-toast-open"
              onClick={() =>
                leaveForms(() => {
                  dismiss();
                  void navigate(BIN_ROUTE);
                })
              }
            >
              Open the Bin
            </Button>
          </span>
        </Toast>
      </div>
    </ToastPlace>
  );
}

/** It was never removed from anywhere, and without it the Bin no longer has what was replaced. */
const isKeptCopy = ({ scope, kind }: UndoableRow): boolean => scope === "device" && kind === "entry";

function removalSentence(items: readonly UndoableRow[]): string {
  const [first] = items;
  if (items.length === 1) return `“${first!.label}” is in the Bin.`;
  const noun = items.every(({ kind }) => kind === "entry") ? "entries" : "things";
  return `${items.length} ${noun} are in the Bin.`;
}

interface Progress {
  done: number;
  total: number;
}

function UndoProgress(props: Progress & { onStop: () => void; onDismiss: () => void }) {
  const { done, total, onStop, onDismiss } = props;
  return (
    <ToastPlace>
      <div className="hvk-bin-toast">
        <Toast icon="trash-2" onDismiss={onDismiss} data-testid="bin-toast-progress">
          {`Putting ${total} things back…`}
          <ProgressBar value={done / total} label="Put back" />
          <span className="hvk-bin-toast__ways">
            <Button look="link" onClick={onStop}>
              Stop
            </Button>
          </span>
        </Toast>
      </div>
    </ToastPlace>
  );
}

/**
 * Brings the rows back for as long as `goOn` wants it. `failed` names those that could not come, `skipped` the characters
 * who did not get a class back, and `left` are the rows that were not tried.
 */
async function undoRemoval(
  rows: readonly UndoableRow[],
  goOn: (done: number) => boolean,
): Promise<{ failed: string[]; skipped: string[]; left: readonly UndoableRow[] }> {
  const failed: string[] = [];
  const skipped: string[] = [];
  let done = 0;
  for await (const step of restoreInSteps(rows)) {
    failed.push(...step.filter(({ answer }) => answer.outcome !== "ok").map(({ row }) => row.label));
    skipped.push(...step.flatMap(({ answer }) => answer.reattachSkipped));
    done += step.length;
    if (!goOn(done)) break;
  }
  return { failed, skipped, left: rows.slice(done) };
}

async function tellFailures(failed: readonly string[]): Promise<void> {
  const what = failed.length === 1 ? `“${failed[0]}”` : `${failed.length} items`;
  await alertDialog(
    `${what} could not be put back. Nothing was overwritten. Open the Bin to see why and restore from there.`,
    { title: "Undo" },
  );
}

const TYPING_PLACES = "input:not([type=checkbox], [type=radio]), textarea, select, [contenteditable]";

/** The toast is too far away for the Tab key, so the keys that undo everywhere else do it here too. */
function useUndoKeys(undo: (() => Promise<void>) | null): void {
  const latest = useRef(undo);
  useEffect(() => void (latest.current = undo));
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent): void => {
      const isUndo = (event.ctrlKey || event.metaKey) && !event.shiftKey && event.key.toLowerCase() === "z";
      // Whoever is typing takes back letters, not what is in the Bin.
      const isTyping = event.target instanceof Element && event.target.closest(TYPING_PLACES) !== null;
      if (!latest.current || !isUndo || isTyping || event.defaultPrevented) return;
      event.preventDefault();
      void latest.current();
    };
    window.addEventListener("keydown", onKeyDown);
    return () => window.removeEventListener("keydown", onKeyDown);
  }, []);
}
