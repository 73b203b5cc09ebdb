const ROUNDS = 20
/** "expand 32-byte k", as four words. */
const CONSTANTS = [0x61707865, 0x3320646e, 0x79622d32, 0x6b206574]

/**
 * The key for the rest of a long nonce: with it, ChaCha20 of the runtime encrypts what XChaCha20
 * would, and in pieces of any size.
 */
export function hChaCha20(key: Uint8Array, nonce: Uint8Array): Uint8Array {
  const words = Uint32Array.from([...CONSTANTS, ...wordsOf(key), ...wordsOf(nonce.subarray(0, 16))])
  for (let round = 0; round < ROUNDS; round += 2) {
    for (let column = 0; column < 4; column++) mix(words, column, false)
    for (let column = 0; column < 4; column++) mix(words, column, true)
  }
  const out = new Uint8Array(32)
  const view = new DataView(out.buffer)
  for (const [at, word] of [...words.subarray(0, 4), ...words.subarray(12)].entries()) {
    view.setUint32(at * 4, word, true)
  }
  return out
}

function wordsOf(bytes: Uint8Array): number[] {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  return Array.from({ length: bytes.length / 4 }, (_, at) => view.getUint32(at * 4, true))
}

/** A quarter round, down a column or along the diagonal that begins there. */
function mix(words: Uint32Array, column: number, diagonal: boolean) {
  const at = (row: number) => (diagonal ? row * 4 + ((column + row) % 4) : row * 4 + column)
  const [a, b, c, d] = [at(0), at(1), at(2), at(3)]
  const add = (to: number, from: number, turned: number, by: number) => {
    words[to] = (words[to] ?? 0) + (words[from] ?? 0)
    const mixed = (words[turned] ?? 0) ^ (words[to] ?? 0)
    words[turned] = (mixed << by) | (mixed >>> (32 - by))
  }
  add(a, b, d, 16)
  add(c, d, b, 12)
  add(a, b, d, 8)
  add(c, d, b, 7)
}
