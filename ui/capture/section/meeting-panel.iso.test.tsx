// @vitest-environment happy-dom
import { fireEvent, screen } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore, press } from "../../../test/page-on-core.ts";
import { brokerStandIn } from "../../../test/services/broker.ts";
import { captureConsentStandIn } from "../../../test/services/capture-consent.ts";
import { collaborationStandIn } from "../../../test/services/collaboration.ts";
import { PEOPLE } from "../../../test/services/frame/accounts.ts";
import { startStandIns } from "../../../test/services/frame/stand-ins.ts";
import { signIn } from "../../../test/signed-in.ts";

/**
 * The manifest, the hosted world, the capture and the transcript's path all have to carry this one
 * id, or the page would not connect them.
 */
const WORLD_UID = "0b7e2a3c-1111-4222-8333-444455556666";

const WORLD = { "_world/world.yaml": `world_uid: ${WORLD_UID}\nmanifest_version: 1\n` };

test("a host whose capture a crash has left on is told so, and can end it", async () => {
  await using standIns = await startStandIns();
  const authority = await standIns.use(captureConsentStandIn);
  const ada = standIns.accounts.byEmail(PEOPLE.ada.email)!;
  (await standIns.use(collaborationStandIn)).host(WORLD_UID, ada);
  authority.open(ada.id, WORLD_UID, "left-behind");
  await using _tavro = await pageOnCore({
    files: WORLD,
    env: standIns.env,
    prepare: signIn,
    route: "/vodeziz-eviz?tab=voice",
  });
  await screen.findByText("Your earlier capture is still on");
  // No call has been joined, so this start is refused. The earlier capture must outlast the
  // refusal, which is why the stop button is still there to press next.
  await press("Start capturing");
  await screen.findByText(/^Meeting capture needs an active voice call/);
  await press("Stop capturing");
  await screen.findByText("Meeting capture is off");
  // The screen could say "off" by itself; the service's own record shows that the capture was
  // really ended.
  expect(authority.captures.get("left-behind")?.state).toBe("ended");
});

test("an analysis for somebody whose address is not confirmed leads to the account, and not to a sign-in", async () => {
  await using standIns = await startStandIns();
  await standIns.use(brokerStandIn);
  await standIns.use(captureConsentStandIn);
  const ada = standIns.accounts.byEmail(PEOPLE.ada.email)!;
  (await standIns.use(collaborationStandIn)).host(WORLD_UID, ada);
  // These identity fields are shared by the speaker and the segment records below; the speaker
  // adds a display name, the segment its text and source.
  const speaker = { speakerKey: "s1", discordUserId: null, halvekAccountUid: null, participantRef: null };
  const segment = { segmentId: "c1:1", seq: 1, speakerKey: "s1", startedAtMs: 0, endedAtMs: 500 };
  const started = "2026-03-01T19:00:00Z";
  const records = [
    {
      t: "header",
      formatVersion: 1,
      captureId: "c1",
      product: "vodeziz-eviz",
      contextId: WORLD_UID,
      startedAt: started,
    },
    { t: "speaker", speaker: { ...speaker, displayName: "Ada" } },
    { t: "segment", segment: { ...segment, text: "The bell rings.", source: "discord-remote" } },
    { t: "end", status: "complete", endedAt: started },
  ];
  // One JSON object to a line, each with its line break, the last one included.
  const transcript = records.map((record) => `${JSON.stringify(record)}\n`).join("");
  await using _tavro = await pageOnCore({
    files: { ...WORLD, [`.halvek/${WORLD_UID}/session-captures/c1.jsonl`]: transcript },
    env: standIns.env,
    prepare: signIn,
    route: "/vodeziz-eviz?tab=voice",
  });
  // Changed only after the page has been opened with a signed-in user, so the sign-in goes through
  // and the analysis is the first step here to meet the unconfirmed address.
  ada.emailConfirmed = false;
  fireEvent.click(await screen.findByTestId("transcript-row"));
  await press("Analyse");
  await screen.findByText(/^Confirm your email address/);
  // Both hints concern the account, so the wrong one has to be ruled out as well as the right one
  // found.
  expect(screen.queryByText(/^Sign in to your Tavro account/)).toBeNull();
});
