// Office files that people sent: a small one may unpack to a huge one, and may lie about it.
import { unzipSync, zipSync } from 'fflate'

/**
 * The same file with its parts unpacked, for readers that set themselves no bounds. Fails when it says that it holds more
 * than `most` bytes; a part that holds more than it says is cut there.
 */
export function unpacked(file: Uint8Array, most: number): Uint8Array {
  let size = 0
  const filter = ({ originalSize }: { originalSize: number }) => {
    if ((size += originalSize) > most) throw new Error('The file unpacks to too much')
    return true
  }
  return zipSync(unzipSync(file, { filter }), { level: 0 })
}
