/** Pictures that were drawn and are not kept yet. They are in memory only: an unkept picture never touches the disk. */
import { randomUUID } from "node:crypto";

import type { PictureShape } from "../../../common/ai/ai-call.ts";

/** A screen shows one at a time; more are held only when a window closed before it decided. */
const MAX_PENDING_PICTURES = 4;
const PENDING_PICTURE_TTL_MS = 60 * 60 * 1000;

interface PendingPicture {
  bytes: Uint8Array;
  shape: PictureShape;
  createdAt: number;
}

export interface PendingPictures {
  /** Answers its id. Pushes out the oldest when there is no room. */
  add(bytes: Uint8Array, shape: PictureShape): string;
  get(id: string): PendingPicture | undefined;
  /** Whether it was held. */
  discard(id: string): boolean;
}

export function createPendingPictures(now = () => performance.now()): PendingPictures {
  const held = new Map<string, PendingPicture>();
  const sweep = () => {
    for (const [id, { createdAt }] of held) if (createdAt < now() - PENDING_PICTURE_TTL_MS) held.delete(id);
  };
  return {
    add(bytes, shape) {
      sweep();
      for (const oldest of held.keys()) if (held.size >= MAX_PENDING_PICTURES) held.delete(oldest);
      const id = randomUUID();
      held.set(id, { bytes, shape, createdAt: now() });
      return id;
    },
    get(id) {
      sweep();
      return held.get(id.toLowerCase());
    },
    discard: (id) => held.delete(id.toLowerCase()),
  };
}
