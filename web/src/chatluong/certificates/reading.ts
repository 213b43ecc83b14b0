// A scanned bundle is cut into some pages at a time, which are read side by side; what is read is joined again.
import { EQUIPMENT_RECORDS } from '#records/laboratory-devices'
import { joinCertificates, type ReadCertificate } from '#src/chatluong/core/scanned-certificates'
import { showToast } from '#components/toast'
import { collection, db, getDocsFromServer, query, where } from '#utils/db'
import { callFunction } from '#utils/functions'
import { editPdf, takePages } from '#utils/pdf'

/**
 * Batch `at` starts at page index `at * 6`, so a scan of 13 pages gives three batches of 6, 6 and
 * 1 pages.
 */
const PAGES = 6
const AT_ONCE = 3
/**
 * Measured on the bytes of the cut PDF. Base64 adds about a third, so a batch just under 10 MB
 * travels as some 13.3 MB of text.
 */
const LARGEST = 10 * 1024 * 1024
const PAUSE = 3000

export interface FailedBatch {
  batch: number
  /** From 1. */
  page: number
  message: string
}
export interface Reading {
  done: number
  count: number
  failed: FailedBatch[]
}

async function base64Of(bytes: Uint8Array<ArrayBuffer>) {
  const address = await new Promise<string>((done, fail) => {
    const reader = new FileReader()
    reader.addEventListener('load', () => done(reader.result as string))
    reader.addEventListener('error', () => fail(reader.error ?? new Error('Không đọc được tệp')))
    reader.readAsDataURL(new Blob([bytes]))
  })
  // A data URL has a header up to its first comma; what follows is the bare base64 that
  // `readBatch` sends.
  return address.slice(address.indexOf(',') + 1)
}

/**
 * Tested against the error's code, and against its message when there is no code.
 */
const passing = /unavailable|deadline|resource-exhausted|429|503|internal/i
const isPassing = (error: unknown) => {
  const { code, message } = error as { code?: string; message?: string }
  return passing.test(code || message || '')
}

/**
 * Asks once more after three seconds if the error may pass. Any other error, or a second failure,
 * is thrown to the worker, which records it. A reply without `certs` counts as an empty list.
 */
async function readBatch(base64: string, pageOffset: number) {
  const ask = () =>
    callFunction<{ certs?: ReadCertificate[] }>('readCalibrationCertificates', {
      base64,
      mime: 'application/pdf',
      pageOffset,
    })
  try {
    return (await ask()).certs ?? []
  } catch (error) {
    if (!isPassing(error)) throw error
    await new Promise((done) => setTimeout(done, PAUSE))
    return (await ask()).certs ?? []
  }
}

/** `told` hears of every batch. A batch that fails leaves the others alone. */
export async function readCertificates(file: File, told: (reading: Reading) => void) {
  const document = await editPdf(file)
  const pages = document.getPageCount()
  const count = Math.ceil(pages / PAGES)
  // One slot for each batch: the workers finish in any order, yet the pages are joined in theirs.
  // A skipped or failed batch keeps its empty list.
  const replies: ReadCertificate[][] = Array.from({ length: count }, () => [])
  const reading: Reading = { done: 0, count, failed: [] }
  // `told` gets this same object each time, changed in place; a caller that wants to compare two
  // states must copy it.
  told(reading)
  let next = 0
  async function work() {
    while (next < count) {
      // Nothing is awaited between the test of `next` and its increase, so two workers can't take
      // the same batch.
      const at = next++
      const from = at * PAGES
      const own = Array.from({ length: Math.min(PAGES, pages - from) }, (_, nth) => from + nth)
      try {
        const bytes = await takePages(document, own)
        // A batch that is too large is announced by a toast and counted as done; `failed` holds
        // only what was thrown.
        if (bytes.length > LARGEST) {
          const size = (bytes.length / 1024 / 1024).toFixed(1)
          showToast(`Đợt ${at + 1} nặng ${size} MB — bỏ qua. Xin giảm độ phân giải bản scan.`, 'warning')
        } else replies[at] = await readBatch(await base64Of(bytes), from)
      } catch (error) {
        console.error(`[Đọc giấy] đợt ${at + 1}:`, error)
        reading.failed.push({ batch: at + 1, page: from + 1, message: (error as Error).message || 'lỗi không rõ' })
      }
      reading.done++
      told(reading)
    }
  }
  await Promise.all(Array.from({ length: Math.min(AT_ONCE, count) }, work))
  // Failures were added as they happened; sorting puts them in page order.
  reading.failed.sort((a, b) => a.batch - b.batch)
  return { certificates: joinCertificates(replies), pages }
}

export interface Recorded {
  id: string
  ngay: string
  equipId: string
}
/**
 * Firestore takes at most 30 values in one `in` filter, so 70 numbers need three queries.
 */
const GROUP = 30

/** Certificates that are recorded already, by their number. */
export async function recordedNumbers(certificates: readonly ReadCertificate[]) {
  const found = new Map<string, Recorded>()
  // Numbers are trimmed, empty ones dropped and doubles asked for once; with none left, no query
  // is made.
  const numbers = [...new Set(certificates.map(({ certNo = '' }) => certNo.trim()).filter(Boolean))]
  for (let at = 0; at < numbers.length; at += GROUP) {
    const group = numbers.slice(at, at + GROUP)
    const { docs } = await getDocsFromServer(query(collection(db, EQUIPMENT_RECORDS), where('soGiay', 'in', group)))
    for (const one of docs) {
      const {
        soGiay = '',
        ngay = '',
        equipId = '',
      } = one.data() as { soGiay?: string; ngay?: string; equipId?: string }
      const key = soGiay.trim()
      // When several records bear the same number, the first one read is kept.
      if (!found.has(key)) found.set(key, { id: one.id, ngay, equipId })
    }
  }
  return found
}
