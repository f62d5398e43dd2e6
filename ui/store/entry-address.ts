/** The page that a link by id alone leads to, as those in texts do. With a type it is that one's page. */
export function entryAddress(id: string, type?: string): string {
  const page = `/entries/${encodeURIComponent(id)}`;
  return type === undefined ? page : `${page}?type=${encodeURIComponent(type)}`;
}
