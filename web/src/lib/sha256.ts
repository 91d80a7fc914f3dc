/**
 * Computes SHA-256 digests in plain synchronous code. The tables are derived once, on loading: the
 * square roots of the first 8 primes give the starting state, the cube roots of all 64 the round
 * constants. The function pads the content, then stretches each block of 64 bytes to 64 words and
 * mixes them into a state that is carried from block to block.
 */
const FIRST = 64;
const primes: number[] = [];
for (let n = 2; primes.length < FIRST; n++) if (primes.every((prime) => n % prime !== 0)) primes.push(n);
/**
 * Keeps the first 32 bits behind the point; `| 0` only turns them into a signed number.
 */
const fraction = (root: number) => ((root % 1) * 2 ** 32) | 0;
const START = primes.slice(0, 8).map((prime) => fraction(Math.sqrt(prime)));
const ROUNDS = Int32Array.from(primes, (prime) => fraction(Math.cbrt(prime)));

const turn = (word: number, by: number) => (word >>> by) | (word << (32 - by));

/**
 * In hexadecimal. The browser's own only answers later, and a list of projects is merged in one step; pages without
 * HTTPS haven't got it.
 */
export function sha256(content: string | Uint8Array): string {
  const bytes = typeof content === "string" ? new TextEncoder().encode(content) : content;
  // The 9 further bytes are the 0x80 mark and the 8-byte length: 55 bytes of content still fit one
  // block, 56 need two.
  const padded = new Uint8Array(Math.ceil((bytes.length + 9) / 64) * 64);
  padded.set(bytes);
  padded[bytes.length] = 0x80;
  const view = new DataView(padded.buffer);
  view.setBigUint64(padded.length - 8, BigInt(bytes.length) * 8n);

  const state = Int32Array.from(START);
  const words = new Int32Array(64);
  const at = (list: Int32Array, index: number) => list[index] as number;
  for (let block = 0; block < padded.length; block += 64) {
    for (let i = 0; i < 16; i++) words[i] = view.getInt32(block + i * 4);
    for (let i = 16; i < 64; i++) {
      const [early, late] = [at(words, i - 15), at(words, i - 2)];
      const small = turn(early, 7) ^ turn(early, 18) ^ (early >>> 3);
      const large = turn(late, 17) ^ turn(late, 19) ^ (late >>> 10);
      words[i] = (at(words, i - 16) + small + at(words, i - 7) + large) | 0;
    }
    let [a, b, c, d, e, f, g, h] = state as unknown as [number, number, number, number, number, number, number, number];
    for (let i = 0; i < 64; i++) {
      const chosen = (turn(e, 6) ^ turn(e, 11) ^ turn(e, 25)) + ((e & f) ^ (~e & g));
      const first = (h + chosen + at(ROUNDS, i) + at(words, i)) | 0;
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
    for (const [index, word] of [a, b, c, d, e, f, g, h].entries()) state[index] = at(state, index) + word;
  }
  // `>>> 0` undoes the sign, and the padding keeps leading zeros, so the result has 64 digits.
  return Array.from(state, (word) => (word >>> 0).toString(16).padStart(8, "0")).join("");
}
