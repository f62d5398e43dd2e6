/*
 * Frames every player page with a heading, the connection notice, answer notices, sound and the
 * tab bar. The `page` part of the address picks the tab, and the tab picks the component from
 * PAGES. The frame stays mounted while pages change, so it is the place that remembers which items
 * have been seen and which answers are waiting; both feed the badges that playerTabs works out.
 */
import { type ComponentType, useState } from "react";
import { Link, Navigate, useParams } from "react-router";
import { useStore } from "zustand";

import { Button, buttonClass } from "../../../widgets/button.tsx";
import { Icon } from "../../../widgets/icon.tsx";
import { SeverityNotice } from "../../../widgets/severity-notice.tsx";
import { ClosingStrip, ConnectionNotice, TabBar } from "../frame-parts.tsx";
import { type SignOut, SignOutButton } from "../host-screens.tsx";
import { PLAYER_HOME } from "../join-link.ts";
import { TableMapContext, useTableMap } from "../map/use-table-map.ts";
import { TableSound } from "../media/table-sound.tsx";
import { MediaContext, useTableFetcher } from "../media/use-media.ts";
import { phaseBanner, phaseTitle } from "../table/player-state.ts";
import { useCompanionView, useTable } from "../table/table-context.ts";
import { useSessionAddress } from "../use-session-address.ts";
import { CharacterPage } from "./character-page.tsx";
import { type AnswerNotice, choicesToDecide } from "./character-view.ts";
import { FightPage } from "./fight-page.tsx";
import { KnownPage } from "./known-page.tsx";
import { NotesPage } from "./notes-page.tsx";
import { ScenePage } from "./scene-page.tsx";
import { PlayerSessionsPage } from "./sessions-page.tsx";
import { itemsOn, PLAYER_TABS, type PlayerPage, playerTabs } from "./tab-news.ts";
import { useAnswerNotices } from "./use-answer-notices.ts";

/**
 * The key type comes from PLAYER_TABS, so a tab added there does not compile until it has a page
 * here.
 */
const PAGES: Record<PlayerPage, ComponentType> = {
  scene: ScenePage,
  known: KnownPage,
  character: CharacterPage,
  encounter: FightPage,
  sessions: PlayerSessionsPage,
  material: NotesPage,
};

export function PlayerFrame({ signOut }: { signOut: SignOut | undefined }) {
  const table = useTable();
  const view = useCompanionView();
  const { pageAt, query } = useSessionAddress();
  const named = useParams()["page"];
  // A missing or unknown name falls back to the first tab, so there is always a page to draw. The
  // redirect below then replaces the address, which keeps the wrong one out of the browser
  // history.
  const { to: page, label } = PLAYER_TABS.find(({ to }) => to === named) ?? PLAYER_TABS[0];
  const Page = PAGES[page];

  // Grows only, and lasts as long as the frame is mounted; after a reload everything shared counts
  // as new again.
  const [seen, setSeen] = useState<ReadonlySet<string>>(new Set());
  // While the banner says that the content is not usable, nothing is marked as seen, even if its
  // tab is open.
  const onScreen = phaseBanner(view.state).contentUsable ? itemsOn(page, view) : [];
  // State is set during the render, so React renders again before it draws the children and no
  // badge flashes up for the open page. The condition is what ends this: after the update each
  // item is in the set.
  if (onScreen.some((item) => !seen.has(item))) setSeen(new Set([...seen, ...onScreen]));
  const answers = useAnswerNotices(page);
  const toDecide = choicesToDecide(
    view.character,
    useStore(table.typed, ({ sentChoices }) => sentChoices),
  );
  // Two choices still to decide and one waiting notice give the Character tab a badge of 3.
  const characterNews = toDecide.length + answers.notices.length;

  // Both contexts enclose the page, so pictures and maps further down share the table's fetcher
  // and map state. The key on `main` includes the open entry, so moving from one entry to another
  // mounts the page anew and drops its local state; KnownPage then asks for its lore again.
  return (
    <MediaContext value={useTableFetcher(table)}>
      <TableMapContext value={useTableMap(table)}>
        {named !== page && <Navigate to={pageAt(PLAYER_HOME)} replace />}
        <div className="hvk-companion" data-phase={view.state.phase} data-testid="player-companion">
          <header>
            <h1 className="hvk-heading">{label}</h1>
            <span className="hvk-note">{phaseTitle(view.state.phase)}</span>
          </header>
          <ConnectionNotice />
          {/* Each page starts at its top. It takes the focus so that a keyboard can scroll it. */}
          <main key={`${page} ${query.get("entry")}`} tabIndex={0}>
            <Page />
            {page === "sessions" && <SignOutButton signOut={signOut} area="player" />}
          </main>
          <AnswerNotices {...answers} />
          <TableSound />
          <ClosingStrip />
          <TabBar
            area="player"
            label="Player companion"
            tabs={playerTabs(view, { page, seen, characterNews })}
          />
        </div>
      </TableMapContext>
    </MediaContext>
  );
}

/**
 * Shows each waiting answer with a link to the page it concerns. Following the link dismisses the
 * notice too, so it does not linger over the page that it led to.
 */
function AnswerNotices({
  notices,
  dismiss,
}: {
  notices: readonly AnswerNotice[];
  dismiss: (key: string) => void;
}) {
  const { pageAt } = useSessionAddress();
  if (notices.length === 0) return null;
  return (
    <div className="companion-answers" data-testid="player-answer-notices">
      {notices.map(({ key, text, linkText, page }) => (
        <SeverityNotice
          key={key}
          severity="info"
          glyph={<Icon name="gem" />}
          live
          data-testid="player-answer-notice"
        >
          <b>News for you. </b>
          {text}
          <span className="companion-row">
            <Link
              className={buttonClass()}
              to={pageAt(`/play/${page}`)}
              onClick={() => dismiss(key)}
              data-testid="player-answer-notice-open"
            >
              {linkText}
            </Link>
            <Button look="quiet" onClick={() => dismiss(key)} data-testid="player-answer-notice-dismiss">
              Dismiss
            </Button>
          </span>
        </SeverityNotice>
      ))}
    </div>
  );
}
