/** Dialogues and quests, which open on their graph, and the story arcs that string quests together. */
import { lazy, Suspense } from "react";

import { editorOf } from "../frame/dedicated-editor.tsx";
import { useDraftKey } from "../frame/editor-context.ts";
import { aroundText } from "../frame/editor-layout.ts";
import { namedElsewhere } from "../frame/named-elsewhere.tsx";
import { RecordRows, type RecordRowsProps } from "../frame/record-rows.tsx";
import { conditionRows, Failures, Objectives, Rewards } from "./quest-sections.tsx";

/**
 * Shared by dialogues and quests, which both keep their graph under `graph`. The graph editor is
 * loaded when it is first rendered; `lazy` expects a default export, so the named one is wrapped
 * as such.
 */
const workspace = {
  label: "Graph",
  keys: ["graph"],
  Content: lazy(async () => ({
    default: (await import("../../graphs/editor/entry-graph-editor.tsx")).EntryGraphEditor,
  })),
};
/**
 * Loaded apart from the form in the same way, so the fields of an arc don't wait for its map.
 */
const ArcQuestMap = lazy(async () => ({
  default: (await import("../../graphs/arc-quest-map.tsx")).ArcQuestMap,
}));

/**
 * `trigger_conditions` is written twice: the row component edits that draft key, and `keys`
 * declares it for the section. Change both together. `conditionRows` is called here, while the
 * module loads, so the component type stays the same between renders.
 */
export const DialogueEditor = editorOf({
  workspace,
  tabs: [
    aroundText(
      "Dialogue",
      { title: "Who speaks, and where", fields: ["speakers", "location", "faction_context", "mood"] },
      { title: "What it is about", fields: ["description", "hero_image"] },
      {
        title: "When it begins",
        Content: conditionRows("trigger_conditions", "trigger"),
        keys: ["trigger_conditions"],
      },
    ),
  ],
});

/**
 * Objectives and rewards stand on separate tabs but work on one draft. The rewards section also
 * reads `objectives`, though it declares only `rewards`, the key it writes; a renamed or removed
 * objective therefore shows in its headings.
 */
export const QuestEditor = editorOf({
  workspace,
  tabs: [
    aroundText(
      "Quest",
      { title: "The task", fields: ["status", "difficulty", "story_arc", "description"] },
      {
        title: "Who and where",
        fields: ["characters_involved", "locations", "factions", "artifacts", "hero_image"],
      },
    ),
    {
      value: "objectives",
      label: "Objectives",
      parts: [
        {
          title: "Before it begins",
          fields: ["prerequisites_summary"],
          Content: conditionRows("prerequisites", "prerequisite"),
          keys: ["prerequisites"],
        },
        {
          title: "What must be done",
          fields: ["objectives_summary"],
          Content: Objectives,
          keys: ["objectives"],
        },
      ],
    },
    {
      value: "rewards",
      label: "Rewards",
      parts: [
        { title: "When it succeeds", fields: ["rewards_summary"], Content: Rewards, keys: ["rewards"] },
        { title: "When it fails", Content: Failures, keys: ["failures"] },
      ],
    },
  ],
});

/**
 * `QuestSequence` can be named here although it stands further down, because function declarations
 * are hoisted. Turned into a constant, it would have to move above this call, which runs as the
 * module loads.
 */
export const StoryArcEditor = editorOf({
  tabs: [
    aroundText(
      "Story arc",
      { title: "The arc", fields: ["type", "status", "date_start", "date_end", "synopsis"] },
      { title: "Its quests, in order", Content: QuestSequence, keys: ["quest_sequence"] },
      {
        title: "What it touches",
        fields: ["events_in_arc", "locations", "factions", "artifacts", "hero_image"],
      },
      {
        title: "Among other arcs",
        fields: ["parent_arc", "related_arcs"],
        Content: namedElsewhere(
          { label: "Arcs within it", type: "story-arc", field: "parent_arc" },
          { label: "Quests that name it", type: "quest", field: "story_arc" },
        ),
      },
    ),
  ],
});

/**
 * Each id is the key under which a row of the sequence stores that column. Changing one would
 * leave the values already stored under the old key without a column.
 */
const SEQUENCE_COLUMNS: RecordRowsProps["columns"] = [
  { id: "quest_id", name: "Quest", type: "link", target_type: "quest" },
  { id: "branch_type", name: "Leads on", type: "choice", options: ["linear", "branching", "optional"] },
];

/**
 * The rows and the map share the draft key `quest_sequence`, so the map follows edits without
 * waiting for them to be saved. The map has its own `Suspense`: while it loads only its place
 * stays empty, whereas an outer boundary would hide the rows as well.
 */
function QuestSequence() {
  const [sequence] = useDraftKey("quest_sequence");
  return (
    <>
      <RecordRows
        listKey="quest_sequence"
        label="Quests"
        columns={SEQUENCE_COLUMNS}
        addLabel="Add a quest"
        isOrdered
      />
      <Suspense>
        <ArcQuestMap sequence={sequence} />
      </Suspense>
    </>
  );
}
