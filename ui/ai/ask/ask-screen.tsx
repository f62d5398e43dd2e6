/*
 * Draws the assistant's screen: the list of conversations, the composer, the thread of the open
 * conversation and, on request, its context panel. The open conversation is read from the
 * assistant store here and handed down, so the parts beside the rail show the same one. Whether
 * the rail and the panel are open is state of this screen and starts as closed at each mount.
 */
import { useEffect, useState } from "react";

import { useAiStatus } from "../ai-status.tsx";
import { AskTavroScene } from "./ask-tavro-scene.tsx";
import {
  activeConversationOf,
  loadConversations,
  restoreWritten,
  useAssistantStore,
} from "./assistant-store.ts";
import { Composer } from "./composer.tsx";
import { ContextPanel } from "./context-panel.tsx";
import { ConversationRail } from "./conversation-rail.tsx";
import { usePinnedContextStore } from "./pinned-context-store.ts";
import { SanctumChrome, useIsLargeWindow } from "./sanctum-chrome.tsx";
import { Thread } from "./thread.tsx";

export function AskScreen() {
  const conversation = useAssistantStore(activeConversationOf);
  const ai = useAiStatus();
  const isLarge = useIsLargeWindow();
  const [isRailOpen, setRailOpen] = useState(false);
  const [isContextOpen, setContextOpen] = useState(false);
  // Nothing waits for these loads, so the screen is drawn before they end. `restoreWritten` hands
  // out one shared promise, so a second mount does not put the kept questions back twice.
  useEffect(() => {
    void restoreWritten();
    // This one rejects with what the core refused. The conversations already in the store then
    // stay as they are.
    loadConversations().catch((error: unknown) =>
      console.warn("[devadidov] conversations could not be listed:", error),
    );
    // A rename moves a pin without this screen knowing.
    void usePinnedContextStore.getState().refresh();
  }, []);

  // Keyed by the conversation's id, the thread is built anew when another one is opened, and also
  // when a first question gives the new conversation its id.
  return (
    <SanctumChrome>
      <div className="hvk-ask__room" data-testid="halvek-route">
        {isRailOpen && (
          <div className="ask-rail__scrim" aria-hidden="true" onClick={() => setRailOpen(false)} />
        )}
        <ConversationRail isOpen={isRailOpen} onClose={() => setRailOpen(false)} />
        <section className="hvk-ask__desk">
          <div className="hvk-ask__stage" aria-hidden="true" data-testid="halvek-well-stage">
            {isLarge && <AskTavroScene />}
          </div>
          <Composer
            conversation={conversation}
            ai={ai}
            isContextOpen={isContextOpen}
            onToggleContext={() => setContextOpen(!isContextOpen)}
          />
        </section>
        <Thread key={conversation?.id} conversation={conversation} onOpenRail={() => setRailOpen(true)} />
        {isContextOpen && <ContextPanel conversation={conversation} onClose={() => setContextOpen(false)} />}
      </div>
    </SanctumChrome>
  );
}
