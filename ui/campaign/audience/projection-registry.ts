/** Players never see a uid of the world or of the campaign. Each audience knows a thing by a uid of its own. */
import { type Audience, audienceKey, type Roster } from "../../../common/campaign/audiences.ts";
import type { SpoilerThreshold } from "../../../common/settings.ts";
import type { Campaign } from "../store/campaign-record.ts";
import { thresholdOf } from "../store/disclosures.ts";
import { mintUid, uidFromParts } from "../store/uids.ts";

export interface ProjectionSource {
  /** "entry", "media", "map", "token" and so on. */
  kind: string;
  sourceUid: string;
  audienceKey: string;
}

/** It only ever grows, so a preview and the publication after it name everything alike. */
export interface ProjectionRegistry {
  uidFor(kind: string, sourceUid: string, audience: Audience): string;
  sourceOf(projectionUid: string): ProjectionSource | undefined;
}

/**
 * The uids follow from the campaign's own, which never leaves this computer. So a table that goes on after a restart, or
 * after a look at another campaign, still knows everything by its name.
 */
export function createProjectionRegistry(campaignUid: string = mintUid()): ProjectionRegistry {
  const uids = new Map<string, string>();
  const sources = new Map<string, ProjectionSource>();
  return {
    uidFor(kind, sourceUid, audience) {
      const source = { kind, sourceUid, audienceKey: audienceKey(audience) };
      const key = JSON.stringify(source);
      const uid = uids.get(key) ?? uidFromParts(campaignUid, kind, sourceUid, source.audienceKey);
      uids.set(key, uid);
      sources.set(uid, source);
      return uid;
    },
    sourceOf: (projectionUid) => sources.get(projectionUid),
  };
}

export interface ProjectionRequest {
  audience: Audience;
  roster: Roster;
  threshold: SpoilerThreshold;
  registry: ProjectionRegistry;
}

export function projectionRequest(
  campaign: Campaign,
  audience: Audience,
  registry: ProjectionRegistry,
): ProjectionRequest {
  return { audience, roster: campaign, threshold: thresholdOf(campaign, audience), registry };
}
