// A signing service on this machine, to try everything that signs: it draws the signatures where the page wants them and
// lets some seconds pass, as if the signer confirmed on the telephone. `appConfig/kySoThu` tells it to do otherwise.
import { createHash, randomBytes } from 'node:crypto'
import { PDFDocument, rgb, StandardFonts } from '@cantoo/pdf-lib'
import { newId } from '#backend/documents/admin'
import type { Backend, Data } from '#backend/services'
import { onFileThread } from '#backend/threads/index'
import { today, timeNow } from '#utils/dates'
import type { SigningAnswer, SigningOperation } from './signing-contract'

/** `appConfig/kySoThu`, for demonstrations and tests; it also decides on jobs that are under way. */
export interface SigningScript {
  /** How long the signer takes; 5 if absent. */
  seconds?: number
  /** What becomes of a job; "pending" lets it wait until this is changed. */
  outcome?: 'signed' | 'pending' | 'rejected' | 'cancelled' | 'expired' | 'error'
  /**
   * Copied into the job when it settles, so a later change here no longer reaches that job.
   */
  reason?: string
  /** Refuses new jobs with this code: "SIGN_METHOD_DISABLED" (of the workflow method), "CAN_SO_CCCD" … */
  refuse?: string
}

/**
 * Kept in the documents; once `status` leaves "pending", `follow` never changes it again.
 */
interface Job {
  status: NonNullable<SigningScript['outcome']>
  /**
   * Changes only the word for waiting in the status answer.
   */
  workflow: boolean
  created: number
  reason?: string
  /** Goes into the addresses of its files. */
  secret: string
}

/**
 * In points from the top left corner of the page's crop box; pages count from 1.
 */
interface Box {
  pageNumber?: number
  x: number
  y: number
  widthPt: number
  heightPt: number
  imageBase64?: string
}

const LINK_LIFE = 15 * 60_000
/**
 * A refusal code missing here gets 400, unless the caller passes a status of its own.
 */
const statuses: Record<string, number> = { SIGN_METHOD_DISABLED: 403, SERVICE_UNAVAILABLE: 503 }

const jobPath = (id: string) => `signingJobs/${id}`
export const signedFile = (id: string) => `signing/${id}.pdf`
export const uploadedFile = (id: string) => `signing/uploads/${id}.pdf`
/**
 * The key covers the expiry too: another `until` in the address needs another key.
 */
export const linkKey = (secret: string, until: string) =>
  createHash('sha256').update(`${secret} ${until}`).digest('hex')

const refusal = (code: string, error: string, status = statuses[code] ?? 400): SigningAnswer => ({
  status,
  answer: { success: false, code, error },
})

interface Drawing {
  pdf: Uint8Array
  boxes: Box[]
  jobId: string
}
export const drawSignatures = onFileThread(
  import.meta.url,
  'drawSignatures',
  async ({ pdf, boxes, jobId }: Drawing) => {
    const document = await PDFDocument.load(pdf)
    const font = await document.embedFont(StandardFonts.Helvetica)
    // Keyed by the picture's text, so that one stamp used in several boxes is embedded only once.
    const images = new Map<string, Awaited<ReturnType<typeof document.embedPng>>>()
    for (const { pageNumber = 1, x, y, widthPt: width, heightPt: height, imageBase64 } of boxes) {
      const page = document.getPage(pageNumber - 1)
      const { x: left, y: bottom, height: pageHeight } = page.getCropBox()
      // With a crop box 842 high starting at 0, a box at y 100 and 50 high gets its lower edge at
      // 842 - 100 - 50 = 692.
      const box = { x: left + x, y: bottom + pageHeight - y - height, width, height } // the page counts from the top
      page.drawRectangle({ ...box, borderColor: rgb(0.1, 0.4, 0.2), borderWidth: 0.5, opacity: 0 })
      if (imageBase64) {
        let image = images.get(imageBase64)
        if (!image) {
          const bytes = Buffer.from(imageBase64.replace(/^data:[^,]*,/, ''), 'base64')
          // A PNG begins with the byte 0x89; anything else is taken for a JPEG, and one that is
          // neither throws.
          image = await (bytes[0] === 0x89 ? document.embedPng(bytes) : document.embedJpg(bytes))
          images.set(imageBase64, image)
        }
        // Keeps the proportions: a 200 by 100 picture in a 100 by 80 box becomes 100 by 50, with
        // 15 points free above and below.
        const { width: w, height: h } = image.scaleToFit(width, height)
        page.drawImage(image, { x: box.x + (width - w) / 2, y: box.y + (height - h) / 2, width: w, height: h })
      }
      // Below the picture, whose last line it would cover.
      const below = Math.max(bottom + 1, box.y - 4.5)
      page.drawText(`${jobId.slice(0, 8)} ${today()} ${timeNow()}`, { x: box.x + 2, y: below, size: 4, font })
    }
    return document.save()
  },
)

/**
 * Holds no state between calls: jobs live in the documents and PDFs in the files, so a new
 * instance for each request carries on where the last one stopped.
 */
export function localSigning(
  backend: Backend,
  base: string,
): Record<SigningOperation, (input: Data) => Promise<SigningAnswer>> {
  const { documents, files } = backend
  const script = () => documents.get<SigningScript>('appConfig/kySoThu') ?? {}

  const find = (input: Data) => {
    const jobId = String(input.jobId ?? '')
    // The pattern keeps slashes out of the document path; a missing or empty id finds nothing.
    const job = /^\w+$/.test(jobId) ? documents.get<Job>(jobPath(jobId)) : null
    return job && { jobId, job: follow(jobId, job) }
  }
  /** Brings the job to where it must be by now. */
  function follow(jobId: string, job: Job): Job {
    const { seconds = 5, outcome = 'signed', reason } = script()
    if (job.status !== 'pending' || outcome === 'pending' || Date.now() < job.created + seconds * 1000) return job
    documents.update(jobPath(jobId), { status: outcome, reason })
    return { ...job, status: outcome, reason }
  }
  const link = (name: string, id: string, secret: string) => {
    // Each answer carries a new link with its own quarter of an hour.
    const until = String(Date.now() + LINK_LIFE)
    return `${base}/${name}?${new URLSearchParams({ id, until, key: linkKey(secret, until) }).toString()}`
  }
  const unknown = () => refusal('JOB_NOT_FOUND', 'Không tìm thấy hồ sơ ký.', 404)

  // The first source that applies decides: a well-formed `uploadId` without a file gives
  // undefined, even if a `pdfUrl` came along. Addresses are only looked up among the stored files,
  // never fetched.
  async function source({ uploadId, pdfUrl, pdfBase64 }: Data) {
    if (typeof uploadId === 'string' && /^\w+$/.test(uploadId)) return (await files.get(uploadedFile(uploadId)))?.bytes
    const stored = typeof pdfUrl === 'string' ? files.findByUrl(pdfUrl) : null
    if (stored) return (await files.get(stored.name))?.bytes
    // An empty text gives an empty buffer, which passes the check for a missing PDF and fails only
    // when it is loaded.
    return typeof pdfBase64 === 'string' ? Buffer.from(pdfBase64, 'base64') : undefined
  }

  return {
    async openApiSign(input) {
      const { refuse } = script()
      const workflow = input.signMethod === 'pellam_workflow'
      // "SIGN_METHOD_DISABLED" stops the workflow method alone; any other code stops every new
      // job.
      if (refuse && (workflow || refuse !== 'SIGN_METHOD_DISABLED'))
        return refusal(refuse, `Dịch vụ ký thử từ chối: ${refuse}`)
      if (!(input.phoneNumber || input.creatorPhone) || !(input.email || input.creatorEmail))
        return refusal('SIGNER_NOT_FOUND', 'Thiếu số điện thoại hoặc email của người ký.')
      const pdf = await source(input)
      if (!pdf) return refusal('PDF_MISSING', 'Không nhận được tệp PDF cần ký.')
      const jobId = newId()
      let signed: Uint8Array
      try {
        // Drawn before anybody has confirmed, so an unusable PDF is refused at once. Until the job
        // is signed, only the link is held back.
        signed = await drawSignatures({ pdf, boxes: (input.signatureImages ?? []) as Box[], jobId })
      } catch (error) {
        return refusal('PDF_INVALID', `Không đặt được chữ ký lên tệp: ${(error as Error).message}`)
      }
      // The file comes before the job: if storing it fails, no job is left that points to nothing.
      await files.put(signedFile(jobId), signed, 'application/pdf')
      const secret = randomBytes(24).toString('base64url')
      documents.set(jobPath(jobId), { status: 'pending', workflow, created: Date.now(), secret } satisfies Job)
      return { status: 200, answer: { success: true, jobId } }
    },

    async openApiSignStatus(input) {
      const found = find(input)
      if (!found) return unknown()
      const { jobId, job } = found
      const answer: Data = { status: job.status }
      // Only the answer is renamed; the stored status stays "pending", which `follow` tests for.
      if (job.status === 'pending' && job.workflow) answer.status = 'awaiting_creator_confirm'
      if (job.status === 'signed') answer.signedPdfUrl = link('signedPdf', jobId, job.secret)
      if (job.reason) answer[job.status === 'error' ? 'errorMessage' : 'rejectReason'] = job.reason
      return { status: 200, answer }
    },

    async openApiSignedFile(input) {
      const found = find(input)
      if (!found) return unknown()
      if (found.job.status !== 'signed') return refusal('NOT_SIGNED', 'Hồ sơ chưa ký xong.', 409)
      return { status: 200, answer: { signedPdfUrl: link('signedPdf', found.jobId, found.job.secret) } }
    },

    async openApiUploadInit() {
      const uploadId = newId()
      const secret = randomBytes(24).toString('base64url')
      // The link's key is derived from this secret, so it must be stored for the key to be
      // computed again.
      documents.set(`signingUploads/${uploadId}`, { secret, created: Date.now() })
      const requiredHeaders = { 'Content-Type': 'application/pdf', 'x-goog-content-length-range': '0,20971520' }
      const uploadUrl = link('uploadPdf', uploadId, secret)
      return { status: 200, answer: { success: true, uploadId, uploadUrl, requiredHeaders } }
    },

    async openApiSignCancel(input) {
      const found = find(input)
      if (!found) return unknown()
      // `find` has already settled a job whose time is up, so this cancels only one that still
      // waits; the answer is the same either way.
      if (found.job.status === 'pending') documents.update(jobPath(found.jobId), { status: 'cancelled' })
      return { status: 200, answer: { success: true } }
    },
  }
}
