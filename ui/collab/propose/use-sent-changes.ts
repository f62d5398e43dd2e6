import { useEffect, useMemo, useState } from "react";

import type { VerdictLookupResult } from "../../../common/collab/verdicts.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { rememberedChanges, rememberSentChange, type SentChange } from "./sent-changes.ts";
import { sentChangesOf } from "./sent-verdicts.ts";
import { useOutboxListing } from "./use-outbox.ts";

/** Null until the outbox has said what it still holds. Each look gives new records, so each is asked about again. */
export function useSentChanges(world: string) {
  const { listing, reload, look } = useOutboxListing();
  const sent = useMemo(
    () => listing && sentChangesOf(world, rememberedChanges(), listing.outcome === "ok" ? listing.items : []),
    [world, listing],
  );
  // While something waits to be sent the outbox is read every few seconds, which is no reason to ask the service anew.
  const [shown, setShown] = useState({ sent, look });
  if (shown.sent !== sent && (shown.look !== look || uidsOf(shown.sent) !== uidsOf(sent)))
    setShown({ sent, look });
  return { changes: shown.sent, reload, isOutboxUnread: listing !== null && listing.outcome !== "ok" };
}

function uidsOf(changes: readonly SentChange[] | null): string {
  return JSON.stringify(changes?.map(({ changesetUid }) => changesetUid));
}

/** Null until the first answer. */
export function useVerdictOn(change: SentChange): VerdictLookupResult | null {
  const [result, setResult] = useState<VerdictLookupResult | null>(null);
  useEffect(() => {
    let isCurrent = true;
    function take(answer: VerdictLookupResult): void {
      if (!isCurrent) return;
      // The service has it in this world, and the outbox forgets a delivery after a week.
      if (answer.outcome === "undecided") rememberSentChange(change);
      if (answer.outcome === "decided") rememberSentChange({ ...change, verdicts: answer.verdicts });
      setResult(answer);
    }
    bridge()
      .readGranularVerdicts(change.changesetUid)
      .then(take, (error: unknown) => take({ outcome: "unreachable", reason: messageOf(error) }));
    return () => void (isCurrent = false);
  }, [change]);
  return result;
}
