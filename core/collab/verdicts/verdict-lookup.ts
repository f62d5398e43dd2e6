/** What became of one proposal that was sent from here. That nobody could look is never told as "not decided". */
import type { VerdictLookupResult } from "../../../common/collab/verdicts.ts";
import { hasText, messageOf } from "../../../common/unknown-values.ts";
import { applyCreateVerdicts, createBindingsPathIn } from "../outbox/create-bindings.ts";
import { type OutboxSources, tokenOfAccount } from "../outbox/outbox-sources.ts";
import { notTakenAfter } from "../outbox/sent-proposal-rulings.ts";
import { unreachable } from "../proposals/proposal-routes.ts";
import { readHostedGranularVerdicts } from "./verdict-read-back.ts";

const NOT_ASKED = "the Vodeziz’ Eviz could not be asked";
/**
 * Except for "not-configured", which is used directly, the keys are reasons that the session check
 * gives for being inactive.
 */
const LOCAL_REASONS = {
  "not-configured": "something in this installation is stopping Tavro from opening the Vodeziz’ Eviz",
  "no-world": "no world is open",
  "signed-out": "you are not signed in",
  "not-a-member": "you are not a member of a Vodeziz’ Eviz for this world",
};

export async function readGranularVerdictsForCurrentWorld(
  asked: unknown,
  sources: OutboxSources,
): Promise<VerdictLookupResult> {
  const changesetUid = hasText(asked) ? asked.trim() : null;
  const answer = await lookUp(changesetUid, sources);
  // An extra to the answer, not a condition for it. If it fails, the warning is logged, the catch
  // yields undefined, and the answer goes back without it.
  const notTaken =
    changesetUid &&
    (await notTakenAfter(changesetUid, answer, sources).catch((error: unknown) =>
      console.warn(`[devadidov] the kept text of ${changesetUid} could not be used:`, error),
    ));
  return notTaken ? { ...answer, notTaken } : answer;
}

async function lookUp(changesetUid: string | null, sources: OutboxSources): Promise<VerdictLookupResult> {
  const endpoint = sources.endpoint();
  // Comes before the check for a missing change set, so an installation that cannot connect says
  // so whatever was asked.
  if (!endpoint.ok) return { outcome: "not-collaborating", reason: LOCAL_REASONS["not-configured"] };
  if (changesetUid === null) return unreachable("no change set was named to ask about");
  try {
    const ensured = await sources.ensure();
    if (ensured.outcome === "inactive") {
      const { because, detail } = ensured;
      // This reason and "superseded" are handled before the table below, which has no text for
      // them. Both mean that nobody could look, not that there is no collaboration.
      if (because === "unreachable") return unreachable(detail ?? NOT_ASKED);
      if (because === "superseded") {
        return unreachable("the collaboration state kept changing while Tavro was checking it");
      }
      return { outcome: "not-collaborating", reason: LOCAL_REASONS[because] };
    }
    // The world and the account are taken from this one activation, so the question, the token and
    // the bindings all belong to the same session.
    const scope = ensured.activation;
    const accessToken = () => tokenOfAccount(scope.accountId, sources);
    const read = await readHostedGranularVerdicts(scope.worldUid, changesetUid, { endpoint, accessToken });
    if (read.outcome === "decided") {
      const bindings = createBindingsPathIn(sources.dataFolder());
      // Awaited before the answer is returned, so the caller sees the verdicts only once the
      // bindings step is done. An error in it reaches the catch below.
      await applyCreateVerdicts(bindings, scope, changesetUid, read.verdicts, sources.nowMs());
    }
    return read;
  } catch (error) {
    return unreachable(messageOf(error) || NOT_ASKED);
  }
}
