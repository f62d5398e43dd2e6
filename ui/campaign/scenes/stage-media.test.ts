import { expect, onTestFinished, test } from "vitest";

import { noteOtherWorld } from "../../services/newest-question.ts";
import { installFakeBridge } from "../../store/testing/fake-bridge.ts";
import { deliverEntryArt } from "./stage-media.ts";

test("a picture that was still to follow when another world was opened is sent once its own is back", async () => {
  const core = installFakeBridge();
  onTestFinished(core.uninstall);
  const sent: string[] = [];
  core.answer("campaignSessionUploadMedia", () => async ({ sessionMediaUid }) => {
    sent.push(sessionMediaUid);
    return { outcome: "ok", value: { byteLength: 6 } };
  });
  const picture = {
    gmLocalPath: "odo.gif",
    mediaKind: "image",
    audienceKey: "party",
    audienceLabel: "",
  } as const;
  const deliver = () => deliverEntryArt("table", [{ ...picture, sessionMediaUid: "odo" }]);
  core.answer("readAttachmentBytes", () => async () => {
    noteOtherWorld();
    return null;
  });
  await deliver();
  core.answer("readAttachmentBytes", () => async () => new TextEncoder().encode("GIF89a"));
  await deliver();
  expect(sent).toEqual(["odo"]);
});
