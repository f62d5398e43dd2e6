/*
 * Puts a question between the sign-out button and the sign-out itself. One phase drives it all:
 * pressing the button opens the dialog, confirming makes it busy, and the end of the attempt
 * closes it. Only a sign-out that succeeded leads away from the page.
 */
import { useState } from "react";
import { useNavigate } from "react-router";

import type { SignOutScope } from "../../../common/account/account.ts";
import { AppDialog, DialogText } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { returnRoute } from "../account-routes.ts";
import { SIGN_OUT_TEXTS, signOut } from "../signing-out.ts";

interface SignOutButtonProps {
  scope: SignOutScope;
  label: string;
  danger?: boolean;
}

export function SignOutButton({ scope, label, danger = false }: SignOutButtonProps) {
  // One value in place of two flags, so a busy dialog that is closed cannot occur. The dialog is
  // drawn in both "asking" and "busy".
  const [phase, setPhase] = useState<"closed" | "asking" | "busy">("closed");
  const navigate = useNavigate();
  const { title, body, busy, confirm } = SIGN_OUT_TEXTS[scope];
  const isBusy = phase === "busy";
  const close = () => setPhase("closed");

  async function leave(): Promise<void> {
    setPhase("busy");
    const isOut = await signOut(scope);
    close();
    // After a sign-out that did not succeed, the person stays where they are. Otherwise the entry
    // is replaced, so Back does not lead to a page of the account just left.
    if (isOut) await navigate(returnRoute(), { replace: true });
  }

  // While busy, the dialog gets no onClose and Cancel is disabled, because closing it would not
  // stop a sign-out that is already running.
  return (
    <>
      <Button look={danger ? "danger" : "plain"} onClick={() => setPhase("asking")}>
        {label}
      </Button>
      {phase !== "closed" && (
        <AppDialog
          alert
          title={title}
          onClose={isBusy ? undefined : close}
          actions={
            <>
              <Button look="quiet" data-autofocus disabled={isBusy} onClick={close}>
                Cancel
              </Button>
              <Button
                look={danger ? "danger-primary" : "primary"}
                busy={isBusy}
                busyLabel={busy}
                onClick={() => void leave()}
              >
                {confirm}
              </Button>
            </>
          }
        >
          <DialogText>{body}</DialogText>
        </AppDialog>
      )}
    </>
  );
}
