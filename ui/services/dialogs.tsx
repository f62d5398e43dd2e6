import { useId, useState, type FormEvent } from "react";
import { create } from "zustand";
import { AppDialog, DialogText } from "../widgets/app-dialog.tsx";
import { Button, type ButtonLook } from "../widgets/button.tsx";
import { TextField } from "../widgets/text-field.tsx";

/** Questions and notices inside the window. A caller awaits the answer as it would a function's result. */

export interface AlertOptions {
  title?: string | undefined;
  okLabel?: string | undefined;
}

export interface ConfirmOptions extends AlertOptions {
  cancelLabel?: string | undefined;
  /** Something can be lost: the confirming button turns red, and the refusing one gets the focus. */
  danger?: boolean | undefined;
  defaultFocus?: "ok" | "cancel" | undefined;
}

export interface PromptOptions extends AlertOptions {
  message?: string | undefined;
  /** The field's label; the title when there is none. */
  label?: string | undefined;
  placeholder?: string | undefined;
  initialText?: string | undefined;
  cancelLabel?: string | undefined;
  /** A sentence on what is wrong with the text, or nothing. */
  validate?: ((text: string) => string | null | undefined) | undefined;
}

export interface DialogChoice {
  id: string;
  label: string;
  /** The default button. */
  primary?: boolean | undefined;
  danger?: boolean | undefined;
}

export interface ChoiceOptions {
  title?: string | undefined;
  choices: readonly DialogChoice[];
  /** What closing the dialog answers. */
  cancelId: string;
  /** False when only a button may close it. */
  dismissible?: boolean | undefined;
}

export type DialogRequest =
  | { kind: "alert"; message: string; options: AlertOptions; resolve: () => void }
  | { kind: "confirm"; message: string; options: ConfirmOptions; resolve: (yes: boolean) => void }
  | { kind: "prompt"; options: PromptOptions; resolve: (text: string | null) => void }
  | { kind: "choice"; message: string; options: ChoiceOptions; resolve: (id: string) => void };

interface DialogsState {
  /** The dialog on screen. */
  active: DialogRequest | null;
  /** Asked for while another was on screen, oldest first. */
  waiting: readonly DialogRequest[];
  present: (request: DialogRequest) => void;
  dismiss: () => void;
}

export const useDialogsStore = create<DialogsState>((set) => ({
  active: null,
  waiting: [],
  present: (request) =>
    set(({ active, waiting }) => (active ? { waiting: [...waiting, request] } : { active: request })),
  dismiss: () => set(({ waiting: [next = null, ...later] }) => ({ active: next, waiting: later })),
}));

/** Shows what `request` makes of the answer's receiver, and waits for the answer. */
function ask<Answer>(request: (resolve: (answer: Answer) => void) => DialogRequest): Promise<Answer> {
  return new Promise((settle) => {
    const { present, dismiss } = useDialogsStore.getState();
    present(
      request((answer) => {
        dismiss();
        settle(answer);
      }),
    );
  });
}

export const alertDialog = (message: string, options: AlertOptions = {}): Promise<void> =>
  ask<void>((resolve) => ({ kind: "alert", message, options, resolve }));

export const confirmDialog = (message: string, options: ConfirmOptions = {}): Promise<boolean> =>
  ask<boolean>((resolve) => ({ kind: "confirm", message, options, resolve }));

export const promptDialog = (options: PromptOptions): Promise<string | null> =>
  ask<string | null>((resolve) => ({ kind: "prompt", options, resolve }));

export const choiceDialog = (message: string, options: ChoiceOptions): Promise<string> =>
  ask<string>((resolve) => ({ kind: "choice", message, options, resolve }));

/** Whether a dialog that says this is on screen, or waits for its turn. */
export function isDialogOpen(message: string): boolean {
  const { active, waiting } = useDialogsStore.getState();
  return [active, ...waiting].some(
    (request) => request && "message" in request && request.message === message,
  );
}

/** Closes the question on screen that says this, because nothing hangs on its answer any more. */
export function withdrawChoice(message: string): void {
  const { active } = useDialogsStore.getState();
  if (active?.kind === "choice" && active.message === message) active.resolve(active.options.cancelId);
}

/** Draws the dialog that the store holds. The frame mounts it once. */
export function DialogHost() {
  const request = useDialogsStore((state) => state.active);
  const [shown, setShown] = useState({ request, turn: 0 });
  // Each request gets a dialog of its own, so that no text or focus passes from one to the next.
  if (shown.request !== request) setShown({ request, turn: shown.turn + 1 });
  return request && <DialogOf key={shown.turn} request={request} />;
}

function DialogOf({ request }: { request: DialogRequest }) {
  switch (request.kind) {
    case "alert":
      return <AlertQuestion {...request} />;
    case "confirm":
      return <ConfirmQuestion {...request} />;
    case "prompt":
      return <PromptQuestion {...request} />;
    case "choice":
      return <ChoiceQuestion {...request} />;
    default:
      return request satisfies never;
  }
}

function AlertQuestion({ message, options, resolve }: DialogRequest & { kind: "alert" }) {
  return (
    <AppDialog
      alert
      title={options.title ?? "Tavro"}
      onClose={() => resolve()}
      data-testid="app-dialog"
      actions={
        <Button look="primary" data-autofocus data-testid="app-dialog-ok" onClick={() => resolve()}>
          {options.okLabel ?? "Close"}
        </Button>
      }
    >
      <DialogText>{message}</DialogText>
    </AppDialog>
  );
}

function ConfirmQuestion({ message, options, resolve }: DialogRequest & { kind: "confirm" }) {
  const { title, okLabel = "Continue", cancelLabel = "Not now", danger = false } = options;
  const { defaultFocus = danger ? "cancel" : "ok" } = options;
  return (
    <AppDialog
      alert
      title={title ?? "Tavro"}
      onClose={() => resolve(false)}
      data-testid="app-dialog"
      actions={
        <>
          <Button
            look={danger ? "plain" : "quiet"}
            data-autofocus={defaultFocus === "cancel" || undefined}
            data-testid="app-dialog-cancel"
            onClick={() => resolve(false)}
          >
            {cancelLabel}
          </Button>
          <Button
            look={danger ? "danger-primary" : "primary"}
            data-autofocus={defaultFocus === "ok" || undefined}
            data-testid="app-dialog-ok"
            onClick={() => resolve(true)}
          >
            {okLabel}
          </Button>
        </>
      }
    >
      <DialogText>{message}</DialogText>
    </AppDialog>
  );
}

function PromptQuestion({ options, resolve }: DialogRequest & { kind: "prompt" }) {
  const { title = "Tavro", message, okLabel = "Continue", cancelLabel = "Not now", validate } = options;
  const [text, setText] = useState(options.initialText ?? "");
  // Nobody is told off before they have tried to go on.
  const [tried, setTried] = useState(false);
  const form = useId();
  const problem = validate?.(text) ?? null;
  const submit = (event: FormEvent) => {
    event.preventDefault();
    setTried(true);
    if (!problem) resolve(text);
  };
  return (
    <AppDialog
      title={title}
      quick
      onClose={() => resolve(null)}
      data-testid="app-dialog"
      actions={
        <>
          <Button look="quiet" data-testid="app-dialog-cancel" onClick={() => resolve(null)}>
            {cancelLabel}
          </Button>
          <Button look="primary" type="submit" form={form} data-testid="app-dialog-ok">
            {okLabel}
          </Button>
        </>
      }
    >
      {message && <DialogText>{message}</DialogText>}
      <form id={form} className="hvk-dialog__form" onSubmit={submit}>
        <TextField
          label={options.label ?? title}
          value={text}
          onChange={setText}
          placeholder={options.placeholder}
          error={tried ? problem : undefined}
          data-autofocus
          data-testid="app-dialog-input"
        />
      </form>
    </AppDialog>
  );
}

function lookOf({ primary, danger }: DialogChoice): ButtonLook {
  if (primary) return danger ? "danger-primary" : "primary";
  return danger ? "danger" : "quiet";
}

function ChoiceQuestion({ message, options, resolve }: DialogRequest & { kind: "choice" }) {
  const { title = "Tavro", choices, cancelId, dismissible = true } = options;
  return (
    <AppDialog
      alert
      title={title}
      onClose={dismissible ? () => resolve(cancelId) : undefined}
      data-testid="app-dialog"
      actions={choices.map((choice) => (
        <Button
          key={choice.id}
          look={lookOf(choice)}
          data-autofocus={choice.primary || undefined}
          data-testid={`app-dialog-choice-${choice.id}`}
          onClick={() => resolve(choice.id)}
        >
          {choice.label}
        </Button>
      ))}
    >
      <DialogText>{message}</DialogText>
    </AppDialog>
  );
}
