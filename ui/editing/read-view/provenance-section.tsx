/*
 * Shows where an entry's content came from, and shows nothing when no usable provenance is found.
 * The raw entry goes through readProvenance once, and the section draws only the parts that come
 * back, so no part has to check its own shape again. Pack origin and sources have components of
 * their own: the first because its values are still unchecked, the second because it keeps whether
 * its list is open.
 */
import { useId, useState } from "react";

import { hasText } from "../../../common/unknown-values.ts";
import type { ShownEntry } from "../../store/rules/visible-entries.ts";
import { Chip, type ChipTone } from "../../widgets/chip.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { PackChip } from "./pack-chip.tsx";
import { readProvenance, type ProvenanceFields, type ProvenanceSource } from "./provenance.ts";

/**
 * Typed over the confidence levels of ProvenanceFields, so a level added there does not compile
 * until it has a label and a tone here. The lookup below needs no fallback for the same reason.
 */
const CONFIDENCE: Record<NonNullable<ProvenanceFields["confidence"]>, { label: string; tone: ChipTone }> = {
  high: { label: "High", tone: "ok" },
  medium: { label: "Medium", tone: "info" },
  low: { label: "Low", tone: "warn" },
};

/** How far the content of an entry can be trusted, for entries that were written from sources. */
export function ProvenanceSection({ entry }: { entry: ShownEntry }) {
  const { pack_origin, confidence, verification_status, sources, variants_disputes } = readProvenance(
    entry.entry,
  );
  // Empty lists never come back from readProvenance, so an entry with only `sources: []` ends here
  // and gets no bare heading. A pack_origin that is an empty mapping does pass, and reads
  // "unknown".
  if (!pack_origin && !confidence && !verification_status && !sources && !variants_disputes) return null;
  return (
    <section className="read-provenance" data-testid="provenance">
      <h2 className="hvk-eyebrow">Provenance</h2>
      {pack_origin && <PackOrigin origin={pack_origin} />}
      {confidence && (
        <p>
          Confidence: <Chip tone={CONFIDENCE[confidence].tone}>{CONFIDENCE[confidence].label}</Chip>
        </p>
      )}
      {verification_status && (
        <p>
          Verification:{" "}
          {verification_status === "completed" ? (
            <span className="read-provenance__verified">
              <Icon name="circle-check" /> Cross-verified against a second source
            </span>
          ) : (
            "Verification skipped (no Source B; drafted in training-data mode or with a single source)"
          )}
        </p>
      )}
      {sources && <Sources sources={sources} />}
      {variants_disputes && (
        <>
          <h3 className="read-provenance__heading">{`Variants & disputes (${variants_disputes.length})`}</h3>
          {variants_disputes.map(({ topic, sources: named, notes }, index) => (
            <SeverityNotice key={index} severity="warn">
              <strong>{topic}</strong>
              {named.length > 0 && <p>{`Sources: ${named.join(", ")}`}</p>}
              {notes && <p>{notes}</p>}
            </SeverityNotice>
          ))}
        </>
      )}
    </section>
  );
}

/**
 * Only the mapping itself was checked, not what it holds, so the id and the version are tested
 * here. Without a usable id the version is not shown either.
 */
function PackOrigin({ origin }: { origin: Readonly<Record<string, unknown>> }) {
  const { pack_id: id, pack_version: version } = origin;
  return (
    <p>
      Content pack:{" "}
      {hasText(id) ? (
        <PackChip key={id} packId={id} version={hasText(version) ? version : undefined} />
      ) : (
        "unknown"
      )}
    </p>
  );
}

/**
 * The list stays in the page while it is closed and is only hidden, so aria-controls points to an
 * element that exists. Rows are keyed by position because nothing makes sure that two sources
 * differ in id.
 */
function Sources({ sources }: { sources: readonly ProvenanceSource[] }) {
  const [isOpen, setOpen] = useState(false);
  const id = useId();
  return (
    <>
      <button
        type="button"
        className="read-provenance__heading"
        aria-expanded={isOpen}
        aria-controls={id}
        onClick={() => setOpen(!isOpen)}
      >
        {`${isOpen ? "▼" : "▶"} Sources (${sources.length})`}
      </button>
      <ul id={id} hidden={!isOpen}>
        {sources.map(({ id: source, citation, used_for }, index) => (
          <li key={index}>
            <code className="hvk-code">{source}</code> {citation}
            {used_for && <span className="hvk-note">{` used for: ${used_for}`}</span>}
          </li>
        ))}
      </ul>
    </>
  );
}
