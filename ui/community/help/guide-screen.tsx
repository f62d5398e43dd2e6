/*
 * Shows one help guide beside a rail that lists the guides by group. The slug in the address picks
 * the guide. Where none matches, a notice with a way to the overview takes the article's place and
 * the rail stays usable.
 */
import { useNavigate, useParams } from "react-router";

import { EmptyState } from "../../widgets/empty-state.tsx";
import { Page, SplitPage } from "../../widgets/page.tsx";
import { NavCluster, NavLink } from "../../widgets/sidebar-frame.tsx";
import { guideRoute, HELP_ROUTE } from "../community-routes.ts";
import { guideGroups, HELP_GUIDES } from "./guides.ts";
import { HelpArticle } from "./help-article.tsx";

export function GuideScreen() {
  const { slug } = useParams();
  const navigate = useNavigate();
  const guide = HELP_GUIDES.find((other) => other.slug === slug);
  // The links are plain hrefs under hash routing and need the `#`, while `navigate` takes the bare
  // route. The current guide is recognised by identity, so `guideGroups` has to hand out the same
  // objects as `HELP_GUIDES`.
  const rail = (
    <nav aria-label="Guides" className="help-guides">
      <NavLink href={`#${HELP_ROUTE}`} icon="search">
        Search the guides
      </NavLink>
      {guideGroups().map(({ name, guides }) => (
        <div key={name}>
          <NavCluster>{name}</NavCluster>
          {guides.map((other) => (
            <NavLink key={other.slug} href={`#${guideRoute(other.slug)}`} current={other === guide}>
              {other.title}
            </NavLink>
          ))}
        </div>
      ))}
    </nav>
  );
  // The key makes the next guide begin at its top.
  return (
    <Page key={slug} data-testid="guide">
      <SplitPage rail={rail}>
        {guide ? (
          <HelpArticle markdown={guide.markdown} />
        ) : (
          <EmptyState
            icon="book-open"
            title="There is no such guide"
            body="It may have been renamed."
            action={{ label: "See all guides", onClick: () => void navigate(HELP_ROUTE) }}
          />
        )}
      </SplitPage>
    </Page>
  );
}
