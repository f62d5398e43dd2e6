/*
 * Asks for confirmation before signing out, here or everywhere, as the scope in the query tells.
 * The work and the message about its outcome lie in signOut, which answers whether the person is
 * out; only then does the page navigate away.
 */
import { useState } from "react";
import { useNavigate, useSearchParams } from "react-router";

import { Button } from "../../widgets/button.tsx";
import { returnRoute } from "../account-routes.ts";
import { useAccountStore } from "../account-store.ts";
import { AuthHeading, AuthWindow, BackToTavro } from "../parts/auth-window.tsx";
import { LocalWorkNote } from "../parts/notices.tsx";
import { SIGN_OUT_TEXTS, signOut } from "../signing-out.ts";

export function SignOutPage() {
  const [query] = useSearchParams();
  // Anything but exactly global, a missing scope too, falls back to the narrower sign-out.
  const scope = query.get("scope") === "global" ? "global" : "local";
  const { title, body, busy, confirm } = SIGN_OUT_TEXTS[scope];
  const email = useAccountStore((account) => account.identity?.email);
  const [isBusy, setBusy] = useState(false);
  const navigate = useNavigate();

  async function leave(): Promise<void> {
    setBusy(true);
    const isOut = await signOut(scope);
    setBusy(false);
    // Replaces the history entry, so that going back does not lead to this question again.
    if (isOut) await navigate(returnRoute(), { replace: true });
  }

  return (
    <AuthWindow footer={<LocalWorkNote />}>
      <AuthHeading title={title}>{email ? `Signed in as ${email}. ${body}` : body}</AuthHeading>
      <div className="hvk-actions">
        <Button look="primary" busy={isBusy} busyLabel={busy} onClick={() => void leave()}>
          {confirm}
        </Button>
        <BackToTavro disabled={isBusy} />
      </div>
    </AuthWindow>
  );
}
