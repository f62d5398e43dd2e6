/**
 * The one writer of one open transcript. Each line is flushed before the next is begun, so a power cut costs the line
 * in hand at most, and readers pass over a torn last line. Neither the file nor its folder is ever used through a link.
 */
import { constants } from "node:fs";
import { type FileHandle, lstat, mkdir, open } from "node:fs/promises";
import { dirname } from "node:path";

import { messageOf } from "../../../common/unknown-values.ts";
import { isNotFound } from "../../base/file-presence.ts";
import { syncDirectory } from "../../disk/recovery-records.ts";
import {
  serialise,
  type TranscriptHeader,
  type TranscriptRecord,
  TranscriptStoreError,
} from "./transcript-format.ts";

// Windows lacks the last two, which then count as 0; there, looking before opening is the only guard.
const { O_APPEND, O_CREAT, O_EXCL, O_RDWR, O_WRONLY, O_NOFOLLOW, O_NONBLOCK } = constants;
/** A pipe in the file's place must not hang whoever opens it. */
export const PLAIN_FILE_ONLY = O_NOFOLLOW | O_NONBLOCK;
const LINE_FEED = 0x0a;

/** The thing itself, not what a link leads to. Null when nothing is there. */
export function lookAt(path: string) {
  return lstat(path).catch((error: unknown) => {
    if (isNotFound(error)) return null;
    throw error;
  });
}

export async function checkTranscriptFolder(folder: string): Promise<void> {
  if ((await lookAt(folder))?.isDirectory() === false) {
    throw new TranscriptStoreError(
      "unsafe-path",
      "the session-captures directory is a link or not a directory; refusing to use it",
    );
  }
}

export class TranscriptWriter {
  readonly captureId: string;
  private readonly file: FileHandle;
  private appends: Promise<void> = Promise.resolve();
  private closing: Promise<void> | undefined;
  private failure: TranscriptStoreError | undefined;

  private constructor(file: FileHandle, captureId: string) {
    this.file = file;
    this.captureId = captureId;
  }

  /** A new transcript never replaces anything. */
  static async create(path: string, header: TranscriptHeader): Promise<TranscriptWriter> {
    const line = serialise(header, header.captureId);
    const folder = dirname(path);
    await checkTranscriptFolder(folder);
    await mkdir(folder, { recursive: true });
    await checkTranscriptFolder(folder);
    const file = await open(path, O_WRONLY | O_APPEND | O_CREAT | O_EXCL | O_NOFOLLOW);
    await closingOnFailure(file, () => writeFlushed(file, line));
    await syncDirectory(folder);
    return new TranscriptWriter(file, header.captureId);
  }

  static async openForAppend(path: string, captureId: string): Promise<TranscriptWriter> {
    await checkTranscriptFolder(dirname(path));
    if (!(await lookAt(path))?.isFile()) {
      throw new TranscriptStoreError(
        "unsafe-path",
        "transcript is absent, a link or not a regular file; refusing to append",
      );
    }
    const file = await open(path, O_RDWR | O_APPEND | PLAIN_FILE_ONLY);
    await closingOnFailure(file, async () => {
      const found = await file.stat();
      if (!found.isFile()) throw new TranscriptStoreError("unsafe-path", "transcript is not a regular file");
      if (found.size === 0) return;
      const { buffer } = await file.read(Buffer.alloc(1), 0, 1, found.size - 1);
      // A torn line is closed off, or it would swallow the next record.
      if (buffer[0] !== LINE_FEED) await writeFlushed(file, "\n");
    });
    return new TranscriptWriter(file, captureId);
  }

  /** Lines land in the order of the calls. After one has failed, nothing more is written. */
  async append(record: TranscriptRecord): Promise<void> {
    if (this.closing) throw new TranscriptStoreError("closed", "transcript writer is closed");
    const line = serialise(record, this.captureId);
    const written = this.appends.then(() => this.write(line));
    this.appends = written.catch(() => undefined);
    return written;
  }

  settled(): Promise<void> {
    return this.appends;
  }

  close(): Promise<void> {
    this.closing ??= this.appends.then(() => this.file.close());
    return this.closing;
  }

  private async write(line: string): Promise<void> {
    if (this.failure) throw this.failure;
    try {
      await writeFlushed(this.file, line);
    } catch (error) {
      this.failure = new TranscriptStoreError(
        "write-failed",
        `transcript append failed: ${messageOf(error)}`,
      );
      throw this.failure;
    }
  }
}

async function writeFlushed(file: FileHandle, text: string): Promise<void> {
  await file.appendFile(text);
  await file.datasync();
}

async function closingOnFailure(file: FileHandle, work: () => Promise<void>): Promise<void> {
  try {
    await work();
  } catch (error) {
    await file.close().catch(() => undefined);
    throw error;
  }
}
