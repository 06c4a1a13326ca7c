// The page of a phone on the local network has no digest of its own, and the service must get the same digits.

/** The first 32 bits of the fractional part of a positive number. */
const fraction = (value: number) => ((value - Math.floor(value)) * 2 ** 32) | 0

const primes: number[] = []
for (let candidate = 2; primes.length < 64; candidate += 1) {
  if (primes.every((prime) => candidate % prime !== 0)) primes.push(candidate)
}
const ROUNDS = Int32Array.from(primes, (prime) => fraction(Math.cbrt(prime)))
const START = Int32Array.from(primes.slice(0, 8), (prime) => fraction(Math.sqrt(prime)))

/** The text's UTF-8 bytes, a 1 bit, zeros up to a whole block, and its length in bits. */
function paddedMessage(text: string): DataView {
  // At most three bytes for each unit of the text.
  const bytes = new Uint8Array(text.length * 3 + 72)
  let length = 0
  const put = (byte: number) => {
    bytes[length++] = byte
  }
  for (const character of text.toWellFormed()) {
    const code = character.codePointAt(0) as number
    if (code < 0x80) {
      put(code)
      continue
    }
    if (code < 0x800) put(0xc0 | (code >> 6))
    else {
      if (code < 0x10000) put(0xe0 | (code >> 12))
      else {
        put(0xf0 | (code >> 18))
        put(0x80 | ((code >> 12) & 63))
      }
      put(0x80 | ((code >> 6) & 63))
    }
    put(0x80 | (code & 63))
  }
  bytes[length] = 0x80
  const message = new DataView(bytes.buffer, 0, (((length + 8) >> 6) + 1) * 64)
  message.setUint32(message.byteLength - 8, Math.floor((length * 8) / 2 ** 32))
  message.setUint32(message.byteLength - 4, length * 8)
  return message
}

const rotate = (word: number, bits: number) => (word >>> bits) | (word << (32 - bits))

/** SHA-256 of the text's UTF-8 bytes as 64 lower-case hexadecimal digits. */
export function sha256Hex(text: string): string {
  const message = paddedMessage(text)
  const state = Int32Array.from(START)
  const schedule = new Int32Array(64)
  const at = (words: Int32Array, index: number) => words[index] as number
  for (let block = 0; block < message.byteLength; block += 64) {
    for (let i = 0; i < 64; i += 1) {
      if (i < 16) {
        schedule[i] = message.getInt32(block + i * 4)
        continue
      }
      const near = at(schedule, i - 2)
      const far = at(schedule, i - 15)
      schedule[i] =
        at(schedule, i - 16) +
        at(schedule, i - 7) +
        (rotate(far, 7) ^ rotate(far, 18) ^ (far >>> 3)) +
        (rotate(near, 17) ^ rotate(near, 19) ^ (near >>> 10))
    }
    // Taken one by one: through an iterator, this takes longer than the digest itself.
    let a = at(state, 0)
    let b = at(state, 1)
    let c = at(state, 2)
    let d = at(state, 3)
    let e = at(state, 4)
    let f = at(state, 5)
    let g = at(state, 6)
    let h = at(state, 7)
    for (let i = 0; i < 64; i += 1) {
      const first =
        (h +
          (rotate(e, 6) ^ rotate(e, 11) ^ rotate(e, 25)) +
          ((e & f) ^ (~e & g)) +
          at(ROUNDS, i) +
          at(schedule, i)) |
        0
      const second = ((rotate(a, 2) ^ rotate(a, 13) ^ rotate(a, 22)) + ((a & b) ^ (a & c) ^ (b & c))) | 0
      h = g
      g = f
      f = e
      e = (d + first) | 0
      d = c
      c = b
      b = a
      a = (first + second) | 0
    }
    const mixed = [a, b, c, d, e, f, g, h]
    for (let i = 0; i < 8; i += 1) state[i] = at(state, i) + (mixed[i] as number)
  }
  return Array.from(state, (word) => (word >>> 0).toString(16).padStart(8, '0')).join('')
}
