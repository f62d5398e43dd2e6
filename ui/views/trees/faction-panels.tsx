/*
 * Draws the foldable panels beside the faction chart: the problems found in its offices, and its
 * allies and rivals. Problems arrive as finished records and end in a link that opens the
 * faction's editor. Relations are worked out here from the shown form of the entry, masked where
 * the other faction is hidden, and drawn as buttons or plain tags depending on whether they have a
 * faction id. Each panel keeps for itself whether it is open.
 */
import { useState } from "react";

import { useEntryModeStore } from "../../store/editing-stores.ts";
import { findLinkedEntry } from "../../store/entry-index.ts";
import { entryRoute } from "../../store/entry-route.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { HIDDEN_ENTRY, isEntryHidden } from "../../store/rules/visible-entries.ts";
import { useShownEntry, useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { Button } from "../../widgets/button.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { Tooltip } from "../../widgets/tooltip.tsx";
import { HolderName } from "./faction-nodes.tsx";
import { factionRelations, type AttentionRecord, type FactionRelation } from "./faction-organisation.ts";

/** What the chart could not draw. */
export function NeedsAttention({
  records,
  faction,
}: {
  /**
   * Records may share a key, so the list below adds the position to it to keep the React keys
   * distinct.
   */
  records: readonly AttentionRecord[];
  faction: LoadedEntry;
}) {
  const [isOpen, setOpen] = useState(false);
  // Comes after the hook, because React needs the same hooks to run on each render, even when
  // there is nothing to show.
  if (records.length === 0) return null;
  return (
    <section className="faction-attention">
      <Button size="small" look="quiet" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        <b aria-hidden>!</b> Needs attention · {records.length}
      </Button>
      {isOpen && (
        <ul>
          {records.map(({ key, subject, detail, characterId }, place) => (
            <li key={`${key}:${place}`}>
              <b>{characterId === undefined ? subject : <HolderName characterId={characterId} />}</b>
              <p className="hvk-note">{detail}</p>
            </li>
          ))}
        </ul>
      )}
      <OpenFactionToFix factionId={faction.entry.id} label="Open faction to fix" />
    </section>
  );
}

/** Leads to the offices in the faction's editor, which lists also those that the chart cannot draw. */
export function OpenFactionToFix({ factionId, label }: { factionId: string; label: string }) {
  // The route may already carry a query, so the tab is joined with & in that case and with ?
  // otherwise. The click also sets the entry mode to edit before the link is followed.
  const route = entryRoute(factionId, "faction");
  return (
    <LinkButton
      size="small"
      href={`#${route}${route.includes("?") ? "&" : "?"}tab=organisation`}
      onClick={() => useEntryModeStore.getState().setMode("edit")}
    >
      {label}
    </LinkButton>
  );
}

export interface AlliesAndRivalsProps {
  faction: LoadedEntry;
  entries: readonly LoadedEntry[];
  /**
   * Called with the id of the faction to show; relations without an id never reach it.
   */
  onShow: (factionId: string) => void;
}

export function AlliesAndRivals({ faction, entries, onShow }: AlliesAndRivalsProps) {
  const [isOpen, setOpen] = useState(false);
  const threshold = useSpoilerThreshold();
  // Relations are read from the shown entry and not from the one passed in, so the panel follows
  // what the reader may see.
  const { entry } = useShownEntry(faction);
  const shown = (field: "allies" | "rivals") =>
    factionRelations(entry, field, entries).map((relation) => {
      // A relation carries only the name and id, so the entry is looked up again to decide whether
      // it is hidden.
      const other = findLinkedEntry(entries, relation.key, ["faction"]);
      // Both fields must be replaced: the name would give the faction away, and an id would turn
      // the tag into a button that leads to it. The key stays, as React needs it.
      return other && isEntryHidden(other, threshold)
        ? { ...relation, name: HIDDEN_ENTRY, factionId: null }
        : relation;
    });
  const allies = shown("allies");
  const rivals = shown("rivals");
  // Hidden relations are counted too, since they still appear as masked tags.
  const count = allies.length + rivals.length;
  return (
    <section className="faction-relations">
      <Button size="small" look="quiet" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        Allies & rivals · {count}
      </Button>
      {isOpen && count === 0 && (
        <p className="hvk-note">No allies or rivals recorded. Add them on the faction entry.</p>
      )}
      {isOpen && <Relations title="Allies" tone="ally" relations={allies} onShow={onShow} />}
      {isOpen && <Relations title="Rivals" tone="rival" relations={rivals} onShow={onShow} />}
    </section>
  );
}

function Relations(props: {
  title: string;
  tone: "ally" | "rival";
  relations: readonly FactionRelation[];
  onShow: (factionId: string) => void;
}) {
  const { title, tone, relations, onShow } = props;
  // An empty group has no heading either. When both are empty, the panel shows its note instead.
  if (relations.length === 0) return null;
  return (
    <div>
      <h3 className="hvk-eyebrow">{title}</h3>
      <div className="faction-relations__chips" data-tone={tone}>
        {relations.map(({ key, name, factionId }) =>
          factionId === null ? (
            <span key={key} className="hvk-tag">
              {name}
            </span>
          ) : (
            <Tooltip key={key} text={`Show ${name} in the faction tree`}>
              <button type="button" className="hvk-tag" onClick={() => onShow(factionId)}>
                {name}
              </button>
            </Tooltip>
          ),
        )}
      </div>
    </div>
  );
}
