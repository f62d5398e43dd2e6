/*
 * Turns the shared parts of speech into select options, each label starting with a capital.
 */
import { displayWords } from "../../common/display-words.ts";
import { PARTS_OF_SPEECH } from "../../common/languages/vocabulary.ts";

export const PART_OF_SPEECH_CHOICES = PARTS_OF_SPEECH.map((value) => ({
  value,
  label: displayWords(value).replace(/^./, (first) => first.toUpperCase()),
}));
