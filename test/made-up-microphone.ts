import { writeFile } from "node:fs/promises";
import { join } from "node:path";

import { findBrowser } from "../runtime/find-browser.ts";

/** The `env` of a Tavro whose browser has a microphone that beeps, or that plays a WAV file over and over. */
export async function madeUpMicrophone(folder: string, soundFile?: string): Promise<Record<string, string>> {
  const browser = findBrowser({ platform: "linux", env: process.env });
  const sound = soundFile === undefined ? "" : `"--use-file-for-fake-audio-capture=${soundFile}"`;
  const script = join(folder, "browser-with-microphone");
  const text = `#!/bin/sh\nexec "${browser}" --use-fake-device-for-media-stream ${sound} "$@"\n`;
  await writeFile(script, text, { mode: 0o755 });
  return { TAVRO_BROWSER: script };
}
