import { useEffect, useId, useRef, type FormEvent, type ReactNode } from "react";

import { AppDialog, DialogText } from "./app-dialog.tsx";
import { Button } from "./button.tsx";
import { SeverityNotice } from "./severity-notice.tsx";
import { useAttempt } from "./use-attempt.ts";

export interface FormDialogProps {
  title: string;
  /** What the person should know before they answer. */
  text?: string | undefined;
  /** What the main button says, and what it says while it works. */
  actLabel: string;
  busyLabel: string;
  /** What the other button says. */
  refuseLabel?: string | undefined;
  /** Whether the fields hold enough to act on. */
  canAct?: boolean | undefined;
  /** The dialog waits for it. What it throws is shown, and the dialog stays; closing it is the caller's. */
  onAct: () => Promise<void> | void;
  /** What did not happen, as a sentence before the reason. */
  failure?: string | undefined;
  onDismiss: () => void;
  wide?: boolean | undefined;
  /** The fields. A function learns whether the dialog is at work. */
  children: ReactNode | ((isBusy: boolean) => ReactNode);
  /** `new-entry` makes `new-entry-dialog`, and in it `new-entry-cancel`, `new-entry-confirm`, `new-entry-problem`. */
  testId: string;
}

/** A few fields and one action over the window. Enter acts, as in every form. */
export function FormDialog(props: FormDialogProps) {
  const { title, actLabel, busyLabel, refuseLabel = "Not now", canAct = true, testId, children } = props;
  const form = useId();
  const { isBusy, problem, attempt } = useAttempt();
  const typedIn = useRef<Element>(null);
  const submit = (event: FormEvent) => {
    event.preventDefault();
    // The dialog may have been opened from another form, which must not be sent with it.
    event.stopPropagation();
    if (!canAct || isBusy) return;
    typedIn.current = document.activeElement;
    void attempt(props.onAct, props.failure);
  };
  useEffect(() => {
    if (!isBusy && document.activeElement === document.body) (typedIn.current as HTMLElement | null)?.focus();
  }, [isBusy]);
  return (
    <AppDialog
      title={title}
      wide={props.wide}
      // What is under way cannot be taken back by looking away.
      onClose={isBusy ? undefined : props.onDismiss}
      data-testid={`${testId}-dialog`}
      actions={
        <>
          <Button look="quiet" disabled={isBusy} onClick={props.onDismiss} data-testid={`${testId}-cancel`}>
            {refuseLabel}
          </Button>
          <Button
            look="primary"
            type="submit"
            form={form}
            disabled={!canAct}
            busy={isBusy}
            busyLabel={busyLabel}
            data-testid={`${testId}-confirm`}
          >
            {actLabel}
          </Button>
        </>
      }
    >
      {props.text && <DialogText>{props.text}</DialogText>}
      {/* Words typed now would not go with those that are under way. */}
      <form id={form} className="hvk-dialog__form" inert={isBusy} onSubmit={submit}>
        {typeof children === "function" ? children(isBusy) : children}
        {problem && (
          <SeverityNotice severity="danger" live data-testid={`${testId}-problem`}>
            {problem}
          </SeverityNotice>
        )}
      </form>
    </AppDialog>
  );
}
