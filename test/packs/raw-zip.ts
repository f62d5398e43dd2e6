/** Writes the ZIP files that no honest writer would: any name, any size, any checksum. */
import { crc32, deflateRawSync } from "node:zlib";

export interface RawZipFile {
  name: string;
  content?: string | Uint8Array;
  /** What the archive claims, in place of the truth. */
  claimedSize?: number;
  claimedChecksum?: number;
  isLink?: boolean;
}

export function rawZip(files: readonly RawZipFile[]): Buffer {
  const numbers = (...fields: [bytes: 2 | 4, value: number][]) =>
    Buffer.concat(
      fields.map(([bytes, value]) => {
        const field = Buffer.alloc(bytes);
        field.writeUIntLE(value, 0, bytes);
        return field;
      }),
    );
  let data = Buffer.alloc(0);
  let directory = Buffer.alloc(0);
  for (const file of files) {
    const [name, content] = [Buffer.from(file.name), Buffer.from(file.content ?? "")];
    const packed = deflateRawSync(content);
    // Version, flags (names in UTF-8), method, time and date, checksum, both sizes, lengths of name and extras.
    const facts = numbers(
      [2, 20],
      [2, 0x800],
      [2, 8],
      [4, 0],
      [4, file.claimedChecksum ?? crc32(content)],
      [4, packed.length],
      [4, file.claimedSize ?? content.length],
      [2, name.length],
      [2, 0],
    );
    const mode = file.isLink ? 0o120777 : 0o100644;
    const place = numbers([2, 0], [2, 0], [2, 0], [4, mode * 0x10000], [4, data.length]);
    directory = Buffer.concat([directory, numbers([4, 0x02014b50], [2, 0x314]), facts, place, name]);
    data = Buffer.concat([data, numbers([4, 0x04034b50]), facts, name, packed]);
  }
  const count = files.length;
  const end = numbers(
    [4, 0x06054b50],
    [4, 0],
    [2, count],
    [2, count],
    [4, directory.length],
    [4, data.length],
    [2, 0],
  );
  return Buffer.concat([data, directory, end]);
}
