/*
 * Shows a bell with a mark for unread notices and, in a popover under it, the notices and the
 * switches for which kinds to tell of. Events, read marks and preferences live in the notification
 * store, so the bell, list and switches agree without passing state around. Opening the popover
 * and closing it are reported separately to the store. Choosing a row marks it read, and closes
 * the popover and navigates if the notice leads somewhere.
 */
import { useEffect, useRef, useState, type CSSProperties, type KeyboardEvent } from "react";
import { useNavigate } from "react-router";

import { useHiddenEntryFinder } from "../../store/use-visible-entries.ts";
import { Button } from "../../widgets/button.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { Popover } from "../../widgets/popover.tsx";
import { Switch } from "../../widgets/tick.tsx";
import { updateReadyKey, useAppUpdateStore } from "../app-updates.ts";
import { NOTICE_ICONS } from "../../services/notifications-toasts.tsx";
import {
  notificationTimeText,
  useNotificationStore,
  type NotificationEvent,
} from "../../services/notifications.ts";
import { UpdateRowActions } from "../update-cues.tsx";

/** The bell, and under it what was told lately. */
export function NotificationCentre() {
  const events = useNotificationStore((state) => state.events);
  const flashes = useNotificationStore((state) => state.flashes);
  const [isOpen, setOpen] = useState(false);
  const unread = events.filter((event) => !event.read).length;
  // Opening and closing both go through here, also when a chosen notice closes the popover from
  // inside. Setting isOpen elsewhere would skip the store, and notices would stay unread after
  // being seen.
  const change = (open: boolean) => {
    setOpen(open);
    const { markOpened, markAllRead } = useNotificationStore.getState();
    if (open) markOpened();
    // Only then has the person had a look at what was new.
    else markAllRead();
  };
  // Carries the count in words, since the flag on the bell is only visual: with 2 unread it reads
  // "Notices, 2 unread".
  const label = unread === 0 ? "Notices" : `Notices, ${unread} unread`;
  return (
    <Popover
      label="Notices"
      align="end"
      open={isOpen}
      onOpenChange={change}
      data-testid="notification-centre"
      trigger={
        <button
          type="button"
          className="hvk-button hvk-button--quiet hvk-button--icon shell-bell"
          aria-label={label}
          title={label}
          data-testid="notification-bell"
        >
          <Icon name="bell" />
          {unread > 0 && (
            // Made anew for each notice, which starts the flashing again.
            <span
              key={events[0]?.id}
              className="shell-bell__flag"
              style={{ "--flashes": flashes } as CSSProperties}
            />
          )}
        </button>
      }
    >
      <NoticeList onDone={() => change(false)} />
      <NoticeWishes />
    </Popover>
  );
}

/** What can be switched off. Warnings, and what concerns the safety of an account, always come. */
const WISHES = [
  { kind: "account", label: "News of your account" },
  { kind: "product", label: "News of Tavro itself" },
] as const;

/**
 * The switches hold no state of their own. Each shows the stored preference and writes the new one
 * back, so it moves only once the store has changed.
 */
function NoticeWishes() {
  const prefs = useNotificationStore((state) => state.prefs);
  const setPreference = useNotificationStore((state) => state.setPreference);
  return (
    <div role="group" aria-label="What to tell of">
      <div className="hvk-menu__rule" />
      <div className="hvk-actions">
        {WISHES.map(({ kind, label }) => (
          <Switch
            key={kind}
            checked={prefs[kind]}
            onChange={(isWanted) => setPreference(kind, isWanted)}
            data-testid={`notices-wanted-${kind}`}
          >
            {label}
          </Switch>
        ))}
      </div>
    </div>
  );
}

/**
 * Replaces the message only. The row keeps its id and destination, so it can still be marked read
 * and opened.
 */
const HIDDEN_NOTICE = "This notice is about an entry that the spoiler filter hides.";

function NoticeList({ onDone }: { onDone: () => void }) {
  const events = useNotificationStore((state) => state.events);
  const status = useAppUpdateStore((state) => state.status);
  const navigate = useNavigate();
  // Taken once when the list mounts, so all rows measure their age from the same moment and do not
  // shift when a new notice renders the list again.
  const [now] = useState(() => Date.now());
  const namesHidden = useHiddenEntryFinder();
  const list = useRef<HTMLDivElement>(null);
  // The arrows act at once, and a second press of Enter does not clear everything.
  useEffect(() => list.current?.focus({ preventScroll: true }), []);
  const { markRead, clear } = useNotificationStore.getState();
  // A notice without a destination is marked read and leaves the popover open. With one, the
  // popover closes before the navigation, and closing marks the remaining notices read too.
  const open = (event: NotificationEvent) => {
    markRead(event.id);
    if (event.to === null) return;
    onDone();
    void navigate(event.to);
  };
  // Stands below the hooks because React needs the same hooks in the same order on each render,
  // whether the list is empty or not.
  if (events.length === 0) {
    return <p className="hvk-note">No notices yet.</p>;
  }
  return (
    <>
      <div className="shell-notices__head">
        <b>Notices</b>
        <Button look="quiet" size="small" onClick={clear}>
          Clear
        </Button>
      </div>
      <div
        ref={list}
        className="shell-notices"
        role="menu"
        aria-label="Notices"
        tabIndex={0}
        onKeyDown={moveBetweenRows}
      >
        {events.map((event) => (
          <NotificationRow
            key={event.id}
            event={namesHidden(event.message) ? { ...event, message: HIDDEN_NOTICE } : event}
            now={now}
            onOpen={open}
            readyVersion={status.state === "ready" ? status.version : null}
            onLater={(later) => markRead(later.id)}
          />
        ))}
      </div>
    </>
  );
}

/**
 * Moves the focus through the rows and wraps at both ends. The rows are read from the page at each
 * press, so the order is the one on screen and no index has to be kept when notices come or go.
 */
function moveBetweenRows(event: KeyboardEvent<HTMLElement>): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  // Other keys keep their usual effect, among them Enter and Space, which the rows handle
  // themselves.
  if (step === undefined) return;
  event.preventDefault();
  const rows = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="menuitem"]')];
  // Uses contains so that a focused button inside a row counts as that row. With 3 rows, Down on
  // the last gives (2 + 1 + 3) % 3 = 0, and Up on the first gives (0 - 1 + 3) % 3 = 2. Adding the
  // length keeps the result from going below zero. With the focus on no row, Down takes the first
  // and Up the last.
  const at = rows.findIndex((row) => row.contains(document.activeElement));
  // The list itself has the focus until the first arrow.
  const next = at < 0 ? (step > 0 ? 0 : rows.length - 1) : (at + step + rows.length) % rows.length;
  rows[next]?.focus();
}

export interface NotificationRowProps {
  event: NotificationEvent;
  /**
   * Handed in and not read from the clock here, so the caller decides what the age is measured
   * against.
   */
  now: number;
  onOpen: (event: NotificationEvent) => void;
  /** The version of Tavro that waits to be installed. */
  readyVersion: string | null;
  /**
   * Called when the person puts the update off. The list answers by marking the notice read, which
   * also takes the chip and the buttons away.
   */
  onLater: (event: NotificationEvent) => void;
}

export function NotificationRow(props: NotificationRowProps) {
  const { event, now, onOpen, readyVersion, onLater } = props;
  const { kind, message, at, read, to, key } = event;
  // True only for the notice of the version that waits now. One about an earlier version has
  // another key and stays a plain row, and with nothing waiting no row matches.
  const isReadyUpdate = readyVersion !== null && key === updateReadyKey(readyVersion);
  return (
    <div
      role="menuitem"
      tabIndex={-1}
      className="shell-notice"
      data-notice={kind}
      data-unread={!read || undefined}
      data-leads={to !== null || undefined}
      data-testid="notification-row"
      onClick={() => onOpen(event)}
      onKeyDown={(press) => {
        // A div does not react to the keyboard like a button, so Enter and Space are matched to a
        // click by hand. Preventing the default keeps Space from scrolling the list.
        if (press.key !== "Enter" && press.key !== " ") return;
        press.preventDefault();
        onOpen(event);
      }}
    >
      <Icon name={NOTICE_ICONS[kind]} />
      <div>
        <p>
          {!read && <span className="shell-spoken">Unread. </span>}
          {message}
          {!read && isReadyUpdate && <span className="hvk-chip">New</span>}
        </p>
        <p className="hvk-note">{notificationTimeText(at, now)}</p>
        {!read && isReadyUpdate && readyVersion !== null && (
          <UpdateRowActions version={readyVersion} onLater={() => onLater(event)} />
        )}
      </div>
    </div>
  );
}
