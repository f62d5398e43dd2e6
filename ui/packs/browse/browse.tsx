/*
 * Draws the Marketplace's front: a featured pack, the filters, shelves of pack cards and the
 * collections. Packs, loading status and origin come from the marketplace store, while the filter
 * is local state. Filters and the collection buttons replace that filter, shelvesOf turns it and
 * the model into shelves, and the page is drawn from those. Opening a pack means going to its own
 * route.
 */
import { useState } from "react";
import { useNavigate } from "react-router";

import { Button } from "../../widgets/button.tsx";
import { CardGrid } from "../../widgets/card-grid.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { FilterButton } from "../../widgets/filter-button.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { LinkButton } from "../../widgets/link-button.tsx";
import { SearchInput } from "../../widgets/search-input.tsx";
import { Select } from "../../widgets/select.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { Cover } from "../cover.tsx";
import type { MarketplaceModel, MarketplacePack } from "../model/marketplace-model.ts";
import { useMarketplaceStore } from "../model/marketplace-store.ts";
import { useGameSystems } from "../model/use-game-systems.ts";
import { PackBanner } from "../pack-banner.tsx";
import { packRoute } from "../pack-routes.ts";
import { StoreNotice } from "../store-notice.tsx";
import { PackCard } from "./pack-card.tsx";
import { type BrowseFilter, isNarrowed, NO_FILTER, shelvesOf } from "./shelves.ts";

export function Browse() {
  const status = useMarketplaceStore((state) => state.status);
  // Any origin but the catalogue counts as a sample: the filters are not drawn, and the featured
  // pack is labelled "A sample".
  const isLive = useMarketplaceStore(({ origin }) => origin === "catalogue");
  const model = useMarketplaceStore(({ data }) => data);
  const systems = useGameSystems();
  const navigate = useNavigate();
  const [chosen, setFilter] = useState(NO_FILTER);
  // The early returns come after the hooks, since React needs the same hooks in the same order on
  // each render.
  if (status === "loading") return <Spinner>Asking the Marketplace…</Spinner>;
  if (model.packs.length === 0) {
    return (
      <EmptyState icon="store" title="No packs yet" body="The Marketplace has nothing on offer today." />
    );
  }

  // Without the live catalogue there are no filter controls, so a choice made earlier must not go
  // on narrowing the shelves with no way to clear it. The choice itself is kept, and applies again
  // once the catalogue is back.
  const filter = isLive ? chosen : NO_FILTER;
  // Packs exist at this point, so an unfiltered result has at least one shelf: with no rails,
  // shelvesOf adds "All packs". An empty list therefore means that a filter found nothing, which
  // is what the notice below says.
  const shelves = shelvesOf(model, filter);
  // A featured id that names no pack in the model gives undefined, and the banner is left out.
  const featured = model.packs.find(({ packUid }) => packUid === model.featuredPackUid);
  // An empty collection would open onto "No pack matches", so it gets no button. Choosing a
  // collection starts from NO_FILTER and sets only its id; the section then disappears, because
  // the filter has become narrowed.
  const collections = model.collections.filter(({ packUids }) => packUids.length > 0);
  return (
    <>
      <StoreNotice />
      {featured && <Featured pack={featured} eyebrow={isLive ? "Featured" : "A sample"} />}
      {isLive && <Filters model={model} filter={filter} onChange={setFilter} />}
      {shelves.length === 0 && (
        <EmptyState icon="search" title="No pack matches" body="Try fewer words, or clear the filters." />
      )}
      {shelves.map(({ id, label, hint, packs }) => (
        <section key={id} data-testid={`marketplace-shelf-${id}`}>
          <ShelfHead label={label} hint={hint} />
          <CardGrid>
            {packs.map((pack) => (
              <PackCard
                key={pack.packUid}
                pack={pack}
                systems={systems}
                onOpen={(packUid) => void navigate(packRoute(packUid))}
              />
            ))}
          </CardGrid>
        </section>
      ))}
      {!isNarrowed(filter) && collections.length > 0 && (
        <section>
          <ShelfHead label="Collections" hint="Packs that go well together" />
          <CardGrid>
            {collections.map(({ collectionUid, name, summary, art }) => (
              <button
                key={collectionUid}
                type="button"
                className="hvk-card packs-collection"
                onClick={() => setFilter({ ...NO_FILTER, collection: collectionUid })}
              >
                <Cover art={art} />
                <span className="hvk-card__body">
                  <span className="hvk-card__text">
                    <b>{name}</b>
                    {summary}
                  </span>
                </span>
              </button>
            ))}
          </CardGrid>
        </section>
      )}
    </>
  );
}

function ShelfHead({ label, hint }: { label: string; hint: string }) {
  return (
    <header className="packs-shelf-head">
      <h2 className="hvk-heading">{label}</h2>
      <p className="hvk-note">{hint}</p>
    </header>
  );
}

/**
 * The link carries "#" because it is a plain href to a hash route. The cards below go through
 * navigate, which takes the same route without it.
 */
function Featured({ pack, eyebrow }: { pack: MarketplacePack; eyebrow: string }) {
  return (
    <PackBanner art={pack.art}>
      <div>
        <p className="hvk-eyebrow">{eyebrow}</p>
        <h2 className="hvk-title">{pack.name}</h2>
        <p className="hvk-subtitle">{pack.summary}</p>
      </div>
      <div className="hvk-actions">
        <LinkButton look="primary" href={`#${packRoute(pack.packUid)}`}>
          Look inside
        </LinkButton>
      </div>
    </PackBanner>
  );
}

interface FiltersProps {
  model: MarketplaceModel;
  filter: BrowseFilter;
  /**
   * Receives a complete filter, not just the field that changed.
   */
  onChange: (filter: BrowseFilter) => void;
}

/**
 * Holds no state of its own. Each control copies the current filter and changes one field, so
 * text, genre and category add up, and a chosen collection stays until "Clear filters" puts
 * NO_FILTER back. Pressing the active category again sets it to "", which turns it off. The number
 * on a category counts all packs in it, whatever else is chosen.
 */
function Filters({ model: { packs, categories }, filter, onChange }: FiltersProps) {
  // The Set drops repeats and keeps the order of first appearance: packs with [horror, mystery]
  // and [mystery] give two genres. With fewer than two there is nothing to choose, and the list is
  // not drawn. "Every genre" has the value "", the same as in NO_FILTER.
  const genres = [...new Set(packs.flatMap((pack) => pack.genres))];
  return (
    <div className="hvk-actions packs-filters" role="group" aria-label="Find packs">
      <SearchInput
        label="Search packs"
        placeholder="Search packs"
        value={filter.text}
        onChange={(text) => onChange({ ...filter, text })}
      />
      {genres.length > 1 && (
        <Select
          aria-label="Genre"
          value={filter.genre}
          onChange={(genre) => onChange({ ...filter, genre })}
          options={[
            { value: "", label: "Every genre" },
            ...genres.map((value) => ({ value, label: humanizeLabel(value) })),
          ]}
        />
      )}
      {categories.map((category) => (
        <FilterButton
          key={category}
          active={filter.category === category}
          count={packs.filter((pack) => pack.categories.includes(category)).length}
          onClick={() => onChange({ ...filter, category: filter.category === category ? "" : category })}
        >
          {category}
        </FilterButton>
      ))}
      {isNarrowed(filter) && (
        <Button look="quiet" size="small" icon="x" onClick={() => onChange(NO_FILTER)}>
          Clear filters
        </Button>
      )}
    </div>
  );
}
