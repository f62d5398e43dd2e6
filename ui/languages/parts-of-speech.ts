import { PARTS_OF_SPEECH } from "../../common/languages/vocabulary.ts";
import { displayWords } from "../store/rules/display-words.ts";

export const PART_OF_SPEECH_CHOICES = PARTS_OF_SPEECH.map((value) => ({
  value,
  label: displayWords(value).replace(/^./, (first) => first.toUpperCase()),
}));
