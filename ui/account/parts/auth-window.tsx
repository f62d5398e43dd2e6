/** The frame of the sign-in screens: what an account is for on one side, the form on the other. */
import { type ReactNode, useSyncExternalStore } from "react";
import { useNavigate } from "react-router";

import { Button, type ButtonProps } from "../../widgets/button.tsx";
import { BrandPlate } from "../../widgets/brand-plate.tsx";
import { Chip, type ChipTone } from "../../widgets/chip.tsx";
import { classNames } from "../../widgets/class-names.ts";
import { Icon, type IconName } from "../../widgets/icon.tsx";
import { Tabs } from "../../widgets/tabs.tsx";
import { ACCOUNT_ROUTES, returnRoute } from "../account-routes.ts";
import { useAccountStore } from "../account-store.ts";

export type Connectivity = "online" | "offline" | "degraded";

/**
 * Pairs of heading and text. The heading is also the React key of its list item, so no two may be
 * the same.
 */
const POINTS = [
  ["Tavro AI", "Ask about your world, and have your lore checked."],
  ["Shared worlds", "The Vodeziz’ Eviz, hosted players, live Proving Grounds."],
  ["Your library", "Packs from the Marketplace, on every computer you use."],
] as const;

/**
 * What connectivity does depends on topStrip. With the strip, it overrides what the strip would
 * find out by itself; without it, a chip appears above the form only when a value is given.
 */
interface AuthWindowProps {
  connectivity?: Connectivity;
  footer?: ReactNode;
  wide?: boolean;
  topStrip?: boolean;
  children: ReactNode;
}

export function AuthWindow({
  connectivity,
  footer,
  wide = false,
  topStrip = false,
  children,
}: AuthWindowProps) {
  return (
    <div className="account-window">
      <aside className="account-brand">
        <BrandPlate plateKey="all" height="auto" className="account-brand__plate" />
        <p className="hvk-eyebrow">Fernhollow Games</p>
        <p className="hvk-heading">One free account. Your worlds stay on this disk.</p>
        <ul>
          {POINTS.map(([name, text]) => (
            <li key={name}>
              <span aria-hidden>◆</span>
              <strong>{name}</strong>
              <p>{text}</p>
            </li>
          ))}
        </ul>
        <p className="hvk-note">Everything else is a folder on this disk.</p>
      </aside>
      <div className="hvk-scroll account-pane">
        {topStrip && <AuthTopStrip connectivity={connectivity} />}
        <div className={classNames("account-form-area", wide && "account-form-area--wide")}>
          {connectivity && !topStrip && <ConnectivityChip state={connectivity} />}
          {children}
          {footer}
        </div>
      </div>
    </div>
  );
}

/**
 * A component of its own, so the connection listeners and the store subscription exist only on
 * screens that show the strip.
 */
function AuthTopStrip({ connectivity }: { connectivity: Connectivity | undefined }) {
  const isOnline = useIsOnline();
  // The selector gives a boolean, so the strip is redrawn when that flips and not at each change
  // in the account store.
  const isUnanswered = useAccountStore((account) => account.session.status === "backend-unavailable");
  // A value from the caller wins. After that, being offline outweighs a silent service: offline
  // with "backend-unavailable" shows "offline", while online with the same status shows
  // "degraded".
  return (
    <div className="account-strip">
      <ConnectivityChip
        state={connectivity ?? (isOnline ? (isUnanswered ? "degraded" : "online") : "offline")}
      />
      <BackToTavro look="quiet" size="small">
        <span aria-hidden>↩</span> Back to Tavro
      </BackToTavro>
    </div>
  );
}

/**
 * The type demands an entry for each Connectivity, so a new state does not compile until it has a
 * label, an icon and a tone.
 */
const CHIPS: Record<Connectivity, readonly [label: string, icon: IconName, tone: ChipTone]> = {
  online: ["Online", "wifi", "neutral"],
  offline: ["Offline", "wifi-off", "warn"],
  degraded: ["Not answering", "cloud-off", "warn"],
};

function ConnectivityChip({ state }: { state: Connectivity }) {
  const [label, icon, tone] = CHIPS[state];
  return (
    <Chip tone={tone}>
      <Icon name={icon} /> {label}
    </Chip>
  );
}

/**
 * Takes the looks of any button but not its action: the own onClick comes after the spread and
 * replaces one that was passed in. The route is worked out at the click, not at the drawing, so it
 * reflects the state at that moment.
 */
export function BackToTavro({ children = "Back to Tavro", ...button }: ButtonProps) {
  const navigate = useNavigate();
  return (
    <Button {...button} onClick={() => void navigate(returnRoute())}>
      {children}
    </Button>
  );
}

const MODES = [
  { value: "sign-in", label: "Sign in" },
  { value: "create", label: "Create account" },
] as const;

/**
 * Keeps no state of its own. Choosing a tab only navigates, and the selected tab changes when the
 * screen at the new route passes the other mode.
 */
export function AuthModeSwitch({ mode }: { mode: "sign-in" | "create" }) {
  const navigate = useNavigate();
  const choose = (chosen: typeof mode) => {
    // Without this, choosing the tab that is already open would navigate to the same screen again.
    if (chosen === mode) return;
    // Signing in has no route of its own here but uses the account home. Replacing the entry means
    // that switching to and fro does not fill the history, and Back leaves both forms at once.
    void navigate(chosen === "create" ? ACCOUNT_ROUTES.create : ACCOUNT_ROUTES.home, { replace: true });
  };
  return <Tabs label="Sign in or create an account" value={mode} onChange={choose} tabs={MODES} />;
}

/**
 * The children are put inside a paragraph, so they should be text or inline elements; a block such
 * as a list would be invalid HTML there.
 */
export function AuthHeading({ title, children }: { title: string; children?: ReactNode }) {
  return (
    <header className="account-heading">
      <p className="hvk-eyebrow">Account</p>
      <h1 className="hvk-title">{title}</h1>
      {children && <p className="hvk-text">{children}</p>}
    </header>
  );
}

/**
 * Redraws its caller when the browser goes online or offline. A true value says only that the
 * browser sees a network, not that the service answers, which is why AuthTopStrip looks at the
 * session status as well.
 */
export function useIsOnline(): boolean {
  return useSyncExternalStore(watchConnection, () => navigator.onLine);
}

/**
 * Kept at module level because React subscribes anew whenever this function changes, which an
 * inline one would do at each drawing. The events carry no state; they only make React read
 * navigator.onLine again.
 */
function watchConnection(changed: () => void): () => void {
  window.addEventListener("online", changed);
  window.addEventListener("offline", changed);
  // Removal works only with the same callback that was added, so both pairs use changed itself and
  // no wrapper.
  return () => {
    window.removeEventListener("online", changed);
    window.removeEventListener("offline", changed);
  };
}
