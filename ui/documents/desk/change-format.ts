/*
 * Switches a draft between prose and screenplay. When there is text, it asks first and then
 * rewrites the body; a blank draft changes at once. Everything happens through the edit
 * controller, and no save is requested here.
 */
import type { EntryEditController } from "../../editing/form/edit-controller.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { isScreenplay } from "../books.ts";
import { bodyInFormat, type DocumentFormat } from "../screenplay/script-and-prose.ts";

const QUESTIONS = {
  screenplay: {
    message:
      "Turn this document into a screenplay?\n\nEvery paragraph becomes an action line, so nothing you wrote is lost. You can then mark scene headings, characters and dialogue.",
    okLabel: "Make it a screenplay",
  },
  prose: {
    message:
      "Turn this screenplay back into prose?\n\nEach scene heading, action line and speech becomes a plain paragraph, so nothing you wrote is lost.",
    okLabel: "Make it prose",
  },
} as const;

export async function changeDocumentFormat(
  controller: EntryEditController,
  format: DocumentFormat,
): Promise<void> {
  // A draft without a format already counts as prose, so asking for prose ends here before any
  // question.
  if (isScreenplay({ entry: controller.draft }) === (format === "screenplay")) return;
  const isBlank = controller.body.trim() === "";
  const { message, okLabel } = QUESTIONS[format];
  if (
    !isBlank &&
    !(await confirmDialog(message, { title: "Change the format", okLabel, cancelLabel: "Keep it as it is" }))
  )
    return;
  // Prose gets no word of its own: isScreenplay looks only for "screenplay", so undefined is
  // enough.
  controller.patch("format", format === "screenplay" ? format : undefined);
  if (!isBlank) controller.setBody(bodyInFormat(controller.body, format));
}
