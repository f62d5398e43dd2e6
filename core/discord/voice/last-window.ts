import type { Application } from "../../../runtime/index.ts";
import type { VoiceManager } from "./voice-manager.ts";

/** On macOS Tavro stays in the dock then, where nothing would say that the microphone is open. Elsewhere it quits. */
export function leaveWithLastWindow(
  application: Pick<Application, "platform" | "on">,
  voice: Pick<VoiceManager, "leave">,
): void {
  application.on("all-windows-closed", () => {
    if (application.platform === "darwin") void voice.leave();
  });
}
