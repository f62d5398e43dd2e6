/** What a member sees of the meeting's capture. Ids are only keys while it is built; a member is not told who declined. */
import type { CaptureParticipantStatus } from "../../../common/capture/capture-wire.ts";
import {
  MEETING_OFF_VIEW,
  type MeetingCaptureView,
  type MeetingPerson,
} from "../../../common/capture/meeting-wire.ts";
import type { VoiceParticipant } from "../../../common/discord/voice.ts";
import { safeDiscordName } from "../../discord/participants/names.ts";
import type { CaptureRead } from "./consent-client.ts";

/**
 * All the input of buildView, for the host's screen and a member's alike. `read` may be null, or
 * hold no capture; both give the off view.
 */
export interface MeetingFacts {
  accountId: string;
  mayHost: boolean;
  isReachable: boolean;
  read: CaptureRead | null;
  /** Empty unless this computer is in the world's call. */
  inCall: readonly VoiceParticipant[];
  memberNames: ReadonlyMap<string, string>;
  /** The capture that this computer runs. */
  own: { captureId: string; paused: boolean; participants: readonly CaptureParticipantStatus[] } | null;
}

/** Somebody, and the voice in the call whose place they take. */
type Row = Partial<MeetingPerson> & Pick<MeetingPerson, "consent"> & { voice: string | null };

/**
 * Known people come first, from the consent read, then whoever else is in the call. `isHost`
 * decides which of the two row builders runs and how much the remaining voices reveal.
 */
export function buildView(facts: MeetingFacts): MeetingCaptureView {
  const { read, inCall } = facts;
  const view: MeetingCaptureView = {
    ...MEETING_OFF_VIEW,
    available: true,
    role: facts.mayHost ? "host" : "participant",
    problem: facts.isReachable ? null : "unreachable",
  };
  // Availability, role and a connection problem are still told when there is no capture.
  if (!read?.capture) return view;

  const { captureId, state, startedAt, isHost, hostRole, hostDiscordUserId, hostAway } = read.capture;
  // The ids must match, or the paused flag and voice bindings of another capture run here would be
  // shown as this one's.
  const own = isHost && facts.own?.captureId === captureId ? facts.own : null;
  const nameOf = (voice: string | null) =>
    safeDiscordName(inCall.find(({ discordUserId }) => discordUserId === voice)?.displayName);
  const known = isHost
    ? rowsForHost({ ...facts, own }, read, hostDiscordUserId)
    : rowsForMember(facts, read, hostDiscordUserId);
  // A voice already claimed by a known row is left out, so nobody is listed twice: with X, Y and Z
  // in the call and X and Y known, only Z is added. For a member, every such voice reads
  // "not-transcribed", whatever the reason.
  const others = inCall
    .filter(({ discordUserId }) => !known.some(({ voice }) => voice === discordUserId))
    .map(({ discordUserId: voice, isSelf: isYou }): Row =>
      isHost
        ? { voice, isYou, consent: "not-yet", binding: "none", transcribing: false }
        : { voice, isYou, consent: "not-transcribed" },
    );
  const { agreedCount, withdrawnCount } = read;
  // `voice` is taken out of each row, so no Discord id leaves with the people. The defaults stand
  // before `...row` so that a row's own values win. Keys follow position, so p2 may be somebody
  // else in the next view.
  return {
    ...view,
    capture: {
      captureId,
      state,
      startedAt,
      mine: own !== null,
      hostName: nameOf(hostDiscordUserId),
      hostRole,
      agreedCount,
      withdrawnCount,
      paused: own?.paused ?? hostAway,
    },
    myConsent: isHost ? null : read.you,
    people: [...known, ...others].map(({ voice, ...row }, index) => ({
      key: `p${index + 1}`,
      name: nameOf(voice),
      binding: null,
      transcribing: null,
      isYou: false,
      halvekName: null,
      verifiedLink: false,
      ...row,
    })),
  };
}

const selfIn = (inCall: readonly VoiceParticipant[]) =>
  inCall.find(({ isSelf }) => isSelf)?.discordUserId ?? null;

/**
 * Expects `own` already narrowed by buildView to the capture in `read`.
 */
function rowsForHost(
  { accountId, inCall, memberNames, own }: MeetingFacts,
  read: CaptureRead,
  hostVoice: string | null,
): Row[] {
  // Matching by account works because MeetingVoices uses the account id as `participantRef`.
  const heard = (account: string) =>
    own?.participants.find(({ participantRef }) => participantRef === account);
  // Without a confirmed link the host still claims their own voice in the call, which keeps it
  // from appearing again among the others; `verifiedLink` stays false then.
  const host: Row = {
    voice: hostVoice ?? selfIn(inCall),
    consent: "host",
    binding: heard(accountId)?.consentBinding ?? null,
    transcribing: heard(accountId)?.transcribing ?? null,
    isYou: true,
    halvekName: safeDiscordName(memberNames.get(accountId)),
    verifiedLink: hostVoice !== null,
  };
  // `removed` is tested first, so a removed account that had granted consent reads "removed". For
  // an account the capture does not report, the binding is "none" without a link and null with
  // one.
  const members = (read.consents ?? []).map(
    ({ accountUid, granted, removed, verifiedDiscordUserId: voice }): Row => ({
      voice,
      consent: removed ? "removed" : granted ? "agreed" : "withdrawn",
      binding: heard(accountUid)?.consentBinding ?? (voice === null ? "none" : null),
      transcribing: heard(accountUid)?.transcribing ?? false,
      halvekName: safeDiscordName(memberNames.get(accountUid)),
      verifiedLink: voice !== null,
    }),
  );
  return [host, ...members];
}

function rowsForMember(
  { accountId, inCall, memberNames }: MeetingFacts,
  read: CaptureRead,
  hostVoice: string | null,
): Row[] {
  const self = selfIn(inCall);
  const agreed = new Set(read.agreedDiscordUserIds);
  // Self and host have rows of their own, so they are dropped from the agreed: H, S and X with
  // host H and self S leave only X.
  return [
    { voice: hostVoice, consent: "host", verifiedLink: hostVoice !== null },
    {
      voice: self,
      consent: read.you,
      isYou: true,
      halvekName: safeDiscordName(memberNames.get(accountId)),
      verifiedLink: self !== null && agreed.has(self),
    },
    ...[...agreed]
      .filter((voice) => voice !== self && voice !== hostVoice)
      .map((voice): Row => ({ voice, consent: "agreed", verifiedLink: true })),
  ];
}
