/** The reference texts of this installation, and what the public text libraries tell about one. */
import type { PedigreeType } from "../ai/proposals/studio-calls.ts";
import { slugify } from "../new-ids.ts";

/** A slash sets ids apart in groups. */
export const SOURCE_ID_RE = /^[a-z0-9]+(?:[-/][a-z0-9]+)*$/;

export interface SourceExcerpt {
  id: string;
  file: string;
  topic: string;
}

export interface SourceTranslation {
  translator: string;
  year: string | number;
  license: string;
  original_language: string;
}

export interface SourcePedigreeMeta {
  id: string;
  title: string;
  author: string;
  era: string;
  type: PedigreeType;
  derives_from: string[] | null;
  /** Relative to the library's folder. */
  file: string;
  topics: string[];
  acquired_at: string;
  canonical_url?: string;
  translation?: SourceTranslation;
  notes?: string;
  excerpts?: SourceExcerpt[];
}

export interface SourceWithText extends SourcePedigreeMeta {
  content: string;
}

export interface ExcerptWithText {
  source_id: string;
  excerpt: SourceExcerpt;
  content: string;
}

export type ScrapeSite = "gutenberg" | "wikisource" | "archive-org";

export type ScrapeErrorKind =
  | "bad-url"
  | "not-found"
  | "parse-error"
  | "fetch-failed"
  | "timeout"
  | "no-text-format";

export interface ScrapeMetadata {
  canonical_url: string;
  title?: string;
  author?: string;
  era?: string;
  detected_license?: string;
  /** The owner must verify the rights. */
  license_uncertain: boolean;
  suggested_id: string;
  suggested_type: "primary";
  suggested_translator?: string;
  suggested_translation_year?: number;
}

export type ScrapeResult =
  | { ok: true; site: ScrapeSite; rawText: string; metadata: ScrapeMetadata }
  | { ok: false; site?: ScrapeSite; error: { kind: ScrapeErrorKind; message: string } };

/** The cut comes last, so the slug may end in a hyphen; a title without Latin letters or digits gives none. */
export function titleSlug(title: string, longest: number): string {
  return slugify(title).slice(0, longest);
}
