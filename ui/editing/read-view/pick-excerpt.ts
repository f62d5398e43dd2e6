export interface Excerpt {
  mode: "full" | "excerpt";
  text: string;
}

const FEWEST_PARAGRAPHS = 3;

/** A text, or when that is long, the paragraphs of it around the first one in which the term stands. */
export function pickExcerpt(text: string | null | undefined, term: string, limit = 250): Excerpt {
  const whole: Excerpt = { mode: "full", text: (text ?? "").trim() };
  if ((text ?? "").length <= limit) return whole;
  const paragraphs = whole.text.split(/\n\s*\n/).filter((paragraph) => paragraph.trim() !== "");
  if (paragraphs.length === 0) return whole;

  const wanted = term.trim().toLowerCase();
  const found = paragraphs.findIndex((paragraph) => paragraph.toLowerCase().includes(wanted));
  let start = Math.max(0, found);
  let end = start + 1;
  while (end - start < FEWEST_PARAGRAPHS) {
    if (end < paragraphs.length) end += 1;
    else if (start > 0) start -= 1;
    else break;
  }
  return { mode: "excerpt", text: paragraphs.slice(start, end).join("\n\n") };
}
