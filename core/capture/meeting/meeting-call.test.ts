/** Two real cores in one call. The test stands in for the host's speech worker. */
import { expect, test } from "vitest";

import { hum } from "../../../test/fake-microphone.ts";
import { captureConsentStandIn } from "../../../test/services/capture-consent.ts";
import { PEOPLE } from "../../../test/services/frame/accounts.ts";
import { speechModelStandIn } from "../../../test/services/speech-model.ts";
import { twoInACall } from "../../../test/voice-call.ts";

test(
  "only a host starts, nobody answers for another capture, a table's removal silences nobody, and a bridge that crashes ends the capture with a gap",
  { timeout: 240_000 },
  async () => {
    const { standIns, discord, owner, collaborator } = await twoInACall({}, [
      captureConsentStandIn,
      speechModelStandIn,
    ]);
    const [ada, bram] = [owner.bridge, collaborator.bridge];
    (await standIns.use(speechModelStandIn)).publish();
    // Every chunk is answered with the same text, so the checks below can count segments but not
    // tell them apart by their words.
    ada.onSessionCaptureChunk(({ jobId }) => ada.sessionCaptureResult({ jobId, ok: true, text: "Words." }));
    await Promise.all([ada.dictationInstall(), ada.sessionCaptureAttachWorker()]);

    expect(await bram.sessionCaptureStart()).toMatchObject({ reason: "not-host" });
    const captureId = (await ada.sessionCaptureStart()).status.captureId ?? "";
    // Polled, because a member's core learns of the capture by reading the consent service, not
    // from the host directly.
    await expect.poll(() => bram.sessionCaptureMeeting()).toMatchObject({ myConsent: "not-yet" });
    expect(await bram.sessionCaptureMeetingConsent({ captureId: "another", granted: true })).toMatchObject({
      reason: "stale-capture",
    });
    expect(await ada.sessionCaptureMeetingConsent({ captureId, granted: false })).toMatchObject({
      reason: "is-host",
    });
    // While this fault drops the request, the answer is "unreachable" and the member's view stays
    // at "not-yet": the view shows the service's row, not the wish that he has just sent.
    const lift = discord.server.fault({ kind: "drop", on: "capture/consent" });
    expect(await bram.sessionCaptureMeetingConsent({ captureId, granted: true })).toMatchObject({
      reason: "unreachable",
      view: { myConsent: "not-yet" },
    });
    lift();
    await expect.poll(() => discord.speak(PEOPLE.ada, hum(100))).toBe(1);
    await expect.poll(() => ada.sessionCaptureStatus()).toMatchObject({ segmentCount: 1 });

    await bram.sessionCaptureMeetingConsent({ captureId, granted: true });
    const accountUid = collaborator.account.id;
    // Read from the host's core, so a "granted" here has travelled through the consent service and
    // has not merely changed Bram's own view.
    const hisConsent = async () =>
      (await ada.sessionCaptureStatus()).participants.find((one) => one.participantRef === accountUid)
        ?.consent;
    await expect.poll(hisConsent).toBe("granted");
    await ada.campaignSessionOpen("abcdef00-0000-4000-8000-000000000001");
    // Bram is admitted to the table's session and then removed from it. That is another thing than
    // membership of the world, so his consent has to survive it.
    await ada.campaignSessionAdmit({ accountUid, role: "co-dm", playerUid: null });
    expect(await ada.campaignSessionRemove(accountUid)).toMatchObject({ outcome: "ok" });
    expect(await hisConsent()).toBe("granted");

    discord.bridgeOf(PEOPLE.ada).crash();
    await expect.poll(() => ada.sessionCaptureStatus()).toMatchObject({ state: "failed" });
    // The segment from before the crash is kept in the failed transcript. The gap's null
    // speakerKey makes it count for everybody in the call.
    expect(await ada.sessionCaptureOpen(captureId)).toMatchObject({
      transcript: {
        status: "failed",
        segments: [{ source: "discord-local-mic" }],
        gaps: [{ reason: "bridge-error", speakerKey: null }],
      },
    });
    await expect.poll(() => bram.sessionCaptureMeeting()).toMatchObject({ capture: null });
  },
);
