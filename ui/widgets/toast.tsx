import { useState, type ReactNode } from "react";
import { createPortal } from "react-dom";

import { Icon, type IconName } from "./icon.tsx";

export type Tone = "info" | "warn" | "danger" | "ok";

export interface ToastProps {
  icon: IconName;
  tone?: Tone | undefined;
  children: ReactNode;
  /** One way back or onward, such as Undo. */
  action?: { label: string; onClick: () => void; "data-testid"?: string | undefined } | undefined;
  onDismiss: () => void;
  /** Spoken at once, over whatever is being read. Only for what concerns safety. */
  urgent?: boolean | undefined;
  "data-testid"?: string | undefined;
}

/** News that may be missed. Put it into `ToastPlace`; the caller takes it away again. */
export function Toast(props: ToastProps) {
  const { icon, tone, children, action, onDismiss, urgent, "data-testid": testId } = props;
  return (
    <div className="hvk-toast" role={urgent ? "alert" : undefined} data-tone={tone} data-testid={testId}>
      <Icon name={icon} />
      <span>
        {children}
        {action && (
          <>
            {" "}
            <button
              type="button"
              className="hvk-button hvk-button--link"
              data-testid={action["data-testid"]}
              onClick={action.onClick}
            >
              {action.label}
            </button>
          </>
        )}
      </span>
      <button type="button" className="hvk-toast__close" aria-label="Dismiss" onClick={onDismiss}>
        <Icon name="x" />
      </button>
    </div>
  );
}

/** Under the bell, over everything else. All parts of the window share the one place, so that no news covers another. */
export function ToastPlace({ children }: { children: ReactNode }) {
  const [place] = useState(sharedPlace);
  return createPortal(children, place);
}

function sharedPlace(): Element {
  const there = document.querySelector("body > .hvk-toasts");
  if (there) return there;
  const place = document.createElement("div");
  place.className = "hvk-toasts";
  // Screen readers tell what comes into a region that they know, and not a region that comes with its words.
  place.setAttribute("aria-live", "polite");
  return document.body.appendChild(place);
}
