import { Dialog as Base } from "@base-ui/react/dialog";
import { useRef, useState, type ReactNode } from "react";
import { classNames } from "./class-names.ts";
import { focusAtOnce } from "./focus-at-once.ts";
import { handBack } from "./hand-back.ts";
import { useListsFirst } from "./lists-first.ts";
import { usePlaceOnTop } from "./place-on-top.ts";
import { isSecondPress, useOwnPressesOnly } from "./second-press.ts";
import { useTypedWords } from "./typed-words.ts";

export interface AppDialogProps {
  title: string;
  eyebrow?: string | undefined;
  /** Escape, or a press beside the dialog. Without it only the buttons close it. */
  onClose?: (() => void) | undefined;
  /** Buttons, the main one last. With three, the first stands alone at the left. */
  actions?: ReactNode;
  wide?: boolean | undefined;
  /** Hangs from the top of the window, for dialogs whose height changes while one types. */
  top?: boolean | undefined;
  /** Interrupts with a question, rather than offering a form. */
  alert?: boolean | undefined;
  /** One short answer, a search, or what is saved while one types: it closes without a question. */
  quick?: boolean | undefined;
  children?: ReactNode;
  "data-testid"?: string | undefined;
}

const FLOATING = "[role=menu], [role=dialog], [role=alertdialog]";

/**
 * A question or a small form over the window. Mount it while it is open. The focus goes to the element
 * with `data-autofocus`, else to the first control, and returns to where it was.
 */
export function AppDialog(props: AppDialogProps) {
  const {
    title,
    eyebrow,
    onClose,
    actions,
    wide,
    top,
    alert,
    quick,
    children,
    "data-testid": testId,
  } = props;
  const sheet = useRef<HTMLDivElement>(null);
  const [opener] = useState(() => document.activeElement);
  const isOnTop = usePlaceOnTop({ isOpen: true });
  const words = useTypedWords(!quick);
  const isForList = useListsFirst();
  const ownPressesOnly = useOwnPressesOnly();
  const lookAway = async () => {
    if (await words.mayDiscard()) onClose?.();
  };
  return (
    <Base.Root
      open
      onOpenChange={(stays, details) =>
        !isForList(details) && !stays && !isSecondPress(details) && isOnTop() && onClose && void lookAway()
      }
      disablePointerDismissal={!onClose}
    >
      <Base.Portal>
        <Base.Viewport className={classNames("hvk-scrim", top && "hvk-scrim--top")}>
          <Base.Popup
            {...words.handlers}
            onClickCapture={ownPressesOnly}
            ref={sheet}
            role={alert ? "alertdialog" : "dialog"}
            className={classNames("hvk-dialog", wide && "hvk-dialog--wide")}
            data-testid={testId}
            initialFocus={() => {
              const first = sheet.current?.querySelector<HTMLElement>("[data-autofocus]");
              // A suggested name gives way to the first key.
              if (first instanceof HTMLInputElement) first.select();
              const field = first ?? fieldAtTop(sheet.current);
              // A button waits a moment: the key that opened the dialog may not press it, too.
              if (!field?.matches("button") && focusAtOnce(field)) return false;
              return field ?? longText(sheet.current) ?? true;
            }}
            finalFocus={() => {
              const focused = document.activeElement;
              const isFree = focused === document.body || sheet.current?.contains(focused) === true;
              // What opened the menu or the dialog that led here, the library knows.
              return (
                (isFree && opener?.isConnected === false && opener.closest(FLOATING) !== null) ||
                handBack(opener)
              );
            }}
          >
            {eyebrow && <p className="hvk-eyebrow">{eyebrow}</p>}
            <Base.Title className="hvk-heading">{title}</Base.Title>
            {children}
            {actions && <div className="hvk-dialog__foot">{actions}</div>}
          </Base.Popup>
        </Base.Viewport>
      </Base.Portal>
    </Base.Root>
  );
}

/** The words of a dialog; line breaks in a text are kept. */
export function DialogText({ children }: { children: ReactNode }) {
  return <Base.Description className="hvk-text">{children}</Base.Description>;
}

const firstControlIn = (sheet: HTMLElement | null) =>
  sheet?.querySelector<HTMLElement>("button, input, select, textarea, a[href]");

/** Where nothing but the buttons below a long text could have the focus, it would begin at its end. */
function longText(sheet: HTMLElement | null): HTMLElement | null {
  const isCutOff = sheet !== null && sheet.scrollHeight > sheet.clientHeight;
  return isCutOff && firstControlIn(sheet)?.closest(".hvk-dialog__foot") ? sheet : null;
}

/** A field's dictation button stands before it, and must not take the keys that are meant for the field. */
function fieldAtTop(sheet: HTMLElement | null): HTMLElement | null | undefined {
  const first = firstControlIn(sheet);
  const dictation = first?.closest(".dictation");
  if (dictation) return dictation.closest(".hvk-field")?.querySelector("input, textarea, [contenteditable]");
  return first?.matches("select, textarea, input:not([type=radio])") ? first : null;
}
