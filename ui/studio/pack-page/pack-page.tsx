/*
 * Shows one pack, chosen by the packId in the route, with its actions, its running work and a row
 * of tabs. PackPage settles whether the pack exists and hands it to OpenPack, which takes the open
 * tab from the route as well, so changing tabs is a navigation and not a state change. The two
 * dialogs report back through one close function, whose summary becomes the note above the tabs
 * and may make the open tab start afresh.
 */
import { useState } from "react";
import { Link, useNavigate, useParams } from "react-router";

import type { PackSummary } from "../../../common/studio/registry.ts";
import { isOneOf } from "../../../common/unknown-values.ts";
import { Button } from "../../widgets/button.tsx";
import { Page } from "../../widgets/page.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { Tabs } from "../../widgets/tabs.tsx";
import { ArtworkTab } from "../artwork/artwork-tab.tsx";
import { DraftRunCard } from "../draft-run/draft-run-card.tsx";
import { ImportDialog } from "../import/import-parts.tsx";
import { PublishingTab } from "../publishing/publishing-tab.tsx";
import { packTitleOf } from "../shared/pack-saves.ts";
import { PACK_STATUS_WORDS, packFactsLine } from "../shared/pack-words.ts";
import { NotInStudio, useStudioPack } from "../shared/studio-parts.tsx";
import { useArrivalNote, useWork, WorkNotice } from "../shared/use-work.tsx";
import { STUDIO_ROUTE, studioPackRoute } from "../studio-routes.ts";
import { ContentsTab } from "./contents/contents-tab.tsx";
import { DetailsDialog } from "./details-dialog.tsx";
import { FillRuns } from "./fill/fill-runs.tsx";
import { GameSystemsTab } from "./game-systems/game-systems-tab.tsx";
import { ReviewQueueTab } from "./review-queue-tab.tsx";
import { ValidationTab } from "./validation-tab.tsx";
import { WizardTab } from "./wizard-tab.tsx";
import { WritingTab } from "./writing/writing-tab.tsx";

/**
 * The keys double as the tab part of the route, so renaming one changes its address. Their order
 * is the order on screen, and each component gets the pack as its one prop.
 */
const TABS = {
  contents: ["Contents", ContentsTab],
  wizard: ["Wizard", WizardTab],
  writing: ["Writing", WritingTab],
  "review-queue": ["Review queue", ReviewQueueTab],
  artwork: ["Artwork", ArtworkTab],
  "game-systems": ["Game systems", GameSystemsTab],
  validation: ["Validation", ValidationTab],
  publishing: ["Publishing", PublishingTab],
} as const;

/**
 * Object.keys is typed as plain strings; the cast lets a name checked against this list index
 * TABS.
 */
const TAB_NAMES = Object.keys(TABS) as (keyof typeof TABS)[];

export function PackPage() {
  const { packId } = useParams();
  const { pack, isRead } = useStudioPack(packId);
  // The key ties the state to the pack: going to another one drops the open dialog, the note and
  // the round.
  if (pack) return <OpenPack key={pack.pack_id} pack={pack} />;
  // Absence is declared only once the packs have been read; until then a pack that was not found
  // may still be on its way.
  return isRead ? (
    <NotInStudio />
  ) : (
    <Page>
      <Spinner>Loading pack…</Spinner>
    </Page>
  );
}

function OpenPack({ pack }: { pack: PackSummary }) {
  const navigate = useNavigate();
  const named = useParams()["tab"];
  // A missing or unknown tab in the route opens the contents.
  const tab = isOneOf(TAB_NAMES, named) ? named : "contents";
  const work = useWork(useArrivalNote());
  const [dialog, setDialog] = useState<"import" | "details" | null>(null);
  // Serves as the key of the tab's content, so raising it mounts that content anew and makes it
  // read again.
  const [round, setRound] = useState(0);
  const [, Content] = TABS[tab];
  // Called without a summary it just closes the dialog; with one it also shows the text as a note.
  function close(summary?: string): void {
    setDialog(null);
    if (!summary) return;
    work.setNote({ text: summary, severity: "ok" });
    // These two hold nothing typed, and what they have read is out of date now.
    if (tab === "contents" || tab === "validation") setRound(round + 1);
  }
  return (
    <Page className="studio" data-testid="cs-pack-page">
      <Link className="hvk-note" to={STUDIO_ROUTE}>
        All packs
      </Link>
      <RouteHero
        title={packTitleOf(pack)}
        subtitle={`${packFactsLine(pack)} · ${PACK_STATUS_WORDS[pack.status]}`}
        actions={
          <>
            <Button disabled={!pack.manifest} onClick={() => setDialog("details")}>
              Details…
            </Button>
            <Button icon="import" onClick={() => setDialog("import")}>
              Import…
            </Button>
          </>
        }
      />
      <div className="studio-stack">
        <WorkNotice work={work} />
        <DraftRunCard packId={pack.pack_id} />
        <FillRuns packId={pack.pack_id} />
        <Tabs
          label="Parts of the pack"
          value={tab}
          onChange={(chosen) => {
            // The note is kept above the tabs, so it could otherwise stand over a tab it has
            // nothing to do with.
            work.setNote(null);
            void navigate(studioPackRoute(pack.pack_id, chosen));
          }}
          tabs={TAB_NAMES.map((value) => ({ value, label: TABS[value][0] }))}
        >
          <div className="studio-stack">
            <Content key={round} pack={pack} />
          </div>
        </Tabs>
      </div>
      {dialog === "import" && <ImportDialog pack={pack} onClose={close} />}
      {dialog === "details" && pack.manifest && (
        <DetailsDialog pack={pack} manifest={pack.manifest} onClose={close} />
      )}
    </Page>
  );
}
