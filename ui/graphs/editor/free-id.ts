/** The stem with the lowest number that is not taken. */
export function freeId(stem: string, taken: readonly unknown[]): string {
  const used = new Set(taken);
  let number = 1;
  while (used.has(`${stem}-${number}`)) number++;
  return `${stem}-${number}`;
}
