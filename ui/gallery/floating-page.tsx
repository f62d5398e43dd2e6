/*
 * Lets a developer open the floating widgets by hand and read the outcome in one line of text.
 * There are two ways of asking: the service functions return a promise, whose value one helper
 * writes to that line, while the two dialogs in the markup are mounted by a boolean in state and
 * unmounted by their own closing handler. The gallery mounts DialogHost, from the same module as
 * the service functions, beside this page.
 */
import { useState } from "react";
import { alertDialog, choiceDialog, confirmDialog, promptDialog } from "../services/dialogs.tsx";
import { AppDialog } from "../widgets/app-dialog.tsx";
import { Button } from "../widgets/button.tsx";
import { FormDialog } from "../widgets/form-dialog.tsx";
import { ContextMenu, Menu, type MenuLine } from "../widgets/menu.tsx";
import { Popover } from "../widgets/popover.tsx";
import { TextField } from "../widgets/text-field.tsx";
import { TickBox } from "../widgets/tick.tsx";
import { Toast, ToastPlace } from "../widgets/toast.tsx";

const nothing = () => undefined;

/** Menus, dialogs and toasts: press a button to see one. The last line says what was answered. */
export function FloatingPage() {
  const [answer, setAnswer] = useState("Nothing asked yet.");
  // Shared by the "Bells" line of both menus and the tick box in the popover, so a change in one
  // shows in the others.
  const [tags, setTags] = useState(true);
  const [form, setForm] = useState(false);
  const [question, setQuestion] = useState(false);
  // Kept here and not inside the form, so what was typed is still there when the form is dismissed
  // and opened again. While it is "", canAct is false.
  const [name, setName] = useState("Low Bridge");
  // Starts as true, so the toast is there at once. Nothing on the page sets it back to true, so a
  // dismissed toast returns when the page is mounted again.
  const [toast, setToast] = useState(true);
  // Takes a promise that is already under way. String() makes any answer printable: true becomes
  // "Answer: true" and null becomes "Answer: null". The `void` marks that nobody waits for the
  // result.
  const told = (promise: Promise<unknown>) =>
    void promise.then((value) => setAnswer(`Answer: ${String(value)}`));
  // Built anew at every render, because the "Bells" line needs the current value of tags both for
  // its tick and for turning it round.
  const lines: MenuLine[] = [
    { label: "Open", icon: "book-open", shortcut: "Enter", onSelect: () => setAnswer("Open") },
    { label: "Copy as new entry", icon: "copy", onSelect: () => setAnswer("Copy") },
    { label: "Bells", checked: tags, onSelect: () => setTags(!tags) },
    { label: "Place", entryType: "place", onSelect: nothing },
    { label: "Not now", icon: "clock", disabled: true, onSelect: nothing },
    { kind: "rule" },
    { label: "Move to Bin", icon: "trash-2", danger: true, onSelect: () => setAnswer("Bin") },
  ];
  // A function and not a promise, so the question is asked when the button is pressed and not
  // while the page renders. The same holds for the two below.
  const confirmBin = () =>
    confirmDialog(
      "Move 3 entries to the Bin?\n\n• The Chalk Office\n• The Rope of Nine Hands\n• Waders\n\nYou can restore each one from the Bin.",
      {
        title: "Move selected entries to the Bin",
        okLabel: "Move 3 to the Bin",
        cancelLabel: "Keep",
        danger: true,
      },
    );
  // Asked from the Choice button and also from inside the open AppDialog, which shows one dialog
  // lying over another. The cancelId has to be the id of one of the choices, here the first.
  const chooseEnding = () =>
    choiceDialog("Merrowhythe has changes that are not saved yet.", {
      title: "Unsaved changes",
      cancelId: "cancel",
      choices: [
        { id: "cancel", label: "Cancel" },
        { id: "discard", label: "Discard", danger: true },
        { id: "save", label: "Save", primary: true },
      ],
    });
  const askName = () =>
    promptDialog({
      title: "Name this preset",
      okLabel: "Save preset",
      placeholder: "e.g. Spring tide",
      // Null accepts the text and a string is the reason for refusing it. Three spaces are trimmed
      // to "", which is falsy, so they are refused like an empty field.
      validate: (text) => (text.trim() ? null : "Give the preset a name."),
    });

  return (
    <main className="hvk-page">
      <p aria-live="polite" data-testid="answer">
        {answer}
      </p>
      <div className="hvk-actions">
        <Menu
          trigger={<Button icon="ellipsis">Menu</Button>}
          heading="The Drowned Chapter-house"
          lines={lines}
        />
        <Popover trigger={<Button icon="tag">Popover</Button>} label="Tags">
          <TickBox checked={tags} onChange={setTags}>
            bells
          </TickBox>
        </Popover>
        <Button
          onClick={() => told(alertDialog("Nothing was deleted: the disk is full.", { title: "Not moved" }))}
        >
          Alert
        </Button>
        <Button onClick={() => told(confirmBin())}>Confirm</Button>
        <Button onClick={() => told(chooseEnding())}>Choice</Button>
        <Button onClick={() => told(askName())}>Prompt</Button>
        <Button onClick={() => setForm(true)}>Dialog</Button>
        <Button onClick={() => setQuestion(true)}>Form</Button>
        <ContextMenu heading="Waders" lines={lines}>
          <span className="hvk-tag">Right-click here</span>
        </ContextMenu>
      </div>
      {form && (
        <AppDialog
          eyebrow="Library"
          title="A dialog that asks"
          onClose={() => setForm(false)}
          wide
          actions={
            <Button look="primary" onClick={() => told(chooseEnding())}>
              Ask on top…
            </Button>
          }
        >
          <p className="hvk-text">A question may open over a form.</p>
        </AppDialog>
      )}
      {question && (
        <FormDialog
          title="New place"
          text="A form that fails the first time."
          actLabel="Make the place"
          busyLabel="Making it…"
          canAct={name !== ""}
          failure="No place was made."
          onAct={async () => {
            // The pause of 800 milliseconds keeps the promise pending long enough for the busy
            // label to be seen.
            await new Promise((done) => setTimeout(done, 800));
            // Thrown inside an async function, so it reaches the form as a rejected promise. This
            // happens at every attempt; the form goes away through onDismiss.
            throw new Error("The disk is full.");
          }}
          onDismiss={() => setQuestion(false)}
          testId="gallery"
        >
          <TextField label="Name" value={name} onChange={setName} data-autofocus />
        </FormDialog>
      )}
      {toast && (
        <ToastPlace>
          <Toast
            icon="trash-2"
            action={{ label: "Undo", onClick: () => setAnswer("Undo") }}
            onDismiss={() => setToast(false)}
          >
            “Waders” is in the Bin.
          </Toast>
        </ToastPlace>
      )}
    </main>
  );
}
