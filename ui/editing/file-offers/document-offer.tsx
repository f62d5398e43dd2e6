/*
 * Offers to read a stored document and hands its text to a flow that the caller supplies. A click
 * starts the reading through `useFileReading`, which calls `readDocument` with the file's path;
 * its state then decides whether the button, a problem or the flow is shown. Files that are not
 * readable documents get no offer at all.
 */
import type { ReactNode } from "react";

import { decodedText } from "../../../common/decoded-text.ts";
import { bridge } from "../../bridge/devadidov.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { fileExtension, isReadableDocument } from "../assets/asset-kinds.ts";
import { parseDocx, readDocumentText } from "./document-text.ts";
import { FileOffer } from "./file-offer.tsx";
import type { FileReading } from "./parsed-table.ts";
import { entryFileName, useFileReading } from "./use-file-reading.ts";

export interface DocumentOfferProps {
  entry: AnyEntry;
  /** The reading of the text, which suggests entries and details. */
  readingFlow: (text: string) => ReactNode;
}

/** On the page of a document: offers to have it read for entries. */
export function DocumentOffer({ entry, readingFlow }: DocumentOfferProps) {
  // The hook stands above the early return because React needs the same hooks in the same order on
  // each render.
  const { state, start } = useFileReading(entry, "This document could not be found on disk.", readDocument);
  if (!isReadableDocument(entryFileName(entry))) return null;
  return (
    <FileOffer
      title="Have Tavro read this document?"
      description="Tavro will read the whole thing and suggest entries to create, and details to add to entries you already have. You decide what happens to every one of them."
      action="Read this document"
      busyLabel="Opening..."
      isBusy={state.kind === "reading"}
      problem={state.kind === "idle" ? state.problem : null}
      onStart={start}
      data-testid="document-offer"
    >
      {state.kind === "read" && readingFlow(state.content)}
    </FileOffer>
  );
}

/**
 * `as const` keeps `ok` the literal `false`, by which `FileReading` tells failure from success.
 */
const UNREADABLE = { ok: false, error: "This document could not be read." } as const;

async function readDocument(path: string): Promise<FileReading<string>> {
  const bytes = await bridge().readAttachmentBytes(path);
  if (bytes === null) return UNREADABLE;
  // A .docx file is unpacked elsewhere, while other documents are decoded here and get uniform
  // line ends. A rejected read is not caught in this function but passes to its caller.
  return fileExtension(path) === ".docx" ? parseDocx(bytes) : readDocumentText(decodedText(bytes));
}
