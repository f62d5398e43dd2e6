/** The state of a pack's research and AI writing. It never leaves the studio. */

export const WRITING_STYLES = ["Field guide", "Naturalist's journal", "Game-ready", "Encyclopaedic"] as const;
export const WRITING_DETAIL_LEVELS = ["Brief", "Standard", "Thorough"] as const;
export const MAX_WRITING_INSTRUCTIONS = 20_000;

export interface WritingBrief {
  instructions: string;
  style: (typeof WRITING_STYLES)[number];
  detail: (typeof WRITING_DETAIL_LEVELS)[number];
}

export const DEFAULT_WRITING_BRIEF: WritingBrief = {
  instructions: "",
  style: "Encyclopaedic",
  detail: "Standard",
};

export const SOURCE_LICENCES = [
  "Cited, not quoted",
  "Public domain",
  "CC BY 4.0, attribution required",
  "ORC licence, notice required",
  "Licensed, terms on file",
] as const;
export type SourceLicence = (typeof SOURCE_LICENCES)[number];

/** The id of a pack's source or proposal. */
export const WRITING_ROW_ID_RE = /^[A-Za-z0-9_-]{1,64}$/;

export interface WritingSource {
  id: string;
  title: string;
  author: string;
  kind: string;
  /** Empty while none is recorded. */
  licence: SourceLicence | "";
  on: boolean;
}

/** Source ids by `entryFactsKey`. */
export type WritingCitations = Record<string, string[]>;

export interface RunCost {
  usd: number;
  tokens: number;
  calls: number;
}

export interface WritingSpend extends RunCost {
  updated_at: string | null;
}

export const NO_SPEND: WritingSpend = { usd: 0, tokens: 0, calls: 0, updated_at: null };

export const PROPOSAL_STATUSES = ["pending", "accepted", "rejected"] as const;
export type WritingProposalStatus = (typeof PROPOSAL_STATUSES)[number];

/** One value that the AI proposed for one field. */
export interface WritingProposal {
  id: string;
  entry_type: string;
  entry_id: string;
  field: string;
  /** Null, never undefined. */
  proposed: unknown;
  before?: unknown;
  status: WritingProposalStatus;
  sources: string[];
  created_at: string;
  decided_at: string | null;
}

export interface WritingState {
  version: 1;
  brief: WritingBrief;
  sources: WritingSource[];
  citations: WritingCitations;
  spend: WritingSpend;
  proposals: WritingProposal[];
}

/** One sentence for each source in use that a shipped entry cites and that has no licence. */
export function sourceLicenceBlockers(state: WritingState, shipped: ReadonlySet<string>): string[] {
  const cited = new Set([
    ...Object.entries(state.citations).flatMap(([key, ids]) => (shipped.has(key) ? ids : [])),
    ...state.proposals.flatMap(({ status, entry_type, entry_id, sources }) =>
      status === "accepted" && shipped.has(`${entry_type}/${entry_id}`) ? sources : [],
    ),
  ]);
  return state.sources
    .filter(({ id, on, licence }) => on && licence === "" && cited.has(id))
    .map(({ title }) => `A cited source has no licence: ${title}`);
}
