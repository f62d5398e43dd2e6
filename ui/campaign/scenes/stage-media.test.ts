import { expect, onTestFinished, test } from "vitest";

import { noteOtherWorld } from "../../services/newest-question.ts";
import { installFakeBridge } from "../../store/testing/fake-bridge.ts";
import { deliverEntryArt } from "./stage-media.ts";

test("a picture that was still to follow when another world was opened is sent once its own is back", async () => {
  const core = installFakeBridge();
  onTestFinished(core.uninstall);
  const sent: string[] = [];
  core.answer("campaignSessionUploadMedia", () => async ({ body }) => {
    sent.push(new TextDecoder().decode(body as Uint8Array));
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
    return new TextEncoder().encode("GIF89a of the same name in that world");
  });
  await deliver();
  core.answer("readAttachmentBytes", () => async () => new TextEncoder().encode("GIF89a"));
  await deliver();
  expect(sent).toEqual(["GIF89a"]);
});
