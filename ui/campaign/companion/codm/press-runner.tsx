/*
 * Sends a Co-DM's presses and token moves, and draws the button that sets a press off. Both kinds
 * of action pass through runAndLook, which puts them under one busy flag and status and reads the
 * table again before the answer is handed on. PressButton draws an offer as a button, or as its
 * sentence when there is nothing to press.
 */
import type { ControlBoardDto, PressedCondition } from "../../../../common/campaign/hosted/wire-types.ts";
import { Button, type ButtonLook } from "../../../widgets/button.tsx";
import type { TableOutcome, TokenControls } from "../client/table-client.ts";
import { controlPressOutcome } from "../table/outcome-notices.ts";
import { useTable } from "../table/table-context.ts";
import { useSending } from "../table/use-sending.ts";
import type { ControlOffer, OfferedPress } from "./control-views.ts";

/** A press changes nothing here: its effect shows when the game master's side has applied it. */
export function usePressRunner({ controlRevision }: ControlBoardDto) {
  const { client, sendOnce, refresh } = useTable();
  const { busy, status, run } = useSending(controlPressOutcome);

  const runAndLook = (action: () => Promise<TableOutcome>) =>
    run(async () => {
      const answer = await action();
      // A refusal is followed by a refresh as well, since the board it was pressed on may be out
      // of date. An unreachable table is not asked again.
      if (answer.outcome !== "unreachable") await refresh();
      return answer;
    });

  return {
    busy,
    status,
    press({ verb, itemUid }: OfferedPress, condition?: PressedCondition, onTaken?: () => void): void {
      // The revision is that of the board the button was drawn from, or 0 when it has none.
      // Without a condition the key is left out altogether.
      const press = { verb, itemUid, controlRevision: controlRevision ?? 0, ...(condition && { condition }) };
      runAndLook(async () => {
        const answer = await sendOnce(press, (clientOpUid) =>
          client.campaignSessionInvokeControl({ ...press, clientOpUid }),
        );
        // Runs before the refresh, and for no outcome but ok, so a form or question stays open
        // after a failed press.
        if (answer.outcome === "ok") onTaken?.();
        return answer;
      });
    },
    moveToken: ({ handle, col, row }: TokenControls["tokens"][number], to: { col: number; row: number }) =>
      runAndLook(() =>
        client.campaignSessionMoveToken({
          tokenProjectionUid: handle,
          fromCol: col,
          fromRow: row,
          toCol: to.col,
          toRow: to.row,
        }),
      ),
  };
}

export type PressRunner = ReturnType<typeof usePressRunner>;

interface PressButtonProps {
  offer: ControlOffer;
  runner: PressRunner;
  testId: string;
  look?: ButtonLook;
  /** In place of sending it at once. */
  onPress?: (() => void) | undefined;
}

/**
 * An onPress replaces the sending, as when a button opens a form or a question first.
 */
export function PressButton({ offer, runner, testId, look, onPress }: PressButtonProps) {
  if ("absence" in offer)
    return (
      <span className="hvk-note" data-testid={`${testId}-absence`}>
        {offer.absence}
      </span>
    );
  return (
    <Button
      look={look}
      disabled={runner.busy}
      onClick={onPress ?? (() => runner.press(offer))}
      data-testid={testId}
    >
      {runner.busy ? "Working…" : offer.label}
    </Button>
  );
}
