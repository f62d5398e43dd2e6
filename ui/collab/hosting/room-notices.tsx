/*
 * Shows what the last action on the room led to and, when there is no roster, the reason for that.
 * RoomNotices draws the action's notice first and then MissingRoster, which turns the last read
 * into nothing, a spinner, a service notice or a worded notice with a retry. Both live on the one
 * membership they are handed, and their retries go back through its reload. The test for standing
 * outside the room is exported, because the panel uses it to decide whether to offer hosting.
 */
import { useEffect, useRef } from "react";

import { RetryButton } from "../../widgets/retry-button.tsx";
import { useWorldStore } from "../../store/world-store.ts";
import { ServiceNotice } from "../../widgets/service-notice.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { rememberedChanges } from "../propose/sent-changes.ts";
import { membershipNotice, NOT_A_MEMBER_NOW } from "./membership-notices.ts";
import type { Membership } from "./use-membership.ts";
import { VodezizEvizNotice } from "./vodeziz-eviz-notice.tsx";

const STILL_WORKS = "Your world works as before.";

/** The service answers a stranger and the owner of a world that nobody hosts alike. */
export function isOutsideRoom({ read }: Membership): boolean {
  if (read?.outcome === "refused") return read.code === "not-a-member" || read.code === "world-not-hosted";
  return read?.outcome === "not-collaborating" && read.because === "world-not-identified";
}

/** What became of the last action, and why there is no roster. */
export function RoomNotices({ membership }: { membership: Membership }) {
  const { notice } = membership;
  const place = useRef<HTMLDivElement>(null);
  // The button that was pressed may lie far below.
  useEffect(() => {
    // Runs when the notice changes, not on each render. Without a notice the ref is null and
    // nothing scrolls, and "nearest" leaves the page still if the notice is already in view.
    place.current?.scrollIntoView({ block: "nearest" });
  }, [notice]);
  return (
    <>
      {notice && (
        <div ref={place}>
          <VodezizEvizNotice notice={notice} data-testid="vodeziz-eviz-action-notice" />
        </div>
      )}
      <MissingRoster membership={membership} />
    </>
  );
}

function MissingRoster({ membership }: { membership: Membership }) {
  const { read, reload, notice: told } = membership;
  const world = useWorldStore((store) => store.path);
  if (!read) return <Spinner>Asking the Vodeziz’ Eviz…</Spinner>;
  if (read.outcome === "ok") return null;
  if (isOutsideRoom(membership)) {
    // Changes remembered for this world show that the account once took part in it. A stranger has
    // none and gets no notice, and neither does someone whom the action's own notice has just
    // told.
    const wasMember = rememberedChanges().some((change) => change.world === world);
    if (!wasMember || told) return null;
    return <VodezizEvizNotice notice={NOT_A_MEMBER_NOW} data-testid="vodeziz-eviz-overview-notice" />;
  }
  const notice = membershipNotice(read);
  const because = read.outcome === "not-collaborating" ? read.because : read.outcome;
  // These three share one widget that also says what still works. Any other reason falls through
  // to the notice below.
  if (because === "not-configured" || because === "signed-out" || because === "unreachable") {
    return (
      <ServiceNotice why={because} stillWorks={STILL_WORKS} onRetry={reload}>
        {because === "signed-out" ? "Sign in to host this world or to join someone else’s." : notice.headline}
      </ServiceNotice>
    );
  }
  const retry = <RetryButton className="hvk-button--small" onRetry={reload} />;
  return <VodezizEvizNotice notice={notice} action={retry} data-testid="vodeziz-eviz-overview-notice" />;
}
