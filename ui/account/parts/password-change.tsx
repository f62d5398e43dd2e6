/** Choosing a new password and typing it twice: on the account page, and at the end of a reset. */
import { useState } from "react";

import type { PasswordUpdate } from "../../../common/account/account.ts";
import type { AuthFailure } from "../../../common/account/auth-errors.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { sayIfElsewhere, useNotificationStore } from "../../services/notifications.ts";
import { ACCOUNT_ROUTES } from "../account-routes.ts";
import { refusalText } from "../failure-texts.ts";
import { isAcceptablePassword } from "../password-rules.ts";
import { useAccountRequest } from "../use-account-request.ts";
import { NewPasswordField, PasswordField } from "./fields.tsx";

/** When only the answer was lost, the new password holds. */
export function passwordFailureText(failure: AuthFailure): { title: string; body: string } {
  // A lost connection is the one failure that leaves the result open: the request may have arrived
  // before the answer was lost. Its text must not claim that the old password still holds, as the
  // other branch does.
  return failure.code === "network-unavailable"
    ? {
        title: "Tavro cannot tell whether your password was changed",
        body: "The connection was lost. If your old password no longer works, the new one does.",
      }
    : { title: "Your password was not changed", body: refusalText(failure) };
}

/**
 * Serves both as the starting state and as the reset after a success.
 */
const UNTOUCHED = { password: "", again: "", attempted: false };

/**
 * Holds the two passwords and sends the change. The returned object is what PasswordChangeFields
 * takes as its form, so the page's submit button and the fields work on the same state.
 */
export function usePasswordChange(mode: "authenticated" | "recovery") {
  const [form, setForm] = useState(UNTOUCHED);
  const [done, setDone] = useState<PasswordUpdate | null>(null);
  const { isBusy, failure, send } = useAccountRequest();
  // Merges into the latest state rather than the rendered one, so two changes in the same tick do
  // not undo each other.
  const change = (part: Partial<typeof form>) => setForm((before) => ({ ...before, ...part }));

  async function submit(): Promise<void> {
    // Enter in a field can call this while a request is still running; a second change must not
    // start then.
    if (isBusy) return;
    change({ attempted: true });
    setDone(null);
    // The attempt is recorded before this check, so an early return still makes the fields show
    // what is wrong. Both values come from the render in which submit was called.
    if (!isAcceptablePassword(form.password) || form.password !== form.again) return;
    // Read before the wait, because the person may have moved to another page by the time the
    // answer comes. "#/account" becomes "/account".
    const to = location.hash.slice(1);
    const answer = await send(() => bridge().accountUpdatePassword(form.password, mode));
    if (!answer) return;
    if (!answer.ok) {
      const { title, body } = passwordFailureText(answer);
      return sayIfElsewhere({ kind: "problem", message: `${title}. ${body}`, to });
    }
    // Drops both passwords from the state. It also resets the attempt, as the emptied fields would
    // otherwise show errors right after a success.
    setForm(UNTOUCHED);
    setDone(answer.value);
    useNotificationStore
      .getState()
      .push({ kind: "security", message: "Your password was changed.", to: ACCOUNT_ROUTES.security });
  }

  return { ...form, change, submit, isBusy, failure, done };
}

interface PasswordChangeFieldsProps {
  form: ReturnType<typeof usePasswordChange>;
  autoFocus?: boolean;
}

/**
 * The mismatch is reported only after an attempt, then follows the typing in either field. Both
 * inputs are read-only during a request, so the text on screen stays what was sent.
 */
export function PasswordChangeFields({ form, autoFocus = false }: PasswordChangeFieldsProps) {
  return (
    <>
      <NewPasswordField
        label="New password"
        value={form.password}
        onChange={(password) => form.change({ password })}
        attempted={form.attempted}
        readOnly={form.isBusy}
        autoFocus={autoFocus}
      />
      <PasswordField
        label="New password again"
        autoComplete="new-password"
        value={form.again}
        onChange={(again) => form.change({ again })}
        readOnly={form.isBusy}
        error={form.attempted && form.again !== form.password ? "The two passwords do not match." : undefined}
      />
    </>
  );
}
