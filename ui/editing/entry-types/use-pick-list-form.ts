import { dequal } from "dequal";
import { useLayoutEffect, useRef, useState } from "react";

import { groupBy } from "../../../common/groups.ts";
import { ENUM_LIST_ID_RE, type EnumList, type EnumListValue } from "../../../common/one-file.ts";
import { UNREAD } from "../../../common/persistence.ts";
import { newDraft, takenUpAgain, wasChangedElsewhere, type EditDraft } from "../../store/edit-drafts.ts";
import { useEnumListsStore } from "../../store/enum-lists-store.ts";
import {
  deriveEnumListId,
  enumValueKey,
  formatEnumWeight,
  mintEnumValueId,
  parseEnumWeight,
} from "../../store/rules/pick-lists.ts";
import { useAttempt } from "../../widgets/use-attempt.ts";

/** One value as it is being typed. */
export interface ValueRow {
  id: string;
  value: string;
  /** Empty for the ordinary weight of 1. */
  weight: string;
}

interface PickListForm {
  name: string;
  description: string;
  rows: readonly ValueRow[];
}

export interface OpenedPickList {
  /** Null for a list that does not exist yet. */
  list: EnumList | null;
  draft: EditDraft;
}

const formOf = (list: EnumList | null): PickListForm => ({
  name: list?.name ?? "",
  description: list?.description ?? "",
  rows: (list?.values ?? []).map((value) => ({
    id: value.id,
    value: value.value,
    weight: formatEnumWeight(value),
  })),
});

/** The form of one pick list. `onSaved` gets the id of the list that was saved. */
export function usePickListForm(first: OpenedPickList, onSaved: (id: string) => void) {
  const [opened, setOpened] = useState(first);
  const [form, setForm] = useState(() => formOf(first.list));
  /** Typed by hand; null while the id follows the name. */
  const [typedId, setTypedId] = useState<string | null>(null);
  /** Another program saved or removed the list after it was opened. */
  const [hasRival, setHasRival] = useState(false);
  const { isBusy, problem: error, setProblem: setError, attempt } = useAttempt();
  const now = useRef(form);
  useLayoutEffect(() => void (now.current = form), [form]);

  const lists = useEnumListsStore((state) => state.lists);
  const id = opened.list?.id ?? typedId ?? (form.name.trim() ? deriveEnumListId(form.name, lists) : "");
  const isDirty = !dequal(form, formOf(opened.list));
  const unsaved = isDirty ? { opened, form, typedId } : null;

  const change = (part: Partial<PickListForm>): void => {
    setForm((before) => ({ ...before, ...part }));
    setError(null);
  };

  const save = async (): Promise<boolean> => {
    if (isBusy) return false;
    const sent = now.current;
    const problem = problemOf(sent, id, opened.list === null ? lists : [], opened.list?.values);
    setError(problem);
    if (problem !== null) return false;
    return attempt(async () => {
      const store = useEnumListsStore.getState;
      try {
        await store().upsert(listOf(sent, id, opened.list), opened.draft);
      } catch (refusal) {
        await store().refresh();
        setHasRival(wasChangedElsewhere(opened.draft, store().tokens));
        throw refusal;
      }
      setHasRival(false);
      const saved = store().openDraft(id.trim());
      if (saved) {
        setOpened(saved);
        // What was typed while the save ran stays in the form.
        if (now.current === sent) setForm(formOf(saved.list));
      }
      onSaved(id.trim());
    });
  };

  // While the other program is at the file again, there is nothing to choose from.
  const isChangedElsewhere = useEnumListsStore(({ tokens }) => hasRival && tokens[id] !== UNREAD);
  const savedElsewhere = isChangedElsewhere ? lists.find((list) => list.id === id) : undefined;
  /** Goes on from the list as it is saved now, or from nothing when it is gone. */
  const adopt = (): EnumList | null => {
    const saved = useEnumListsStore.getState().openDraft(id);
    setTypedId(id);
    setOpened(saved ?? { list: null, draft: newDraft() });
    setHasRival(false);
    setError(null);
    return saved?.list ?? null;
  };

  return {
    list: opened.list,
    id,
    form,
    error,
    isBusy,
    isDirty,
    unsaved,
    bringBack: (kept: NonNullable<typeof unsaved>) => {
      setOpened({ ...kept.opened, draft: takenUpAgain(kept.opened.draft) });
      setForm(kept.form);
      setTypedId(kept.typedId);
    },
    change,
    setId: setTypedId,
    /** Adds them from this place on; `replaced` rows that stand there go. */
    addRows: (texts: readonly string[], at: number, replaced = 0) =>
      change({ rows: withValues(now.current.rows.toSpliced(at, replaced), texts, at) }),
    isChangedElsewhere,
    /** After a change elsewhere: the next save replaces it. */
    keepMine: () => void adopt(),
    /** After a change elsewhere: gives up this form for what is saved; undefined when that is nothing. */
    showSaved: savedElsewhere && (() => setForm(formOf(adopt()))),
    save,
    discard: () => {
      setForm(formOf(opened.list));
      setError(null);
    },
  };
}

export function weightProblem({ weight }: Pick<ValueRow, "weight">): string | null {
  const read = parseEnumWeight(weight);
  return read.ok ? null : read.message;
}

/** Each text as a value of its own, from this place on. What the list has already is left out. */
function withValues(rows: readonly ValueRow[], texts: readonly string[], at: number): ValueRow[] {
  const ids = new Set(rows.map((row) => row.id));
  const keys = new Set(rows.map((row) => enumValueKey(row.value)));
  const fresh = texts.flatMap((value) => {
    const key = enumValueKey(value);
    if (key !== "" && keys.has(key)) return [];
    keys.add(key);
    const id = mintEnumValueId(ids);
    ids.add(id);
    return [{ id, value, weight: "" }];
  });
  return rows.toSpliced(at, 0, ...fresh);
}

/** Why the form cannot be saved: the first reason only. `saved` are the values that the list has so far. */
export function problemOf(
  form: PickListForm,
  id: string,
  others: readonly EnumList[],
  saved: readonly EnumListValue[] = [],
): string | null {
  if (form.name.trim() === "") return "Give the list a name.";
  for (const row of form.rows) {
    const problem = weightProblem(row);
    if (problem) return `Weight for “${row.value.trim() || "a blank value"}”: ${problem}`;
  }
  const repeated = repeatedValue(form.rows, saved);
  if (repeated !== undefined) {
    return `“${repeated}” is in this list already. Capital letters do not make it another value.`;
  }
  if (!ENUM_LIST_ID_RE.test(id.trim())) {
    return "Ids are lowercase letters, digits, underscores and hyphens.";
  }
  if (others.some((list) => list.id === id.trim())) return `A list called “${id.trim()}” already exists.`;
  return null;
}

/** A list from elsewhere may hold a value twice, and can still be saved with it. */
function repeatedValue(rows: readonly ValueRow[], saved: readonly EnumListValue[]): string | undefined {
  const allowed = groupBy(saved, ({ value }) => enumValueKey(value));
  const counts = new Map<string, number>([["", -Infinity]]);
  return rows
    .find(({ value }) => {
      const key = enumValueKey(value);
      const count = (counts.get(key) ?? 0) + 1;
      counts.set(key, count);
      return count > (allowed.get(key)?.length ?? 1);
    })
    ?.value.trim();
}

export function listOf(form: PickListForm, id: string, loaded: EnumList | null): EnumList {
  const now = new Date().toISOString();
  const description = form.description.trim();
  return {
    id: id.trim(),
    name: form.name.trim(),
    ...(description && { description }),
    source: loaded?.source ?? "custom",
    values: form.rows.flatMap((row): EnumListValue[] => {
      const value = row.value.trim();
      const read = parseEnumWeight(row.weight);
      const weight = read.ok ? read.weight : undefined;
      return value === "" ? [] : [{ id: row.id, value, ...(weight !== undefined && { weight }) }];
    }),
    created_at: loaded?.created_at ?? now,
    updated_at: now,
  };
}
