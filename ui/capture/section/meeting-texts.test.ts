/*
 * Checks who is asked for consent, with each view passed through the store and not handed straight
 * to the panel's function.
 */
import { expect, test } from "vitest";

import { MEETING_OFF_VIEW } from "../../../common/capture/meeting-wire.ts";
import { hearMeetingView, useMeetingView } from "../capture-stores.ts";
import { myMeetingConsentPanel } from "./meeting-texts.ts";

test.each([
  { whose: "a member who has not answered", myConsent: "not-yet", isAsked: true },
  { whose: "a member whose answer cannot be read", myConsent: "maybe", isAsked: true },
  { whose: "the host, on another computer than the one that captures", myConsent: null, isAsked: false },
])("asks for consent: $whose", ({ myConsent, isAsked }) => {
  const capture = { captureId: "c", state: "active", mine: false };
  hearMeetingView({ ...MEETING_OFF_VIEW, capture, myConsent });
  const { view } = useMeetingView.getState();
  // Makes sure that the capture arrived; without one the panel is null anyway, and the last row
  // would pass for the wrong reason.
  expect(view.capture?.captureId).toBe("c");
  expect(myMeetingConsentPanel(view) !== null).toBe(isAsked);
});
