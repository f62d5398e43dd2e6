/** The companion's own pages over one player's payload. They are handed nothing else, and can send nothing. */
import { type ComponentType, type MouseEvent, useEffect, useRef } from "react";
import { createRoot } from "react-dom/client";
import { MemoryRouter, useLocation, useNavigate } from "react-router";

import { unreachable } from "../../../common/campaign/hosted/outcome-rule.ts";
import type { PublicationPayload } from "../../../common/campaign/shared-payload.ts";
import { AppDialog } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { Tabs } from "../../widgets/tabs.tsx";
import type { TableClient } from "../companion/client/table-client.ts";
import { MediaContext, useTableFetcher } from "../companion/media/use-media.ts";
import { CharacterPage } from "../companion/pages/character-page.tsx";
import { FightPage } from "../companion/pages/fight-page.tsx";
import { KnownPage } from "../companion/pages/known-page.tsx";
import { NotesPage } from "../companion/pages/notes-page.tsx";
import { PlayerSessionsPage } from "../companion/pages/sessions-page.tsx";
import { PLAYER_TABS, type PlayerPage } from "../companion/pages/tab-news.ts";
import { type SeatAtTable, seatAtTable } from "../companion/table/seat-at-table.ts";
import { TableContext, useTable } from "../companion/table/table-context.ts";

/**
 * Takes no arguments, which lets one function stand for every method of the client whatever that
 * method is called with. Being async, it answers with a promise as the callers expect.
 */
const nowhere = async () => unreachable("This is a preview, so nothing was sent.");

/**
 * The type makes this list complete: a new required method on `TableClient` will not compile until
 * it is given an answer here.
 */
const NO_TABLE: TableClient = {
  standing: nowhere,
  campaignSessionCurrentGeneration: nowhere,
  campaignSessionSnapshot: nowhere,
  campaignSessionListTiles: nowhere,
  campaignSessionFetchMedia: nowhere,
  campaignSessionMoveToken: nowhere,
  campaignSessionPostContribution: nowhere,
  campaignSessionReadControls: nowhere,
  campaignSessionInvokeControl: nowhere,
  askKeepOpen: nowhere,
};

/**
 * Fills a player's seat by hand, as though a publication had already arrived, so the pages have a
 * payload without asking for one. The generation is 1 both in the publication and in its share,
 * and the share's bytes are the same payload as JSON. Keep those in step when changing either.
 */
export function previewPlayerView(payload: PublicationPayload): SeatAtTable {
  const table = seatAtTable(NO_TABLE, "player");
  const share = { generation: 1, audienceKey: "preview", bytes: JSON.stringify(payload) };
  table.model.setState({
    seat: { rosterEpoch: 0, chairKey: "preview" },
    publication: { generation: 1, payload, scene: null, map: null, snapshot: null, share },
  });
  return table;
}

/** The Scene and the map have previews of their own. */
const PAGES: Partial<Record<PlayerPage, ComponentType>> = {
  known: KnownPage,
  character: CharacterPage,
  encounter: FightPage,
  sessions: PlayerSessionsPage,
  material: NotesPage,
};

/**
 * Keeps the companion's own tab order but drops the tabs that have no page above. That is why
 * looking up a tab's value in `PAGES` cannot miss.
 */
const TABS = PLAYER_TABS.filter(({ to }) => PAGES[to]).map(({ to, label }) => ({ value: to, label }));

function PlayerPages() {
  const fetcher = useTableFetcher(useTable());
  const navigate = useNavigate();
  const { pathname, search } = useLocation();
  // The whole path must match: "/play/sessions" gives "sessions". A MemoryRouter starts at "/",
  // which matches no tab, so the preview opens on "known"; that page must therefore stay in
  // `PAGES`.
  const page = TABS.find(({ value }) => pathname === `/play/${value}`)?.value ?? "known";
  const Page = PAGES[page]!;
  // A card is a plain link, and would take the whole window along.
  function followHere(event: MouseEvent): void {
    // The click may land on something inside the link, so the nearest enclosing anchor is sought.
    // Clicks outside a link and web addresses go on as usual; other links are followed in the
    // preview's router, with "#/play/known" becoming "/play/known".
    const href = (event.target as Element).closest("a")?.getAttribute("href");
    if (!href || /^https?:/i.test(href)) return;
    event.preventDefault();
    void navigate(href.replace(/^#/, ""));
  }
  // Clicks are caught on the way down, before handlers inside the pages run. The key on `main`
  // changes with the address, so each move mounts the page afresh.
  return (
    <div className="hvk-companion campaign-player-preview" onClickCapture={followHere}>
      <Tabs label="Their pages" tabs={TABS} value={page} onChange={(to) => void navigate(`/play/${to}`)} />
      <main key={pathname + search} tabIndex={0}>
        <MediaContext value={fetcher}>
          <Page />
        </MediaContext>
      </main>
    </div>
  );
}

export function PlayerPreview(props: { name: string; payload: PublicationPayload; onClose: () => void }) {
  return (
    <AppDialog
      wide
      title={`As ${props.name} sees it`}
      onClose={props.onClose}
      actions={<Button onClick={props.onClose}>Close</Button>}
      data-testid="campaign-player-preview"
    >
      <OwnRoot payload={props.payload} />
    </AppDialog>
  );
}

/** The pages need an address of their own, and one router cannot stand inside another. */
function OwnRoot({ payload }: { payload: PublicationPayload }) {
  const place = useRef<HTMLDivElement>(null);
  // Each run makes its own div. The old root is unmounted a moment late, so a shared container
  // would still belong to it when the next root is created.
  useEffect(() => {
    const host = place.current!.appendChild(document.createElement("div"));
    const root = createRoot(host);
    root.render(
      <MemoryRouter>
        <TableContext value={previewPlayerView(payload)}>
          <PlayerPages />
        </TableContext>
      </MemoryRouter>,
    );
    // This also runs when the payload is replaced by another object. The pages are then rebuilt
    // with a new router, which puts the preview back on its first page.
    return () => {
      host.remove();
      // Not while the page around it is being drawn.
      queueMicrotask(() => root.unmount());
    };
  }, [payload]);
  return <div ref={place} />;
}
