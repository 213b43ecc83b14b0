// The checksum of ZIP containers.

let table: Uint32Array | undefined

function makeTable() {
  return Uint32Array.from({ length: 256 }, (_, byte) => {
    let value = byte
    for (let bit = 0; bit < 8; bit++) value = value & 1 ? (value >>> 1) ^ 0xedb88320 : value >>> 1
    return value
  })
}

/**
 * The register starts as all ones and is inverted at the end; `>>> 0` makes the result unsigned,
 * since XOR yields signed 32-bit numbers.
 */
export function crc32(bytes: Uint8Array): number {
  table ??= makeTable()
  let crc = 0xffffffff
  for (const byte of bytes) crc = (crc >>> 8) ^ table[(crc ^ byte) & 0xff]!
  return (crc ^ 0xffffffff) >>> 0
}
