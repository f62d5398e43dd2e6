/*
 * Lets a person switch news mails on or off. Reading and saving share one useAnswer, so the answer
 * to a save takes the place of the one that was read. When either fails, the card falls back on
 * the last known value, locks the switch and offers a retry that reads the choice again.
 */
import { useId, useState } from "react";

import { MARKETING_CONSENT_WORDING } from "../../../common/account/news-consent.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { sayIfElsewhere } from "../../services/notifications.ts";
import { RetryButton } from "../../widgets/retry-button.tsx";
import { SettingRow } from "../../widgets/setting-row.tsx";
import { Switch } from "../../widgets/tick.tsx";
import { ACCOUNT_ROUTES } from "../account-routes.ts";
import { AccountCard } from "../parts/account-card.tsx";
import { useAnswer } from "./use-answer.ts";

const askConsent = () => bridge().accountMarketingConsent();

/** The switch only ever shows what the service answered, and is not there before it has. */
export function NewsConsentCard() {
  const [answer, renew] = useAnswer(askConsent);
  // The value that was shown when the last choice was made. It stays undefined until then, so a
  // first reading that fails leaves no switch to draw.
  const [known, setKnown] = useState<boolean>();
  const [isSaving, setSaving] = useState(false);
  const id = useId();
  // If the switch stands at On and turning it off fails, the answer has no value any more, but
  // known is still true: the switch stays at On and is disabled until a retry succeeds.
  const optedIn = answer?.ok ? answer.value.optedIn : known;
  // An undefined answer is still on its way and is no failure. Null and an answer that is not ok
  // both are.
  const hasFailed = answer !== undefined && !answer?.ok;

  async function choose(optIn: boolean): Promise<void> {
    // Must come before renew, which replaces the answer that optedIn is read from. Afterwards a
    // failed save would leave nothing to fall back on.
    setKnown(optedIn);
    setSaving(true);
    const saved = await renew(() => bridge().accountSetMarketingConsent(optIn));
    setSaving(false);
    if (saved?.ok) return;
    const message = "Your choice about news from Tavro was not saved. Try again in a moment.";
    sayIfElsewhere({ kind: "problem", message, to: ACCOUNT_ROUTES.home });
  }

  return (
    <AccountCard eyebrow="Email" title="News about Tavro">
      <SettingRow
        title={MARKETING_CONSENT_WORDING.label}
        htmlFor={id}
        note={
          hasFailed
            ? "Tavro could not read or save this choice just now."
            : MARKETING_CONSENT_WORDING.description
        }
      >
        <div className="hvk-actions account-switch">
          {hasFailed && <RetryButton className="hvk-button--small" onRetry={() => renew()} />}
          {optedIn !== undefined && (
            <>
              <Switch
                id={id}
                checked={optedIn}
                disabled={!answer?.ok || isSaving}
                onChange={(optIn) => void choose(optIn)}
              />
              <span aria-hidden>{optedIn ? "On" : "Off"}</span>
            </>
          )}
        </div>
      </SettingRow>
    </AccountCard>
  );
}
