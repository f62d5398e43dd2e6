/*
 * Shows in the settings whether the open world keeps a history, and offers to turn it on while it
 * is off. RevisionHistorySection chooses what to draw from the state in the history status store.
 * TurnOn gathers what stands in the way, asks through askToTurnHistoryOn and keeps a refusal in
 * local state. It does not switch the view itself after a success: askToTurnHistoryOn refreshes
 * the store, and the new state replaces TurnOn.
 */
import { useState } from "react";

import { withReason } from "../../common/display-words.ts";
import type { ActivationRefusal } from "../../common/history/history.ts";
import { sayIfElsewhere } from "../services/notifications.ts";
import { useLoaded } from "../store/world-data.ts";
import { manifestOf, useWorldManifestStore } from "../store/world-identity-store.ts";
import { useHasLegacyMembers } from "../views/trees/migration-offer.tsx";
import { Button } from "../widgets/button.tsx";
import { LinkButton } from "../widgets/link-button.tsx";
import { FACTION_MIGRATION_ROUTE, WORLD_SETTINGS_ROUTE } from "../widgets/routes.ts";
import { SettingRow } from "../widgets/setting-row.tsx";
import { SeverityNotice } from "../widgets/severity-notice.tsx";
import { useAttempt } from "../widgets/use-attempt.ts";
import { longDate } from "../widgets/written-dates.ts";
import { useHistoryStatusStore } from "../store/history-status-store.ts";
import { hasObjectIdentities } from "./identity-words.ts";
import { ACTIVITY_ROUTE } from "./screens.ts";
import {
  askToTurnHistoryOn,
  FACTIONS_FIRST,
  historyRefusalSentence,
  IDENTITIES_FIRST,
  obstaclesOf,
} from "./turn-on-history.ts";

/** The record of every change, which working together needs. It is another thing than the world's versions in git. */
export function RevisionHistorySection() {
  useLoaded(useHistoryStatusStore);
  const { history, error } = useHistoryStatusStore();
  // Until a status is there, the heading and the note stand alone. An error can appear beside one
  // of the state blocks, because it is tested apart from the state; when the state is
  // "unavailable", its own detail is shown rather than the error. A date that longDate turns into
  // nothing is shown as it was stored.
  return (
    <section className="settings__part" data-testid="revision-history">
      <h2 className="hvk-heading">World history</h2>
      <p className="hvk-note">
        Records who changed what, and when, with every save. Working on a world together needs it.
      </p>
      {history?.state === "off" && <TurnOn />}
      {history?.state === "on" && (
        <SettingRow
          title="World history is on"
          note={history.activatedAt && `Since ${longDate(history.activatedAt) || history.activatedAt}.`}
        >
          <LinkButton icon="activity" href={`#${ACTIVITY_ROUTE}`}>
            See the activity
          </LinkButton>
        </SettingRow>
      )}
      {history?.state === "interrupted" && (
        <SeverityNotice severity="danger">
          Turning on world history was interrupted for this world. Reopen the world so Tavro can tidy it up,
          then try again.
        </SeverityNotice>
      )}
      {(history?.state === "unavailable" || error) && (
        <SeverityNotice severity="danger">
          <p>Tavro could not confirm this world’s history.</p>
          <p>{history?.state === "unavailable" ? history.detail : error}</p>
        </SeverityNotice>
      )}
    </section>
  );
}

const NOT_ON = "Tavro could not turn on world history.";

function TurnOn() {
  const resolution = useWorldManifestStore((state) => state.resolution);
  const hasLegacyMembers = useHasLegacyMembers();
  const { isBusy, problem, attempt } = useAttempt();
  // It speaks of the world as it was then, so it goes when the world is read again.
  const [refused, setRefused] = useState<{ answer: ActivationRefusal; at: typeof resolution } | null>(null);
  // The refusal is bound to the resolution object by reference. As soon as the store holds another
  // one the comparison fails and the refusal is gone, with no effect needed to clear it.
  const refusal = refused?.at === resolution ? refused.answer : null;

  const manifest = manifestOf(resolution);
  // While there is no resolution the first two sentences stay out, as nothing is known yet. They
  // also exclude each other, one needing a missing manifest and the other a present one, so at
  // most two of the three appear.
  const known = [
    ...(resolution && !manifest ? ["This world needs an identity. See World identity, above."] : []),
    ...(manifest && !hasObjectIdentities(manifest) ? [IDENTITIES_FIRST] : []),
    ...(hasLegacyMembers ? [FACTIONS_FIRST] : []),
  ];
  // Requirements named by a refusal replace the list worked out here. The button looks at the
  // known list alone, so a refusal does not disable it and the person can try again.
  const obstacles = refusal?.requirements ? obstaclesOf(refusal.requirements) : known;

  const turnOn = () =>
    attempt(async () => {
      // The failure is announced for someone who has left this screen, then thrown again so that
      // attempt gets it as well. Without the second throw the code below would go on with no
      // answer.
      const answer = await askToTurnHistoryOn({
        why: "With history on, Tavro records who changed what and when. What another program changes or adds is recorded too, with the next save in Tavro.",
        okLabel: "Turn on history",
      }).catch((error: unknown) => {
        sayIfElsewhere({ kind: "problem", message: withReason(NOT_ON, error), to: WORLD_SETTINGS_ROUTE });
        throw error;
      });
      // Null means that the person declined or that another world was opened meanwhile. Neither is
      // a refusal, so nothing is announced and an earlier refusal stays.
      if (!answer) return;
      const isRefused = answer.status === "refused";
      // The resolution is the one from the render in which the button was pressed. If the world
      // was read again during the call, the refusal is already out of date and is not shown.
      setRefused(isRefused ? { answer, at: resolution } : null);
      // A large world takes a while, and few people wait for it here.
      sayIfElsewhere({
        kind: isRefused ? "problem" : "product",
        message: isRefused ? historyRefusalSentence(answer) : "World history is on.",
        to: WORLD_SETTINGS_ROUTE,
      });
    }, NOT_ON);

  // A thrown problem is shown in preference to a refusal. The sentences serve as keys, so the list
  // must hold no duplicates, and the link to the faction update depends on the sentence being
  // exactly FACTIONS_FIRST.
  return (
    <>
      <SettingRow title="World history is off" note="Once it is on, it cannot be turned off again.">
        <Button
          busy={isBusy}
          disabled={known.length > 0}
          onClick={() => void turnOn()}
          data-testid="revision-history-turn-on"
        >
          Turn on world history…
        </Button>
      </SettingRow>
      {(problem ?? refusal) && (
        <SeverityNotice severity="danger" live data-testid="revision-history-refusal">
          {problem ?? (refusal && historyRefusalSentence(refusal))}
        </SeverityNotice>
      )}
      {obstacles.map((sentence) => (
        <SeverityNotice
          key={sentence}
          severity="info"
          data-testid="revision-history-obstacle"
          actions={
            sentence === FACTIONS_FIRST && (
              <LinkButton size="small" href={`#${FACTION_MIGRATION_ROUTE}`}>
                Review the update
              </LinkButton>
            )
          }
        >
          {sentence}
        </SeverityNotice>
      ))}
    </>
  );
}
