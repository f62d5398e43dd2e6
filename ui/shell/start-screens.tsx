import { useEffect, useState, type ReactNode } from "react";
import { useLocation, useNavigate } from "react-router";

import { SUPPORT_EMAIL, SUPPORT_SITE, supportLine } from "../../common/maker.ts";
import { bridgeIfPresent } from "../bridge/devadidov.ts";
import { entryRoute } from "../store/entry-route.ts";
import { rowKey } from "../store/loaded-entry.ts";
import { schemaOf, useSchemasStore } from "../store/schemas-store.ts";
import { visibleEntries } from "../store/rules/visible-entries.ts";
import { useSpoilerThreshold } from "../store/use-visible-entries.ts";
import { useWorldStore } from "../store/world-store.ts";
import { Button } from "../widgets/button.tsx";
import { CardGrid } from "../widgets/card-grid.tsx";
import { EntryCard } from "../widgets/entry-card.tsx";
import { humanizeLabel } from "../widgets/labels.ts";
import { Page } from "../widgets/page.tsx";
import { Spinner } from "../widgets/spinner.tsx";
import { describeOs } from "./describe-os.ts";
import { LIBRARY_ROUTE } from "../widgets/routes.ts";
import { BrandLockup } from "./start-screens-logo.tsx";

/** What fills the window, or a screen's place in it, while there is no screen to show. */

const STALL_MS = 8_000;
const MOST_FIRST_CARDS = 12;

function FullWindow({ children, "data-testid": testId }: { children: ReactNode; "data-testid"?: string }) {
  return (
    <main className="shell-full" data-testid={testId}>
      <div className="shell-full__sheet">
        <BrandLockup />
        {children}
      </div>
    </main>
  );
}

/** The same picture as the page's splash, so that nothing jumps while the first questions are put to the core. */
export function StartingScreen() {
  return (
    <main className="shell-splash" role="status" aria-label="Starting Tavro">
      <BrandLockup large />
      <span>Starting Tavro…</span>
    </main>
  );
}

export interface WorldLoadingScreenProps {
  onRetry: () => Promise<unknown>;
  onChooseFolder: () => Promise<unknown>;
}

export function WorldLoadingScreen(props: WorldLoadingScreenProps) {
  const path = useWorldStore((world) => world.path);
  return (
    <main className="shell-splash" data-testid="world-loading">
      <BrandLockup large />
      <Spinner>Loading your world…</Spinner>
      {/* Another folder starts the wait anew. Above the cards, which may fill the window. */}
      <StalledPart key={path} {...props} />
      <FirstCards />
    </main>
  );
}

/** Some of a large world, to begin with: what is chosen opens as soon as everything has been read. */
function FirstCards() {
  const threshold = useSpoilerThreshold();
  const rows = visibleEntries(
    useWorldStore((world) => world.firstEntries),
    threshold,
  );
  const schemas = useSchemasStore((state) => state.schemas);
  const [chosen, setChosen] = useState<string | null>(null);
  if (rows.length === 0) return null;
  return (
    <>
      <CardGrid className="shell-first-cards" data-testid="first-cards">
        {rows.slice(0, MOST_FIRST_CARDS).map((row) => (
          // Without a text: the names in it are not known yet, nor whether they are to be shown.
          <EntryCard
            key={rowKey(row)}
            type={row.type}
            typeLabel={schemaOf(schemas, row.type)?.name ?? humanizeLabel(row.type)}
            name={row.entry.name}
            href={`#${entryRoute(row.entry.id, row.type)}`}
            onClick={() => setChosen(row.entry.name)}
            arrive
          />
        ))}
      </CardGrid>
      <p className="hvk-note" role="status">
        {chosen !== null && `“${chosen}” opens in a moment.`}
      </p>
    </>
  );
}

function StalledPart({ onRetry, onChooseFolder }: WorldLoadingScreenProps) {
  const status = useWorldStore((world) => world.status);
  const path = useWorldStore((world) => world.path);
  const [isStalled, setStalled] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setStalled(true), STALL_MS);
    return () => clearTimeout(timer);
  }, []);
  if (!isStalled) return null;
  return (
    <div className="shell-stalled" role="status" data-testid="world-loading-stalled">
      {status === "idle" || path === null ? (
        <p className="hvk-text">This is taking longer than usual. Tavro is still reading its settings.</p>
      ) : (
        <>
          <p className="hvk-text">This is taking longer than usual. Tavro is still reading the world at:</p>
          {status === "loading" && <p className="hvk-code">{path}</p>}
        </>
      )}
      <p className="hvk-text">
        A large world or a network drive can be slow. You can keep waiting, try again, or open a different
        folder.
      </p>
      <div className="hvk-actions">
        <Button onClick={() => void onRetry()}>Try again</Button>
        <Button look="quiet" onClick={() => void onChooseFolder()}>
          Choose a different folder
        </Button>
      </div>
    </div>
  );
}

export interface DesktopErrorScreenProps {
  title: string;
  message: string;
  /** The ways out. */
  actions: ReactNode;
}

/** For a failure that leaves nothing to work with. */
export function DesktopErrorScreen({ title, message, actions }: DesktopErrorScreenProps) {
  // The time of the failure, not of the latest drawing.
  const [line] = useState(() =>
    supportLine(bridgeIfPresent()?.bootInfo().buildVersion, describeOs(navigator.userAgent), new Date()),
  );
  return (
    <FullWindow data-testid="desktop-error">
      <div role="alert">
        <h1 className="hvk-heading">{title}</h1>
        <p className="hvk-text shell-danger">{message}</p>
      </div>
      <div className="hvk-actions">{actions}</div>
      <div className="hvk-note shell-support">
        <p>If this keeps happening, get in touch and include the line below.</p>
        <p>Email: {SUPPORT_EMAIL}</p>
        <p>Support: {SUPPORT_SITE}</p>
        <p className="hvk-code">{line}</p>
      </div>
    </FullWindow>
  );
}

/** In the place of one screen that failed while drawing; the frame around it goes on working. */
export function ScreenCrashPanel() {
  const navigate = useNavigate();
  return (
    <Page narrow data-testid="screen-crash">
      <div className="shell-message" role="alert">
        <h1 className="hvk-title">This screen stopped working</h1>
        <p className="hvk-text">
          Something went wrong while drawing it. Your world is safe: nothing was changed. Go to another
          screen, or reload Tavro to try this one again.
        </p>
        <div className="hvk-actions">
          <Button look="primary" onClick={() => void navigate("/home")}>
            Go to Home
          </Button>
          <Button onClick={() => location.reload()}>Reload Tavro</Button>
        </div>
      </div>
    </Page>
  );
}

export function NotFoundScreen() {
  const navigate = useNavigate();
  const { pathname } = useLocation();
  return (
    <Page narrow data-testid="not-found">
      <div className="shell-message">
        <h1 className="hvk-title">There is no screen here</h1>
        <p className="hvk-text">
          Tavro has no page at this address. It may be an old link, or a screen that has moved. Your world is
          safe: nothing was changed.
        </p>
        <p className="hvk-code">{pathname}</p>
        <div className="hvk-actions">
          <Button look="primary" onClick={() => void navigate("/home")}>
            Go to Home
          </Button>
          <Button onClick={() => void navigate(LIBRARY_ROUTE)}>Open All entries</Button>
        </div>
      </div>
    </Page>
  );
}
