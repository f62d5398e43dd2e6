/** All that the companion's pages ask of a table. A browser calls the service; the desktop window asks its core. */
import type { Devadidov } from "../../../../common/bridge/devadidov.ts";
import type { CampaignCall } from "../../../../common/campaign/hosted/table-calls.ts";
import type { CampaignPing, Closing } from "../../../../common/campaign/hosted/wire-types.ts";
import type { MediaLink } from "./media-link.ts";

export type TableOutcome<Value = unknown> = CampaignCall<Value>;

export interface Standing {
  state: "waiting" | "playing";
  rosterEpoch: number;
  /** Null for somebody without a chair. */
  chairKey: string | null;
  /** The game master opens their own link too, to see whether it works. */
  isOwner: boolean;
  closing?: Closing;
}

export interface Seat {
  rosterEpoch: number;
  chairKey: string;
}

export interface TokenControls {
  board: { cols: number; rows: number } | null;
  tokens: { handle: string; col: number; row: number }[];
}

export interface PingListener {
  onPing(ping: CampaignPing): void;
  onReadiness(isReady: boolean): void;
}

export interface PingLine {
  send(col: number, row: number): Promise<boolean>;
  close(): void;
}

/** No operation throws. The optional ones are not there everywhere. */
export interface TableClient extends Pick<
  Devadidov,
  | "campaignSessionCurrentGeneration"
  | "campaignSessionSnapshot"
  | "campaignSessionListTiles"
  | "campaignSessionMoveToken"
  | "campaignSessionPostContribution"
  | "campaignSessionReadControls"
  | "campaignSessionInvokeControl"
> {
  standing(): Promise<TableOutcome<Standing>>;
  campaignSessionFetchMedia(uid: string): Promise<TableOutcome<{ body: Uint8Array; contentType?: string }>>;
  mediaAddress?(uid: string): Promise<TableOutcome<MediaLink>>;
  askKeepOpen(): Promise<TableOutcome>;
  tokenControls?(): Promise<TableOutcome<TokenControls>>;
  joinPings?(seat: Seat, listener: PingListener): PingLine;
}
