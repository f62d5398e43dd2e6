/*
 * Lays out the page with its two tabs, Reading and Laws, and keeps the chosen tab and the entry it
 * is about in the address. `HighscribeHub` turns the world's warnings into findings once and
 * passes them to the counts on the tabs and to the list below. Each tab has its own choice of what
 * to run, which is told whether the AI service can be used. A second component leads an older
 * address here.
 */
import { Navigate, useLocation, useSearchParams } from "react-router";

import { useWorldWarnings } from "../../editing/warnings/use-world-warnings.ts";
import { Page } from "../../widgets/page.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { highscribeHubMode, highscribeHubPath } from "../../widgets/routes.ts";
import { Tabs } from "../../widgets/tabs.tsx";
import { AiStatusNotice, useAiStatus } from "../ai-status.tsx";
import { SpoilerFilterNote } from "../spoiler-filter-note.tsx";
import { FindingsList } from "./findings-list.tsx";
import { LawsChoice } from "./laws-choice.tsx";
import { NamingPhrases } from "./naming-phrases.tsx";
import { ReadingChoice } from "./reading-choice.tsx";
import { useHubFindings } from "./use-hub-findings.ts";

/** Where the AI reads the world for contradictions, and where the person works through what it found. */
export function HighscribeHub() {
  const [search, setSearch] = useSearchParams();
  // A missing, empty or blank entry in the address becomes null, which means that the page is
  // about no entry in particular.
  const aboutId = search.get("entry")?.trim() || null;
  const tab = highscribeHubMode(search.get("tab"), aboutId);
  const ai = useAiStatus();
  const warnings = useWorldWarnings();
  const findings = useHubFindings(warnings);
  // Without the service a run would only list failures, one for each entry.
  const canScan = ai.status?.kind === "eligible";

  // Counts the open findings of one kind; ignored and held back ones do not add to it. Until the
  // findings are known there is no number at all.
  const label = (words: string, kind: "lore" | "rule") => {
    const count = findings.isKnown ? findings.open.filter((finding) => finding.kind === kind).length : 0;
    return (
      <>
        {words} {count > 0 && <span className="hvk-count">{count}</span>}
      </>
    );
  };
  // The key of the tab's content is made of the tab and the entry, so a change of either starts
  // the choices and the lists afresh. Choosing a tab keeps the entry in the address and replaces
  // the step in the history, so going back leaves the page instead of walking through the tabs.
  return (
    <Page narrow className="highscribe" data-testid="highscribe-hub">
      <RouteHero
        title="Highscribe"
        subtitle="Reads your world for contradictions. It changes nothing itself."
      />
      <Tabs
        label="What is checked"
        value={tab}
        onChange={(chosen) =>
          setSearch({ ...(aboutId && { entry: aboutId }), tab: chosen }, { replace: true })
        }
        tabs={[
          { value: "reading", label: label("Reading", "lore"), icon: "book-open" },
          { value: "laws", label: label("Laws", "rule"), icon: "scroll" },
        ]}
      >
        <div key={`${tab} ${aboutId}`} className="highscribe__tab">
          <AiStatusNotice ai={ai} stillWorks="What was found before can still be read and ignored." />
          <SpoilerFilterNote />
          {tab === "reading" ? (
            <ReadingChoice aboutId={aboutId} canScan={canScan} />
          ) : (
            <LawsChoice aboutId={aboutId} canScan={canScan} />
          )}
          <FindingsList kind={tab === "reading" ? "lore" : "rule"} findings={findings} aboutId={aboutId} />
          {tab === "reading" && <NamingPhrases warnings={warnings} />}
        </div>
      </Tabs>
    </Page>
  );
}

/** The address under which reviews were once found. */
export function OldReviewRoute() {
  // Replaces the old address in the history, or going back would land on it and lead straight here
  // again.
  return <Navigate replace to={highscribeHubPath(useLocation().search)} />;
}
