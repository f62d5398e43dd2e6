import { create } from "zustand";

import type { Devadidov } from "../../common/bridge/devadidov.ts";
import { choiceDialog } from "../services/dialogs.tsx";

export type AgreementOutcome = "not-needed" | "already-accepted" | "accepted" | "declined";

interface AgreementDialogState {
  /** The text that the person is asked to accept. */
  asked: { text: string; answer: (isAccepted: boolean) => void } | null;
}

/** What `AgreementDialog` draws. */
export const useAgreementStore = create<AgreementDialogState>()(() => ({ asked: null }));

function askForAgreement(text: string): Promise<boolean> {
  return new Promise((resolve) => {
    const answer = (isAccepted: boolean) => {
      useAgreementStore.setState({ asked: null });
      resolve(isAccepted);
    };
    useAgreementStore.setState({ asked: { text, answer } });
  });
}

/** Nobody works in Tavro before they have accepted the text that applies now. */
export async function runAgreementGate(
  core: Pick<Devadidov, "eulaStatus" | "eulaAccept" | "eulaDecline" | "cameToLife">,
): Promise<AgreementOutcome> {
  let status;
  try {
    status = await core.eulaStatus();
  } catch (error) {
    // People must reach their own worlds even when this question cannot be put.
    console.warn("[devadidov] the agreement could not be read:", error);
    return "not-needed";
  }
  // Whoever takes their time over the text has no window that stands still.
  if (status.state === "required") void core.cameToLife().catch(() => undefined);
  while (status.state === "required") {
    if (await askForAgreement(status.text)) {
      if (await core.eulaAccept(status.version)) return "accepted";
      // The text was replaced while the person was reading the old one.
      status = await core.eulaStatus();
    } else if (await askQuitWithoutAgreement()) {
      await core.eulaDecline();
      return "declined";
    }
  }
  return status.state === "accepted" ? "already-accepted" : "not-needed";
}

export async function askQuitWithoutAgreement(): Promise<boolean> {
  const choice = await choiceDialog(
    "Tavro can only be used once its licence is accepted. Your worlds stay on your computer as they are.",
    {
      title: "Quit Tavro?",
      choices: [
        { id: "back", label: "Back to the licence", primary: true },
        { id: "quit", label: "Quit Tavro", danger: true },
      ],
      cancelId: "back",
      dismissible: false,
    },
  );
  return choice === "quit";
}
