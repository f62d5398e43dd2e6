/*
 * Draws an empty state with one button, which calls the UI store's `startNewEntry` with the type
 * already set to "language".
 */
import { useUiStore } from "../services/frame-state.ts";
import { EmptyState } from "../widgets/empty-state.tsx";

export function NoLanguages() {
  const startNewEntry = useUiStore((frame) => frame.startNewEntry);
  return (
    <EmptyState
      icon="languages"
      title="No languages yet"
      body="A language is an entry of your world. Make one, and then give it words."
      action={{ label: "New language", onClick: () => startNewEntry({ type: "language" }) }}
    />
  );
}
