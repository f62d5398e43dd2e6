/** Reading one passage of prose for the entities that it describes. */
import type { UsageStats } from "../ai-call.ts";

/** How far the source backs a value: word for word, by working it out, or not at all. */
export type FactSupport = "stated" | "inferred" | "unverified";

export const SUPPORT_RANK: Readonly<Record<FactSupport, number>> = { unverified: 0, inferred: 1, stated: 2 };

export interface CandidateField {
  id: string;
  name: string;
  type: string;
  /** The only values that it takes. Absent or empty: any. */
  options?: readonly string[];
}

export interface CandidateType {
  id: string;
  name: string;
  description?: string;
  fields: readonly CandidateField[];
}

export interface ChunkPosition {
  /** From 1. */
  index: number;
  total: number;
}

export interface ExtractionRequest {
  text: string;
  candidateTypes: readonly CandidateType[];
  chunkPosition?: ChunkPosition;
  /** Found in earlier passages of the same text. */
  knownNames?: readonly string[];
  /** The passage is one of a series. */
  sharedContext?: boolean;
}

export interface ProposedFact {
  field: string;
  value: string;
  support: FactSupport;
  /** Words of the source. Empty exactly when the fact is unverified. */
  quote: string;
}

export interface ProposedEntity {
  type: string;
  name: string;
  aliases: string[];
  facts: ProposedFact[];
  /** The first value of each field. */
  fields: Record<string, string>;
  /** Words of the source that introduce it. */
  quote?: string;
  reasoning?: string;
}

export type ExtractionErrorKind =
  | "no-key"
  | "rate-limit"
  | "network"
  | "timeout"
  | "broker-failed"
  | "bad-json";

export interface ProposalFailure {
  ok: false;
  error: { kind: ExtractionErrorKind; message: string };
}

/** What was proposed, with what the call cost; or why nothing was. */
export type Proposed<What> = ({ ok: true; usage: UsageStats; model: string } & What) | ProposalFailure;

export type ExtractionResult = Proposed<{ entities: ProposedEntity[] }>;
