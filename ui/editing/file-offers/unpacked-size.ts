/** How much an archive may grow by when it is unpacked: a long novel's words take a tenth of it. */
const MOST_GROWTH = 30 * 1024 * 1024;

/** In bytes, what is unpacked before it is looked at again. */
const STEP = 64 * 1024;

/**
 * Whether an archive unpacks to so much that reading it would take all memory. It is unpacked to find out, for it can lie
 * about its sizes; nothing of it is kept.
 */
export async function unpacksToTooMuch(bytes: Uint8Array): Promise<boolean> {
  const data = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  let left = MOST_GROWTH + bytes.length;
  for (const start of packedParts(data)) {
    if (start === null) return true;
    left -= await unpackedLength(bytes.subarray(start), left);
    if (left <= 0) return true;
  }
  return false;
}

const [FILE, LISTED_FILE, END_OF_LIST] = [0x04034b50, 0x02014b50, 0x06054b50];

/**
 * Where the files of an archive begin, by the list at its end; null for one that is not where it should be. The programs that
 * read the archive afterwards know other ways to find it, and no office program needs them.
 */
function* packedParts(data: DataView): Generator<number | null> {
  const isAt = (place: number, sign: number) =>
    place + 46 <= data.byteLength && data.getUint32(place, true) === sign;
  let end = data.byteLength - 22;
  while (end >= 0 && data.getUint32(end, true) !== END_OF_LIST) end -= 1;
  if (end < 0) return;
  let place = data.getUint32(end + 16, true);
  const count = Math.max(data.getUint16(end + 8, true), data.getUint16(end + 10, true));
  for (let index = 0; index < count || isAt(place, LISTED_FILE); index += 1) {
    const file = isAt(place, LISTED_FILE) ? data.getUint32(place + 42, true) : data.byteLength;
    if (!isAt(file, FILE)) return yield null;
    yield file + 30 + data.getUint16(file + 26, true) + data.getUint16(file + 28, true);
    const lengths = [28, 30, 32].map((at) => data.getUint16(place + at, true));
    place += lengths.reduce((sum, length) => sum + length, 46);
  }
}

async function unpackedLength(packed: Uint8Array, most: number): Promise<number> {
  let at = 0;
  const source = new ReadableStream<Uint8Array<ArrayBuffer>>({
    pull(controller) {
      if (at >= packed.length) return controller.close();
      controller.enqueue(packed.slice(at, at + STEP));
      at += STEP;
    },
  });
  const reader = source.pipeThrough(new DecompressionStream("deflate-raw")).getReader();
  let length = 0;
  try {
    for (let part = await reader.read(); !part.done && length < most; part = await reader.read()) {
      length += part.value.length;
    }
  } catch {
    // What follows the file is no part of it, and what is damaged is found when it is read.
  }
  await reader.cancel().catch(() => {});
  return length;
}
