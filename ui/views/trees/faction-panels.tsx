import { useState } from "react";

import { entryRoute } from "../../store/entry-route.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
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
  records: readonly AttentionRecord[];
  faction: LoadedEntry;
}) {
  const [isOpen, setOpen] = useState(false);
  if (records.length === 0) return null;
  return (
    <section className="faction-attention">
      <Button size="small" look="quiet" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        <b aria-hidden>!</b> Needs attention · {records.length}
      </Button>
      {isOpen && (
        <ul>
          {records.map(({ key, subject, detail, characterId }) => (
            <li key={key}>
              <b>{characterId === undefined ? subject : <HolderName characterId={characterId} />}</b>
              <p className="hvk-note">{detail}</p>
            </li>
          ))}
        </ul>
      )}
      <LinkButton size="small" look="quiet" href={`#${entryRoute(faction.entry.id, "faction")}`}>
        Open faction to fix
      </LinkButton>
    </section>
  );
}

export interface AlliesAndRivalsProps {
  faction: LoadedEntry;
  entries: readonly LoadedEntry[];
  onShow: (factionId: string) => void;
}

export function AlliesAndRivals({ faction, entries, onShow }: AlliesAndRivalsProps) {
  const [isOpen, setOpen] = useState(false);
  const allies = factionRelations(faction.entry, "allies", entries);
  const rivals = factionRelations(faction.entry, "rivals", entries);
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
