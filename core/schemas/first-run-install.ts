// How a world gets the built-in reference data that a person may change afterwards: once, when something first reads
// it. A marker file, written after everything else, says that it happened; an install that was cut short runs again.
//
// Lock order: the system-writer permit, then the world lock. So no reader that installs may run inside that lock.

import path from "node:path";

import { withSystemWriteSlot } from "../disk/system-write-quiesce.ts";
import { systemWriteAllowed } from "../disk/system-writers.ts";
import type { SystemWriterId } from "../disk/system-writers.ts";
import { singleFlightPerWorld } from "../base/single-flight.ts";
import { diskIo, isWriteForbidden } from "./migration-io.ts";
import { isWorldFolderThere, linkProblem } from "../disk/world-file-access.ts";

export interface FirstRunInstall {
  writer: SystemWriterId;
  /** World-relative path of the marker. Only a regular file counts. */
  marker: string;
  /** The beginning of each warning. */
  logTag: string;
}

/** Readers that ask together share one run. Null when there was nothing to do or nothing may be written. */
export function installOnFirstRun<Result>(
  root: string,
  { writer, marker, logTag }: FirstRunInstall,
  install: () => Promise<Result>,
): Promise<Result | null> {
  return singleFlightPerWorld(writer, root, () =>
    withSystemWriteSlot(root, async () => {
      if (await diskIo.fileExists(path.join(root, marker))) return null;
      // A world that was renamed or deleted while it was open must not come back as an empty one.
      if (!(await isWorldFolderThere(root))) {
        console.warn(`${logTag} nothing was installed: the world's folder is not there`);
        return null;
      }
      const link = linkProblem(root, marker);
      if (link !== null) {
        console.warn(`${logTag} nothing was installed: ${link}`);
        return null;
      }
      const decision = await systemWriteAllowed(root, writer);
      if (!decision.allowed) {
        console.warn(`${logTag} ${decision.reason}`);
        return null;
      }
      try {
        return await install();
      } catch (error) {
        // Whoever reads such a world does with what the application knows itself.
        if (!isWriteForbidden(error)) throw error;
        console.warn(`${logTag} nothing was installed, as nothing may be written there:`, error);
        return null;
      }
    }),
  );
}
