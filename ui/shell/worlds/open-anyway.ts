/** Ways into a world that would not open. What keeps it shut is set aside, and no text is lost. */
import { inWords } from "../../../common/display-words.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import type { SetAside } from "../../../common/world.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { alertDialog, confirmDialog } from "../../services/dialogs.tsx";
import { useNotificationStore } from "../../services/notifications.ts";
import { useWorldStore } from "../../store/world-store.ts";

/** From the beginning: the core itself may not have come to the world yet. */
export async function openAgain(): Promise<void> {
  // The store can hold a path although its world did not open, and that path is what gets tried
  // again. Without one there is nothing to do.
  const { path, loadInto } = useWorldStore.getState();
  if (path !== null) await loadInto(path, { activate: true });
}

export function goOnWithoutTheSave(): Promise<void> {
  return openWithout({
    title: "Go on without the unfinished save?",
    question:
      "Your files stay exactly as they are now. What the unfinished save had still to write is not lost either: Tavro keeps it beside them, in files with “other-version” in their names.",
    okLabel: "Go on",
    // Runs only after the person has agreed. The way past an unusable history makes the same call,
    // and the two differ only in their words.
    setAside: (path) => bridge().setInterruptedSavesAside(path),
    whatIsKept: "What the unfinished save had still to write",
    failureTitle: "The save was not set aside",
  });
}

export function goOnWithoutTheHistory(): Promise<void> {
  return openWithout({
    title: "Open the world anyway?",
    question:
      "Your files stay exactly as they are now. Tavro goes on with as much of this world’s history as it can still use, and keeps the rest in the world’s folder.",
    okLabel: "Open the world",
    setAside: (path) => bridge().setInterruptedSavesAside(path),
    whatIsKept: "What could not be used",
    failureTitle: "The world was not opened",
  });
}

export function goOnWithoutTheTypes(): Promise<void> {
  // Read before the question is put, since the question lists these files by name.
  const { unreadableTypes } = useWorldStore.getState();
  return openWithout({
    title: "Open the world anyway?",
    question: `Your entries stay exactly as they are. Tavro keeps ${unreadableTypes.join(", ")} beside the others, with “unreadable” in the name. Types that Tavro brings along get their usual fields again; entries of a type of your own are not shown until its file is mended.`,
    okLabel: "Open the world",
    setAside: (path) => bridge().schemasSetUnreadableAside(path),
    whatIsKept: "What could not be read",
    failureTitle: "The files were not set aside",
  });
}

export function beginSettingsAnew(): Promise<void> {
  // Taken from the store as it stands now, so the question names the settings that were found
  // damaged when the world failed to open.
  const { damagedSettings } = useWorldStore.getState();
  return openWithout({
    title: "Begin these settings anew?",
    question: `Tavro keeps ${inWords(damagedSettings)} as it is now, with “unreadable” in the name, and goes on as if there were no such settings yet. Everything else in this world stays.`,
    okLabel: "Begin anew",
    setAside: (path) => bridge().settingsFilesSetDamagedAside(path),
    whatIsKept: "What could not be read",
    failureTitle: "The settings were not begun anew",
  });
}

/**
 * What differs from one way in to the next. The order of the steps is the same for all and lies in
 * openWithout.
 */
interface Obstacle {
  title: string;
  question: string;
  okLabel: string;
  /**
   * Gets the folder of the world. It answers with a reason when it refuses, or with the files in
   * which the rest is kept.
   */
  setAside: (path: string) => Promise<SetAside>;
  /** Begins the sentence that names the files. */
  whatIsKept: string;
  failureTitle: string;
}

/**
 * Asks, sets aside, tells where things are kept and only then opens the world again. Nothing is
 * touched before the person agrees, and a refusal or an error ends it with a message under
 * failureTitle.
 */
async function openWithout(obstacle: Obstacle): Promise<void> {
  const { title, question, okLabel, setAside, whatIsKept, failureTitle } = obstacle;
  const { path } = useWorldStore.getState();
  if (path === null || !(await confirmDialog(question, { title, okLabel }))) return;
  try {
    const answer = await setAside(path);
    // The world is not tried again here, as what kept it shut is still in place. With return
    // await, an error from the message itself also reaches the catch below.
    if (!answer.ok) return await alertDialog(answer.reason, { title: failureTitle });
    // With nothing kept there is no notice. With two files it reads like "What could not be read
    // is kept in a.yaml, b.yaml."
    if (answer.keptFiles.length > 0) {
      const message = `${whatIsKept} is kept in ${answer.keptFiles.join(", ")}.`;
      useNotificationStore.getState().push({ kind: "problem", message });
    }
    // Awaited inside the try, so an error thrown by the second attempt is shown as well.
    await openAgain();
  } catch (error) {
    await alertDialog(messageOf(error), { title: failureTitle });
  }
}
