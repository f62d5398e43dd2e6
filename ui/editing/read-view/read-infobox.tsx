import { isHiddenLevel, spoilerVisible } from "../../store/rules/spoilers.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { Chip } from "../../widgets/chip.tsx";
import { Facts } from "../../widgets/facts.tsx";
import { formatReadValue, HiddenBySpoilerFilter } from "./field-value.tsx";
import type { InfoboxRow } from "./read-fields.ts";

/** The short facts of an entry, beside its text. */
export function ReadInfobox({ rows }: { rows: readonly InfoboxRow[] }) {
  return <Facts facts={rows.map((row) => [row.field.name, <InfoboxValue key={row.field.id} {...row} />])} />;
}

function InfoboxValue({ field, value, level }: InfoboxRow) {
  const threshold = useSettingsStore((settings) => settings.view.spoilerThreshold);
  if (level === "unreadable" || !spoilerVisible(level, threshold)) return <HiddenBySpoilerFilter />;
  return (
    <>
      {formatReadValue(field, value)}
      {isHiddenLevel(level) && (
        <>
          {" "}
          <span title="Left out of safe-to-publish exports and kept from players in Campaign">
            <Chip>Hidden</Chip>
          </span>
        </>
      )}
    </>
  );
}
