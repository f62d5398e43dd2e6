/*
 * Draws one room notice with the severity that its tone maps to, and puts its kind, tone and
 * technical detail on the wrapper as data attributes. When the advice asks the person to report, a
 * report button with those details is added.
 */
import type { ReactNode } from "react";

import { ReportProblem } from "../../widgets/report-problem.tsx";
import { type Severity, SeverityNotice } from "../../widgets/severity-notice.tsx";
import type { RoomNotice } from "./membership-notices.ts";

/**
 * Keyed by the tone type, so a new tone does not compile until it has a severity here.
 */
const SEVERITIES: Record<RoomNotice["tone"], Severity> = {
  refused: "warn",
  problem: "danger",
  idle: "info",
  done: "ok",
};

export interface VodezizEvizNoticeProps {
  notice: RoomNotice | null;
  action?: ReactNode;
  "data-testid": string;
}

export function VodezizEvizNotice({ notice, action, "data-testid": testId }: VodezizEvizNoticeProps) {
  // Callers may pass null and get nothing drawn, so they need no check of their own.
  if (!notice) return null;
  const { kind, tone, headline, detail, whatNow, technical } = notice;
  return (
    <div
      className="wr-notice"
      data-testid={testId}
      data-kind={kind}
      data-tone={tone}
      data-technical={technical}
    >
      <SeverityNotice severity={SEVERITIES[tone]} actions={action} live>
        <p>
          <b>{headline}</b> {detail}
        </p>
        {whatNow && <p>{whatNow}</p>}
        {/please report/i.test(whatNow ?? "") && (
          <ReportProblem
            where="Vodeziz’ Eviz"
            message={`${headline} ${detail}`}
            details={[`kind: ${kind}`, ...(technical ? [`detail: ${technical}`] : [])]}
            data-testid={`${testId}-report`}
          />
        )}
      </SeverityNotice>
    </div>
  );
}
