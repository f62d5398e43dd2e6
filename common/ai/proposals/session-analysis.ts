/** Analysing a session's transcript: passage by passage, and then all summary points into one summary. */
import type { ExtractionRequest, FactSupport, Proposed, ProposedEntity } from "./extraction.ts";

export interface PassageRequest extends ExtractionRequest {
  mode: "passage";
}

export interface ReduceRequest {
  mode: "reduce";
  /** In the order of the session. */
  points: readonly { pointId: string; text: string }[];
}

export type SessionAnalysisRequest = PassageRequest | ReduceRequest;

export interface SessionSummaryPoint {
  /** Such as `p3.1`: ours, never the model's. */
  pointId: string;
  text: string;
  /** Words of the transcript. */
  quotes: string[];
  /** Of the best quote. */
  support: FactSupport;
}

export interface MergedSummaryPoint {
  pointId: string;
  text: string;
  /** At least one id of the request. */
  mergedFrom: string[];
}

export interface PassageAnalysis {
  mode: "passage";
  summary: SessionSummaryPoint[];
  entities: ProposedEntity[];
}

export interface SessionSummary {
  mode: "reduce";
  summary: MergedSummaryPoint[];
}

export type SessionAnalysisResult = Proposed<PassageAnalysis | SessionSummary>;
