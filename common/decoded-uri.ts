/** What a part of an address says. One that a person wrote by hand, such as "100%", may not be encoded at all. */
export function decodeUriSafely(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
