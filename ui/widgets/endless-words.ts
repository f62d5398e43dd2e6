// No text breaks at a byte order mark, though it counts as white space here.
const ENDLESS_WORD = /(?<![\S\ufeff])[\S\ufeff]{1000}/;

/**
 * For the attribute `data-endless-word`, around a text that anybody may have written and that breaks anywhere: such a word
 * would hold up the window for minutes, and base.css keeps it from that.
 */
export const hasEndlessWord = (text: string): boolean => ENDLESS_WORD.test(text);
