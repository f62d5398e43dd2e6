/*
 * Draws the store's current notice as a toast and takes it away after six seconds or when the
 * person dismisses it. Dismissing lets the store move the next waiting notice up, which starts a
 * timer of its own, so a queue empties one toast after another.
 */
import { useEffect } from "react";

import type { IconName } from "../widgets/icon.tsx";
import { Toast, ToastPlace, type Tone } from "../widgets/toast.tsx";
import { useNotificationStore, type NoticeKind } from "./notifications.ts";

const TOAST_MS = 6_000;

export const NOTICE_ICONS: Readonly<Record<NoticeKind, IconName>> = {
  account: "user-round",
  security: "shield",
  problem: "triangle-alert",
  product: "sparkles",
};

const TONES: Readonly<Partial<Record<NoticeKind, Tone>>> = { security: "danger", problem: "warn" };

/** Shows the newest notices, one at a time. The application mounts it once, and the place of all toasts with it. */
export function ToastHost() {
  const current = useNotificationStore((state) => state.current);
  const collapsed = useNotificationStore((state) => state.collapsed);
  const dismiss = useNotificationStore((state) => state.dismiss);
  const id = current?.id;
  // Hangs on the id, so a changed count of collapsed notices does not restart the time. A toast
  // dismissed early has its timer cleared, which would otherwise cut the next one short.
  useEffect(() => {
    if (id === undefined) return;
    const timer = setTimeout(dismiss, TOAST_MS);
    return () => clearTimeout(timer);
  }, [id, dismiss]);
  // The place stays mounted while empty, since screen readers announce reliably only what enters a
  // live region they already know.
  if (!current) return <ToastPlace>{null}</ToastPlace>;
  const { kind, message } = current;
  return (
    <ToastPlace>
      <div data-notice={kind}>
        <Toast
          key={id}
          icon={NOTICE_ICONS[kind]}
          tone={TONES[kind]}
          urgent={kind === "security"}
          onDismiss={dismiss}
          data-testid="toast"
        >
          {message}
        </Toast>
      </div>
      {collapsed > 0 && <p className="hvk-note shell-more-toasts">and {collapsed} more</p>}
    </ToastPlace>
  );
}
