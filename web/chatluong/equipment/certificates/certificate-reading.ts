// A scanned bundle is cut into some pages at a time, which are read side by side; what is read is joined again.
import type { PDFDocument } from '@cantoo/pdf-lib'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import { EQUIPMENT_RECORDS } from '#records/laboratory-devices'
import { codeForm, joinCertificates, type ReadCertificate } from '#chatluong/equipment/core/scanned-certificates'
import { fileToBase64 } from '#utils/server/base64'
import { collection, db, getDocsFromServer, query, where } from '#utils/db'
import { callFunction } from '#utils/server/functions'
import { showNumber } from '#utils/numbers'
import { editPdf, takePages } from '#utils/papers/pdf-changing'

/**
 * A bundle of 14 pages becomes three batches of 6, 6 and 2 pages.
 */
const PAGES_PER_BATCH = 6
const PARALLEL = 3
const MB = 1024 * 1024
/**
 * Measured on the cut PDF before it is turned into base64, which adds about a third to what is
 * sent.
 */
const MAX_BYTES = 10 * MB
const PAUSE_MS = 3000

/**
 * One group of neighbouring pages with its own outcome, so that it can be read again without the
 * others. Until it is read, `certificates` is an empty list and adds nothing when all are joined.
 */
export interface ScanBatch {
  number: number
  /** From 0. */
  pages: number[]
  state: 'waiting' | 'read' | 'failed'
  certificates: ReadCertificate[]
  /** Why it was not read. */
  problem?: string
}
/**
 * Keeps the opened document, since the pages of a batch are cut out only when its turn comes, and
 * again when it is read once more.
 */
export interface Scan {
  document: PDFDocument
  pageCount: number
  batches: ScanBatch[]
  /** Nobody waits for it any more. */
  left?: boolean
}

export async function openScan(file: File): Promise<Scan> {
  // Loaded ahead of the file, so that a library that does not arrive is not reported as a broken
  // PDF.
  await import('@cantoo/pdf-lib').catch((error: unknown) => {
    throw new Error('Không tải được thư viện tách PDF', { cause: error })
  })
  const document = await editPdf(file).catch((error: unknown) => {
    throw new Error('Không mở được tệp này: tệp hỏng hoặc không phải PDF.', { cause: error })
  })
  const pageCount = document.getPageCount()
  // The last batch takes what remains: with 14 pages the third one starts at 12 and holds 12 and
  // 13. A document without pages gives no batches.
  const batches = Array.from({ length: Math.ceil(pageCount / PAGES_PER_BATCH) }, (_, at): ScanBatch => {
    const from = at * PAGES_PER_BATCH
    const pages = Array.from({ length: Math.min(PAGES_PER_BATCH, pageCount - from) }, (_, nth) => from + nth)
    return { number: at + 1, pages, state: 'waiting', certificates: [] }
  })
  return { document, pageCount, batches }
}

const passing = /unavailable|deadline|resource-exhausted|429|503|internal/i
const isPassing = (error: unknown) => {
  const { code, message } = error as { code?: string; message?: string }
  // The message is looked at only when the error has no code.
  return passing.test(code || message || '')
}

/**
 * Asks a second time, after three seconds, when the failure looks like one that passes. Other
 * errors, and a second failure of either kind, go to the caller.
 */
async function askReader(base64: string, pageOffset: number) {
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
    await new Promise((done) => setTimeout(done, PAUSE_MS))
    return (await ask()).certs ?? []
  }
}

/**
 * Changes the batch in place. One that is too heavy is marked as failed here and never sent;
 * errors of cutting or reading are thrown, and the worker in `readCertificates` marks them. State
 * and certificates are set together, after the answer has come, so a batch is not shown as read
 * while it is still out.
 */
async function readBatch({ document }: Scan, batch: ScanBatch) {
  const bytes = await takePages(document, batch.pages)
  if (bytes.length > MAX_BYTES) {
    const said = `Đợt ${batch.number} nặng ${showNumber(bytes.length / MB, 1)} MB — bỏ qua. Xin giảm độ phân giải bản scan.`
    showToast(said, 'warning')
    Object.assign(batch, { state: 'failed', problem: said })
  } else
    Object.assign(batch, {
      state: 'read',
      certificates: await askReader(await fileToBase64(new Blob([bytes])), batch.pages[0]!),
    })
}

/** Reads the batches that have not been read yet; `told` hears of each. One that fails leaves the others alone. */
export async function readCertificates(scan: Scan, told: () => void) {
  // Takes failed batches along with the waiting ones, so the same call serves the first reading
  // and a repeated one. Those already read keep their certificates and are not sent again.
  const waiting = scan.batches.filter(({ state }) => state !== 'read')
  for (const batch of waiting) batch.state = 'waiting'
  told()
  async function work() {
    // The workers share one list. `shift` takes a batch out before anything is awaited, so no two
    // of them get the same one. `left` is looked at between batches: what is under way still
    // finishes, but no other is begun.
    for (let batch = waiting.shift(); batch && !scan.left; batch = waiting.shift()) {
      try {
        await readBatch(scan, batch)
      } catch (error) {
        console.error(`[Đọc giấy] đợt ${batch.number}:`, error)
        Object.assign(batch, { state: 'failed', problem: reasonOf(error) || 'lỗi không rõ' })
      }
      told()
    }
  }
  await Promise.all(Array.from({ length: PARALLEL }, work))
  // Joined in the order of the pages, not in the order in which the answers came, and with the
  // batches of earlier calls included.
  return joinCertificates(scan.batches.map(({ certificates }) => certificates))
}

export interface Recorded {
  id: string
  ngay: string
  equipId: string
}
/**
 * Firestore takes at most 30 values in one `in` filter; 65 numbers are asked for in groups of 30,
 * 30 and 5.
 */
const BATCH_SIZE = 30

/**
 * Certificates that are recorded already, by their number without accents and signs: readers lose some of them. Throws
 * when the server does not answer.
 */
export async function recordedNumbers(certificates: readonly ReadCertificate[]) {
  const found = new Map<string, Recorded[]>()
  // A record can turn up by its number and again by its day; it is listed once.
  const seen = new Set<string>()
  const wanted = new Set(certificates.map(({ certNo }) => codeForm(certNo)).filter(Boolean))
  const look = async (field: 'soGiay' | 'ngay', values: readonly string[]) => {
    const all = [...new Set(values.filter(Boolean))]
    for (let at = 0; at < all.length; at += BATCH_SIZE) {
      const group = all.slice(at, at + BATCH_SIZE)
      const { docs } = await getDocsFromServer(query(collection(db, EQUIPMENT_RECORDS), where(field, 'in', group)))
      for (const one of docs) {
        const { soGiay = '', ngay = '', equipId = '' } = one.data() as Record<string, string | undefined>
        const key = codeForm(soGiay)
        // The search by day brings whatever was recorded on that day, so records with a number
        // that nobody asked for are left out here.
        if (!wanted.has(key) || seen.has(one.id)) continue
        seen.add(one.id)
        found.set(key, [...(found.get(key) ?? []), { id: one.id, ngay, equipId }])
      }
    }
  }
  await look(
    'soGiay',
    certificates.map(({ certNo = '' }) => certNo.trim()),
  )
  // A number that was read otherwise is found by the day of its certificate.
  await look(
    'ngay',
    certificates.map(({ calibratedAt = '' }) => calibratedAt),
  )
  return found
}
