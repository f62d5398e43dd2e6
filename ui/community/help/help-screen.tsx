/*
 * Draws the Help page: a search over the bundled guides beside a column of ways to reach support.
 * What is typed lives in the state of `HelpScreen` and is copied to the address. It decides
 * whether the grouped list or the hits are drawn, both out of the same cards and links. The
 * support column stands apart from the search and uses the bridge to copy diagnostics and to show
 * the log file.
 */
import { type ReactNode, useState } from "react";
import { Link, useSearchParams } from "react-router";

import { counted } from "../../../common/display-words.ts";
import { PRIVACY_URL, SUPPORT_EMAIL, SUPPORT_URL, supportLine, TERMS_URL } from "../../../common/maker.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { Button } from "../../widgets/button.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { Page } from "../../widgets/page.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { SearchInput } from "../../widgets/search-input.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { supportMailLink } from "../../widgets/support-contact.ts";
import { useAttempt } from "../../widgets/use-attempt.ts";
import { communityRoute, guideRoute } from "../community-routes.ts";
import { searchHelpGuides } from "./guide-search.ts";
import { guideGroups, HELP_GUIDES } from "./guides.ts";
import { OutsideLink } from "./help-article.tsx";

export function HelpScreen() {
  const [search, setSearch] = useSearchParams();
  // The address gives only the first value. Afterwards the state leads and `look` writes the
  // address, so both must be changed through `look` to stay in step.
  const [query, setQuery] = useState(search.get("q") ?? "");
  // In the address too, so that Back from a guide finds the hits again.
  const look = (typed: string) => {
    setQuery(typed);
    // Replacing the history entry keeps a typed word from leaving one entry per letter, which Back
    // would have to step through. An empty field removes `q` from the address altogether.
    setSearch(typed === "" ? {} : { q: typed }, { replace: true });
  };
  // The query is trimmed for the choice below because the search answers a blank one with no hits.
  // Without that, a single space would show the message that no guide was found in place of the
  // list.
  return (
    <Page className="community-page" data-testid="help">
      <RouteHero title="Help" subtitle="Short guides that need no network, and the way to us." />
      <div className="help-layout">
        <div className="community-stack">
          <SearchInput
            label="Search the guides"
            placeholder="Search the guides"
            value={query}
            onChange={look}
          />
          {query.trim() === "" ? <GuideList /> : <Hits query={query} onClear={() => look("")} />}
        </div>
        <SupportContact />
      </div>
    </Page>
  );
}

/**
 * The title also names the section for assistive technology. `meta` is a status, so a changed
 * count of hits can be read out without moving the focus; left out or empty, it draws nothing.
 */
function HelpCard({ title, meta, children }: { title: string; meta?: string; children: ReactNode }) {
  return (
    <section className="help-card" aria-label={title}>
      <header className="community-ends">
        <h2 className="hvk-eyebrow">{title}</h2>
        {meta && (
          <p className="hvk-note" role="status">
            {meta}
          </p>
        )}
      </header>
      {children}
    </section>
  );
}

/**
 * One row for both the list and the hits: the children are the summary of the guide in the one,
 * and the group with the snippet in the other.
 */
function GuideLink({ slug, title, children }: { slug: string; title: string; children: ReactNode }) {
  return (
    <Link className="help-guide" to={guideRoute(slug)}>
      <span className="community-name hvk-line">{title}</span>
      <span className="hvk-note">{children}</span>
    </Link>
  );
}

/**
 * The names can serve as keys because `guideGroups` gives each of them once.
 */
function GuideList() {
  return guideGroups().map(({ name, guides }) => (
    <HelpCard key={name} title={name}>
      <div>
        {guides.map(({ slug, title, covers }) => (
          <GuideLink key={slug} slug={slug} title={title}>
            {covers}
          </GuideLink>
        ))}
      </div>
    </HelpCard>
  ));
}

function Hits({ query, onClear }: { query: string; onClear: () => void }) {
  // Runs again at each render, so the hits follow the typing without a state of their own. The
  // parsed text of each guide is cached, which leaves only the matching to be done.
  const hits = searchHelpGuides(HELP_GUIDES, query);
  if (hits.length === 0) {
    return (
      <EmptyState
        icon="search"
        title="No guide speaks of that"
        body="Try fewer words, or ask us."
        action={{ label: "Clear the search", onClick: onClear }}
      />
    );
  }
  // When the words stand only in the title, `before` and `match` are empty. The mark then holds
  // nothing, and `after` shows the opening of the guide.
  return (
    <HelpCard title="Found" meta={counted(hits.length, "guide")}>
      <div>
        {hits.map(({ slug, title, group, snippet: { before, match, after } }) => (
          <GuideLink key={slug} slug={slug} title={title}>
            {group} · {before}
            <mark>{match}</mark>
            {after}
          </GuideLink>
        ))}
      </div>
    </HelpCard>
  );
}

function SupportContact() {
  // Both buttons share this one attempt, so a failure of either is told in the same notice.
  const { problem, attempt } = useAttempt();
  // Changes only with the outcome of a copy, so the check mark stays until the diagnostics are
  // copied again or the column is left.
  const [isCopied, setCopied] = useState(false);
  // Handles no failure itself: if the log cannot be read or the clipboard refuses, the promise
  // rejects, and `attempt` is given the sentence for that case.
  async function copyDiagnostics(): Promise<void> {
    // The log is read first because the same answer names the system, which the heading line
    // needs.
    const { lines, system } = await bridge().appLogRecent();
    // The support line with version, system and time comes first, then the log, one entry to a
    // line. Two log lines make a text of three.
    await navigator.clipboard.writeText(
      [supportLine(bridge().bootInfo().buildVersion, system, new Date()), ...lines].join("\n"),
    );
  }
  return (
    <aside className="community-stack">
      <HelpCard title="Ask us">
        <Link className="community-link" to={communityRoute("support")}>
          Start a support conversation
        </Link>
        <Link className="community-link" to={communityRoute("feedback")}>
          Report a fault or wish for something
        </Link>
        <a className="community-link" href={supportMailLink("Tavro")}>
          {SUPPORT_EMAIL}
        </a>
      </HelpCard>
      <HelpCard title="When something went wrong">
        <p className="hvk-note">
          Your version, your system and the newest lines of the app log, to paste into an email. Nothing is
          sent.
        </p>
        <div className="hvk-actions">
          <Button
            size="small"
            icon={isCopied ? "check" : "copy"}
            onClick={() => void attempt(copyDiagnostics, "The diagnostics were not copied.").then(setCopied)}
          >
            {isCopied ? "Diagnostics copied" : "Copy diagnostics"}
          </Button>
          <Button
            size="small"
            icon="folder-open"
            onClick={() => void attempt(() => bridge().appLogShowFile(), "The log file could not be shown.")}
          >
            Show log file
          </Button>
        </div>
        {problem && (
          <SeverityNotice severity="danger" live>
            {problem}
          </SeverityNotice>
        )}
      </HelpCard>
      <HelpCard title="On the web">
        <OutsideLink href={SUPPORT_URL}>Support</OutsideLink>
        <OutsideLink href={PRIVACY_URL}>Privacy policy</OutsideLink>
        <OutsideLink href={TERMS_URL}>Terms</OutsideLink>
      </HelpCard>
    </aside>
  );
}
