// @vitest-environment happy-dom
import { cleanup, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";

import { VoicePanel } from "./voice-panel.tsx";

test("where the link to Discord cannot be read, nobody is sent to link it anew for a call", async () => {
  onTestFinished(() => {
    cleanup();
    vi.unstubAllGlobals();
  });
  vi.stubGlobal("devadidov", {
    onDiscordStatus: () => () => {},
    // A state the panel does not know must not pass for `disconnected`, the one state that brings
    // up the link to Settings.
    discordStatus: async () => ({ state: "a word of a newer core" }),
    discordActivityPreference: async () => null,
  });
  render(<VoicePanel product="campaign" />);
  // The first render shows no link either, so the check below means something once this text has
  // arrived.
  await screen.findByText("Discord voice isn’t available in this window.");
  expect(screen.queryByRole("link")).toBeNull();
});
