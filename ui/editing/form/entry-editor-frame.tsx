import { useMemo, useRef, type ClipboardEvent, type KeyboardEvent, type ReactNode } from "react";

import type { Schema } from "../../../common/schemas.ts";
import {
  FIELD_SPOILERS_KEY,
  fieldSpoilerLevel,
  isHiddenLevel,
  toggleFieldHidden,
  UNHIDEABLE_FIELDS,
} from "../../store/rules/spoilers.ts";
import { FieldFrameProvider, type FieldFrame } from "../../widgets/field-frame.ts";
import { Page, SplitPage } from "../../widgets/page.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { MAY_KEEP } from "../rich-text/kept-passages.ts";
import { useAskedField } from "./asked-field.ts";
import type { EntryEditController } from "./edit-controller.ts";
import { EditConflictNotice } from "./edit-conflict-notice.tsx";
import { EntryFooter } from "./entry-footer.tsx";
import { EditControllerProvider, useEditState, useIsReadOnly } from "./use-edit-controller.ts";

export interface EntryEditorFrameProps {
  controller: EntryEditController;
  schema: Schema;
  rail: ReactNode;
  testIdPrefix?: string | undefined;
  /** Fills the window in place of the fields and the rail. */
  workspace?: ReactNode;
  /** At the right end of the bar with Save. */
  footerEnd?: ReactNode;
  /** The children keep hands off a locked entry themselves, as tabs must that can still be turned. */
  locksItself?: boolean;
  children: ReactNode;
}

/** What every entry editor has around its fields: notices, the rail, and the bar with Save. */
export function EntryEditorFrame({
  controller,
  schema,
  rail,
  testIdPrefix,
  workspace,
  footerEnd,
  locksItself = false,
  children,
}: EntryEditorFrameProps) {
  const isReadOnly = useIsReadOnly(controller);
  const form = useRef<HTMLDivElement>(null);
  useAskedField(form, isReadOnly);
  const fields = useHiddenFields(controller);
  return (
    <EditControllerProvider value={controller}>
      <FieldFrameProvider value={fields}>
        <EntryGoneNotice controller={controller} />
        <EditConflictNotice controller={controller} schema={schema} />
        {workspace || (
          <Page>
            <SplitPage rail={rail}>
              <div
                ref={form}
                className="editing-form"
                inert={isReadOnly && !locksItself}
                onKeyDown={passFieldTools}
                onPaste={(event) => hideWithPasted(fields, event)}
              >
                {children}
              </div>
            </SplitPage>
          </Page>
        )}
        <EntryFooter controller={controller} testIdPrefix={testIdPrefix} end={footerEnd} />
      </FieldFrameProvider>
    </EditControllerProvider>
  );
}

export function EntryGoneNotice({ controller }: { controller: EntryEditController }) {
  const isGone = useEditState(controller, (state) => state.isGone);
  if (!isGone) return null;
  return (
    <SeverityNotice severity="warn" variant="banner" live>
      The file of this entry is not there any more. What you see is still here; save to write it again.
    </SeverityNotice>
  );
}

/** Lets each field with a key offer to hide itself. Changes only when a field is hidden or shown. */
function useHiddenFields(controller: EntryEditController): FieldFrame {
  const levels = useEditState(controller, (state) => state.draft[FIELD_SPOILERS_KEY]);
  return useMemo(
    () => ({
      isFieldHidden: (key) =>
        UNHIDEABLE_FIELDS.has(key)
          ? undefined
          : isHiddenLevel(fieldSpoilerLevel({ [FIELD_SPOILERS_KEY]: levels }, key)),
      toggleFieldHidden: (key) =>
        controller.patch(FIELD_SPOILERS_KEY, toggleFieldHidden(controller.draft, key) ?? undefined),
    }),
    [controller, levels],
  );
}

/**
 * Hidden words stay so in a field without passages. On a single line, their marker is no longer the first, and words from a
 * page that is read come without one.
 */
function hideWithPasted(fields: FieldFrame, { target, clipboardData }: ClipboardEvent): void {
  const isPlain = target instanceof HTMLElement && target.matches("input:not([role=combobox]), textarea");
  const key = isPlain && target.closest<HTMLElement>("[data-field]")?.dataset["field"];
  // The fields of some sections have no eye of their own.
  if (!key || key.includes(" ")) return;
  const isMarked = (form: string) => MAY_KEEP.test(clipboardData.getData(form));
  if (!(isMarked("text/html") || isMarked("text/plain"))) return;
  // A marker counts where its line begins.
  const beginsLine =
    target instanceof HTMLTextAreaElement && /(?:^|\n)$/.test(target.value.slice(0, target.selectionStart));
  const keepsMarkers = beginsLine && isMarked("text/plain");
  if (!keepsMarkers && fields.isFieldHidden?.(key) === false) fields.toggleFieldHidden?.(key);
}

/**
 * Tab goes from field to field. The small buttons before a control, which hide the field from readers, shape its text
 * or take a word out of its list, are reached backwards from it, with Shift and Tab.
 */
function passFieldTools({ key, shiftKey, currentTarget }: KeyboardEvent<HTMLElement>): void {
  if (key !== "Tab") return;
  // The next press may come before the timer.
  bringBackTools();
  if (shiftKey) return;
  passedTools = [
    ...currentTarget.querySelectorAll<HTMLElement>(
      ":is(.hvk-field__head, .hvk-tag) :is(a, button):not([tabindex])",
    ),
  ];
  for (const tool of passedTools) tool.tabIndex = -1;
  // The browser moves the focus as soon as all have seen the key.
  setTimeout(bringBackTools);
}

let passedTools: readonly HTMLElement[] = [];

function bringBackTools(): void {
  for (const tool of passedTools) tool.removeAttribute("tabindex");
  passedTools = [];
}
