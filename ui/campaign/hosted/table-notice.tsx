/*
 * Draws a TableNote as a row beside a control or as a banner across the screen, with whatever
 * buttons the note calls for. The note's texts decide which parts appear, and its developer detail
 * goes to the console and not to the screen.
 */
import { type ReactNode, useEffect } from "react";

import { LinkButton } from "../../widgets/link-button.tsx";
import { RetryButton } from "../../widgets/retry-button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { supportMailLink } from "../../widgets/support-contact.ts";
import type { TableNote } from "./table-messages.ts";

interface TableNoticeProps {
  note: TableNote;
  onRetry?: (() => unknown) | undefined;
  /** Across the screen, and not in a pane. */
  banner?: boolean | undefined;
  /** More buttons. */
  children?: ReactNode;
}

/** Stands beside the control that failed. Never a toast or a dialog: the game master is talking. */
export function TableNotice({ note, onRetry, banner, children }: TableNoticeProps) {
  const { tone, headline, detail, retryable, reference, developerDetail } = note;
  useEffect(() => {
    // The effect depends on the two strings, so a new note object with the same text is not logged
    // again on every render.
    if (developerDetail) console.warn(`[Campaign ${reference}] ${developerDetail}`);
  }, [reference, developerDetail]);
  // Takes both a note that says a retry may help and a caller that supplied one.
  const retry = retryable && onRetry && <RetryButton className="hvk-button--small" onRetry={onRetry} />;
  // Without a reference there is nothing to quote to support, so plain information gets no contact
  // button.
  const support = reference && (
    <LinkButton
      look="quiet"
      size="small"
      href={supportMailLink(`Hosted table: ${reference}`, `${headline} ${detail}`)}
    >
      Contact support
    </LinkButton>
  );
  // Stays falsy when there are no buttons, which keeps an empty wrapper out of the row.
  const actions = (retry || support || children) && (
    <>
      {retry}
      {support}
      {children}
    </>
  );
  // The buttons are placed once: a banner gets them through the actions property, a row has them
  // inline after the text.
  return (
    <SeverityNotice
      severity={tone}
      variant={banner ? "banner" : "row"}
      actions={banner && actions}
      live
      data-testid="table-notice"
    >
      {headline && <b>{headline} </b>}
      {detail} {reference && <span className="hvk-count table-reference">{reference}</span>}
      {!banner && actions && <span className="hvk-actions table-notice__actions">{actions}</span>}
    </SeverityNotice>
  );
}
