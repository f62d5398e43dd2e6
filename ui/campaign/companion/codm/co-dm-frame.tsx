/*
 * Draws the frame around a Co-DM's pages and picks the page by the name in the address. A name
 * without a page leads to the Co-DM's home, and the main part stays empty until the table's model
 * holds a control board. Controls then makes one press runner for the open page, hands it down
 * with the board, and shows the runner's status beneath.
 */
import type { ComponentType } from "react";
import { Navigate, useParams } from "react-router";
import { useStore } from "zustand";

import type { ControlBoardDto } from "../../../../common/campaign/hosted/wire-types.ts";
import { ClosingStrip, ConnectionNotice, OutcomeLine, type Tab, TabBar } from "../frame-parts.tsx";
import { type SignOut, SignOutButton } from "../host-screens.tsx";
import { CO_DM_HOME } from "../join-link.ts";
import { useTable } from "../table/table-context.ts";
import { useSessionAddress } from "../use-session-address.ts";
import {
  CoDmBoardPage,
  CoDmFightPage,
  type CoDmPageProps,
  CoDmScenesPage,
  CoDmStagePage,
} from "./co-dm-pages.tsx";
import { usePressRunner } from "./press-runner.tsx";

const TABS: readonly Tab[] = [
  { to: "stage", label: "Stage", icon: "clapperboard" },
  { to: "board", label: "Board", icon: "map" },
  { to: "fight", label: "Fight", icon: "list-ordered" },
];

/**
 * The scenes page has an address but no tab of its own; the stage page draws the same scenes
 * beneath its pieces.
 */
const PAGES = new Map<string | undefined, ComponentType<CoDmPageProps>>([
  ["stage", CoDmStagePage],
  ["scenes", CoDmScenesPage],
  ["board", CoDmBoardPage],
  ["fight", CoDmFightPage],
]);

export function CoDmFrame({ signOut }: { signOut: SignOut | undefined }) {
  const { controls, state } = useStore(useTable().model);
  const { pageAt } = useSessionAddress();
  const { page = "" } = useParams();
  // A missing name becomes the empty string, which is not in the map either, so both cases leave
  // Page undefined and bring on the redirect.
  const Page = PAGES.get(page);
  return (
    <div className="hvk-companion" data-phase={state.phase} data-testid="codm-companion">
      {!Page && <Navigate to={pageAt(CO_DM_HOME)} replace />}
      <header>
        <h1 className="hvk-heading" data-testid="codm-name">
          Co-DM
        </h1>
        <span className="hvk-note" data-testid="codm-role">
          Running the table with the GM
        </span>
      </header>
      <ConnectionNotice />
      {controls && Page ? (
        <Controls key={page} page={page} Page={Page} board={controls} signOut={signOut} />
      ) : (
        <main />
      )}
      <ClosingStrip />
      <TabBar area="codm" label="Co-DM controls" tabs={TABS} />
    </div>
  );
}

/** What became of a press stands above the tabs, where it is seen however far the page is scrolled. */
function Controls({
  page,
  Page,
  board,
  signOut,
}: {
  page: string;
  Page: ComponentType<CoDmPageProps>;
  board: ControlBoardDto;
  signOut: SignOut | undefined;
}) {
  // Controls is keyed by page, so a change of page mounts it anew, and state held in this hook or
  // in the page does not carry over.
  const runner = usePressRunner(board);
  return (
    <>
      <main tabIndex={0}>
        <Page board={board} runner={runner} />
        {page === "stage" && <SignOutButton signOut={signOut} area="codm" />}
      </main>
      <OutcomeLine notice={runner.status} testId={`codm-${page}-status`} />
    </>
  );
}
