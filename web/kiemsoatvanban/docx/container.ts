// The ZIP container of a Word file: an archive into its parts, and back. People are told why one cannot be read, which
// `fflate`'s own reader does not tell apart.
import { deflateSync, inflateSync } from 'fflate'
import { crc32 } from './crc'

export interface PackagePart {
  /** The path inside the package, without a leading slash: `word/document.xml`. */
  ten: string
  du: Uint8Array
  /** The same bytes, already compressed. */
  nen?: Uint8Array
}

/** All parts together. A small file can unpack to an endless one, and everything is held in memory. */
const MAX_UNPACKED = 200_000_000

const LOCAL = 0x04034b50
const CENTRAL = 0x02014b50
const END = 0x06054b50
const UTF8_NAME = 0x0800
const FIRST_OF_1980 = 0x0021
const BROKEN = 'Mục lục ZIP hỏng'

const tooLarge = () => new Error(`Tệp Word bung ra quá lớn (hơn ${MAX_UNPACKED / 1e6} MB)`)

/** Where the record of the end begins: behind it stands at most a comment. */
function findEnd(view: DataView): number {
  const last = view.byteLength - 22
  for (let at = last; at >= 0 && at >= view.byteLength - 65_557; at--) if (view.getUint32(at, true) === END) return at
  throw new Error('Tệp không phải Word .docx (không đọc được ZIP)')
}

/** The parts in the order of the archive's directory. One that holds more than the directory says is cut there. */
export async function docZip(bytes: Uint8Array, limit = MAX_UNPACKED): Promise<PackagePart[]> {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const end = findEnd(view)
  const count = view.getUint16(end + 10, true)
  let at = view.getUint32(end + 16, true)
  if (at === 0xffffffff) throw new Error('Tệp Word quá lớn (ZIP64) — chưa hỗ trợ')
  const within = (from: number, length: number) => {
    if (from + length > bytes.length) throw new Error(BROKEN)
    return bytes.subarray(from, from + length)
  }
  const parts: PackagePart[] = []
  let room = limit
  for (let entry = 0; entry < count; entry++) {
    within(at, 46)
    if (view.getUint32(at, true) !== CENTRAL) throw new Error(BROKEN)
    const method = view.getUint16(at + 10, true)
    const nameLength = view.getUint16(at + 28, true)
    const ten = new TextDecoder().decode(within(at + 46, nameLength))
    if (view.getUint16(at + 8, true) & 1) throw new Error('Tệp Word có mật khẩu — chưa hỗ trợ')
    // Names and extra fields of the two headers may differ in length.
    const local = view.getUint32(at + 42, true)
    within(local, 30)
    const start = local + 30 + view.getUint16(local + 26, true) + view.getUint16(local + 28, true)
    const data = within(start, view.getUint32(at + 20, true))
    if (method !== 0 && method !== 8) throw new Error(`Kiểu nén ZIP ${method} chưa hỗ trợ (${ten})`)
    const size = view.getUint32(at + 24, true)
    room -= size
    if (room < 0) throw tooLarge()
    parts.push({ ten, du: method === 8 ? inflateSync(data, { out: new Uint8Array(size) }) : data })
    at += 46 + nameLength + view.getUint16(at + 30, true) + view.getUint16(at + 32, true)
  }
  return parts
}

function record(size: number, fields: [at: number, width: 2 | 4, value: number][]): Uint8Array {
  const view = new DataView(new ArrayBuffer(size))
  for (const [at, width, value] of fields)
    if (width === 2) view.setUint16(at, value, true)
    else view.setUint32(at, value, true)
  return new Uint8Array(view.buffer)
}

/** Every entry is dated 1 January 1980: the same parts give the same bytes. */
export function dongZip(parts: PackagePart[]): Uint8Array {
  const files: Uint8Array[] = []
  const directory: Uint8Array[] = []
  let offset = 0
  let directorySize = 0
  for (const { ten, du, nen } of parts) {
    const name = new TextEncoder().encode(ten)
    const data = nen ?? du
    /** The fields that both headers have, in the same order. */
    const common = (at: number): [number, 2 | 4, number][] => [
      [at, 2, 20],
      [at + 2, 2, UTF8_NAME],
      [at + 4, 2, nen ? 8 : 0],
      [at + 8, 2, FIRST_OF_1980],
      [at + 10, 4, crc32(du)],
      [at + 14, 4, data.length],
      [at + 18, 4, du.length],
      [at + 22, 2, name.length],
    ]
    const central = record(46, [[0, 4, CENTRAL], [4, 2, 20], ...common(6), [42, 4, offset]])
    files.push(record(30, [[0, 4, LOCAL], ...common(4)]), name, data)
    directory.push(central, name)
    offset += 30 + name.length + data.length
    directorySize += 46 + name.length
    if (name.length > 0xffff || du.length > 0xffffffff) throw tooLarge()
  }
  if (parts.length > 0xffff || offset + directorySize > 0xffffffff) throw tooLarge()
  const end = record(22, [
    [0, 4, END],
    [8, 2, parts.length],
    [10, 2, parts.length],
    [12, 4, directorySize],
    [16, 4, offset],
  ])
  const archive = new Uint8Array(offset + directorySize + 22)
  let at = 0
  for (const piece of [...files, ...directory, end]) {
    archive.set(piece, at)
    at += piece.length
  }
  return archive
}

/** Pictures are compressed already: what does not get smaller is stored as it is. */
export function compressed({ ten, du }: PackagePart): PackagePart {
  const nen = deflateSync(du)
  return nen.length < du.length ? { ten, du, nen } : { ten, du }
}

export async function ghiZip(parts: PackagePart[]): Promise<Uint8Array> {
  return dongZip(parts.map(compressed))
}
