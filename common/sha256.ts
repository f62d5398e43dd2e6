/** SHA-256 for callers that cannot wait: the browser's own digest only answers later. Meant for short inputs. */

// Both processes have it, though neither's types are known here.
declare const TextEncoder: new () => { encode(text: string): Uint8Array };

let constants: { start: Int32Array; rounds: Int32Array } | undefined;

/** The standard's constants are the first 32 bits after the point of the roots of the first primes. */
function makeConstants() {
  const primes: number[] = [];
  for (let number = 2; primes.length < 64; number += 1) {
    if (primes.every((prime) => number % prime !== 0)) primes.push(number);
  }
  const fraction = (root: number) => Math.floor((root % 1) * 2 ** 32);
  return {
    start: Int32Array.from(primes.slice(0, 8), (prime) => fraction(Math.sqrt(prime))),
    rounds: Int32Array.from(primes, (prime) => fraction(Math.cbrt(prime))),
  };
}

const turn = (word: number, bits: number) => (word >>> bits) | (word << (32 - bits));

/** In lower-case hexadecimal. A text is taken as UTF-8. */
export function sha256Hex(input: string | Uint8Array): string {
  const { start, rounds } = (constants ??= makeConstants());
  const bytes = typeof input === "string" ? new TextEncoder().encode(input) : input;
  const padded = new Uint8Array(Math.ceil((bytes.length + 9) / 64) * 64);
  padded.set(bytes);
  padded[bytes.length] = 0x80;
  const view = new DataView(padded.buffer);
  view.setBigUint64(padded.length - 8, BigInt(bytes.length) * 8n);

  const hash = start.slice();
  const words = new Int32Array(64);
  for (let block = 0; block < padded.length; block += 64) {
    for (let at = 0; at < 16; at += 1) words[at] = view.getInt32(block + at * 4);
    for (let at = 16; at < 64; at += 1) {
      const far = words[at - 15]!;
      const near = words[at - 2]!;
      words[at] =
        words[at - 16]! +
        (turn(far, 7) ^ turn(far, 18) ^ (far >>> 3)) +
        words[at - 7]! +
        (turn(near, 17) ^ turn(near, 19) ^ (near >>> 10));
    }
    let [a = 0, b = 0, c = 0, d = 0, e = 0, f = 0, g = 0, h = 0] = hash;
    for (let at = 0; at < 64; at += 1) {
      const first =
        h + (turn(e, 6) ^ turn(e, 11) ^ turn(e, 25)) + ((e & f) ^ (~e & g)) + rounds[at]! + words[at]!;
      const second = (turn(a, 2) ^ turn(a, 13) ^ turn(a, 22)) + ((a & b) ^ (a & c) ^ (b & c));
      h = g;
      g = f;
      f = e;
      e = (d + first) | 0;
      d = c;
      c = b;
      b = a;
      a = (first + second) | 0;
    }
    [a, b, c, d, e, f, g, h].forEach((word, at) => (hash[at] = hash[at]! + word));
  }
  return Array.from(hash, (word) => (word >>> 0).toString(16).padStart(8, "0")).join("");
}
