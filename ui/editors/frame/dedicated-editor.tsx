/*
 * Turns a layout into a React editor for one entry type. `editorOf` waits until the schemas are
 * read, then `DedicatedEditor` joins the edit controller with a setting derived from the entry,
 * the schemas and the layout. The `tab` and `field` search parameters decide what is in view
 * first. Setting and warnings go down by context, so the parts of a layout need no props beyond
 * themselves. Panels are mounted when first opened and hidden afterwards, not removed.
 */
import { Suspense, useMemo, useState, type ComponentType, type ReactNode } from "react";
import { useSearchParams } from "react-router";

import type { Schema } from "../../../common/schemas.ts";
import { EntryPictureDrop } from "../../editing/assets/entry-picture-drop.tsx";
import { EditorRail } from "../../editing/form/editor-rail.tsx";
import { EntryEditorFrame } from "../../editing/form/entry-editor-frame.tsx";
import { EntryHeroPicture } from "../../editing/form/entry-hero-picture.tsx";
import {
  useEditController,
  useEntryEditController,
  useIsReadOnly,
} from "../../editing/form/use-edit-controller.ts";
import { useFieldWarnings } from "../../editing/form/use-field-warnings.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { useLoaded } from "../../store/world-data.ts";
import { humanizeLabel } from "../../widgets/labels.ts";
import { Segments } from "../../widgets/segments.tsx";
import { Tabs } from "../../widgets/tabs.tsx";
import {
  EditorSettingProvider,
  FieldWarningsProvider,
  useEditorSetting,
  type EditorSetting,
} from "./editor-context.ts";
import { coverageOf, isPartShown, tabWithField, type EditorLayout, type EditorTab } from "./editor-layout.ts";
import { EditorPartView } from "./editor-parts.tsx";
import { EditorHead } from "./shared-sections.tsx";

export interface DedicatedEditorProps {
  entry: LoadedEntry;
  /**
   * Made once, beside the call of `editorOf`. Its identity is a memo dependency, so a layout
   * rebuilt on each render would have its coverage worked out each time.
   */
  layout: EditorLayout;
}

/** The editor that a layout describes. */
export function editorOf(layout: EditorLayout): ComponentType<{ entry: LoadedEntry }> {
  // Each call of `editorOf` makes a new component type. It belongs at module level, as in the
  // language editor: called during a render, it would make React unmount the previous editor
  // together with its state.
  return function Editor({ entry }) {
    const status = useLoaded(useSchemasStore);
    const isKnown = useSchemasStore(({ schemas }) => schemaOf(schemas, entry.type) !== undefined);
    // Before the types are read, every field would look like one that its type does not have.
    if (!isKnown && (status === "idle" || status === "loading")) return null;
    // Also reached with an unknown type once the status is neither idle nor loading;
    // `useSettingOf` then supplies a schema without fields. The editor's hooks sit in a component
    // of their own, since the early return above would otherwise change how many hooks run from
    // one render to the next.
    return <DedicatedEditor entry={entry} layout={layout} />;
  };
}

function DedicatedEditor({ entry, layout }: DedicatedEditorProps) {
  const controller = useEntryEditController(entry, { ownFiles: layout.ownFiles });
  const isReadOnly = useIsReadOnly(controller);
  const setting = useSettingOf(entry, layout);
  const { schema, coverage } = setting;
  const { workspace } = layout;
  // A tab stays when at least one of its parts is shown. Shared parts other than `statistics`
  // always count as shown, so a tab with `identity` or `body` cannot drop out.
  const tabs = layout.tabs.filter(({ parts }) => parts.some((part) => isPartShown(part, schema, coverage)));
  const [search] = useSearchParams();
  const field = search.get("field");
  // `field` wins over `tab`. In the language editor `?field=cultural_bias` finds the tab `about`,
  // as one of its sections lists that id. A field without a place falls back to the first tab,
  // whereas one that the workspace edits gives undefined, as does an unknown `tab`.
  const asked =
    field === null
      ? tabs.find(({ value }) => value === search.get("tab"))
      : tabWithField(layout, coverage, field);
  // The initial value counts only at mount, so later changes of the search parameters do not turn
  // the tab by themselves.
  const [tab, setTab] = useState((asked ?? layout.tabs[0]).value);
  // Holds the first tab of the layout as well as the open one. When the address asks for the
  // second tab, both panels are mounted and the first is merely hidden.
  const [opened, setOpened] = useState<ReadonlySet<string>>(new Set([layout.tabs[0].value, tab]));
  const turnTo = (next: string) => {
    setTab(next);
    // A copy, because React state must not be changed in place. Values are only ever added, which
    // is what keeps opened panels mounted.
    setOpened(new Set(opened).add(next));
  };
  // The workspace comes first unless the address asked for something among the fields. A field
  // that the workspace edits leaves `asked` undefined and so lands on the workspace. Without a
  // workspace the value stays "fields", as no switch is drawn.
  const [side, setSide] = useState<"workspace" | "fields">(workspace && !asked ? "workspace" : "fields");

  return (
    <EditorSettingProvider value={setting}>
      <EntryEditorFrame
        controller={controller}
        schema={schema}
        testIdPrefix="generic-entry"
        rail={<EditorRail controller={controller} schema={schema} showActions showFileName={false} />}
        workspace={
          workspace &&
          side === "workspace" && (
            <Suspense>
              <workspace.Content />
            </Suspense>
          )
        }
        footerEnd={
          workspace && (
            <Segments
              label="What is shown"
              value={side}
              onChange={setSide}
              options={[
                { value: "workspace", label: workspace.label },
                { value: "fields", label: "Fields" },
              ]}
            />
          )
        }
        locksItself
      >
        <EntryHeroPicture entry={entry} offerAdd={!isReadOnly} />
        <div inert={isReadOnly}>
          <EditorHead />
        </div>
        {tabs.length > 1 && <EditorTabs tabs={tabs} value={tab} onSelect={turnTo} />}
        <FieldWarnings>
          {tabs.map(
            ({ value, label, parts }) =>
              // What was opened stays: a text keeps the caret and what there is to undo, a small form what was chosen in it.
              opened.has(value) && (
                <div
                  key={value}
                  className="editors-panel"
                  hidden={value !== tab}
                  inert={isReadOnly}
                  {...(tabs.length > 1 && { role: "tabpanel", "aria-label": label })}
                >
                  {parts.map((part) => (
                    <EditorPartView key={typeof part === "string" ? part : part.title} part={part} />
                  ))}
                </div>
              ),
          )}
        </FieldWarnings>
        {!isReadOnly && <EntryPictureDrop entry={entry} form={controller} />}
      </EntryEditorFrame>
    </EditorSettingProvider>
  );
}

function useSettingOf(entry: LoadedEntry, layout: EditorLayout): EditorSetting {
  const schemas = useSchemasStore((state) => state.schemas);
  const { type, relativePath } = entry;
  // Two memos in a row: a new entry object with the same type and path renews only the outer one.
  // Schema and coverage then keep their identity, and the memos that depend on them further down
  // still hold.
  const ofType = useMemo(() => {
    const schema = schemaOf(schemas, type) ?? schemaWithoutFields(type, relativePath);
    return { schema, coverage: coverageOf(layout, schema), allEntryTypes: schemas.map(({ id }) => id) };
  }, [schemas, type, relativePath, layout]);
  return useMemo(() => ({ entry, ...ofType }), [entry, ofType]);
}

/** For a world that has lost the file of a built-in type: name and text can still be written. */
function schemaWithoutFields(type: string, relativePath: string): Schema {
  // Drops the last segment of the path: `languages/old/elvish.md` gives `languages/old`, and a
  // file at the top gives an empty string.
  const folder = relativePath.split("/").slice(0, -1).join("/");
  return { id: type, name: humanizeLabel(type), folder, sort_order: 0, custom: false, fields: [] };
}

/**
 * A component of its own so that its hooks run below the setting provider, which `DedicatedEditor`
 * renders and therefore cannot read. The children are created by the parent, so when only the
 * warnings change, React re-renders just the parts that read them.
 */
function FieldWarnings({ children }: { children: ReactNode }) {
  const warnings = useFieldWarnings(useEditController(), useEditorSetting().schema);
  return <FieldWarningsProvider value={warnings}>{children}</FieldWarningsProvider>;
}

interface EditorTabsProps {
  tabs: readonly EditorTab[];
  value: string;
  onSelect: (value: string) => void;
}

function EditorTabs({ tabs, value, onSelect }: EditorTabsProps) {
  return (
    <Tabs
      label="Parts of this entry"
      className="editors-tabs"
      value={value}
      onChange={onSelect}
      tabs={tabs.map((tab) => ({
        value: tab.value,
        label: tab.label,
        "data-testid": `editor-tab-${tab.value}`,
      }))}
    />
  );
}
