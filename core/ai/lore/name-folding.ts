/** Forms in which two spellings of one name are equal. */

/** Lower case, without accents. */
export function asciiFold(text: string): string {
  return text
    .toLowerCase()
    .normalize("NFD")
    .replace(/[\u0300-\u036f]/g, "");
}
