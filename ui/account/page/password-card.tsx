/*
 * Offers the password change for somebody who is signed in. The state, the submission and the
 * failure all live in usePasswordChange; the card places its fields, the result and the button
 * around that one form object.
 */
import { useId } from "react";

import { Button } from "../../widgets/button.tsx";
import { AccountCard } from "../parts/account-card.tsx";
import { AccountForm } from "../parts/fields.tsx";
import { InlineAlert } from "../parts/notices.tsx";
import { PasswordChangeFields, passwordFailureText, usePasswordChange } from "../parts/password-change.tsx";

export function PasswordCard() {
  const form = usePasswordChange("authenticated");
  // The button stands in the foot of the card, outside the form element, and reaches it only
  // through this id. Without the link, pressing it would submit nothing. A generated id cannot
  // clash with another form on the page.
  const formId = useId();
  // The button is shut only while the password is the empty string.
  return (
    <AccountCard
      eyebrow="Password"
      title="Change your password"
      foot={
        <>
          <Button
            type="submit"
            form={formId}
            disabled={form.password === ""}
            busy={form.isBusy}
            busyLabel="Updating your password…"
          >
            Update password
          </Button>
          <span className="hvk-note">Other machines stay signed in</span>
        </>
      }
    >
      {form.done && (
        <InlineAlert
          tone="info"
          title="Password updated"
          body="Your new password works from now on. Other machines that are signed in stay signed in. Use Sign out everywhere below if you want them to sign in again."
        />
      )}
      {form.failure && <InlineAlert tone="error" {...passwordFailureText(form.failure)} />}
      <AccountForm id={formId} label="Password change" onSubmit={form.submit}>
        <PasswordChangeFields form={form} />
      </AccountForm>
    </AccountCard>
  );
}
