import { useEffect, useRef } from "react";

import { bridgeIfPresent } from "../../bridge/devadidov.ts";
import { useNotificationStore } from "../../services/notifications.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { useWorldStore } from "../../store/world-store.ts";

const SETTLE_MS = 2_000;
const MOST_WRITTEN = 20;
const NOTICE_KEY = "the-other-english";

const [BRITISH, AMERICAN] = ["our", "or"].map(
  (end) =>
    new RegExp(
      String.raw`\b(?:arm|behavi|clam|col|endeav|fav|harb|hon|hum|lab|neighb|od|rum|sav|splend|vap|vig)${end}(?:s|ed|ing)?\b`,
      "i",
    ),
) as [RegExp, RegExp];

/** The English that a text is written in, when that is not the one that spelling is checked in. */
export function otherEnglish(text: string, checked: string | undefined): "British" | "American" | null {
  const [isBritish, isAmerican] = [BRITISH.test(text), AMERICAN.test(text)];
  if (isBritish === isAmerican || !checked?.startsWith("en-")) return null;
  if (isBritish) return checked === "en-US" ? "British" : null;
  return checked === "en-US" ? null : "American";
}

/**
 * Whoever never chose a language has their computer's, which then underlines half of what they write. Once they have
 * saved such a text, a notice says where to choose.
 */
export function useOtherEnglishNotice(): void {
  const entries = useWorldStore((world) => world.entries);
  const path = useWorldStore((world) => (world.status === "ready" ? world.path : null));
  const isChosen = useSettingsStore(({ accessibility }) => accessibility.spellLanguage !== "");
  const seen = useRef<{ path: string; rows: ReadonlySet<LoadedEntry> } | null>(null);
  useEffect(() => {
    if (path === null || isChosen) return undefined;
    const look = () => {
      const before = seen.current?.path === path ? seen.current.rows : null;
      seen.current = { path, rows: new Set(entries) };
      if (!before) return;
      // What came in numbers, as when the world is read again, was not written here and now.
      const written = entries.filter((row) => !before.has(row));
      if (written.length > 0 && written.length <= MOST_WRITTEN)
        void noticeOtherEnglish(written.map(({ body }) => body).join("\n"));
    };
    const timer = setTimeout(look, SETTLE_MS);
    return () => clearTimeout(timer);
  }, [entries, path, isChosen]);
}

async function noticeOtherEnglish(text: string): Promise<void> {
  const { events, push } = useNotificationStore.getState();
  if (events.some(({ key }) => key === NOTICE_KEY)) return;
  const status = await bridgeIfPresent()
    ?.spellStatus()
    .catch(() => null);
  const english = otherEnglish(text, status?.languages[0]);
  if (english === null) return;
  push({
    kind: "product",
    message: `You write ${english} English, and spelling is checked in another. Choose yours in the settings.`,
    dedupeKey: NOTICE_KEY,
    to: "/settings?topic=writing",
  });
}
