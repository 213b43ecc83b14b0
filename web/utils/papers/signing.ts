// The one client of the group's signing service. Its credentials are on the server: requests go through the relay there.
import { currentEndpoint, SIGNING_SETTINGS, type SigningSettings } from '#records/signing'
import { download } from '#utils/server/download'
import { db, doc, getDoc } from '#utils/db'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { fetchFunction } from '#utils/server/functions'
import { publish } from '#utils/modules'
import { companyTag } from '#utils/settings'

/** Where a signature goes on the page: points from its top left corner. */
export interface SignatureImage {
  type?: string
  pageNumber: number
  isPtBased?: boolean
  x: number
  y: number
  widthPt: number
  heightPt: number
  pageHeightPt?: number
  /** Without the prefix of a data address. */
  imageBase64: string
}

export interface SigningRequest {
  /** `tao`: who drew the document up; `duyet`: who reviews or approves it. */
  vaiTro: 'tao' | 'duyet'
  /** As registered at the signing service. */
  phone?: string
  email?: string
  /** Identity-card number; sent only with all its 12 digits. */
  soCccd?: string
  cccd?: string
  fileName: string
  title?: string
  signerInfo?: object
  signatureImages: readonly SignatureImage[]
  /** The record and the step that the signature is for: `signingPurpose`. Without it no record takes the signature. */
  purpose?: string
  /**
   * The document: from `taiTruoc`, an address that the service can reach, or its bytes. The first one given counts. A file
   * of our own store goes by its address: the server sends it, and knows what was signed.
   */
  uploadId?: string | null
  pdfUrl?: string
  pdfBase64?: string
}

export interface Submitted {
  success: boolean
  jobId?: string
  /** 1: confirmed by the signer alone; 2: a workflow at the service, which lives on until it is cancelled. */
  cach: 1 | 2
  code?: string
  error?: string
  /** Why it failed, for the person who signs. */
  thongBao?: string
  notice?: { code?: string; message?: string }
  warnings?: unknown[]
}

export interface JobState {
  status: 'signed' | 'approved' | 'pending' | 'rejected' | 'expired' | 'error'
  /** Works for 15 minutes. */
  signedPdfUrl: string | null
  message: string
  raw: SigningAnswer
}

interface SigningAnswer {
  /** HTTP status; absent without a connection. */
  _http?: number
  success?: boolean
  code?: string
  error?: string
  [field: string]: unknown
}

const text = (value: unknown) => (typeof value === 'string' ? value : '')

async function ask(operation: string, init: RequestInit = {}): Promise<SigningAnswer> {
  const response = await fetchFunction(operation, init)
  const body = Object(await response.json().catch(() => ({}))) as SigningAnswer
  return { ...body, _http: response.status, ...(!response.ok && { success: false }) }
}
const post = (operation: string, body: object) => ask(operation, { method: 'POST', body: JSON.stringify(body) })

/** Asks about a job. A question that hangs on a weak network must not hold up the next one. */
async function ofJob(operation: string, jobId: string) {
  const patience = new AbortController()
  const timer = setTimeout(() => patience.abort(), 20_000)
  try {
    return await ask(`${operation}?${new URLSearchParams({ jobId }).toString()}`, { signal: patience.signal })
  } finally {
    clearTimeout(timer)
  }
}

const UNAVAILABLE = 'Dịch vụ ký số đang tạm ngưng. Chờ vài phút rồi thử lại.'
const RESTRICTED = `Hồ sơ có người ký ngoài${companyTag} — Tập đoàn không cho tải tệp ra ngoài.`

const explanations: Record<string, string> = {
  SIGN_METHOD_DISABLED: 'Dịch vụ ký số chưa mở cách ký này cho công ty. Hãy báo bộ phận CNTT.',
  CAN_SO_CCCD: 'Dịch vụ ký số cần số CCCD (12 số) của người ký. Nhập số CCCD trong hồ sơ cá nhân rồi ký lại.',
  NORTANE_NOT_LINKED: 'Tài khoản ký của anh/chị chưa liên kết với Tập đoàn. Mở app Pellam để liên kết rồi ký lại.',
  SERVICE_UNAVAILABLE: UNAVAILABLE,
  FILE_RESTRICTED_NORTANE_SIGNER: RESTRICTED,
}

/** The service's answers to a number or address that nobody there has. */
export const UNKNOWN_SIGNER = /^(SIGNER|USER|PHONE|EMAIL|ACCOUNT)_(NOT_FOUND|NOT_REGISTERED|MISMATCH)$/

function explain({ code = '', error, _http }: SigningAnswer) {
  if (explanations[code]) return explanations[code]
  if (UNKNOWN_SIGNER.test(code))
    return 'Dịch vụ ký số không nhận ra anh/chị. Mở trang Hồ sơ ISO → Soạn thảo & duyệt → Chữ ký của tôi, nhập số điện thoại và email đã đăng ký ký số, rồi ký lại.'
  if (code.startsWith('CCCD_'))
    return 'Dịch vụ ký số không nhận số CCCD này. Số CCCD trong hồ sơ cá nhân phải trùng với số đã xác minh trên app Pellam.'
  if (_http === 503) return UNAVAILABLE
  return text(error) || (code ? `Dịch vụ ký số từ chối (${code}).` : 'Dịch vụ ký số không nhận hồ sơ. Hãy thử lại.')
}

function submitted(answer: SigningAnswer, cach: 1 | 2): Submitted {
  const { _http, ...fields } = answer
  // Without a job there is nothing to wait for.
  if (answer.success && answer.jobId) return { ...fields, success: true, cach }
  return { ...fields, success: false, cach, thongBao: explain(answer) }
}

/** When the service last refused the workflow method to the company. It is tried again after six hours. */
const REFUSED_AT = 'kySoCach2TuChoi'
const RETRY_AFTER = 6 * 3_600_000

function workflowIsOff() {
  const since = Date.now() - Number(deviceText(REFUSED_AT) ?? NaN)
  return since >= 0 && since < RETRY_AFTER
}

let settingsRead: SigningSettings | undefined

export const KySo = {
  /** The signing settings, read once; null when nobody has entered them yet. */
  async napCauHinh(afresh = false): Promise<SigningSettings | null> {
    if (settingsRead && !afresh) return settingsRead
    const stored = (await getDoc(doc(db, SIGNING_SETTINGS))).data() as SigningSettings | undefined
    settingsRead = stored && { ...stored, endpoint: currentEndpoint(stored.endpoint ?? '') }
    return settingsRead ?? null
  },

  /** Submits one document for one signer. A refusal is an answer; only a failed connection is an error. */
  async guiKy(_cfg: SigningSettings | null, o: SigningRequest): Promise<Submitted> {
    const { fileName, signatureImages, signerInfo, phone, email, uploadId, pdfUrl, pdfBase64, purpose } = o
    const common = {
      fileName,
      signatureImages,
      ...(uploadId ? { uploadId } : pdfUrl ? { pdfUrl } : { pdfBase64 }),
      ...(signerInfo && { signerInfo }),
      ...(purpose && { purpose }),
    }
    const typed = (o.soCccd || o.cccd || '').replace(/[\s.-]/g, '')
    const idCard = /^\d{12}$/.test(typed) ? typed : undefined

    if (o.vaiTro === 'duyet' && !workflowIsOff()) {
      const answer = await post('openApiSign', {
        ...common,
        signMethod: 'pellam_workflow',
        creatorPhone: phone,
        creatorEmail: email,
        creatorCccd: idCard,
        title: o.title || fileName || 'Văn bản trình ký',
        steps: [{ order: 1, source: 'dorvan' }], // nobody named: the service takes who signs now
      })
      // Any other refusal is for the signer to see: a wrong number would be wrong by the other method too.
      if (answer.code !== 'SIGN_METHOD_DISABLED') return submitted(answer, 2)
      keepOnDevice(REFUSED_AT, Date.now())
      console.warn('[KySo] client chưa bật pellam_workflow ⇒ tạm dùng Cách 1 (hợp lệ tới 01/12/2026)')
    }

    const answer = await post('openApiSign', {
      ...common,
      signMethod: 'external_auth',
      phoneNumber: phone,
      email,
      soCccd: idCard,
    })
    const { code, message } = Object(answer.notice) as { code?: string; message?: string }
    if (answer.notice) console.info('[KySo]', code, message)
    return submitted(answer, 1)
  },

  /** How a job stands. Whatever goes wrong on the way there counts as `pending`: ask again. */
  async trangThai(cfg: SigningSettings | null, jobId: string): Promise<JobState> {
    const raw = await ofJob('openApiSignStatus', jobId).catch((error: unknown): SigningAnswer => {
      console.warn('[KySo]', error)
      return {}
    })
    const { _http = 0 } = raw
    let message = text(raw.message) || text(raw.errorMessage) || text(raw.error)
    const state = (status: JobState['status'], said = message, signedPdfUrl: string | null = null): JobState => ({
      status,
      signedPdfUrl,
      message: said,
      raw,
    })
    const because = (what: string) => (text(raw.rejectReason) ? `${what}: ${text(raw.rejectReason)}` : what)

    switch (raw.status) {
      case 'signed':
      case 'completed':
      case 'delivery_failed': {
        let address = text(raw.signedPdfUrl)
        if (!address)
          address = await KySo.layTep(cfg, jobId).catch((error: Error) => {
            message ||= error.message
            return ''
          })
        return address ? state('signed', message, address) : state('pending')
      }
      case 'approved':
        return state('approved')
      case 'awaiting_creator_confirm':
        return state('pending', 'Mở app Pellam, bấm "Xác nhận trình ký" rồi ký.')
      case 'nortane_signing':
        return state('pending', 'Đã chuyển eOffice NORTANE — chờ lãnh đạo ký.')
      case 'rejected':
      case 'declined':
        return state('rejected', because('Bị từ chối'))
      case 'cancelled':
        return state('rejected', because('Hồ sơ ký đã bị huỷ'))
      case 'expired':
        return state('expired', message || 'Hết hạn chờ ký')
      case 'handoff_error':
      case 'error':
        return state('error')
    }
    if (_http >= 400) console.warn('[KySo]', _http, raw.code, raw.error)
    return state('pending', raw.code === 'SERVICE_UNAVAILABLE' || _http === 503 ? UNAVAILABLE : message)
  },

  /** A fresh address of the signed file; it works for 15 minutes. */
  async layTep(_cfg: SigningSettings | null, jobId: string): Promise<string> {
    const { signedPdfUrl, code, error } = await ofJob('openApiSignedFile', jobId)
    if (signedPdfUrl) return text(signedPdfUrl)
    if (code === 'FILE_RESTRICTED_NORTANE_SIGNER') throw new Error(RESTRICTED)
    throw new Error(text(error) || code || 'Không lấy được tệp đã ký')
  },

  /** Sends the PDF ahead of the request. Null when that fails: it then goes by its address or within the request. */
  async taiTruoc(_cfg: SigningSettings | null, blob: Blob): Promise<string | null> {
    try {
      const { success, uploadUrl, uploadId, requiredHeaders } = await post('openApiUploadInit', {})
      if (!success || !uploadUrl) return null
      const headers = (requiredHeaders ?? {
        'Content-Type': 'application/pdf',
        'x-goog-content-length-range': '0,20971520',
      }) as Record<string, string>
      const { ok } = await fetch(text(uploadUrl), { method: 'PUT', headers, body: blob })
      return (ok && text(uploadId)) || null
    } catch (error) {
      console.warn('[KySo]', error)
      return null
    }
  },

  /** Cancels a job of method 2 that nobody waits for any more; nobody waits for this either. */
  async huy(_cfg: SigningSettings | null, jobId: string): Promise<void> {
    await post('openApiSignCancel', { jobId }).catch((error: unknown) => console.warn('[KySo]', error))
  },
}

export interface Wait {
  /** Milliseconds between two questions, and until it gives up. */
  every?: number
  limit?: number
  /** Each answer on the way, for the status line. */
  onState?: (state: JobState) => void
  /** Ends the wait without cancelling the job. */
  signal?: AbortSignal
}

/** `late`: nobody signed within the limit; `stopped`: by the caller's signal. */
export type Waited =
  | { status: 'signed'; signedPdfUrl: string; message: string }
  | { status: 'rejected' | 'expired' | 'error' | 'late' | 'stopped'; signedPdfUrl: null; message: string }

const MOST_UNHEARD = 5

/** Waits until the signer has decided. A job of method 2 that nobody signed in time is cancelled. */
export async function waitForSigning(
  cfg: SigningSettings | null,
  { jobId = '', cach }: Pick<Submitted, 'jobId' | 'cach'>,
  { every = 5000, limit = 5 * 60_000, onState, signal }: Wait = {},
): Promise<Waited> {
  const end = Date.now() + limit
  let message = ''
  let unheard = 0
  for (;;) {
    await new Promise((done) => setTimeout(done, every))
    if (signal?.aborted) return { status: 'stopped', signedPdfUrl: null, message }
    const state = await KySo.trangThai(cfg, jobId)
    if (signal?.aborted) return { status: 'stopped', signedPdfUrl: null, message }
    const { status, signedPdfUrl } = state
    message = state.message
    onState?.(state)
    if (status === 'signed' && signedPdfUrl) return { status, signedPdfUrl, message }
    if (status === 'rejected' || status === 'expired' || status === 'error')
      return { status, signedPdfUrl: null, message }
    if (Date.now() < end) continue
    // A phone slept while its owner signed on it, and wakes up without a network: he may have signed long ago.
    if (state.raw._http === undefined && unheard++ < MOST_UNHEARD) continue
    if (cach === 2) void KySo.huy(cfg, jobId)
    return { status: 'late', signedPdfUrl: null, message }
  }
}

/** The signed PDF itself, to be stored at once; a new address is asked for when the given one has run out. */
export async function fetchSigned(cfg: SigningSettings | null, jobId: string, address?: string | null): Promise<Blob> {
  const first = address && (await download(address).catch(() => null))
  return first || download(await KySo.layTep(cfg, jobId))
}

publish({ KySo })
