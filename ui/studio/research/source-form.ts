/** A source of the research library as its form holds it, and the way there and back. */
import {
  PEDIGREE_SAMPLE_CHARS,
  type PedigreeProposal,
  type PedigreeRequest,
  type PedigreeType,
} from "../../../common/ai/proposals/studio-calls.ts";
import { firstFree } from "../../../common/new-ids.ts";
import {
  type ScrapeResult,
  type ScrapeSite,
  type SourcePedigreeMeta,
  titleSlug,
} from "../../../common/studio/research.ts";

/**
 * The Record type demands a name for each kind, so a kind added to PedigreeType without one does
 * not compile.
 */
export const SOURCE_TYPE_NAMES: Readonly<Record<PedigreeType, string>> = {
  primary: "Primary source",
  retelling: "Retelling",
};

/**
 * Missing values are empty strings here, and the stored translation is spread over four flat
 * fields. formOf and sourceOf convert between the two shapes.
 */
export interface SourceForm {
  title: string;
  author: string;
  era: string;
  type: PedigreeType;
  derivesFrom: string[];
  topics: string[];
  address: string;
  notes: string;
  translator: string;
  translationYear: string;
  translationLicence: string;
  originalLanguage: string;
  text: string;
  /** Of a text that was fetched. */
  fetched?: { site: ScrapeSite; suggestedId: string; text: string };
}

/**
 * Without a source this gives a blank form of the kind "primary". The fields read with ?? may be
 * null as well as absent, such as derives_from, which sourceOf stores as null when there are no
 * parents.
 */
export function formOf(source: Partial<SourcePedigreeMeta> = {}, text = ""): SourceForm {
  const {
    title = "",
    author = "",
    era = "",
    type = "primary",
    topics = [],
    notes = "",
    translation,
  } = source;
  return {
    title,
    author,
    era,
    type,
    topics,
    notes,
    text,
    derivesFrom: source.derives_from ?? [],
    address: source.canonical_url ?? "",
    translator: translation?.translator ?? "",
    translationYear: String(translation?.year ?? ""),
    translationLicence: translation?.license ?? "",
    originalLanguage: translation?.original_language ?? "",
  };
}

/** What the library does not say stays as it was typed. A row has no place for a licence but its notes. */
export function withScrape(
  form: SourceForm,
  { site, rawText, metadata }: Extract<ScrapeResult, { ok: true }>,
): SourceForm {
  const { detected_license: licence, suggested_translator: translator } = metadata;
  const note = licence ? `Licence${metadata.license_uncertain ? " (to be verified)" : ""}: ${licence}` : "";
  // Licence lines of an earlier fetch are dropped, so that they do not pile up. "Licence: A" above
  // "Read twice" becomes "Read twice" above "Licence: B". A line typed by hand with the same
  // beginning goes too.
  const ownNotes = form.notes.split("\n").filter((line) => !/^Licence(?: \(to be verified\))?: /.test(line));
  // The text and the address are replaced outright. The translator, year and licence change
  // together, and only when a translator was found, so that details of two translations do not
  // mix.
  return {
    ...form,
    title: metadata.title ?? form.title,
    author: metadata.author ?? form.author,
    era: metadata.era ?? form.era,
    address: metadata.canonical_url,
    notes: [...ownNotes, note].join("\n").trim(),
    text: rawText,
    ...(translator && {
      translator,
      translationYear: String(metadata.suggested_translation_year ?? ""),
      translationLicence: licence ?? "",
    }),
    fetched: { site, suggestedId: metadata.suggested_id, text: rawText },
  };
}

/**
 * Sends the form as it stands now, the opening of the text up to the sample limit, and a short
 * entry for each other source, without its text.
 */
export function pedigreeRequestFor(form: SourceForm, others: readonly SourcePedigreeMeta[]): PedigreeRequest {
  const { title, author, era, fetched } = form;
  // The model is told that a guess is missing, and not that it is blank.
  const guess = (text: string) => text.trim() || undefined;
  return {
    scrapeMetadata: {
      title: guess(title),
      author: guess(author),
      era: guess(era),
      suggested_id: fetched?.suggestedId,
    },
    scrapeSite: fetched?.site ?? "pasted text",
    scrapeBodySample: form.text.slice(0, PEDIGREE_SAMPLE_CHARS),
    libraryDigest: others.map((one) => ({
      id: one.id,
      title: one.title,
      author: one.author,
      era: one.era,
      type: one.type,
      topics: one.topics,
    })),
  };
}

export function withPedigree(
  form: SourceForm,
  { era, type, derives_from, topics = [] }: PedigreeProposal,
): SourceForm {
  // The era, kind and parents are replaced where the proposal has them, while topics are added:
  // "myth, sea" and "sea, gods" give "myth, sea, gods".
  return {
    ...form,
    era: era ?? form.era,
    type: type ?? form.type,
    derivesFrom: derives_from ?? form.derivesFrom,
    topics: [...new Set([...form.topics, ...topics])],
  };
}

/**
 * Trimmed and under the stored names, so that the check for missing parts and the saving judge the
 * same values.
 */
const translationOf = (form: SourceForm) => ({
  translator: form.translator.trim(),
  year: form.translationYear.trim(),
  license: form.translationLicence.trim(),
  original_language: form.originalLanguage.trim(),
});

/** What is still needed before the source can be saved, in words. */
export function missingFrom(form: SourceForm, { isNew }: { isNew: boolean }): string[] {
  const translation = translationOf(form);
  // Half a translation would be dropped at the next reading.
  const isTranslated = Object.values(translation).some(Boolean);
  // Spreading false adds nothing, so the text is asked for only with a new source, and the
  // translation's parts only once one of its fields is filled. The year is not demanded.
  const needed = {
    "a title": form.title,
    "an author": form.author,
    "an era": form.era,
    ...(isNew && { "the text": form.text }),
    ...(isTranslated && {
      "the translator": translation.translator,
      "the translation’s licence": translation.license,
      "the original language": translation.original_language,
    }),
  };
  // A filled field gives an empty list, which flatMap drops, so the words keep the order above.
  return Object.entries(needed).flatMap(([what, value]) => (value.trim() === "" ? what : []));
}

/** Short enough to serve as the id of a pack's source too. */
const LONGEST_ID = 56;

export function sourceOf(
  form: SourceForm,
  stored: SourcePedigreeMeta | undefined,
  library: readonly SourcePedigreeMeta[],
  now: Date,
): SourcePedigreeMeta {
  // An empty suggestion falls back to the title. Cutting to the length can leave a hyphen at the
  // end, which is removed.
  const wanted = titleSlug(form.fetched?.suggestedId || form.title, LONGEST_ID).replace(/-$/, "");
  // Both the id and the file name must be unused. A title that leaves no slug starts from
  // "source".
  const id = firstFree(wanted || "source", (one) =>
    library.some((other) => other.id === one || other.file === `texts/${one}.txt`),
  );
  // A stored source keeps its id, file and date even when its title changes. Its old translation
  // is taken out, or it would survive after the translator's field was cleared.
  const { translation: _replaced, ...kept } = stored ?? {
    id,
    file: `texts/${id}.txt`,
    acquired_at: now.toISOString(),
    translation: undefined,
  };
  const translation = translationOf(form);
  // A year of digits is stored as a number, "1898" as 1898, while "about 1900" stays text. Without
  // a translator no translation is written.
  return {
    ...kept,
    title: form.title.trim(),
    author: form.author.trim(),
    era: form.era.trim(),
    type: form.type,
    derives_from: form.derivesFrom.length > 0 ? form.derivesFrom : null,
    topics: form.topics,
    canonical_url: form.address.trim(),
    notes: form.notes.trim(),
    ...(translation.translator !== "" && {
      translation: {
        ...translation,
        year: /^\d+$/.test(translation.year) ? Number(translation.year) : translation.year,
      },
    }),
  };
}
