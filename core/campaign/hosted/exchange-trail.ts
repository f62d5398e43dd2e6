/**
 * A development build's record of the latest exchanges with the campaign service, one line of JSON an attempt. Written
 * synchronously, so that it survives a kill.
 */
import { getDefaultResultOrder } from "node:dns";
import { appendFileSync, renameSync } from "node:fs";
import { isAbsolute } from "node:path";

import type { CampaignHttpObservation, ExchangeObserver } from "./exchange-observation.ts";

export const CAMPAIGN_HTTP_TRAIL_ENV = "DEVADIDOV_CAMPAIGN_HTTP_TRAIL_FOR_TESTS";
export const CAMPAIGN_HTTP_TRAIL_LIMIT = 5000;

export function previousTrailFile(file: string): string {
  return `${file}.previous`;
}

export function campaignHttpTrail(
  file: string | undefined,
  limit = CAMPAIGN_HTTP_TRAIL_LIMIT,
): ExchangeObserver | undefined {
  if (!file || !isAbsolute(file)) return undefined;
  const append = (line: object) => quietly(() => appendFileSync(file, `${JSON.stringify(line)}\n`));
  const { node, v8 } = process.versions;
  const opening = { runtime: { node, v8, dnsOrder: getDefaultResultOrder() } };
  let written = 0;

  append(opening);
  return (observation) => {
    if (written >= limit) {
      quietly(() => renameSync(file, previousTrailFile(file)));
      written = 0;
      append(opening);
    }
    written += 1;
    append(trailLine(observation));
  };
}

function trailLine(observed: CampaignHttpObservation): object {
  const {
    seq,
    method,
    path,
    elapsedMs,
    status = null,
    result,
    attempt,
    retrying,
    bodyParseFailed,
    error,
  } = observed;
  return {
    seq,
    method,
    path,
    ms: Math.round(elapsedMs),
    status,
    result,
    attempt,
    retrying,
    bodyParseFailed,
    error,
  };
}

function quietly(write: () => void): void {
  try {
    write();
  } catch {
    // A full disk costs the line, never the call that it records.
  }
}
