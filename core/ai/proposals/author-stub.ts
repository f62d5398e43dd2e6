/** What a development build answers in place of pack writing while its switch is on. Ids choose the case. */
import { NO_USAGE } from "../../../common/ai/ai-call.ts";
import type {
  AuthorBrokerRequest,
  AuthorBrokerResult,
  AuthorStage,
} from "../../../common/ai/proposals/studio-calls.ts";
import { STUB_SUCCESS } from "./proposal-call.ts";

/**
 * The token counts that `said` reports for each stage, as input and then output.
 */
const STUB_USAGE_PER_STAGE: Readonly<Record<AuthorStage, readonly [input: number, output: number]>> = {
  drafting: [1000, 500],
  verifying: [800, 300],
  aliasing: [200, 50],
  "entity-listing": [1500, 2000],
  "field-regen": [600, 120],
};

/**
 * Shared by the failing draft and the failing entity list, so both report the same kind and
 * message.
 */
const RATE_LIMITED = { ok: false, errorKind: "rate-limit", message: "Rate limit reached (stub)" } as const;
const NOT_JSON = "This answer is not JSON (stub).";
const CLEAN_VERIFICATION = { agreements: [], augmentations: [], disagreements: [] };

const SOURCES = { source_a_id: "stub-source-a", source_b_id: "stub-source-b" };
/**
 * The first two entities name their sources and the third has none, so a reader of the list meets
 * both shapes.
 */
const ENTITIES = [
  { name: "Stub Hero", entry_type: "character", tier: "major", rationale: "Leads the tale.", ...SOURCES },
  { name: "Stub Rival", entry_type: "character", tier: "major", rationale: "Opposes the hero.", ...SOURCES },
  { name: "Stub Harbour", entry_type: "place", tier: "supporting", rationale: "Where the two meet." },
];

/**
 * `entryId` chooses the case for drafting and field regeneration, `packId` for entity listing. An
 * id without a special meaning gets the stage's normal answer.
 */
export function stubAuthorBrokerResponse(
  { stage, packId, isRetry }: AuthorBrokerRequest,
  entryId: string | undefined,
): AuthorBrokerResult {
  // Comes before the switch because it overrides every stage. Drafting fails; any other stage gets
  // an empty verification with the token counts of "verifying", 800 and 300.
  if (entryId === "stub-broker-error")
    return stage === "drafting" ? RATE_LIMITED : said("verifying", CLEAN_VERIFICATION);
  switch (stage) {
    case "drafting":
      return said(stage, draftOf(entryId ?? "unknown-entry", { isRetry }));
    case "verifying":
      return said(stage, CLEAN_VERIFICATION);
    case "aliasing":
      return said(stage, []);
    case "entity-listing":
      if (packId === "stub-entity-list-broker-failure") return RATE_LIMITED;
      // The text goes out raw, so whoever parses the answer meets a real decoding failure inside a
      // successful call.
      if (packId === "stub-entity-list-bad-json") return said(stage, NOT_JSON);
      return said(stage, { entities: packId === "stub-entity-list-empty" ? [] : ENTITIES });
    case "field-regen":
      if (entryId === "stub-field-regen-bad-json") return said(stage, NOT_JSON);
      return said(stage, { value: `Regenerated text for ${entryId ?? "the entry"}.` });
    default:
      // With every stage handled, `stage` has the type `never` here. A new stage without a case of
      // its own stops the type check at this line.
      return stage satisfies never;
  }
}

function draftOf(id: string, { isRetry }: Pick<AuthorBrokerRequest, "isRetry">): object {
  const nameless = { id, drafting_confidence: "medium" };
  // The first attempt at this id lacks a name, pronouns and a body. The same id with `isRetry` set
  // goes on to the full draft, so a retry can be seen to succeed.
  if (id === "stub-force-retry" && !isRetry) return nameless;
  // The name is built from the id: "stub-force-retry" becomes "Stub Force Retry".
  const name = id
    .split("-")
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
    .join(" ");
  // This id's text spells one name in two ways, Aldermund and Aldermond, a single letter apart.
  // Correcting either spelling would remove the case.
  const body =
    id === "stub-naming-flagged"
      ? "They rode with Aldermund at dawn, and by dusk Aldermond had left them."
      : `stub content for ${id}`;
  return { ...nameless, name, pronouns: "they/them", body };
}

/**
 * A string is used as it stands and anything else is turned into JSON, so an empty list goes out
 * as "[]". The stage only picks the token counts, which replace those of NO_USAGE.
 */
function said(stage: AuthorStage, answer: string | object): AuthorBrokerResult {
  const [input_tokens, output_tokens] = STUB_USAGE_PER_STAGE[stage];
  const content = typeof answer === "string" ? answer : JSON.stringify(answer);
  return { ...STUB_SUCCESS, content, usage: { ...NO_USAGE, input_tokens, output_tokens } };
}
