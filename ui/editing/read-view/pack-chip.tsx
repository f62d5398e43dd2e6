/*
 * Draws a button that names an entry's pack and opens a popover with facts about it. Opening asks
 * the bridge for the pack's record, and the answer moves the state from "asking" to the record or
 * to null. factsOf makes rows of either, falling back on the name and version already at hand.
 */
import { useState } from "react";

import type { InstalledPackFacts } from "../../../common/packs/installed.ts";
import { hasText } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { Button } from "../../widgets/button.tsx";
import { Facts } from "../../widgets/facts.tsx";
import { packDisplayName } from "../../widgets/labels.ts";
import { LinkButton } from "../../widgets/link-button.tsx";
import { Popover } from "../../widgets/popover.tsx";
import { packBrowserPath } from "../../widgets/routes.ts";
import { Skeleton } from "../../widgets/skeleton.tsx";

export interface PackChipProps {
  packId: string;
  /** Of the pack, when it last wrote this entry. */
  version: string | undefined;
}

/** Names the pack that an entry came from. The world is asked about the pack when the chip is pressed. */
export function PackChip({ packId, version }: PackChipProps) {
  // Null stands for an answer without a record and for a failed question alike. Opening again does
  // not set the state back, so the earlier answer stays in view until the next one replaces it.
  const [installed, setInstalled] = useState<InstalledPackFacts | null | "asking">("asking");
  const name = packDisplayName(packId);
  const ask = () =>
    bridge()
      .marketplacePackInfo(packId)
      .then(setInstalled, () => setInstalled(null));
  return (
    <Popover
      label="About this pack"
      onOpenChange={(isOpen) => isOpen && void ask()}
      data-testid="pack-chip-facts"
      trigger={
        <Button size="small" icon="package" data-testid="pack-chip">
          {version ? `${name}, version ${version}` : name}
        </Button>
      }
    >
      <div className="read-provenance__pack">
        {installed === "asking" ? <Skeleton /> : <Facts facts={factsOf(installed, name, version)} />}
        {installed === null && (
          <p className="hvk-note">
            This world keeps no record of the pack. It was imported from a file, or has been uninstalled.
          </p>
        )}
        <LinkButton size="small" href={`#${packBrowserPath(packId)}`}>
          Show its entries
        </LinkButton>
      </div>
    </Popover>
  );
}

function factsOf(installed: InstalledPackFacts | null, name: string, version: string | undefined) {
  // Without an install time this is an invalid date, whose number is NaN; its row then gets false
  // instead of the words "Invalid Date".
  const time = new Date(installed?.installed_at ?? "");
  const facts = [
    ["Pack", installed?.title ?? name],
    ["Publisher", installed?.publisher],
    ["Version", installed?.installed_version ?? version],
    [
      "Installed",
      !Number.isNaN(+time) && time.toLocaleString("en-GB", { dateStyle: "long", timeStyle: "short" }),
    ],
    ["Entries", installed?.entry_count.toLocaleString("en-GB")],
  ] as const;
  // Rows without text drop out, so without a record only the pack's name and a known version
  // remain. With one, the recorded version wins: the facts can say 1.2.0 while the button still
  // says 1.1.0.
  return facts.filter(([, value]) => hasText(value));
}
