/*
 * Checks the Windows lookup of personal folders on Linux, where a shell script named reg.exe,
 * found first on PATH, answers with a prepared export.
 */
import { chmod, mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";

import { expect, test, vi } from "vitest";

import { systemFolder } from "./system-folders.ts";

test.runIf(process.platform === "linux")(
  "on Windows the personal folders are where the person or OneDrive has moved them",
  async () => {
    const home = await mkdtemp(join(tmpdir(), "folders-"));
    try {
      // Here a backslash is an ordinary letter, so this is one folder directly under home.
      const moved = join(home, "OneDrive\\Документы");
      for (const folder of [moved, join(home, "Documents"), join(home, "Music")]) await mkdir(folder);
      const exported = `Windows Registry Editor Version 5.00\r\n\r\n"Personal"="${moved.replaceAll("\\", "\\\\")}"\r\n`;
      await writeFile(join(home, "exported"), `\uFEFF${exported}`, "utf16le");
      // The lookup passes export, the key, the file and /y, so $3 is the file it reads afterwards.
      await writeFile(join(home, "reg.exe"), `#!/bin/sh\ncp '${home}/exported' "$3"\n`);
      await chmod(join(home, "reg.exe"), 0o755);
      vi.stubEnv("PATH", `${home}${delimiter}${process.env["PATH"]}`);
      const env = { USERPROFILE: home };
      expect(systemFolder("documents", "win32", env)).toBe(moved);
      // The export has no line for music, so the usual name counts.
      expect(systemFolder("music", "win32", env)).toBe(join(home, "Music"));
    } finally {
      vi.unstubAllEnvs();
      await rm(home, { recursive: true });
    }
  },
);
