/** The speakers of one capture, in order of first appearance. */
import { isSnowflake } from "../../../common/discord/ids.ts";
import { labelOf, mappedLabel, unmappedLabel } from "./names.ts";

export interface Attribution {
  readonly halvekAccountUid: string;
  readonly participantRef: string | null;
  readonly label: string | null;
  readonly verified: boolean;
}

export interface BookSpeaker {
  /**
   * Unique within this capture only: the first speaker of every book is "s1".
   */
  readonly speakerKey: string;
  readonly discordUserId: string;
  readonly halvekAccountUid: string | null;
  readonly participantRef: string | null;
  readonly displayName: string;
  readonly verified: boolean;
}

export interface SpeakerBook {
  readonly captureId: string;
  speakerKeyFor(discordUserId: string): string | null;
  /** An empty name takes the host's label back. */
  relabel(speakerKey: string, displayName: unknown): boolean;
  speakers(): BookSpeaker[];
  /** It stops following the directory; its rows stay readable. */
  close(): void;
}

export interface BookSources {
  attributionOf(discordUserId: string): Attribution | null;
  nameOf(discordUserId: string): string | null;
  /** Not told when the product drops somebody: that changes who they are now, not who spoke then. */
  onCorrection(listener: (discordUserId: string) => void): () => void;
}

interface Row {
  readonly speakerKey: string;
  /**
   * Held as it was when the row was made and renewed only by a correction, so a later roster
   * change does not rewrite it.
   */
  attribution: Attribution | null;
  /**
   * While set, it wins over both the participant's label and the Discord name.
   */
  hostLabel: string | null;
}

export function createSpeakerBook(captureId: string, directory: BookSources): SpeakerBook {
  const rows = new Map<string, Row>();
  return {
    captureId,
    close: directory.onCorrection((discordUserId) => {
      // A user who has not spoken in this capture has no row, and the correction adds none.
      const row = rows.get(discordUserId);
      if (row) row.attribution = directory.attributionOf(discordUserId);
    }),
    speakerKeyFor(discordUserId) {
      if (!isSnowflake(discordUserId)) return null;
      // Rows are never removed, so the size gives the next free number: with two rows held, a new
      // user becomes "s3". A known user gets the same key again.
      const row = rows.get(discordUserId) ?? {
        speakerKey: `s${rows.size + 1}`,
        attribution: directory.attributionOf(discordUserId),
        hostLabel: null,
      };
      rows.set(discordUserId, row);
      return row.speakerKey;
    },
    relabel(speakerKey, displayName) {
      const row = [...rows.values()].find((other) => other.speakerKey === speakerKey);
      if (row) row.hostLabel = labelOf(displayName);
      // True says that the speaker exists, also when the name given only cleared the label.
      return row !== undefined;
    },
    speakers: () =>
      [...rows].map(([discordUserId, { speakerKey, attribution, hostLabel }]) => {
        // The Discord name, unlike the attribution, is read afresh on each call, so a later rename
        // shows in rows that have no label from the host.
        const name = directory.nameOf(discordUserId);
        return {
          speakerKey,
          discordUserId,
          halvekAccountUid: attribution?.halvekAccountUid ?? null,
          participantRef: attribution?.participantRef ?? null,
          displayName:
            hostLabel ?? (attribution ? mappedLabel(attribution.label, name) : unmappedLabel(name)),
          verified: attribution?.verified ?? false,
        };
      }),
  };
}
