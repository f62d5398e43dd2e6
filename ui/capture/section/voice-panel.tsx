/*
 * Draws the voice card of one product and passes its buttons on to the voice store. The link
 * status and the call snapshot go through `voiceControl`, whose kind decides the whole layout: a
 * prompt to link Discord, a pointer to a call held elsewhere, or the call itself with its notices
 * and buttons. A pressed button starts a store command; the snapshot and errors that come back
 * redraw the card. The panel keeps no state of its own, so what it shows is as fresh as the
 * stores.
 */
import { useEffect } from "react";

import { isLinked } from "../../../common/discord/link.ts";
import type { DiscordVoiceProduct, DiscordVoiceSnapshot } from "../../../common/discord/voice.ts";
import { microphoneLine } from "../../discord/audio-device-rules.ts";
import { AudioDevicesDisclosure } from "../../discord/audio-devices-disclosure.tsx";
import { useLiveCampaignUid } from "../../campaign/hosted/live-state-watch.ts";
import { useAudioDevicesStore } from "../../discord/audio-devices-store.ts";
import { CONNECTIONS_ROUTE, useConnectionsStore } from "../../discord/connections-store.ts";
import { ACCOUNT_LINK_TEXT } from "../../discord/link-words.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { StandingLine } from "./section-card.tsx";
import {
  allowVoiceAndJoin,
  forgetVoiceErrors,
  joinVoice,
  runVoiceCommand,
  useVoiceStore,
} from "./voice-store.ts";
import {
  discordLinkView,
  VOICE_ACCESS_FAILURES,
  voiceCommandErrorText,
  type VoiceControl,
  voiceControl,
  voiceHostNotice,
  voiceParticipantRows,
  voiceStateView,
} from "./voice-texts.ts";

export function VoicePanel({ product }: { product: DiscordVoiceProduct }) {
  // Null until the connections are loaded. `discordLinkView` then says "Checking voice…", and
  // nobody is told to link an account that may be linked already.
  const link = useConnectionsStore((connections) => (connections.loaded ? connections.voiceLink : null));
  const { voice, lastError, accessError } = useVoiceStore();
  const liveCampaign = useLiveCampaignUid();
  // `void` drops the promise, because React would take anything an effect returns for its cleanup
  // function.
  useEffect(() => void useConnectionsStore.getState().load(), []);
  // "Go live first" is no longer true once they have.
  useEffect(forgetVoiceErrors, [liveCampaign]);

  const control = voiceControl(link, voice, product);
  const linkView = discordLinkView(link);
  // The early returns stand below the hooks, since React needs the same hooks in the same order on
  // each render. This kind comes up with no call running; a running call keeps its card even if
  // the link is lost.
  if (control.kind === "needs-link") {
    return (
      <>
        <StandingLine {...linkView} />
        {link?.state === "disconnected" && (
          <div className="hvk-actions">
            <LinkButton href={`#${CONNECTIONS_ROUTE}`}>Open Settings → Connections</LinkButton>
          </div>
        )}
      </>
    );
  }
  // No buttons here: the call belongs to the other product and is left from there.
  if (control.kind === "elsewhere") return <SeverityNotice severity="info">{control.text}</SeverityNotice>;

  const hostNotice = voiceHostNotice(voice);
  // Stays falsy, and so draws nothing, while the link is unknown, not linked or without a problem.
  const linkProblem = link && isLinked(link) && link.accountLinkProblem;
  // A refused command is told ahead of a refused voice permission. Both are cleared when the next
  // command begins or the live campaign changes.
  const problem = lastError
    ? voiceCommandErrorText(lastError, product)
    : accessError && VOICE_ACCESS_FAILURES[accessError];
  // The other product's last failure is none of this one's business.
  const own =
    (voice.product ?? product) === product ? voice : ({ ...voice, state: "idle", ended: null } as const);
  // `own` differs from `voice` only at rest, as a running call of the other product has returned
  // above. After a failed `campaign` call, the `vodeziz-eviz` panel gets state `idle` and `ended`
  // null, and reads "Not in voice" with no detail.
  return (
    <>
      <StandingLine {...voiceStateView(own, product)} />
      {hostNotice && <SeverityNotice severity={hostNotice.tone}>{hostNotice.text}</SeverityNotice>}
      {linkProblem && <SeverityNotice severity="warn">{ACCOUNT_LINK_TEXT[linkProblem]}</SeverityNotice>}
      {control.kind === "needs-voice-access" && <p className="hvk-note">{control.text}</p>}
      {voice.participants.length > 0 && <PeopleInCall voice={voice} />}
      {problem && (
        <SeverityNotice severity="warn" live>
          {problem}
        </SeverityNotice>
      )}
      <div className="hvk-actions">
        <VoiceButtons kind={control.kind} product={product} />
      </div>
      <div className="hvk-stack hvk-stack--tight">
        <p className="hvk-note">{[linkView.label, linkView.detail].filter(Boolean).join(" ")}</p>
        <ActiveMicrophoneLine />
      </div>
      <AudioDevicesDisclosure />
    </>
  );
}

/**
 * Offers one button to get in, or the buttons of a call. The kinds `needs-link` and `elsewhere` do
 * not reach it, as the panel returns before drawing it.
 */
function VoiceButtons({ kind, product }: { kind: VoiceControl["kind"]; product: DiscordVoiceProduct }) {
  const { voice, pending } = useVoiceStore();
  const { muted, deafened } = voice.self;
  if (kind === "join" || kind === "needs-voice-access") {
    return (
      <Button
        icon="phone"
        busy={pending}
        onClick={() => void (kind === "join" ? joinVoice : allowVoiceAndJoin)(product)}
      >
        {kind === "join" ? "Join voice" : "Allow Discord voice"}
      </Button>
    );
  }
  // Mute and Deafen stay in view but disabled while a call reconnects, for they need the state
  // `connected`. Leave pays no heed to `pending`, so it can be pressed while another command still
  // awaits its answer. Mute and Deafen send the opposite of the snapshot's flag, and their labels
  // turn once a new snapshot says so.
  return (
    <>
      {kind === "in-call" && (
        <>
          <Button
            icon={muted ? "mic-off" : "mic"}
            disabled={pending || voice.state !== "connected"}
            onClick={() => void runVoiceCommand((core) => core.discordVoiceSetSelfMute(!muted))}
          >
            {muted ? "Unmute" : "Mute"}
          </Button>
          <Button
            icon="headphones"
            disabled={pending || voice.state !== "connected"}
            onClick={() => void runVoiceCommand((core) => core.discordVoiceSetSelfDeaf(!deafened))}
          >
            {deafened ? "Undeafen" : "Deafen"}
          </Button>
        </>
      )}
      <Button
        look="danger"
        icon="phone-off"
        disabled={voice.state === "leaving"}
        onClick={() => void runVoiceCommand((core) => core.discordVoiceLeave())}
      >
        Leave voice
      </Button>
    </>
  );
}

/**
 * The rows come already sorted. `spoken` gives a screen reader the name and badges in one phrase,
 * and a badge can be its own key because no row holds the same one twice.
 */
function PeopleInCall({ voice }: { voice: DiscordVoiceSnapshot }) {
  return (
    <ul className="capture-people" aria-label="In the call">
      {voiceParticipantRows(voice).map(({ key, name, badges, spoken }) => (
        <li key={key} aria-label={spoken}>
          <span className="capture-people__name hvk-clip">{name}</span>
          {badges.map((badge) => (
            <Chip key={badge} tone={badge === "Speaking" ? "ok" : "neutral"}>
              {badge}
            </Chip>
          ))}
        </li>
      ))}
    </ul>
  );
}

/**
 * Draws nothing when `microphoneLine` has no line to give. The text carries no full stop of its
 * own, so one is put in before a detail.
 */
function ActiveMicrophoneLine() {
  const line = microphoneLine(useAudioDevicesStore((store) => store.devices));
  useEffect(() => void useAudioDevicesStore.getState().init(), []);
  return (
    line && (
      <p className="hvk-note" data-confirmed={line.confirmed}>
        {line.detail ? `${line.text}. ${line.detail}` : line.text}
      </p>
    )
  );
}
