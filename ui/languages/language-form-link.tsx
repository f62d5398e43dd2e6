import type { ReactNode } from "react";

import { useEntryModeStore } from "../store/editing-stores.ts";
import { entryRoute } from "../store/entry-route.ts";
import type { WorldLanguage } from "./world-languages.ts";

/** To where the translator is switched on: the page for reading an entry does not have it. */
export function LanguageFormLink({ language, children }: { language: WorldLanguage; children: ReactNode }) {
  return (
    <a
      href={`#${entryRoute(language.row.entry.id, "language")}`}
      onClick={() => useEntryModeStore.getState().setMode("edit")}
    >
      {children}
    </a>
  );
}
