/** The calls that a publication makes. Only a confirmed answer counts as done; whatever is not a ruling is a doubt. */
import { unreachable } from "../../../../common/campaign/hosted/outcome-rule.ts";
import type { WireAnswer } from "../../../../common/campaign/hosted/table-calls.ts";
import type { RuntimeBoardDto, TokenDeclaration } from "../../../../common/campaign/hosted/wire-types.ts";
import { isWhole } from "../../../../common/campaign/hosted/wire-values.ts";
import { isMapping } from "../../../../common/unknown-values.ts";
import { bridge } from "../../../bridge/devadidov.ts";
import { askTable, type CampaignCallReading, confirming } from "../answer-reading.ts";
import { COULD_NOT_READ, wasNeverSent, withheldSentence } from "../table-messages.ts";
import type { AudienceShare } from "./generation-store.ts";
import { readReceipt, type Receipt } from "./stage-receipt.ts";

/**
 * Counted in binary units, so 4,194,304 bytes. A share of exactly that size still passes, because
 * upload refuses only what is larger.
 */
export const SHARE_LIMIT_BYTES = 4 * 1024 * 1024;
/**
 * The code of a refusal that upload gives by itself, before the bridge is called.
 */
export const SHARE_TOO_LARGE = "share-too-large";

/**
 * An empty table is an answer of its own, while every call that fails ends as "unknown" with a
 * sentence to show. The receipt is absent when the answer is not the "dm" share or its bytes
 * cannot be read.
 */
export type TablePointerReading =
  | { kind: "current"; generation: number; receipt?: Receipt }
  | { kind: "nothing-current" }
  | { kind: "unknown"; reason: string };

export interface TableClients {
  upload(generation: number, share: AudienceShare): Promise<WireAnswer<unknown>>;
  /** Answers the generation on which the service left its pointer. */
  advance(generation: number): Promise<WireAnswer<number>>;
  readPointer(): Promise<TablePointerReading>;
}

/**
 * Folds the readings of askTable into the outcomes that publishing works with. An unreadable reply
 * counts as unreachable, since the call may have taken effect. A withheld call is a refusal only
 * if it was never sent; otherwise it stays in doubt too.
 */
function sorted<Value>(reading: CampaignCallReading<Value>): WireAnswer<Value> {
  if (reading.outcome === "unreadable-reply") return unreachable(COULD_NOT_READ);
  if (reading.outcome !== "withheld") return reading;
  const reason = withheldSentence(reading.because);
  return wasNeverSent(reading.because)
    ? { outcome: "refused", code: "session-not-live", reason }
    : unreachable(reason);
}

/**
 * Null rejects the value as unreadable. The null generation has to be tested before isWhole, or a
 * table that holds nothing yet would be rejected as well.
 */
function readPointerValue(value: unknown): TablePointerReading | null {
  if (!isMapping(value)) return null;
  const { generation, audienceKey, bytes } = value;
  if (generation === null) return { kind: "nothing-current" };
  if (!isWhole(generation, 1)) return null;
  // A damaged receipt does not spoil the pointer: readReceipt gives null for it, the spread then
  // adds nothing, and the generation is still reported.
  const receipt = audienceKey === "dm" ? readReceipt(bytes) : null;
  return { kind: "current", generation, ...(receipt && { receipt }) };
}

/**
 * Keeps one decimal, so 5,000,000 bytes read as 4.8 MB.
 */
const megabytes = (bytes: number) => `${(bytes / 1024 / 1024).toFixed(1)} MB`;

/** `labelOf` names an audience for the game master. */
export function tableClients(labelOf: (audienceKey: string) => string): TableClients {
  return {
    async upload(generation, share) {
      // A Blob measures strings in UTF-8 bytes, whereas their length would count “é” as one
      // instead of two. All three parts travel in one call, so they share the limit.
      const size = new Blob([share.bytes, share.sceneBytes ?? "", share.mapBytes ?? ""]).size;
      if (size > SHARE_LIMIT_BYTES) {
        const reason = `What ${labelOf(share.audienceKey)} would receive is ${megabytes(size)}, and Tavro can send at most ${megabytes(SHARE_LIMIT_BYTES)} to one audience. Share fewer or shorter entries with them.`;
        return { outcome: "refused", code: SHARE_TOO_LARGE, reason };
      }
      return sorted(
        await askTable(
          () => bridge().campaignSessionUploadShare({ generation, ...share }),
          confirming("stored", true),
          `Tavro could not finish sending the ${share.audienceKey} share.`,
        ),
      );
    },
    // The answer carries the generation that the service names, which need not be the one asked
    // for: asking for 7 and hearing 9 is still "ok", with 9. Callers have to compare.
    advance: (generation) =>
      askTable(
        () => bridge().campaignSessionAdvance(generation),
        (value) => (isMapping(value) && isWhole(value["current"], 1) ? value["current"] : null),
        "Tavro could not finish asking the table to move to this Scene.",
      ).then(sorted),
    // Refusals and doubts both become "unknown" here; a refusal keeps its code in brackets behind
    // the reason.
    async readPointer() {
      const answer = sorted(
        await askTable(() => bridge().campaignSessionCurrentGeneration(), readPointerValue),
      );
      if (answer.outcome === "ok") return answer.value;
      return {
        kind: "unknown",
        reason: answer.outcome === "refused" ? `${answer.reason} (${answer.code})` : answer.reason,
      };
    },
  };
}

/** Believing a declaration that the service did not confirm would offer players a move that it then refuses. */
async function confirmed(
  call: () => Promise<unknown>,
  confirms: (value: unknown) => true | null,
  sentences: { whenBroken: string; unconfirmed: string },
): Promise<WireAnswer<true>> {
  const answer = sorted(await askTable(call, confirms, sentences.whenBroken));
  // A reason equal to whenBroken already says which request failed. Any other doubt is general, so
  // the unconfirmed sentence goes in front of it. Refusals pass through unchanged.
  const needsContext = answer.outcome === "unreachable" && answer.reason !== sentences.whenBroken;
  return needsContext ? unreachable(`${sentences.unconfirmed} ${answer.reason}`) : answer;
}

export const movementClient = {
  declareToken: (declaration: TokenDeclaration) =>
    confirmed(() => bridge().campaignSessionDeclareToken(declaration), confirming("declared", true), {
      whenBroken: "Tavro could not finish saying who may move that piece.",
      unconfirmed: "Tavro could not say who may move a piece on this map.",
    }),
  // The service has to confirm as many pieces as were sent: for a board of five, a reply of four
  // is not taken as done.
  declareRuntimeBoard: (board: RuntimeBoardDto) =>
    confirmed(
      () => bridge().campaignSessionDeclareRuntimeBoard(board),
      confirming("declared", board.tokens.length),
      {
        whenBroken: "Tavro could not finish saying which pieces may move on this board.",
        unconfirmed: "Tavro could not say which pieces may move on this board.",
      },
    ),
  // The reply must repeat the requested value, so switching movement off is confirmed by false and
  // not by just any reply.
  setMovement: (allowed: boolean) =>
    confirmed(() => bridge().campaignSessionSetMovement(allowed), confirming("playersMayMove", allowed), {
      whenBroken: "Tavro could not finish setting whether players may move their pieces.",
      unconfirmed: "Tavro could not set whether players may move their pieces.",
    }),
};
