/**
 * What a save left behind that a person must know before they write on, whoever asked for it. It imports nothing, so
 * that whatever lands files can use it; the start hands down the way to the page.
 */

let tell: ((message: string) => void) | null = null;

export function setSaveNoticeListener(next: typeof tell): void {
  tell = next;
}

export function tellSaveNotice(message: string): void {
  console.warn(`[devadidov] ${message}`);
  try {
    tell?.(message);
  } catch {
    // The files are what they are: nobody who listens may turn a landed save into a failed one.
  }
}
