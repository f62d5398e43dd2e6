/*
 * Tables the choice of data folder without touching a disk: `fileExists` answers from the list of
 * files in each case. A result of null means that the current folder stays.
 */
import { expect, test } from "vitest";

import { keptUserDataFolder } from "./data-folder.ts";

const UPPER = "/data/Halvek/halvek-settings.json";
const LOWER = "/data/halvek/halvek-settings.json";

/**
 * Cases leave out what is usual: Linux, no folder given, and a current folder that is neither
 * candidate.
 */
interface Case {
  when: string;
  files: string[];
  kept: string | null;
  given?: boolean;
  platform?: string;
  current?: string;
}

// The lower-case folder wins only on Linux, and only while the other one holds no settings file.
test.each<Case>([
  { when: "a folder was given", given: true, files: [LOWER], kept: null },
  { when: "nothing is there yet", files: [], kept: "/data/Halvek" },
  { when: "an earlier version left its folder", files: [LOWER], kept: "/data/halvek" },
  { when: "both folders are in use", files: [UPPER, LOWER], kept: "/data/Halvek" },
  { when: "this is no Linux", platform: "darwin", files: [LOWER], kept: "/data/Halvek" },
  { when: "the folder is right already", current: "/data/Halvek", files: [], kept: null },
])(
  "when $when, the data folder becomes $kept",
  ({ given = false, platform = "linux", current, files, kept }) => {
    const folder = keptUserDataFolder({
      platform,
      currentFolder: current ?? "/data/Tavro",
      applicationDataFolder: "/data",
      givenOnCommandLine: given,
      fileExists: (path) => files.includes(path),
    });
    expect(folder).toBe(kept);
  },
);
