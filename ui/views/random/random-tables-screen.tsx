/*
 * Shows the random tables page and switches it between rolling on a pick list and rolling on
 * entries. The address holds the choice, so `randomTablesSource` reads it on each render and
 * `choose` writes it back; no copy is kept in state. The hint and the roller below follow from
 * that one value.
 */
import { useSearchParams } from "react-router";

import { useWorldStore } from "../../store/world-store.ts";
import { LinkButton } from "../../widgets/link-button.tsx";
import { Page } from "../../widgets/page.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { Segments } from "../../widgets/segments.tsx";
import { RandomEntriesRoller } from "./random-entries-roller.tsx";
import { RandomTableRoller } from "./random-table-roller.tsx";
import { randomTablesSource, type RollSource } from "./random-tables.ts";

/**
 * Typed by `RollSource`, so a new source does not compile until it has a hint.
 */
const HINTS: Readonly<Record<RollSource, string>> = {
  list: "A random table is a pick list. Each value comes up as often as its weight says. Set weights on the values in Tools · Entry types › Pick lists. Nothing here is written to your world.",
  entries:
    "Pick entries at random: all of them, one type, or a saved filter set. Every entry is equally likely.",
};

/** Dice over the world's own material. */
export function RandomTables() {
  const [address, setAddress] = useSearchParams();
  // Used as the key of both rollers: in another world they start over, without the lists, scopes
  // or results of the one before.
  const world = useWorldStore((state) => state.path);
  const source = randomTablesSource(address);
  const choose = (next: RollSource) =>
    setAddress(
      (before) => {
        // Works on a copy and keeps the other parameters, so `list` survives a visit to the
        // entries: `list=a` becomes `list=a&source=entries` and then `list=a` again. The address
        // is replaced, which adds no step to the browser's history.
        const after = new URLSearchParams(before);
        // The pick list is the default and is written by leaving `source` out.
        if (next === "entries") after.set("source", "entries");
        else after.delete("source");
        return after;
      },
      { replace: true },
    );
  return (
    <Page narrow className="random-page">
      <RouteHero
        eyebrow="Tools · Data"
        title="Random tables"
        subtitle="Roll on any pick list in this world, weighted the way you set it, or on your own entries."
      />
      <div className="random-page__source">
        <Segments
          label="Roll on"
          value={source}
          onChange={choose}
          options={[
            { value: "list", label: "A pick list", "data-testid": "random-source-list" },
            { value: "entries", label: "Your entries", "data-testid": "random-source-entries" },
          ]}
        />
        <LinkButton look="quiet" icon="user-round" href="#/random-names">
          Names for characters
        </LinkButton>
      </div>
      <p className="hvk-text">{HINTS[source]}</p>
      {source === "list" ? (
        <RandomTableRoller key={world} openedList={address.get("list")} />
      ) : (
        <RandomEntriesRoller key={world} />
      )}
    </Page>
  );
}
