/** What a pack keeps around its drafting: the wizard's place, the planned entries, their briefs, the queue and past runs. */
import type { UsageStats } from "../ai/ai-call.ts";

export const WIZARD_STEPS = ["library", "entry-types", "entities", "run"] as const;
export type WizardStep = (typeof WIZARD_STEPS)[number];

export interface WizardState {
  current_step: WizardStep;
  last_visited_at?: string;
  skipped_library: boolean;
  skipped_entry_types: boolean;
}

export const DEFAULT_WIZARD_STATE: WizardState = {
  current_step: "library",
  skipped_library: false,
  skipped_entry_types: false,
};

export const ENTITY_TIERS = ["major", "supporting", "background"] as const;
export type EntityTier = (typeof ENTITY_TIERS)[number];

export interface EntityProposal {
  /** A slug. */
  entry_id: string;
  name: string;
  entry_type: string;
  tier: EntityTier;
  source_a_id?: string;
  source_b_id?: string;
  rationale: string;
  brief: string;
  origin: "ai" | "manual";
}

export interface EntityListDraft {
  proposed_at?: string;
  proposals: EntityProposal[];
}

/** The instruction for writing one entry. */
export interface BriefInput {
  /** A slug. */
  entry_id: string;
  entry_type: string;
  name: string;
  brief: string;
  /** Always there in a listing. */
  created_at?: string;
  updated_at?: string;
  /** Ids of the research library; absent rather than empty. */
  source_a_id?: string;
  source_b_id?: string;
}

export type BriefRowResult =
  | { status: "ok"; entry_id: string; brief: BriefInput }
  | { status: "error"; entry_id: string; reason: string };

export interface BriefBatchResult {
  rows: BriefRowResult[];
  /** Only when nothing could be parsed. */
  parseError?: string;
}

export interface UsageRecord {
  stage: string;
  model: string;
  usage: UsageStats;
}

/** A draft that needs the author. The core knows a row's identity and stage; the rest is the pipeline's own. */
export interface ReviewQueueEntry {
  entry_id: string;
  entry_type: string;
  brief: object;
  stage: string;
  stage_updated_at: string;
  draft?: Record<string, unknown>;
  verification?: Record<string, unknown>;
  verification_status?: "completed" | "skipped";
  final_confidence?: string;
  aliases?: string[];
  last_error?: Record<string, unknown>;
  written_entry_path?: string;
  usage_log?: UsageRecord[];
}

export const RUN_STATUSES = ["complete", "aborted", "errored"] as const;
export type RunStatus = (typeof RUN_STATUSES)[number];

interface StageCounts {
  stage: string;
  call_count: number;
  input_tokens: number;
  output_tokens: number;
}

interface Run {
  timestamp: string;
  pack_id: string;
  status: RunStatus;
  entries_generated: number;
}

/** The page names models and counts; the core prices them. */
export interface RunLogInput extends Run {
  per_stage_usage: (StageCounts & {
    model: string;
    cache_read_tokens: number;
    cache_creation_tokens: number;
  })[];
}

export interface StageUsage extends StageCounts {
  /** US dollars. */
  cost: number;
}

export interface RunLogRecord extends Run {
  total_cost: number;
  per_stage_usage: StageUsage[];
}
