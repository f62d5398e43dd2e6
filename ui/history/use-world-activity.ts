/*
 * Reads the open world's activity for the screen and saves it as a CSV file. Both hooks pass the
 * current spoiler threshold over the bridge, so the list and the export are asked for at the same
 * level. Failures become values that the screen can show, not exceptions.
 */
import { useEffect, useState } from "react";

import type { WorldActivityRead } from "../../common/history/history.ts";
import { messageOf } from "../../common/unknown-values.ts";
import { bridge } from "../bridge/devadidov.ts";
import { useSpoilerThreshold } from "../store/use-visible-entries.ts";
import { useWorldStore } from "../store/world-store.ts";
import { activityCsvNotice, type ActivityCsvNotice } from "./activity-rows.ts";

/** The open world's activity; null until it is read. */
export function useWorldActivity(): WorldActivityRead | null {
  const path = useWorldStore((world) => world.path);
  const entries = useWorldStore((world) => world.entries);
  const threshold = useSpoilerThreshold();
  const [read, setRead] = useState<{
    path: typeof path;
    threshold: typeof threshold;
    activity: WorldActivityRead;
  } | null>(null);

  // An entry can be made from any screen, so it is read again whenever the entries change.
  useEffect(() => {
    // The cleanup clears this flag, so a slow answer to an earlier request cannot overwrite a
    // later one.
    let isCurrent = true;
    const take = (activity: WorldActivityRead) => isCurrent && setRead({ path, threshold, activity });
    bridge()
      .worldActivityHistory(threshold)
      .then(take, (error: unknown) => take({ outcome: "unreadable", detail: messageOf(error) }));
    return () => void (isCurrent = false);
  }, [path, entries, threshold]);

  // Activity from another path or threshold counts as unread at once. Changed entries are not
  // compared, so the old list stays up while it is read again.
  return read?.path === path && read.threshold === threshold ? read.activity : null;
}

export function useActivityExport() {
  const threshold = useSpoilerThreshold();
  const [isSaving, setSaving] = useState(false);
  const [notice, setNotice] = useState<ActivityCsvNotice | null>(null);
  async function save(): Promise<void> {
    // Takes the last part of the path that is not empty: "D:\Worlds\Aster\" gives "Aster" and the
    // file name "Aster-activity.csv". Without a path the name is "world-activity.csv".
    const world = useWorldStore.getState().path?.split(/[/\\]/).findLast(Boolean);
    setSaving(true);
    setNotice(null);
    const answer = await bridge()
      .saveWorldActivityCsv(`${world ?? "world"}-activity.csv`, threshold)
      .catch((error: unknown) => ({ ok: false, reason: "write-failed", message: messageOf(error) }) as const);
    setNotice(activityCsvNotice(answer));
    setSaving(false);
  }
  return { isSaving, notice, save };
}
