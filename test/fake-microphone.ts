/** A browser whose microphone hums for a second, is silent for a second, and so on. */
import { chmod, writeFile } from "node:fs/promises";
import { join } from "node:path";

import { findBrowser } from "../runtime/find-browser.ts";

/** At 16 kHz, and as loud as speech. */
export const hum = (ms: number): Int16Array =>
  Int16Array.from({ length: ms * 16 }, (_, at) => 9000 * Math.sin(at / 9 + 30 * Math.sin(at / 700)));

/** Answers the environment for `launchTavro`. */
export async function fakeMicrophone(folder: string): Promise<Record<string, string>> {
  const sound = Buffer.concat([Buffer.from(hum(1000).buffer), Buffer.alloc(40_000)]);
  const words = (...values: number[]) => Buffer.from(Uint32Array.from(values).buffer);
  // Plain samples, one channel; the rate; bytes a second; two bytes of 16 bits.
  const format = words(16, 0x1_0001, 16_000, 32_000, 0x10_0002);
  const file = join(folder, "microphone.wav");
  await writeFile(file, [
    Buffer.from("RIFF"),
    words(36 + sound.length),
    Buffer.from("WAVEfmt "),
    format,
    Buffer.from("data"),
    words(sound.length),
    sound,
  ]);

  const browser = join(folder, "browser-with-microphone");
  const real = findBrowser({ platform: "linux", env: process.env });
  await writeFile(
    browser,
    `#!/bin/sh\nexec '${real}' --use-fake-device-for-media-stream '--use-file-for-fake-audio-capture=${file}' "$@"\n`,
  );
  await chmod(browser, 0o755);
  return { TAVRO_BROWSER: browser };
}
