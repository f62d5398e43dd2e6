import { startHistory } from "./history.ts";
import { startAccount } from "./account.ts";
import { startAi } from "./ai.ts";
import { startPacks } from "./packs.ts";
import { startDocuments } from "./documents.ts";
import type { Feature } from "./feature.ts";

/** From the lowest floor up. They start in this order and quit in the reverse. */
export const FEATURES: readonly Feature[] = [startHistory, startAccount, startAi, startPacks, startDocuments];
