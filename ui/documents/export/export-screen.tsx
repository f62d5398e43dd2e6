/*
 * Draws the export page with its two tabs, the bundle and the world brief. One filter, of spoiler
 * level and world, feeds one bundle, and that bundle goes to the open tab, to the list of contents
 * beside it and to the writer. Changing the filter therefore changes them together. The world's
 * path is the key of the inner component, so opening another world starts it afresh with the
 * filter back at "public". During a write the filter and the brief tab are locked.
 */
import { useMemo, useState } from "react";
import { useSearchParams } from "react-router";

import { isFilledText } from "../../../common/unknown-values.ts";
import type { SpoilerThreshold } from "../../store/rules/spoilers.ts";
import { useShownEntries } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Page, SplitPage } from "../../widgets/page.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { Skeleton } from "../../widgets/skeleton.tsx";
import { Tabs } from "../../widgets/tabs.tsx";
import { EXPORT_LEVELS } from "../export-levels.ts";
import { BriefTab } from "./brief-tab.tsx";
import { BundleContents } from "./bundle-contents.tsx";
import { BundleTab } from "./bundle-tab.tsx";
import { useBundle, useBundleExport, type ExportFilter } from "./use-export.ts";

export function ExportScreen() {
  // Nothing that was chosen for one world holds for the next.
  return <WorldExport key={useWorldStore((world) => world.path)} />;
}

function WorldExport() {
  const [query, setQuery] = useSearchParams();
  // The open tab lives in the address. A missing or unknown value means the bundle.
  const tab = query.get("tab") === "brief" ? "brief" : "bundle";
  // Never remembered: secrets leave only when the person says so this time.
  const [filter, setFilter] = useState<ExportFilter>({ threshold: "public", worldFilter: "all" });
  const bundle = useBundle(filter);
  // Held here and not in the bundle tab, which is unmounted when the brief is opened: the chosen
  // folder and the last result outlast a change of tabs.
  const writer = useBundleExport(bundle);
  return (
    <Page className="export" data-testid="export">
      <RouteHero
        title="Export"
        subtitle="A copy of your world for others. The world itself stays as it is."
      />
      <Tabs
        label="Kind of export"
        value={tab}
        onChange={(chosen) => setQuery(chosen === "brief" ? { tab: chosen } : {}, { replace: true })}
        tabs={[
          { value: "bundle", label: "Bundle" },
          { value: "brief", label: "World brief", disabled: writer.isBusy },
        ]}
      >
        <SplitPage
          rail={bundle ? <BundleContents bundle={bundle} withFiles={tab === "bundle"} /> : <Skeleton />}
        >
          <div className="export__steps">
            <FilterFields filter={filter} disabled={writer.isBusy} onChange={setFilter} />
            {tab === "bundle" ? <BundleTab writer={writer} bundle={bundle} /> : <BriefTab bundle={bundle} />}
          </div>
        </SplitPage>
      </Tabs>
    </Page>
  );
}

/**
 * The filter belongs to the parent. A change hands back the whole filter, with the untouched half
 * copied over.
 */
interface FilterFieldsProps {
  filter: ExportFilter;
  disabled: boolean;
  onChange: (filter: ExportFilter) => void;
}

/**
 * The choice of world is offered only if some entry names one; otherwise the level stands alone.
 */
function FilterFields({ filter, disabled, onChange }: FilterFieldsProps) {
  const entries = useShownEntries();
  // The names of worlds in use, once each and sorted. "all" is taken out because the list uses
  // that value for no filter: north, all, south, north gives north, south.
  const worlds = useMemo(() => {
    const named = entries.map(({ entry }) => entry["world"]).filter(isFilledText);
    return [...new Set(named)]
      .filter((world) => world !== "all")
      .toSorted((one, other) => one.localeCompare(other));
  }, [entries]);
  return (
    <div className="hvk-fields">
      <SelectField
        label="Spoiler level"
        value={filter.threshold}
        allowEmpty={false}
        disabled={disabled}
        options={EXPORT_LEVELS}
        hint="Entries, fields, passages and pictures above it stay at home."
        onChange={(chosen) => onChange({ ...filter, threshold: chosen as SpoilerThreshold })}
      />
      {worlds.length > 0 && (
        <SelectField
          label="World"
          value={filter.worldFilter}
          allowEmpty={false}
          disabled={disabled}
          options={[
            { value: "all", label: "All worlds" },
            ...worlds.map((value) => ({ value, label: value })),
          ]}
          hint="By the World field of each entry."
          onChange={(chosen) => onChange({ ...filter, worldFilter: chosen ?? "all" })}
        />
      )}
    </div>
  );
}
