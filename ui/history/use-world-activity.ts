import { useEffect, useMemo, useState } from "react";

import type { WorldActivityRead } from "../../common/history/history.ts";
import { bridge } from "../bridge/devadidov.ts";
import { isEntryHidden } from "../store/rules/visible-entries.ts";
import { useSpoilerThreshold } from "../store/use-visible-entries.ts";
import { messageOf } from "../store/world-data.ts";
import { useDoverodizStore } from "../store/world-store.ts";
import { activityCsvNotice, type ActivityCsvNotice, withoutHiddenNames } from "./activity-rows.ts";

/** The open world's activity; null until it is read. */
export function useWorldActivity(): WorldActivityRead | null {
  const path = useDoverodizStore((world) => world.path);
  const entries = useDoverodizStore((world) => world.entries);
  const threshold = useSpoilerThreshold();
  const [read, setRead] = useState<{ of: typeof path; activity: WorldActivityRead } | null>(null);

  // An entry can be made from any screen, so it is read again whenever the entries change.
  useEffect(() => {
    let isCurrent = true;
    const take = (activity: WorldActivityRead) => isCurrent && setRead({ of: path, activity });
    bridge()
      .worldActivityHistory()
      .then(take, (error: unknown) => take({ outcome: "unreadable", detail: messageOf(error) }));
    return () => void (isCurrent = false);
  }, [path, entries]);

  return useMemo(() => {
    if (!read || read.of !== path) return null;
    const { activity } = read;
    if (activity.outcome !== "ok") return activity;
    const hidden = entries.filter((row) => isEntryHidden(row, threshold)).map((row) => row.entry);
    return { ...activity, rows: [...withoutHiddenNames(activity.rows, hidden)] };
  }, [read, path, entries, threshold]);
}

export function useActivityExport() {
  const [isSaving, setSaving] = useState(false);
  const [notice, setNotice] = useState<ActivityCsvNotice | null>(null);
  async function save(): Promise<void> {
    const world = useDoverodizStore.getState().path?.split(/[/\\]/).findLast(Boolean);
    setSaving(true);
    setNotice(null);
    const answer = await bridge()
      .saveWorldActivityCsv(`${world ?? "world"}-activity.csv`)
      .catch((error: unknown) => ({ ok: false, reason: "write-failed", message: messageOf(error) }) as const);
    setNotice(activityCsvNotice(answer));
    setSaving(false);
  }
  return { isSaving, notice, save };
}
