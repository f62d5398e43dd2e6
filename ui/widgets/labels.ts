const capitalised = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

/** Makes a label out of an identifier: `lastSeenAt` becomes "Last seen at". */
export function humanizeLabel(label: string): string {
  const words = label
    .replace(/(\p{Ll})(\p{Lu})/gu, "$1 $2")
    .replace(/[_.-]+/g, " ")
    .replace(/\s+/g, " ");
  return capitalised(words.trim().toLowerCase());
}

export function packDisplayName(packId: string): string {
  const words = packId.replace(/[-_.]+/g, " ").trim();
  return words ? capitalised(words.toLowerCase()) : "This pack";
}
