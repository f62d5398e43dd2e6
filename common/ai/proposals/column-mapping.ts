/** Asking what the rows of a spreadsheet are, and which column fills which field. */
import type { Proposed } from "./extraction.ts";

export interface MappingCandidateType {
  id: string;
  name: string;
  fields: readonly { id: string; name: string; type: string }[];
}

export interface MappingRequest {
  columns: readonly string[];
  sampleRows: readonly Readonly<Record<string, string>>[];
  candidateTypes: readonly MappingCandidateType[];
}

/** Names only what the request named. */
export interface MappingProposal {
  type: string | null;
  nameColumn: string | null;
  /** The column, by field id. */
  fieldColumns: Record<string, string>;
  reasoning?: string;
}

export type MappingResult = Proposed<{ proposal: MappingProposal }>;
