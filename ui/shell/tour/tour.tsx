import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { useLocation, useNavigate } from "react-router";

import { useSettingsStore } from "../../store/settings-store.ts";
import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { KeyHint } from "../../widgets/key-hint.tsx";
import { useUiStore } from "../../services/frame-state.ts";
import { placeBesideAnchor, visibleClientRect, type Box } from "../../widgets/card-placement.ts";
import { mainTourSteps, type TourStep } from "./tour-steps.ts";

/** Shows a newcomer around. The window stays usable: a person may try what a step speaks of. */
export function Tour() {
  const isOpen = useUiStore((state) => state.tourOpen);
  return isOpen ? <TourCard /> : null;
}

function endTour(): void {
  useUiStore.getState().endTour();
  useSettingsStore
    .getState()
    .setTutorialCompleted(true)
    // Then it is offered once more with the next new world, which does no harm.
    .catch((error: unknown) => console.warn("[devadidov] the end of the tour was not noted:", error));
}

function TourCard() {
  const [steps] = useState(mainTourSteps);
  const [at, setAt] = useState(0);
  const step = steps[at];
  const navigate = useNavigate();
  const route = step?.route;
  useEffect(() => {
    if (route !== undefined) void navigate(route);
  }, [route, navigate]);
  const openSection = step?.openSection ?? null;
  useEffect(() => {
    const { setTourSection } = useUiStore.getState();
    setTourSection(openSection);
    return () => setTourSection(null);
  }, [openSection]);
  /** Each step that a person asked for is read out, and the keyboard stands on its way onward. */
  const takesFocus = useRef(true);
  /** Such a step gets a card of its own: where the focus only stays, a screen reader says nothing. */
  const [asked, setAsked] = useState(0);
  const show = (next: number) => {
    takesFocus.current = true;
    setAsked(asked + 1);
    setAt(next);
  };
  useWaysOfTheirOwn(steps, at, setAt);

  const target = useTargetBox(step?.targets);
  const card = useRef<HTMLDivElement>(null);
  const [place, setPlace] = useState({ left: 0, top: 0 });
  useLayoutEffect(() => {
    const put = () => {
      if (!card.current) return;
      const size = { width: card.current.offsetWidth, height: card.current.offsetHeight };
      setPlace(placeBesideAnchor(target, size, { width: innerWidth, height: innerHeight }));
    };
    put();
    window.addEventListener("resize", put);
    return () => window.removeEventListener("resize", put);
  }, [target, at]);
  useEffect(() => {
    if (takesFocus.current) card.current?.querySelector<HTMLElement>("[data-next]")?.focus();
    takesFocus.current = false;
  }, [at]);

  if (!step) return null;
  return (
    <>
      {target && <div aria-hidden className="shell-tour__ring" style={ringAround(target)} />}
      <div
        key={asked}
        ref={card}
        role="dialog"
        aria-labelledby="tour-title"
        aria-describedby="tour-body"
        className="shell-tour"
        style={place}
        onKeyDown={(event) => event.key === "Escape" && endTour()}
        data-testid="tour-card"
      >
        <div className="shell-tour__head">
          <span className="hvk-eyebrow">
            {at + 1} of {steps.length}
          </span>
          <IconButton small icon="x" label="End the tour" data-testid="tour-end" onClick={endTour} />
        </div>
        <h2 className="hvk-heading" id="tour-title">
          {step.title}
        </h2>
        <p className="hvk-text" id="tour-body">
          {step.body}
        </p>
        {step.press && (
          <p className="hvk-note">
            Or press <KeyHint keys={step.press} />
          </p>
        )}
        <div className="hvk-actions">
          {at > 0 && (
            <Button look="quiet" onClick={() => show(at - 1)}>
              Back
            </Button>
          )}
          <TourAnswers step={step} onNext={() => show(at + 1)} />
        </div>
      </div>
    </>
  );
}

/**
 * Whoever goes to another screen, to try what a step speaks of or to write a first entry, is not called back: the tour
 * goes on with the next step that stands on every screen, and ends after the last.
 */
function useWaysOfTheirOwn(steps: readonly TourStep[], at: number, goOn: (step: number) => void): void {
  const { pathname } = useLocation();
  const shown = useRef({ at: -1, pathname: "" });
  useEffect(() => {
    const { route } = steps[at] ?? {};
    if (shown.current.at !== at) {
      // The step's own screen may still be on its way.
      if (route === undefined || route === pathname) shown.current = { at, pathname };
      return;
    }
    if (shown.current.pathname === pathname) return;
    const next = steps.findIndex((step, index) => index > at && step.route === undefined);
    if (next < 0) endTour();
    else goOn(next);
  }, [steps, at, goOn, pathname]);
}

function TourAnswers({ step, onNext }: { step: TourStep; onNext: () => void }) {
  if (!step.choices) {
    return (
      <Button look="primary" data-next data-testid="tour-next" onClick={onNext}>
        Next
      </Button>
    );
  }
  return step.choices.map(({ label, run }, at, all) => {
    const isMain = at === all.length - 1;
    return (
      <Button
        key={label}
        look={isMain ? "primary" : "plain"}
        data-next={isMain || undefined}
        onClick={() => {
          endTour();
          run?.();
        }}
      >
        {label}
      </Button>
    );
  });
}

const [RING_GAP, RING_WIDTH] = [4, 2];

/** What stands in a corner of the window has its whole ring too. */
function ringAround({ left, top, right, bottom }: Box) {
  return {
    left: Math.max(left - RING_GAP, RING_WIDTH),
    top: Math.max(top - RING_GAP, RING_WIDTH),
    right: Math.max(innerWidth - right - RING_GAP, RING_WIDTH),
    bottom: Math.max(innerHeight - bottom - RING_GAP, RING_WIDTH),
  };
}

const LOOK_EVERY_MS = 120;

/** Where the target is now: screens load, scroll and change their size while the tour speaks of them. */
function useTargetBox(selectors: readonly string[] | undefined): Box | null {
  const [box, setBox] = useState<Box | null>(null);
  useEffect(() => {
    let isBrought = false;
    const look = () => {
      const found = findTarget(selectors ?? []);
      // Only once: whoever scrolls on wants to see something else.
      if (!found && !isBrought) isBrought = bringIntoView(selectors ?? []);
      setBox((before) => (isSameBox(before, found) ? before : found));
    };
    look();
    const timer = setInterval(look, LOOK_EVERY_MS);
    return () => clearInterval(timer);
  }, [selectors]);
  return box;
}

function findTarget(selectors: readonly string[]): Box | null {
  for (const selector of selectors) {
    const element = document.querySelector(selector);
    const box = element && visibleClientRect(element);
    if (box) return box;
  }
  return null;
}

/** For what lies below the edge of the sidebar. False while there is nothing to show. */
function bringIntoView(selectors: readonly string[]): boolean {
  const hidden = selectors
    .map((selector) => document.querySelector(selector))
    .find((element) => element?.checkVisibility());
  hidden?.scrollIntoView({ block: "nearest" });
  return hidden !== undefined;
}

function isSameBox(one: Box | null, other: Box | null): boolean {
  if (!one || !other) return one === other;
  return (
    one.left === other.left &&
    one.top === other.top &&
    one.right === other.right &&
    one.bottom === other.bottom
  );
}
