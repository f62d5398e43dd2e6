/** The fields of the account's forms. Unlike elsewhere an error leaves the hint standing: it may be about Caps Lock. */
import { type ReactNode, useId, useState } from "react";

import { Button } from "../../widgets/button.tsx";
import { Field } from "../../widgets/field.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { isAcceptablePassword, PASSWORD_REQUIREMENTS } from "../password-rules.ts";

/**
 * The wording a field shows besides its label. Each part is optional, and an empty string counts
 * as absent because AccountField tests these values for truthiness before it renders them.
 */
interface FieldWords {
  hint?: string | undefined;
  error?: string | undefined;
  /** An action that belongs to the field, such as a link. */
  aside?: ReactNode;
}

/**
 * What AccountField hands to its render function. The function has to spread all of it onto the
 * real control: the id ties the label to the control, and the aria attributes tie the error and
 * hint paragraphs to it.
 */
interface ControlAttributes {
  id: string;
  "aria-describedby": string | undefined;
  "aria-invalid": true | undefined;
}

type AccountFieldProps = FieldWords & { label: string; children: (control: ControlAttributes) => ReactNode };

/**
 * Lays out label, control, aside, error and hint in that order. The control comes from a render
 * function rather than as a plain child, because the id is made here and must reach the input as
 * well as the paragraphs.
 */
export function AccountField({ label, hint, error, aside, children }: AccountFieldProps) {
  const id = useId();
  // Lists the ids of those paragraphs that are really rendered, error first so that it is read
  // first. With both present this gives "x-error x-hint" for an id of "x"; with neither it is an
  // empty string, which becomes undefined below so that no empty attribute is written.
  const describedBy = [error && `${id}-error`, hint && `${id}-hint`].filter(Boolean).join(" ");
  return (
    <div className="account-field">
      <Field label={label} htmlFor={id}>
        {children({
          id,
          "aria-describedby": describedBy || undefined,
          "aria-invalid": error ? true : undefined,
        })}
        {aside && <div className="account-field__aside">{aside}</div>}
        {error && (
          <p id={`${id}-error`} role="alert" className="hvk-field__warning hvk-field__warning--error">
            <Icon name="octagon-alert" />
            <span>{error}</span>
          </p>
        )}
        {hint && (
          <p id={`${id}-hint`} className="hvk-note">
            {hint}
          </p>
        )}
      </Field>
    </div>
  );
}

interface InputProps extends FieldWords {
  label?: string;
  value: string;
  onChange: (text: string) => void;
  autoFocus?: boolean;
  readOnly?: boolean;
}

/**
 * The rest properties are spread before the fixed ones, so a caller cannot override the input
 * mode, autocomplete or spell checking.
 */
export function EmailField({ label = "Email address", hint, error, aside, ...input }: InputProps) {
  return (
    <AccountField label={label} hint={hint} error={error} aside={aside}>
      {(control) => (
        <TextInput {...control} {...input} inputMode="email" autoComplete="email" spellCheck={false} />
      )}
    </AccountField>
  );
}

/** Only what no address can be; the service judges the rest. */
export function emailError(typed: string): string | undefined {
  // Input of nothing but spaces counts as empty and gets this message instead of the one about a
  // malformed address.
  if (typed.trim() === "") return "Type your email address.";
  // Asks for exactly one @ with something on both sides and no space inside. "a@b" passes, while
  // "a@b@c" and "a b@c" do not. Spaces around the address are forgiven here, so whoever sends it
  // has to trim it too.
  return /^[^\s@]+@[^\s@]+$/.test(typed.trim())
    ? undefined
    : "That does not look like a valid email address.";
}

/**
 * A password input with a button that switches between masked and plain text. Pass "new-password"
 * where a password is being chosen; by default password managers are told to offer the stored one.
 */
export function PasswordField(props: InputProps & { autoComplete?: "current-password" | "new-password" }) {
  const { label = "Password", hint, error, aside, autoComplete = "current-password", ...input } = props;
  const [isShown, setShown] = useState(false);
  // Learnt only from key events in this input, so the state is unknown until the first key is
  // released. Leaving the input resets it, since Caps Lock may change unnoticed while the focus is
  // elsewhere. While it is true, its message takes the place of the caller's hint.
  const [isCapsLockOn, setCapsLockOn] = useState(false);
  return (
    <AccountField label={label} hint={isCapsLockOn ? "Caps lock is on." : hint} error={error} aside={aside}>
      {(control) => (
        <div className="account-password">
          <TextInput
            {...control}
            {...input}
            type={isShown ? "text" : "password"}
            autoComplete={autoComplete}
            spellCheck={false}
            onKeyUp={(event) => setCapsLockOn(event.getModifierState("CapsLock"))}
            onBlur={() => setCapsLockOn(false)}
          />
          <Button
            look="quiet"
            size="small"
            aria-label={isShown ? "Hide password" : "Show password"}
            pressed={isShown}
            onClick={() => setShown(!isShown)}
          >
            {isShown ? "Hide" : "Show"}
          </Button>
        </div>
      )}
    </AccountField>
  );
}

/** What is not met yet is only marked once the person has tried to go on. */
function PasswordRequirements({ value, forced = false }: { value: string; forced?: boolean }) {
  return (
    <ul className="account-marks" aria-label="Password requirements">
      {PASSWORD_REQUIREMENTS.map(({ id, label, isMet }) => {
        // Follows the value on each render. For "abc" with forced false, the letter rule is "met"
        // and the length rule "open"; with forced true the length rule turns "unmet". The symbol
        // is hidden from screen readers, which get the words after the label instead.
        const state = isMet(value) ? "met" : forced ? "unmet" : "open";
        return (
          <li key={id} data-state={state}>
            <span aria-hidden>{{ met: "✓", unmet: "!", open: "" }[state]}</span>
            {label}
            <span className="hvk-hidden">{{ met: ", met", unmet: ", not met", open: "" }[state]}</span>
          </li>
        );
      })}
    </ul>
  );
}

/**
 * Joins a password input to the live list of rules. The autocomplete value and the error are set
 * after the spread, so an error passed in by the caller is replaced by the one worked out here.
 */
export function NewPasswordField({ attempted, ...field }: InputProps & { attempted: boolean }) {
  // Worked out from the current value, so the error goes away as soon as the text meets the rules,
  // without another attempt.
  const isRefused = attempted && !isAcceptablePassword(field.value);
  return (
    <div className="account-new-password">
      <PasswordField
        {...field}
        autoComplete="new-password"
        error={isRefused ? "This password does not meet the requirements below." : undefined}
      />
      <PasswordRequirements value={field.value} forced={attempted} />
    </div>
  );
}

interface AccountFormProps {
  label: string;
  onSubmit: () => unknown;
  id?: string;
  children: ReactNode;
}

/**
 * Runs onSubmit both for a normal submit and for Enter in an input. The second way works even
 * while the submit button is disabled, so onSubmit has to check the input itself. The browser's
 * own validation is off, which leaves the messages to the fields.
 */
export function AccountForm({ label, onSubmit, id, children }: AccountFormProps) {
  return (
    <form
      id={id}
      className="account-form"
      aria-label={label}
      noValidate
      onSubmit={(event) => {
        // Without this the browser would send the form itself and load the page anew.
        event.preventDefault();
        onSubmit();
      }}
      onKeyDown={(event) => {
        // The browser ignores Enter while the button is disabled, and the person would not learn what is missing.
        if (
          event.key !== "Enter" ||
          event.nativeEvent.isComposing ||
          !(event.target instanceof HTMLInputElement)
        )
          return;
        // Cancels the browser's own submit on Enter, which would otherwise run onSubmit a second
        // time. Enter that confirms an input method's composition has already returned above, as
        // has Enter on a button, which keeps its usual click.
        event.preventDefault();
        onSubmit();
      }}
    >
      {children}
    </form>
  );
}
