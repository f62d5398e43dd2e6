/*
 * Lays out the start page from the surroundings and sessions it is given. The sessions are split
 * into one to continue, questions kept for later and recent ones, while two more reckonings supply
 * questions about the world and about entries that lack their foundations. Starting and answering
 * go through one shared hook, so a single busy flag and a single problem text serve those buttons.
 * Picking an entry opens no session yet, but goes to the route where that entry is developed.
 */
import { useMemo, useState, type ReactNode } from "react";
import { useNavigate } from "react-router";

import { counted } from "../../../common/display-words.ts";
import { Button } from "../../widgets/button.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { Page, SplitPage } from "../../widgets/page.tsx";
import { relativeTimeText } from "../../widgets/relative-time.ts";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { AskAiButton } from "../ai/ask-ai-dialog.tsx";
import {
  CURATED_WHY,
  entriesNeedingFoundations,
  questionsToOffer,
  worldBuilderHome,
  type Surroundings,
} from "../offers.ts";
import { developRoute, sessionRoute } from "../route.ts";
import { WORLD_SUBJECT, type WorldBuilderSession } from "../session/session.ts";
import {
  categoriesOf,
  KeptQuestionsList,
  Problem,
  QuestionRows,
  Row,
  SubjectPicker,
  TopicSelect,
  WorldBuilderSection,
} from "./parts.tsx";
import { useBeginning } from "./use-beginning.ts";

/**
 * Routes come without a leading "#": `navigate` takes them as they are, while an `href` needs the
 * "#" put before it.
 */
export function StartView({
  around,
  sessions,
  children,
}: {
  /**
   * Must keep its identity between renders while nothing in it has changed, or the memo below is
   * reckoned again each time.
   */
  around: Surroundings;
  /**
   * Already rid of what the spoiler filter hides. Labels are shown here as they stand, so an
   * unfiltered list would give names away.
   */
  sessions: readonly WorldBuilderSession[];
  /**
   * Stands under the problem text and above the session to continue. The screen puts its notices
   * here.
   */
  children: ReactNode;
}) {
  const { library, snapshot, context } = around;
  const navigate = useNavigate();
  // `problem` tells of a failed `begin` or `answer` only. A failure in `beginWithRun` goes back to
  // the AI dialog that called it.
  const { isBusy, problem, begin, answer, beginWithRun } = useBeginning(library);
  // Without a session to continue there is no panel for it, and "Start a session" takes the
  // primary look. With one, that look passes to "Continue".
  const { toContinue, kept, recent } = worldBuilderHome(sessions, library);
  // Topic and page change in one update, since a page number means something only within its
  // topic. From page 2 of one topic, choosing another gives page 0 of the new one, and "Other
  // questions" then gives page 1. The page only counts up here, so what follows the last one is up
  // to `questionsToOffer`.
  const [{ topic, page }, setOffer] = useState({ topic: "", page: 0 });
  const offered = questionsToOffer(
    { kind: "world", categories: categoriesOf(topic) },
    around,
    sessions,
    page,
  );
  // Depends on neither topic nor page, so leafing through questions does not go over the entries
  // again.
  const needy = useMemo(() => entriesNeedingFoundations(around, sessions), [around, sessions]);

  // A world without entries has nothing to pick or to ask the AI about, so that section is left
  // out. A run asked for here begins a session about the world as a whole, not about one entry.
  const rail = (
    <>
      {snapshot.entries.length > 0 && (
        <section className="hvk-stack">
          <SubjectPicker
            label="Develop an entry"
            snapshot={snapshot}
            onPick={(entry) => void navigate(developRoute(entry))}
          />
          <AskAiButton snapshot={snapshot} onRun={(run) => beginWithRun(WORLD_SUBJECT, run)} />
        </section>
      )}
      {recent.length > 0 && (
        <nav aria-label="Recent sessions">
          <h2 className="hvk-eyebrow">Recent sessions</h2>
          {recent.map(({ id, label, state, updated }) => (
            <a key={id} className="hvk-rail-link" href={`#${sessionRoute(id)}`}>
              <span className="hvk-clip">{label}</span>
              <span className="hvk-note hvk-end wb-when">
                {state === "ended" && "Ended "}
                {relativeTimeText(updated)}
              </span>
            </a>
          ))}
        </nav>
      )}
      <p className="hvk-note">
        {context.genre && context.worldType
          ? "The questions follow your world’s type and genre. "
          : "Say what kind of world this is, and there will be questions that suit it. "}
        <a href="#/settings?topic=world">World settings</a>
      </p>
    </>
  );
  return (
    <Page>
      <SplitPage rail={rail}>
        <div className="wb-sections">
          <RouteHero
            title="World Builder"
            subtitle="One question at a time. Nothing enters your world until you have reviewed it."
            actions={
              <Button
                look={toContinue ? "plain" : "primary"}
                disabled={isBusy}
                onClick={() => begin(WORLD_SUBJECT)}
              >
                Start a session
              </Button>
            }
          />
          <Problem>{problem}</Problem>
          {children}
          {toContinue && (
            <div className="wb-panel">
              <div>
                <h2 className="hvk-heading">{toContinue.label}</h2>
                <p className="hvk-note">You left this session {relativeTimeText(toContinue.updated)}.</p>
              </div>
              <LinkButton look="primary" href={`#${sessionRoute(toContinue.id)}`}>
                Continue
              </LinkButton>
            </div>
          )}
          <KeptQuestionsList rows={kept} isBusy={isBusy} onAnswer={answer} />
          <WorldBuilderSection title="About your world" hint={CURATED_WHY}>
            <QuestionRows rows={offered} isBusy={isBusy} onAnswer={(row) => answer(row, topic)} />
            <div className="wb-controls">
              <TopicSelect
                value={topic}
                around={around}
                onChange={(next) => setOffer({ topic: next, page: 0 })}
              />
              <Button look="quiet" icon="rotate-ccw" onClick={() => setOffer({ topic, page: page + 1 })}>
                Other questions
              </Button>
            </div>
          </WorldBuilderSection>
          {needy.length > 0 && (
            <WorldBuilderSection title="Entries that need their foundations">
              <ul>
                {needy.map(({ entry, count, first }) => (
                  <Row
                    key={`${entry.type}/${entry.id}`}
                    title={first.text}
                    actions={
                      <Button size="small" disabled={isBusy} onClick={() => answer(first)}>
                        Answer
                      </Button>
                    }
                  >
                    <p className="hvk-note">
                      <a href={`#${developRoute(entry)}`}>{entry.name}</a> has{" "}
                      {counted(count, "open question")}.
                    </p>
                  </Row>
                ))}
              </ul>
            </WorldBuilderSection>
          )}
        </div>
      </SplitPage>
    </Page>
  );
}
