/** What the pack studio asks of Tavro AI. Only the owner may. */
import type { AiErrorKind, UsageStats } from "../ai-call.ts";
import type { ProposalFailure } from "./extraction.ts";

export const PEDIGREE_TYPES = ["primary", "retelling"] as const;
export type PedigreeType = (typeof PEDIGREE_TYPES)[number];

export interface LibraryDigestEntry {
  id: string;
  title: string;
  author: string;
  era: string;
  type: PedigreeType;
  topics: readonly string[];
}

/** The model reads only so much of the text. */
export const PEDIGREE_SAMPLE_CHARS = 8000;

export interface PedigreeRequest {
  /** The scraper's best guesses. */
  scrapeMetadata: Partial<Record<"title" | "author" | "era" | "suggested_id", string | null | undefined>>;
  scrapeSite: string;
  scrapeBodySample: string;
  libraryDigest: readonly LibraryDigestEntry[];
}

/** A member is there only when the model gave a usable value. */
export interface PedigreeProposal {
  era?: string;
  type?: PedigreeType;
  /** Ids of the digest. */
  derives_from?: string[];
  topics?: string[];
  reasoning?: string;
}

export type PedigreeResult = { ok: true; proposal: PedigreeProposal } | ProposalFailure;

export const AUTHOR_STAGES = ["drafting", "verifying", "aliasing", "entity-listing", "field-regen"] as const;
export type AuthorStage = (typeof AUTHOR_STAGES)[number];

export interface AuthorBrokerRequest {
  stage: AuthorStage;
  system: string;
  user: string;
  /** Lowers the stage's own cap. */
  maxTokens?: number | undefined;
  /** Only the development stub reads these two. */
  packId?: string | undefined;
  isRetry?: boolean | undefined;
  /** Ignored: the broker chooses the model. */
  tier?: string | undefined;
}

export interface AuthorBrokerPayload extends AuthorBrokerRequest {
  entryId?: string | undefined;
}

/** `content` is the model's text as it came; the caller reads it. */
export type AuthorBrokerResult =
  | { ok: true; content: string; usage: UsageStats; model: string }
  | { ok: false; errorKind: AiErrorKind; message: string };
