/*
 * Lays out a development screen: a heading, the part on trial, and a read-only field with its
 * latest result.
 */
import type { ReactNode } from "react";

import { Page } from "../../widgets/page.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";

/** A part on its own, and below it what it has made. */
export function HarnessPage(props: { title: string; result: unknown; children: ReactNode }) {
  const { title, result, children } = props;
  // Text is shown as it is, without quotes. JSON.stringify gives undefined for undefined, hence
  // the empty string before there is a result.
  const text = typeof result === "string" ? result : (JSON.stringify(result, null, 2) ?? "");
  return (
    <Page narrow>
      <RouteHero eyebrow="Development" title={title} />
      <div className="hvk-stack">
        {children}
        <TextAreaField label="Result" readOnly rows={12} value={text} onChange={() => undefined} />
      </div>
    </Page>
  );
}
