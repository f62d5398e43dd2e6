/** `npm test` keeps every processor busy, so its tests wait long. Whoever runs a few wants to see a red one at once. */
export const isWholeRun = process.env["TAVRO_WHOLE_RUN"] !== undefined;

export const PATIENCE_MS = isWholeRun ? 60_000 : 5_000;
