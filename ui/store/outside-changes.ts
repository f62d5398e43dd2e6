import { bridge } from "../bridge/devadidov.ts";
import { useWorldStore } from "./world-store.ts";

/**
 * While the person is in another program, that program may change the world's files: back in Tavro, they find them as they
 * are now. Answers how to end it.
 */
export function followOutsideChanges(): () => void {
  let whenLeft: Promise<string> | null = null;
  function leave(): void {
    whenLeft = stampOfWorld();
    whenLeft.catch(() => {});
  }
  async function lookAgain(): Promise<void> {
    const before = whenLeft;
    whenLeft = null;
    try {
      if (before && (await before) !== (await stampOfWorld())) await useWorldStore.getState().takeInChanges();
    } catch (error) {
      // Whoever saves over such a change is stopped, and told then.
      console.warn("[devadidov] what other programs changed was not read:", error);
    }
  }
  const onFocus = () => void lookAgain();
  window.addEventListener("blur", leave);
  window.addEventListener("focus", onFocus);
  return () => {
    window.removeEventListener("blur", leave);
    window.removeEventListener("focus", onFocus);
  };
}

/** Another one as soon as an entry's file came, went or was written. */
async function stampOfWorld(): Promise<string> {
  const { path } = useWorldStore.getState();
  if (path === null) return "";
  const { entries, last_written: lastWritten } = await bridge().recentFoldersMetadata(path);
  return `${path} ${entries} ${lastWritten}`;
}
