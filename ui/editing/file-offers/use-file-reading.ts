import { useState } from "react";

import { withReason } from "../../../common/display-words.ts";
import { isFilledText } from "../../../common/unknown-values.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import type { FileReading } from "./parsed-table.ts";

type ReadingState<Content> =
  | { kind: "idle"; problem: string | null }
  | { kind: "reading" }
  | { kind: "read"; content: Content };

/** The file that an entry stands for; its path where it has one, else only its name. */
export function entryFileName({ entry }: AnyEntry): string {
  const { file_path: path, filename } = entry;
  return isFilledText(path) ? path : isFilledText(filename) ? filename : "";
}

/** Reads an entry's file when the person asks for it, and keeps what was read or why it was not. */
export function useFileReading<Content>(
  { entry }: AnyEntry,
  notFound: string,
  read: (path: string) => Promise<FileReading<Content>>,
) {
  const [state, setState] = useState<ReadingState<Content>>({ kind: "idle", problem: null });

  async function start(): Promise<void> {
    const path = entry["file_path"];
    if (!isFilledText(path)) return setState({ kind: "idle", problem: notFound });
    setState({ kind: "reading" });
    try {
      const reading = await read(path);
      setState(
        reading.ok ? { kind: "read", content: reading.content } : { kind: "idle", problem: reading.error },
      );
    } catch (error) {
      console.warn("[devadidov] a file of the world could not be read:", error);
      setState({ kind: "idle", problem: withReason("This file could not be read:", error) });
    }
  }
  return { state, start: () => void start() };
}
