/** The core's one client of the campaign service. It decides nothing about who may do what, and keeps no state. */
import { tableOperations } from "../../../common/campaign/hosted/table-operations.ts";
import type { ByteRange, MediaUploadDto } from "../../../common/campaign/hosted/wire-types.ts";
import { fetchMediaBytes, uploadMedia } from "./media-transfer.ts";
import { tableTransport, type WireConfig } from "./table-transport.ts";

export type CampaignWire = ReturnType<typeof campaignHttpWire>;

export function campaignHttpWire(config: WireConfig) {
  const transport = tableTransport(config);
  return {
    ...tableOperations(transport.exchange),
    uploadMedia: (sessionUid: string, media: MediaUploadDto) =>
      uploadMedia(transport.exchange, sessionUid, media),
    fetchMedia: (sessionUid: string, sessionMediaUid: string, range?: ByteRange) =>
      fetchMediaBytes(transport, sessionUid, sessionMediaUid, range),
  };
}
