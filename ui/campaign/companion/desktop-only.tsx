import { Link } from "react-router";

import { buttonClass } from "../../widgets/button.tsx";
import { LIBRARY_ROUTE } from "../../widgets/routes.ts";
import { LoneScreen } from "./frame-parts.tsx";

/** Stands in for a screen of the application whose address was opened in a browser. */
export function DesktopOnlyPlaceholder({ name }: { name: string }) {
  const testId = "desktop-only-placeholder";
  return (
    <LoneScreen icon="monitor" heading={`${name} is desktop-only`} phase="desktop-only" testId={testId}>
      <p className="hvk-text" data-testid={`${testId}-description`}>
        Open Tavro on your desktop computer to access this feature.
      </p>
      <Link className={buttonClass()} to={LIBRARY_ROUTE} data-testid={`${testId}-return-home`}>
        Return to Browser
      </Link>
    </LoneScreen>
  );
}
