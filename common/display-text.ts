/**
 * Characters that change how the text around them is drawn, or hide what a name says. The two joiners (U+200C, U+200D)
 * are not among them: emoji and several scripts need those.
 */
const UNSAFE =
  /[\p{Cc}\p{Cs}\u00AD\u061C\u180E\u200B\u200E\u200F\u2028-\u202E\u2060-\u206F\uFEFF\uFFF9-\uFFFB]/gu;

/** For a name that comes from elsewhere. One that a person types is refused instead, never altered. */
export function sanitiseDisplayText(text: string): string {
  return text.replace(UNSAFE, "").trim();
}

const LONGEST_NAME = 200;

/** For a name that stands among others, where one with something hidden in it would pass for another's. */
export function unmaskedName(name: string): string {
  return name.trim().slice(0, LONGEST_NAME).replace(UNSAFE, "\uFFFD");
}
