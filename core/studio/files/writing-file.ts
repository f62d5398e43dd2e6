/** A pack's writing brief, its sources and who cites them, what its AI runs cost, and the values they proposed. */
import {
  anyText,
  filledText,
  finiteNumber,
  flag,
  listOf,
  matching,
  nullOr,
  oneOf,
  type Reader,
  record,
  where,
  wholeNumber,
} from "../../../common/readers.ts";
import {
  DEFAULT_WRITING_BRIEF,
  MAX_WRITING_INSTRUCTIONS,
  NO_SPEND,
  PROPOSAL_STATUSES,
  SOURCE_LICENCES,
  WRITING_DETAIL_LEVELS,
  WRITING_ROW_ID_RE,
  WRITING_STYLES,
  type WritingCitations,
  type WritingProposal,
  type WritingSource,
  type WritingState,
} from "../../../common/studio/writing.ts";
import { hasText, isMapping, isOneOf, mappingOrEmpty, shown } from "../../../common/unknown-values.ts";
import {
  type AuthorFile,
  type AuthorFolder,
  changeAuthorFile,
  noteOtherVersion,
  readAuthorFile,
  salvageRows,
  ShapeError,
} from "./author-files.ts";

/**
 * Limits what one save may hand in; salvage does not apply it to a stored list.
 */
const MAX_SOURCES = 500;
/** Far above any real run. */
const MAX_RUN_USD = 10_000;
/**
 * One slash between two parts: up to 64 lower-case characters, then up to 200 that may also have
 * capitals and dots. `places/Fens.2` passes, `Places/fens` does not.
 */
const CITED_ENTRY_RE = /^[a-z0-9][a-z0-9_-]{0,63}\/[A-Za-z0-9][A-Za-z0-9_.-]{0,199}$/;

const upTo = (length: number) => where(anyText, (text) => text.length <= length);
const rowId = matching(WRITING_ROW_ID_RE);
const words = where(upTo(300), hasText);
const count = wholeNumber(0, Number.MAX_SAFE_INTEGER);
const dollars = (most: number) => where(finiteNumber, (usd) => usd >= 0 && usd <= most);

const readBrief = record({
  instructions: upTo(MAX_WRITING_INSTRUCTIONS),
  style: oneOf(...WRITING_STYLES),
  detail: oneOf(...WRITING_DETAIL_LEVELS),
});
/**
 * The author may be empty, as upTo sets no lower limit, but title and kind must also pass hasText.
 */
const readSource = record({
  id: rowId,
  title: words,
  author: upTo(300),
  kind: words,
  licence: oneOf("", ...SOURCE_LICENCES),
  on: flag,
});
/**
 * The running total has no ceiling, unlike the cost of one run, because many permitted runs may
 * add up to more than MAX_RUN_USD.
 */
const readSpend = record({
  usd: dollars(Infinity),
  tokens: count,
  calls: count,
  updated_at: nullOr(anyText),
});
const readRunCost = record({ usd: dollars(MAX_RUN_USD), tokens: count, calls: count });
const readProposal = record({
  id: rowId,
  entry_type: filledText,
  entry_id: filledText,
  field: filledText,
  proposed: (value) => value,
  status: oneOf(...PROPOSAL_STATUSES),
  sources: listOf(anyText),
  created_at: anyText,
  decided_at: nullOr(anyText),
});

/** A stored row that is sound keeps whatever further keys it has. */
const withFurtherKeys =
  <Row>(read: Reader<Row>): Reader<Row> =>
  (value) =>
    read(value) === undefined ? undefined : (value as Row);

/** Licences and unknown authors were once written with a long dash. */
function upgraded(row: Record<string, unknown>): Record<string, unknown> {
  const { licence, author } = row;
  // Finds the present licence whose old spelling this is: a stored `A — B` becomes `A, B` if that
  // is in the list. `slice(2)` leaves the first two names out of the search; anything not found
  // stays as it is for readSource to judge.
  const today = SOURCE_LICENCES.slice(2).find((name) => name.replace(", ", " — ") === licence);
  return { ...row, licence: today ?? licence, author: author === "—" ? "" : author };
}

/**
 * One malformed id costs the entry all its ids, and repeated ids are merged. Faulty entries are
 * dropped without a word, so both callers compare the counts to notice it.
 */
function soundCitations(stored: Record<string, unknown>): [key: string, ids: string[]][] {
  return Object.entries(stored).flatMap(([key, value]) => {
    const ids = listOf(rowId)(value);
    return ids && CITED_ENTRY_RE.test(key) ? [[key, [...new Set(ids)]]] : [];
  });
}

const FILE: AuthorFile<WritingState> = {
  path: "_author/writing.yaml",
  name: "writing studio",
  lineWidth: 120,
  refuses: "unusable",
  empty: () => ({
    version: 1,
    brief: DEFAULT_WRITING_BRIEF,
    sources: [],
    citations: {},
    spend: NO_SPEND,
    proposals: [],
  }),
  salvage(document, lose) {
    noteOtherVersion(document, lose);
    // An absent key takes its default quietly. A key that is there but unreadable takes it as well
    // and reports the loss, and the other parts are unaffected.
    function part<Part>(key: string, read: Reader<Part>, otherwise: Part): Part {
      const found = read(document[key]);
      if (found === undefined && document[key] !== undefined) lose(`dropped a malformed \`${key}\``);
      return found ?? otherwise;
    }
    // Asks only for an array; salvageRows then judges the rows singly, so one bad source does not
    // empty the list.
    const list = (key: string) =>
      part<unknown[]>(key, (value) => (Array.isArray(value) ? value : undefined), []);
    const cited = part("citations", (value) => (isMapping(value) ? value : undefined), {});
    const citations = soundCitations(cited);
    if (citations.length < Object.keys(cited).length) lose("dropped malformed citations");
    return {
      version: 1,
      brief: part("brief", withFurtherKeys(readBrief), DEFAULT_WRITING_BRIEF),
      sources: salvageRows(list("sources"), (row) => withFurtherKeys(readSource)(upgraded(row)), lose),
      citations: Object.fromEntries(citations),
      spend: part("spend", readSpend, NO_SPEND),
      proposals: salvageRows(list("proposals"), withFurtherKeys(readProposal), lose),
    };
  },
};

const refuse = (field: string, sentence: string) => new ShapeError("WritingShapeError", field, sentence);

/**
 * Replaces only the parts that `parts` answers and keeps the rest of the state. What depends on
 * stored values, such as sums and unions, must be worked out inside the callback, from the state
 * it is given.
 */
const change = (base: AuthorFolder, parts: (state: WritingState) => Partial<WritingState>) =>
  changeAuthorFile(base, FILE, (state) => ({ ...state, ...parts(state) }));

export const readWriting = (base: AuthorFolder): Promise<WritingState> => readAuthorFile(base, FILE);

export async function saveWritingBrief(base: AuthorFolder, given: unknown): Promise<WritingState> {
  const brief = readBrief(given);
  if (!brief) throw refuse("brief", "is not a complete writing brief");
  return change(base, () => ({ brief }));
}

export async function saveWritingSources(base: AuthorFolder, given: unknown): Promise<WritingState> {
  if (!Array.isArray(given) || given.length > MAX_SOURCES)
    throw refuse("sources", "is not a list of sources");
  // The map finds repeated ids and keeps the order in which the sources were given.
  const sources = new Map<string, WritingSource>();
  for (const source of given.map((row) => readSource(row))) {
    if (!source) throw refuse("source", "is not a complete research source");
    const { id, title, author, kind } = source;
    if (sources.has(id)) throw refuse("source.id", `"${id}" is listed twice`);
    sources.set(id, { ...source, title: title.trim(), author: author.trim(), kind: kind.trim() });
  }
  return change(base, () => ({ sources: [...sources.values()] }));
}

export async function addWritingCitations(base: AuthorFolder, given: unknown): Promise<WritingState> {
  const added = soundCitations(mappingOrEmpty(given));
  // All or nothing: a single dropped entry refuses the whole input. An empty mapping passes and
  // adds nothing.
  if (!isMapping(given) || added.length < Object.keys(given).length)
    throw refuse("citations", "are not entry citations");
  return change(base, (state) => {
    // A copy, so the citations that came in are not altered.
    const citations: WritingCitations = { ...state.citations };
    // Stored ids come first and repeats fall away: `[a, b]` with `[b, c]` added gives `[a, b, c]`.
    for (const [key, ids] of added) citations[key] = [...new Set([...(citations[key] ?? []), ...ids])];
    return { citations };
  });
}

export async function addWritingSpend(base: AuthorFolder, given: unknown, at: string): Promise<WritingState> {
  const cost = readRunCost(given);
  if (!cost) throw refuse("spend", "is not a run's cost");
  // Rounding to six decimals keeps float noise out of the total: 0.1 + 0.2 is 0.30000000000000004
  // and is stored as 0.3.
  return change(base, ({ spend }) => ({
    spend: {
      usd: Math.round((spend.usd + cost.usd) * 1e6) / 1e6,
      tokens: spend.tokens + cost.tokens,
      calls: spend.calls + cost.calls,
      updated_at: at,
    },
  }));
}

export async function addProposals(base: AuthorFolder, given: readonly unknown[]): Promise<WritingState> {
  // Every row is checked before the file is touched. A new proposal must be undecided, so it has
  // to be `pending` with a null `decided_at`.
  const added = given.map((row): WritingProposal => {
    const proposal = withFurtherKeys(readProposal)(row);
    if (proposal?.status === "pending" && proposal.decided_at === null) return proposal;
    throw refuse("proposal", "is not a complete new proposal");
  });
  return change(base, ({ proposals }) => {
    const taken = new Set(proposals.map(({ id }) => id));
    for (const { id } of added) {
      if (taken.has(id)) throw refuse("proposal.id", `"${id}" is already recorded`);
      // Adding each id at once also catches one that comes twice in the same batch.
      taken.add(id);
    }
    return { proposals: [...proposals, ...added] };
  });
}

/** `pending` takes a decision back. */
export async function setProposalStatus(
  base: AuthorFolder,
  id: string,
  status: unknown,
  at: string,
): Promise<WritingState> {
  if (!isOneOf(PROPOSAL_STATUSES, status))
    throw refuse("status", `"${shown(status)}" is not a proposal status`);
  // Going back to `pending` clears the time, so the row is again undecided in the sense that
  // addProposals asks for.
  const decision = { status, decided_at: status === "pending" ? null : at };
  return changeAuthorFile(base, FILE, (state) => {
    // An unknown id changes nothing and raises no error.
    if (!state.proposals.some((row) => row.id === id)) return state;
    return {
      ...state,
      proposals: state.proposals.map((row) => (row.id === id ? { ...row, ...decision } : row)),
    };
  });
}
