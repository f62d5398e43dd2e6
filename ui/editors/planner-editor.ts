import { lazy } from "react";

import { PlannerOpening } from "../graphs/planner/planner-opening.tsx";
import { editorOf } from "./frame/dedicated-editor.tsx";

const Beats = lazy(async () => ({
  default: (await import("../graphs/planner/planner-workspace.tsx")).PlannerWorkspace,
}));

/** The body holds the beats' texts, so it is not offered as one field. */
export const NarrativePlannerEditor = editorOf({
  workspace: { label: "Beats", Content: Beats, keys: ["graph"] },
  tabs: [
    {
      value: "about",
      label: "Planner",
      parts: [
        "identity",
        { title: "The sketch", fields: ["status", "summary"], Content: PlannerOpening },
        "other-fields",
        "universal",
        "stranded",
      ],
    },
  ],
});
