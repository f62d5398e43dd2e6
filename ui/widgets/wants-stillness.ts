/** For motion that style sheets cannot still: scripts ask before they move anything. */
export function wantsStillness(): boolean {
  return (
    document.documentElement.hasAttribute("data-reduce-motion") ||
    matchMedia("(prefers-reduced-motion: reduce)").matches
  );
}
