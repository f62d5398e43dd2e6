import { startAccount } from "./account.ts";
import { startAi } from "./ai.ts";
import { startDocuments } from "./documents.ts";
import { startHistory } from "./history.ts";
import { startLanguages } from "./languages.ts";
import { startPacks } from "./packs.ts";
import { startSync } from "./sync.ts";
import type { Feature } from "./feature.ts";

/** From the lowest floor up. They start in this order and quit in the reverse. */
export const FEATURES: readonly Feature[] = [
  startHistory,
  startAccount,
  startSync,
  startAi,
  startLanguages,
  startDocuments,
  startPacks,
];
