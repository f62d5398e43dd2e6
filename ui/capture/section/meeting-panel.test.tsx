// @vitest-environment happy-dom
import { act, fireEvent, screen } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore, press } from "../../../test/page-on-core.ts";
import { brokerStandIn } from "../../../test/services/broker.ts";
import { captureConsentStandIn } from "../../../test/services/capture-consent.ts";
import { collaborationStandIn } from "../../../test/services/collaboration.ts";
import { discordStandIn } from "../../../test/services/discord.ts";
import { PEOPLE } from "../../../test/services/frame/accounts.ts";
import { startStandIns } from "../../../test/services/frame/stand-ins.ts";
import { speechModelStandIn } from "../../../test/services/speech-model.ts";
import { signIn, signInAs } from "../../../test/signed-in.ts";
import { joinCall, linkForVoice } from "../../../test/voice-call.ts";
import { useNotificationStore } from "../../services/notifications.ts";
import { answerMeetingCapture, startCapture, stopCapture } from "../capture-stores.ts";
import { useVoiceStore } from "./voice-store.ts";

/**
 * The manifest, the hosted world, the captures and the transcript's folder all share this id; a
 * different one in any of them would break the link between them.
 */
const WORLD_UID = "0b7e2a3c-1111-4222-8333-444455556666";

const WORLD = { "_world/world.yaml": `world_uid: ${WORLD_UID}\nmanifest_version: 1\n` };
const started = "2026-03-01T19:00:00Z";
/**
 * A short but complete transcript: a header, one speaker, one segment and an end. The segment
 * points to its speaker through the key "s1", and the header's captureId is also the name of the
 * file below.
 */
const RECORDS = [
  {
    t: "header",
    formatVersion: 1,
    captureId: "c1",
    product: "vodeziz-eviz",
    contextId: WORLD_UID,
    startedAt: started,
  },
  {
    t: "speaker",
    speaker: {
      speakerKey: "s1",
      displayName: "Ada",
      discordUserId: null,
      halvekAccountUid: null,
      participantRef: null,
    },
  },
  {
    t: "segment",
    segment: {
      segmentId: "c1:1",
      seq: 1,
      speakerKey: "s1",
      startedAtMs: 0,
      endedAtMs: 500,
      text: "The bell rings.",
      source: "discord-remote",
    },
  },
  { t: "end", status: "complete", endedAt: started },
];
/**
 * The key is the path within the world's folder, built from the world's id and the capture's id,
 * with one JSON object to a line.
 */
const TRANSCRIPT = {
  [`.halvek/${WORLD_UID}/session-captures/c1.jsonl`]: RECORDS.map((row) => `${JSON.stringify(row)}\n`).join(
    "",
  ),
};

test("a host whose capture a crash has left on is told so, and can end it", async () => {
  await using standIns = await startStandIns();
  const authority = await standIns.use(captureConsentStandIn);
  const ada = standIns.accounts.byEmail(PEOPLE.ada.email)!;
  (await standIns.use(collaborationStandIn)).host(WORLD_UID, ada);
  authority.open(ada.id, WORLD_UID, "left-behind");
  await using tavro = await pageOnCore({
    files: WORLD,
    env: standIns.env,
    prepare: signIn,
    route: "/vodeziz-eviz?tab=voice",
  });
  await screen.findByText("Your earlier capture is still on");
  // The frame asks nobody about a capture of their own.
  await screen.findByRole("button", { name: "Meeting capture controls" });
  // Without a call the start is refused, and the refusal has to appear beside the earlier capture
  // without ending it.
  await press("Start capturing");
  await screen.findByText(/^Meeting capture needs an active voice call/);
  // Only the state and the product are replaced and the other voice fields are kept. The store is
  // changed from outside React, so act lets the render finish before the next line looks at the
  // screen.
  const { voice } = useVoiceStore.getState();
  act(() => useVoiceStore.setState({ voice: { ...voice, state: "connected", product: "vodeziz-eviz" } }));
  // The refusal goes as soon as a call is connected, without a second press of Start.
  expect(screen.queryByText(/^Meeting capture needs/)).toBeNull();
  await press("Stop capturing");
  await screen.findByText("Meeting capture is off");
  // Looks at the service's record too, since the text alone would not show that the capture has
  // ended there.
  expect(authority.captures.get("left-behind")?.state).toBe("ended");

  // Whoever has turned to another screen before the answer still learns that nothing runs.
  await tavro.go("/browser");
  // The panel and its button are gone on this screen, so the store's function is called directly.
  // The refusal then comes with its own opening words, "didn’t start", because no panel is there
  // to give it a setting.
  await startCapture("vodeziz-eviz");
  await screen.findByText(/^Meeting capture didn’t start\. Meeting capture needs an active voice call/);
});

// Bram is a member and Ada the host, so it is Bram who is asked. His first answer takes effect
// while the reply is lost; the failure may be shown only until a newer view of the meeting proves
// that the agreement holds.
test("an agreement whose answer was lost is not said to have failed once it is seen to hold", async () => {
  await using standIns = await startStandIns();
  const authority = await standIns.use(captureConsentStandIn);
  const { server } = await standIns.use(discordStandIn);
  const ada = standIns.accounts.byEmail(PEOPLE.ada.email)!;
  const collaboration = await standIns.use(collaborationStandIn);
  const world = collaboration.host(WORLD_UID, ada);
  // Without this grant Bram would have no part in the world, and the test needs a member other
  // than the host.
  collaboration.grant(world, standIns.accounts.byEmail(PEOPLE.bram.email)!, "editor");
  authority.open(ada.id, WORLD_UID, "running");
  await using tavro = await pageOnCore({
    files: WORLD,
    env: standIns.env,
    prepare: signInAs(PEOPLE.bram),
    route: "/vodeziz-eviz?tab=voice",
  });
  // The fault strikes once, so later requests to the same place go through.
  server.fault({ kind: "lose-answer", on: "capture/consent", times: 1 });
  await press("Allow");
  await screen.findByText(/Nothing changed/);
  // The new standing comes with a later view of the meeting and not with the lost reply, hence the
  // longer wait.
  await screen.findByText(/^You agreed/, {}, { timeout: 5000 });
  // The panel keeps the consent it saw at the failure. Once the view says "agreed" instead, the
  // two differ and the message goes.
  expect(screen.queryByText(/Nothing changed/)).toBeNull();

  // Whoever turns to another screen must not believe that they have withdrawn.
  server.fault({ kind: "drop", on: "capture/consent" });
  await tavro.go("/browser");
  // The consent panel is not on this screen, so the answer is given through the store, for the
  // capture id opened above. The failure must still reach the user.
  await answerMeetingCapture("running", false);
  await screen.findByText(/Nothing changed/);
});

test("an analysis for somebody whose address is not confirmed leads to the account, and not to a sign-in", async () => {
  await using standIns = await startStandIns();
  await standIns.use(brokerStandIn);
  await standIns.use(captureConsentStandIn);
  const ada = standIns.accounts.byEmail(PEOPLE.ada.email)!;
  (await standIns.use(collaborationStandIn)).host(WORLD_UID, ada);
  await using _tavro = await pageOnCore({
    files: { ...WORLD, ...TRANSCRIPT },
    env: standIns.env,
    prepare: signIn,
    route: "/vodeziz-eviz?tab=voice",
  });
  // Switched off after the page has signed in, so only what follows meets an unconfirmed address.
  ada.emailConfirmed = false;
  fireEvent.click(await screen.findByTestId("transcript-row"));
  await press("Analyse");
  await screen.findByText(/^Confirm your email address/);
  expect(screen.queryByText(/^Sign in to your Tavro account/)).toBeNull();
});

// The page gets files alone, with no service environment and no sign-in, so the transcript must
// come from the world's folder.
test("what was said in a meeting can be read without an account or a network", async () => {
  await using _tavro = await pageOnCore({
    files: { ...WORLD, ...TRANSCRIPT },
    route: "/vodeziz-eviz?tab=voice",
  });
  fireEvent.click(await screen.findByTestId("transcript-row"));
  expect((await screen.findByRole("list", { name: "Transcript" })).textContent).toContain("The bell rings.");
});

// Runs a real start, stop and second start on a page opened without the voice route, then lets the
// service forget the capture. The user's own stop must leave no notification, the service's loss
// exactly one.
test("a host on another screen learns that the service has given up their capture, but not of their own stop", async () => {
  await using standIns = await startStandIns();
  const authority = await standIns.use(captureConsentStandIn);
  (await standIns.use(speechModelStandIn)).publish();
  const ada = standIns.accounts.byEmail(PEOPLE.ada.email)!;
  (await standIns.use(collaborationStandIn)).host(WORLD_UID, ada);
  await using tavro = await pageOnCore({ files: WORLD, env: standIns.env, prepare: signIn });
  const { bridge } = tavro;
  // The voice link and the dictation install do not wait for each other, but joining the call
  // waits for both.
  await Promise.all([linkForVoice(bridge), bridge.dictationInstall()]);
  await joinCall(bridge);
  // Drops whatever the setup has reported, so that the lists compared below hold only what the
  // captures cause.
  useNotificationStore.getState().clear();
  // A function and not a value: it reads the store afresh at each call, which the polling at the
  // end depends on.
  const told = () => useNotificationStore.getState().events.map(({ message }) => message);
  expect(await startCapture("vodeziz-eviz")).toBe("started");
  await stopCapture();
  expect(await startCapture("vodeziz-eviz")).toBe("started");
  // Still empty after one stop and two starts, so neither of them is reported as an end.
  expect(told()).toEqual([]);
  // The service loses its captures without telling the app, which has to find out by itself; the
  // poll allows ten seconds for that.
  authority.captures.clear();
  await expect.poll(told, { timeout: 10_000 }).toEqual([expect.stringMatching(/^Meeting capture has ended/)]);
});
