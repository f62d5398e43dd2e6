/** Thousands set apart by commas, or by spaces. */
const GROUPED = /^[-+]?[1-9]\d{0,2}(?:(?:,\d{3})+|(?:\s\d{3})+)(?:\.\d*)?$/;

/**
 * The number a person typed; undefined for nothing, null for what is no number. A comma is a decimal point except before
 * exactly three digits, where it sets thousands apart or, as in "0,125", cannot be told from one that does.
 */
export function readNumber(text: string): number | undefined | null {
  const typed = text.trim().replace(/^−/, "-");
  if (typed === "") return undefined;
  const plain = GROUPED.test(typed) ? typed.replace(/[,\s]/g, "") : typed.replace(/,(?!\d{3}$)/, ".");
  const number = Number(plain);
  return /^[-+]?(\d+\.?\d*|\.\d+)$/.test(plain) && Number.isFinite(number) ? number : null;
}

/** The number in a text that a person or a program wrote: programs also write "1.2e+5". */
export function numberIn(text: string): number | undefined {
  const isExponent = /^\s*[-+]?[\d.]+e[-+]?\d+\s*$/i.test(text) && Number.isFinite(Number(text));
  return isExponent ? Number(text) : (readNumber(text) ?? undefined);
}
