/*
 * Asks what installing one version would do to this world, then shows the answer as a bar chart of
 * entries by type and as notices about what is in the way. The answer is held in local state and
 * drives everything, and nothing is drawn until it is there. `useTypeNames` labels the bars, with
 * the pack's own schemas to help once the answer has brought them.
 */
import { useEffect, useState } from "react";

import type { PackSupportPlan } from "../../../common/packs/support.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { humanizeLabel } from "../../widgets/labels.ts";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { BarChart } from "../bar-chart.tsx";
import { askInstallPreview, countEntriesInTheWay, type InstallPreview } from "../model/install-actions.ts";
import type { MarketplacePack } from "../model/marketplace-model.ts";
import { countedEntries, earlierPictures } from "../pack-words.ts";
import { NamesakeNotice } from "./namesake-notice.tsx";

/** Names an entry type, also one that only a pack has. */
export function useTypeNames(support: PackSupportPlan | null | undefined): (type: string) => string {
  // The world's schemas stand first, so `find` prefers the world's name where both define the same
  // id.
  const types = [...useSchemasStore(({ schemas }) => schemas), ...(support?.schemas ?? [])];
  return (type) => types.find(({ id }) => id === type)?.name ?? humanizeLabel(type);
}

/** What a downloaded version holds, and what it would meet in this world. Give it a key: it asks once. */
export function PackContents({ pack: { packUid, version, state } }: { pack: MarketplacePack }) {
  const [preview, setPreview] = useState<InstallPreview | null>(null);
  const nameOf = useTypeNames(preview?.support);
  // `void` keeps the promise from being returned, as React would take a returned value for a
  // cleanup function. An earlier answer is not cleared when the props change, hence the key that
  // the caller must give.
  useEffect(() => void askInstallPreview(packUid, version).then(setPreview), [packUid, version]);
  if (!preview) return null;

  // `conflicts` also holds entries classed as "clean-install", so the count does not stop at those
  // in the way. Two characters and one place give the rows 2 and 1, largest first.
  const counts = new Map<string, number>();
  for (const { entry_type: type } of preview.conflicts) counts.set(type, (counts.get(type) ?? 0) + 1);
  const rows = [...counts].map(([entryType, count]) => ({
    label: nameOf(entryType),
    count,
    tone: { entryType },
  }));
  const isInstalled = state.installation === "installed";
  // Once the pack is installed, both counts are set to 0, so these two notices speak of a first
  // install only. The namesakes below are shown either way.
  const inTheWay = isInstalled ? 0 : countEntriesInTheWay(preview);
  const replacedPictures = isInstalled ? 0 : preview.replaced_image_count;
  return (
    <section className="packs-stack packs-stack--close" data-testid="pack-contents">
      <h2 className="hvk-heading">What is in it</h2>
      <BarChart label="Entries by type" rows={rows.toSorted((a, b) => b.count - a.count)} />
      {inTheWay > 0 && (
        <SeverityNotice severity="info">
          {`This world already has ${countedEntries(inTheWay)} under a file name that the pack uses. Yours stay as they are, and the pack’s land beside them.`}
        </SeverityNotice>
      )}
      {replacedPictures > 0 && (
        <SeverityNotice severity="warn" data-testid="pack-replaced-pictures">
          {`Installing this pack replaces ${earlierPictures(replacedPictures)}, also in entries that you keep. A copy of what is there now stays in this world’s folder.`}
        </SeverityNotice>
      )}
      <NamesakeNotice conflicts={preview.conflicts} />
    </section>
  );
}
