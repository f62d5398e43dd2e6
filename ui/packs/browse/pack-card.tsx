/*
 * Draws one pack as a single large button that hands its id to onOpen. The pack's own words come
 * from the pack-words helpers; what is decided here is which game system to name and whether the
 * pack fits this world's.
 */
import { Chip } from "../../widgets/chip.tsx";
import { Cover } from "../cover.tsx";
import type { MarketplacePack } from "../model/marketplace-model.ts";
import type { GameSystems } from "../model/use-game-systems.ts";
import { cardMeta, cardTags, stateBadge } from "../pack-words.ts";

export interface PackCardProps {
  pack: MarketplacePack;
  systems: GameSystems;
  onOpen: (packUid: string) => void;
}

export function PackCard({ pack, systems: { names, world }, onOpen }: PackCardProps) {
  // With no world system known, nothing fits, and the sentence about the world's template is left
  // out.
  const fits = world !== null && pack.gameSystems.includes(world.id);
  // The world's own system wins when the pack lists it. Otherwise the first listed id with a known
  // name is used: for ["a", "b"] with only "b" known, that is the name of "b". If none is known,
  // both the chip and the sentence are dropped.
  const system = fits ? world.name : pack.gameSystems.map((id) => names.get(id)).find(Boolean);
  const badge = stateBadge(pack);
  return (
    <button
      type="button"
      className="hvk-card packs-card"
      data-testid={`marketplace-pack-${pack.packUid}`}
      onClick={() => onOpen(pack.packUid)}
    >
      <Cover art={pack.art} />
      <span className="packs-card__body">
        <b>{pack.name}</b>
        <span>{pack.publisher}</span>
        <span className="packs-card__foot">
          <span className="hvk-note">{cardMeta(pack)}</span>
          {badge && (
            <span data-state={badge.word}>
              <Chip tone={badge.word === "update" ? "info" : badge.word === "installed" ? "ok" : "neutral"}>
                {badge.text}
              </Chip>
            </span>
          )}
        </span>
        {system && world && (
          <span className="hvk-note">{`${fits ? "Made" : "Not made"} for ${world.name}, this world’s template`}</span>
        )}
      </span>
      <span className="packs-card__tags">
        {cardTags(pack).map((tag) => (
          <Chip key={tag}>{tag}</Chip>
        ))}
        {system && <Chip>{system}</Chip>}
      </span>
    </button>
  );
}
