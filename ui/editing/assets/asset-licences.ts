/** What the built-in asset type offers in its `license` field. */
export const ASSET_LICENCES = [
  "CC0",
  "CC-BY",
  "CC-BY-SA",
  "CC-BY-NC",
  "proprietary",
  "AI-output",
  "unknown",
] as const;
