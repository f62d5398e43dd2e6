/*
 * Delivers one picture three times over a fake bridge that records the uploaded bytes. What was
 * read, or found missing, in another world must neither be sent nor entered in the ledger, or the
 * last delivery would skip the picture.
 */
import { expect, onTestFinished, test } from "vitest";

import { markWorld, noteOtherWorld } from "../../services/newest-question.ts";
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
  // The default is evaluated at each call, so a bare `deliver()` belongs to the world open at that
  // moment.
  const deliver = (isSameWorld = markWorld()) =>
    deliverEntryArt("table", [{ ...picture, sessionMediaUid: "odo" }], isSameWorld);
  core.answer("readAttachmentBytes", () => async () => {
    noteOtherWorld();
    return new TextEncoder().encode("GIF89a of the same name in that world");
  });
  // Marked before the first delivery switches worlds in mid-read, so it is out of date when the
  // second one uses it.
  const ownWorld = markWorld();
  await deliver();
  // Opened while the table was still being told of the stage, another world may also lack the file.
  core.answer("readAttachmentBytes", () => async () => null);
  await deliver(ownWorld);
  core.answer("readAttachmentBytes", () => async () => new TextEncoder().encode("GIF89a"));
  await deliver();
  expect(sent).toEqual(["GIF89a"]);
});
