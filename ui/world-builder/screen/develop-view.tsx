/*
 * Shows what the world holds about one entry and offers ways to start a session on it. The address
 * is looked up in the snapshot: without a match the page is only a picker, otherwise a rail of
 * facts stands beside the questions to begin with. The start button, the question rows and the AI
 * dialog go through one shared `beginning`, so its busy state and its problem text speak for the
 * whole page. Picking another entry only navigates; the new address then comes back in as a prop.
 */
import { useState } from "react";
import { useNavigate } from "react-router";

import { Button } from "../../widgets/button.tsx";
import { Page, SplitPage } from "../../widgets/page.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { AskAiButton } from "../ai/ask-ai-dialog.tsx";
import {
  CURATED_WHY,
  entryQuestionSuggestions,
  questionsToOffer,
  type CuratedStart,
  type Surroundings,
} from "../offers.ts";
import { developRoute } from "../route.ts";
import { entrySubject, type EntryAddress, type WorldBuilderSession } from "../session/session.ts";
import { EntryFacts, Problem, QuestionRows, SubjectPicker, WorldBuilderSection } from "./parts.tsx";
import { useBeginning, type Beginning } from "./use-beginning.ts";

interface DevelopViewProps {
  address: EntryAddress | undefined;
  around: Surroundings;
  sessions: readonly WorldBuilderSession[];
}

/** One entry before a session about it: what it says, and what it most needs. */
export function DevelopView({ address, around, sessions }: DevelopViewProps) {
  const { snapshot } = around;
  const navigate = useNavigate();
  const beginning = useBeginning(around.library);
  // Undefined both when no address was given and when the address matches nothing. Both cases end
  // in the picker below, and only its subtitle tells them apart.
  const entry = address && snapshot.find(address);
  const turnTo = (other: EntryAddress) => void navigate(developRoute(other));
  if (!entry) {
    return (
      <Page narrow>
        <RouteHero
          title="Develop an entry"
          subtitle={
            address ? "That entry is not here. Choose another." : "Choose what the questions should be about."
          }
        />
        <SubjectPicker label="Entry" snapshot={snapshot} onPick={turnTo} />
      </Page>
    );
  }
  const subject = entrySubject(entry);
  const suggestions = entryQuestionSuggestions(entry, around, sessions);
  const rail = (
    <>
      <EntryFacts entry={entry} snapshot={snapshot} onTurnTo={turnTo} />
      <section className="hvk-stack">
        <SubjectPicker label="Another entry" snapshot={snapshot} onPick={turnTo} />
        <AskAiButton
          snapshot={snapshot}
          entry={entry}
          onRun={(run) => beginning.beginWithRun(subject, run)}
        />
      </section>
    </>
  );
  // The sections are keyed by type and id, so turning to another entry mounts them afresh. Without
  // the key, `Curated` would keep its page count, and someone on page 2 of one entry would start
  // on page 2 of the next.
  return (
    <Page>
      <SplitPage rail={rail}>
        <div className="wb-sections" key={`${entry.type}/${entry.id}`}>
          <RouteHero
            eyebrow={snapshot.typeLabel(entry.type)}
            title={entry.name}
            actions={
              <Button look="primary" disabled={beginning.isBusy} onClick={() => beginning.begin(subject)}>
                Start a session
              </Button>
            }
          />
          <Problem>{beginning.problem}</Problem>
          <Curated
            title="Where to begin"
            start={{ kind: "entry", entry }}
            around={around}
            sessions={sessions}
            beginning={beginning}
          />
          {suggestions.length > 0 && (
            <WorldBuilderSection title="What it still lacks">
              <QuestionRows rows={suggestions} isBusy={beginning.isBusy} onAnswer={beginning.answer} />
            </WorldBuilderSection>
          )}
          <Curated
            title="Those around it"
            start={{ kind: "relationships", entry }}
            around={around}
            sessions={sessions}
            beginning={beginning}
          />
        </div>
      </SplitPage>
    </Page>
  );
}

function Curated({
  title,
  start,
  around,
  sessions,
  beginning,
}: {
  title: string;
  start: CuratedStart;
  around: Surroundings;
  sessions: readonly WorldBuilderSession[];
  beginning: Beginning;
}) {
  // Counts up by one with each press and is neither capped nor wrapped here, so `questionsToOffer`
  // has to accept any whole number from 0. The state is declared above the early return because
  // hooks must run in the same order on each render.
  const [page, setPage] = useState(0);
  const rows = questionsToOffer(start, around, sessions, page);
  // With nothing to offer, the heading and the button go as well, so no empty section is left on
  // the page.
  if (rows.length === 0) return null;
  return (
    <WorldBuilderSection title={title} hint={CURATED_WHY}>
      <QuestionRows rows={rows} isBusy={beginning.isBusy} onAnswer={beginning.answer} />
      <div className="wb-controls">
        <Button look="quiet" icon="rotate-ccw" onClick={() => setPage(page + 1)}>
          Other questions
        </Button>
      </div>
    </WorldBuilderSection>
  );
}
