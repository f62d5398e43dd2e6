/** Proposes what a spreadsheet's rows are and which column fills which field. Only what the request names survives. */
import type {
  MappingCandidateType,
  MappingProposal,
  MappingRequest,
  MappingResult,
} from "../../../common/ai/proposals/column-mapping.ts";
import { isFilledText, isMapping, isOneOf, isText } from "../../../common/unknown-values.ts";
import { testSwitchOn } from "../../base/development-switches.ts";
import { type SendMessage, sendMessage } from "../client/send-message.ts";
import { isCandidateType, isListOf } from "./extraction-request.ts";
import { decodeObject, type Reading } from "../../../common/ai/proposals/model-json.ts";
import { askForProposal, STUB_SUCCESS, stubFailure } from "./proposal-call.ts";

const MAPPING_MAX_TOKENS = 2048;
const MAPPING_TIMEOUT_MS = 60_000;
/**
 * Limits the rows shown to the model, however many the request brings. The prompt's heading quotes
 * the same number.
 */
const SAMPLE_ROW_CAP = 5;

const SYSTEM_PROMPT = `You map the columns of a spreadsheet onto the entry types of a worldbuilding tool. You are given the columns, a few sample rows and the entry types the user already has.

Propose the entry type that the rows should become (only from the given types), the column that holds each entry's name, and the column that fills each of that type's fields.

Answer with a single JSON object with these keys:
- "type": an entry type id, or null when unsure.
- "nameColumn": a column name, or null.
- "fieldColumns": an object from the chosen type's field ids to column names. Leave out a field you cannot match.
- "reasoning": one short plain-language sentence.

Use only type ids, field ids and column names that appear in the input. Do not wrap the JSON in a markdown code fence.`;

/** Rejects a request that is none. */
export async function dispatchMappingCall(
  request: unknown,
  send: SendMessage = sendMessage,
): Promise<MappingResult> {
  // A malformed request rejects the promise here, while a failed reading of the model's answer
  // comes back as a result. Callers have to deal with both.
  if (!isMappingRequest(request)) {
    throw new Error("Nothing was asked: matching needs the columns, sample rows and entry types.");
  }
  if (testSwitchOn("DEVADIDOV_MAPPING_STUB")) return stubMapping(request);
  // askForProposal gets the prompt together with the reader for its answer. The reader holds on to
  // the request, since it compares each proposed name with what was sent.
  return askForProposal(
    send,
    {
      operation: "map-columns",
      system: SYSTEM_PROMPT,
      user: buildUserMessage(request),
      maxTokens: MAPPING_MAX_TOKENS,
      timeoutMs: MAPPING_TIMEOUT_MS,
    },
    (answer) => parseMappingAnswer(answer, request),
  );
}

/**
 * Columns and types are checked item by item, but of the sample rows only that they form a list.
 * Empty lists pass, and buildUserMessage has a wording for missing rows and missing types.
 */
function isMappingRequest(request: unknown): request is MappingRequest {
  return (
    isMapping(request) &&
    isListOf(request["columns"], isText) &&
    Array.isArray(request["sampleRows"]) &&
    isListOf(request["candidateTypes"], isCandidateType)
  );
}

function buildUserMessage({ columns, sampleRows, candidateTypes }: MappingRequest): string {
  // Rows are numbered from 1, while the columns below are numbered from 0. Writing a row as JSON
  // keeps it on one line, because line breaks inside a cell are escaped.
  const rows = sampleRows
    .slice(0, SAMPLE_ROW_CAP)
    .map((row, at) => `  Row ${at + 1}: ${JSON.stringify(row)}`);
  // A column without a name is shown with a placeholder. The placeholder is for the model only:
  // parseMappingAnswer compares with the request's own column names.
  return [
    "Columns in the file:",
    ...columns.map((column, at) => `  ${at}. ${column || "(unnamed column)"}`),
    "",
    `Sample rows (up to ${SAMPLE_ROW_CAP}):`,
    rows.join("\n") || "  (no data rows)",
    "",
    `Entry types the user has (${candidateTypes.length}):`,
    candidateTypes.flatMap(typeLines).join("\n") || "  (the user has no entry types)",
    "",
    "Propose type / nameColumn / fieldColumns / reasoning per the system instructions. Return JSON only.",
  ].join("\n");
}

function typeLines({ id, name, fields }: MappingCandidateType): string[] {
  // The ids stand bare because the model has to repeat them exactly; parseMappingAnswer looks for
  // the identical id. A type without fields says so, rather than leaving an empty list.
  return [
    `- id: ${id}`,
    `  name: ${JSON.stringify(name)}`,
    fields.length === 0 ? "  fields: (none - only a name)" : "  fields:",
    ...fields.map((field) => `    - id: ${field.id}  (${field.name}, ${field.type})`),
  ];
}

function parseMappingAnswer(
  answer: string,
  { columns, candidateTypes }: MappingRequest,
): Reading<{ proposal: MappingProposal }> {
  // An answer that can't be decoded is returned as it is, with the reason already in it.
  const decoded = decodeObject(answer);
  if (!decoded.ok) return decoded;
  const { type, nameColumn, fieldColumns, reasoning } = decoded.value;
  // An unknown or null type finds nothing here. That also empties `fieldColumns` below, since
  // field ids mean something only within a chosen type.
  const chosen = candidateTypes.find(({ id }) => id === type);
  // A pair survives only if the chosen type has the field and the file has the column. With
  // columns "Name" and "Home" and a field "home", the answer {"home":"Home","age":"Age"} keeps
  // just the first pair. One column may fill several fields.
  const pairs = Object.entries(isMapping(fieldColumns) ? fieldColumns : {}).flatMap(([field, column]) =>
    chosen?.fields.some(({ id }) => id === field) && isOneOf(columns, column)
      ? [[field, column] as const]
      : [],
  );
  // Names that don't match are no failure. At worst the proposal has a null type, a null name
  // column and no field columns, and it still counts as read.
  return {
    ok: true,
    proposal: {
      type: chosen?.id ?? null,
      nameColumn: isOneOf(columns, nameColumn) ? nameColumn : null,
      fieldColumns: Object.fromEntries(pairs),
      ...(isFilledText(reasoning) && { reasoning }),
    },
  };
}

/** For a development build with its switch on. The first column chooses the case. */
function stubMapping({ columns: [first, ...others], candidateTypes: [type] }: MappingRequest): MappingResult {
  // The first column is taken for the name and the others fill the fields in order. Cutting the
  // fields to the number of other columns keeps `others[at]` defined: columns A, B, C and fields
  // x, y, z give x from B and y from C.
  const pairs = (type?.fields ?? []).slice(0, others.length).map(({ id }, at) => [id, others[at]!] as const);
  const proposal = {
    type: type?.id ?? null,
    nameColumn: first ?? null,
    fieldColumns: Object.fromEntries(pairs),
    reasoning: "This proposal is stubbed: the columns fill the first type's fields in order.",
  };
  // A failure chosen by the first column's name wins over the proposal.
  return stubFailure(first) ?? { ...STUB_SUCCESS, proposal };
}
