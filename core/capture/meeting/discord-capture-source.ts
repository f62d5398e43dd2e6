/** The only place where capture speaks to Discord. */
import type { DiscordAudioLink } from "../../discord/link/bridge-link.ts";
import type { CaptureAudioSource } from "../engine/audio-source.ts";

/** Longer than the bridge program's own limit for connecting, so that its reason arrives and not a bare time-out. */
const CAPTURE_START_TIMEOUT_MS = 25_000;

export function discordCaptureSource(discord: DiscordAudioLink): CaptureAudioSource {
  let asked: string | null = null;
  return {
    async start(lobbyId, captureId, params) {
      asked = captureId;
      try {
        await discord.requestConnected(
          { type: "capture.start", lobbyId, captureId, ...params },
          CAPTURE_START_TIMEOUT_MS,
        );
      } catch (error) {
        if (asked === captureId) asked = null;
        throw error;
      }
    },
    async allow(captureId, userId, allowed) {
      await discord.requestConnected({ type: "capture.allow", captureId, userId, allowed });
    },
    async stop(captureId) {
      await discord.requestConnected({ type: "capture.stop", captureId });
    },
    onChunk: (listener) => discord.onAudio(listener),
    onGap: (listener) =>
      discord.onBridgeEvent((event) => {
        if (event.event !== "captureGap") return;
        const { captureId, userId, startedAtMs, endedAtMs, reason } = event;
        listener({ captureId, userId, startedAtMs, endedAtMs, reason });
      }),
    onState(listener) {
      const stopEvents = discord.onBridgeEvent((event) => {
        if (event.event !== "capture") return;
        if (event.state !== "active" && event.captureId === asked) asked = null;
        listener(event.captureId, event.state);
      });
      // A bridge that crashes says nothing, and the one that takes its place knows no capture.
      const stopStatus = discord.onStatus(({ state }) => {
        const lost = asked;
        if (state === "connected" || lost === null) return;
        asked = null;
        listener(lost, "failed");
      });
      return () => {
        stopEvents();
        stopStatus();
      };
    },
  };
}
