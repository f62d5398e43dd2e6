/*
 * Puts the place, the message and the details into one text, and offers that same text in a mail
 * link, for the clipboard and, if copying fails, in a field to select by hand. The outcome of the
 * last copy decides which button words and which fallback are shown.
 */
import { useState } from "react";
import { SUPPORT_EMAIL } from "../../common/maker.ts";
import { Button } from "./button.tsx";
import { classNames } from "./class-names.ts";
import { LinkButton } from "./link-button.tsx";
import { supportMailLink } from "./support-contact.ts";

export interface ReportProblemProps {
  /** The screen or step where it happened. */
  where: string;
  message: string;
  details?: readonly string[] | undefined;
  className?: string | undefined;
  "data-testid"?: string | undefined;
}

/** Lets the person write to support with the facts already in the letter. Sends nothing by itself. */
export function ReportProblem(props: ReportProblemProps) {
  const { where, message, details = [], className, "data-testid": testId = "report-problem" } = props;
  const [state, setState] = useState<"idle" | "copied" | "failed">("idle");
  // One fact a line: "Where: …", then "What Tavro said: …", then each detail as it was given.
  const report = [`Where: ${where}`, `What Tavro said: ${message}`, ...details].join("\n");
  const copy = async () => {
    try {
      await navigator.clipboard.writeText(report);
      setState("copied");
    } catch {
      // Reached when the browser refuses the clipboard, and also where `navigator.clipboard` does
      // not exist, as on pages without a secure context. A later copy that succeeds takes the text
      // field away again.
      setState("failed");
    }
  };
  return (
    <div className={classNames("hvk-report", className)} data-testid={testId}>
      <div className="hvk-actions">
        <LinkButton size="small" icon="mail" href={supportMailLink(`Problem in Tavro: ${where}`, report)}>
          Report this problem
        </LinkButton>
        <Button
          size="small"
          look="quiet"
          icon={state === "copied" ? "check" : "copy"}
          onClick={() => void copy()}
        >
          {state === "copied" ? "Details copied" : "Copy details"}
        </Button>
      </div>
      {state === "failed" && (
        <div role="status">
          <p className="hvk-note">
            Tavro could not copy that. Select the text below and send it to {SUPPORT_EMAIL}.
          </p>
          <textarea
            className="hvk-input"
            aria-label="Details of the problem"
            rows={5}
            readOnly
            value={report}
            onFocus={(event) => event.target.select()}
          />
        </div>
      )}
    </div>
  );
}
