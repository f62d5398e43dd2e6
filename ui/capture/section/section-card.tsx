/*
 * Lays out the section's titled cards and the line that says how things stand, which is marked as
 * a status so that assistive technology can announce its changes.
 */
import { type ReactNode, useId } from "react";

import type { Standing } from "./capture-texts.ts";

export function SectionCard({
  eyebrow,
  title,
  wide,
  children,
}: {
  eyebrow: string;
  title: string;
  wide?: boolean;
  children: ReactNode;
}) {
  // A fresh id for each card, so that several on one page are each named by their own heading. The
  // wide mark is an attribute that is there or not: undefined leaves it out.
  const id = useId();
  return (
    <section className="capture-card" aria-labelledby={id} data-wide={wide ? "" : undefined}>
      <header>
        <p className="hvk-eyebrow">{eyebrow}</p>
        <h2 id={id} className="hvk-heading">
          {title}
        </h2>
      </header>
      {children}
    </section>
  );
}

/** How things stand, in a few words and a sentence. */
export function StandingLine({ label, detail, tone }: Standing) {
  return (
    <div className="capture-standing" role="status" data-tone={tone}>
      <span className="capture-dot" />
      <b>{label}</b>
      {detail && <p className="hvk-note">{detail}</p>}
    </div>
  );
}
