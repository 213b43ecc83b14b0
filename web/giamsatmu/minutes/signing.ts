// Signing the minutes: through the group's signing service, or by a confirmation without a digital signature.
import { html } from 'lit-html'
import { ask } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { type Personnel, PERSONNEL, mainAssignment } from '#records/personnel'
import {
  bareSignature,
  SIGNER_IDENTITY,
  type SignerIdentity,
  signingPurpose,
  type SigningSettings,
  USER_SIGNATURES,
  type UserSignature,
} from '#records/signing'
import { type MinutesSignature, SUPERVISION_MINUTES, type SupervisionMinutes } from '#records/supervision-minutes'
import { db, doc, FieldPath, getDoc, runTransaction, serverTimestamp, setDoc } from '#utils/db'
import { fileAt, getDownloadURL } from '#utils/server/files'
import { callFunction } from '#utils/server/functions'
import { cardNumber, signatureProblem, storeSignature } from '#utils/papers/signer'
import { KySo, waitForSigning } from '#utils/papers/signing'
import { BB_KHOI } from './core/blocks'
import {
  bbDanhSachKy,
  bbTenVai,
  bbTrangThai,
  blockOf,
  type Minutes,
  signatureOf,
  type SigningRow,
  staleToSign,
} from './core/rights'
import { minutesStamp } from './core/values'
import { bbLoad, form, showsTyped } from './minutes'
import { readAgain } from './pdf'
import { companyTag } from '#utils/settings'

/**
 * Puts a person's signature on the minutes in one of two ways. For a digital one, bbKySo has
 * submit check the stored minutes and send their PDF to the service; bbChoKy then waits for the
 * approval and storeSigned has a server function take the signed file in. If that last step fails,
 * the job stays in `kept`, from which bbLuuLaiBanKy can repeat it without signing again. bbKy
 * instead writes a plain confirmation into the minutes within a transaction. Both ways refuse when
 * the content differs from what was on the screen.
 */
export interface Identity {
  phoneNumber?: string
  email?: string
  position?: string
  soCccd?: string
}

/** The row that is being signed, as its button and the status line show it. */
export const signing = { id: '', oKey: '', status: '', label: '', busy: false }
/**
 * Fields that are not named keep their value, so a new status during the wait leaves the button
 * busy and its label as it was.
 */
const tell = (change: Partial<typeof signing>) => {
  Object.assign(signing, change)
  redraw()
}

/**
 * Holds what storing needs, so that it does not depend on which minutes the form shows by then.
 * signedPdfUrl is '' until the service has reported the signed file.
 */
interface Job {
  bbId: string
  jobId: string
  cfg: SigningSettings
  basePdfVersion: number
  ten: string
  kyKey: string
  signedPdfUrl: string
  identity: Identity
}
let job: Job | undefined
/** Signed at the service, but not yet stored here. */
let kept: Job | undefined
/**
 * Belongs to the latest wait; aborting it makes that wait end as 'stopped'.
 */
let waiting: AbortController | undefined
/**
 * While true, bbKySo refuses to start, as a new job would take over the status line of the one
 * being stored.
 */
let storing = false

// ---- who signs

/** The settings, read once; null when there are none. */
export const bbApiCfg = () => KySo.napCauHinh().catch(() => null)

/**
 * A missing document and a failed read both give an empty record, so callers go on to their next
 * source instead of failing.
 */
const read = async <Found>(...path: [string, ...string[]]): Promise<Partial<Found>> =>
  getDoc(doc(db, ...path)).then(
    (found) => (found.data() ?? {}) as Partial<Found>,
    () => ({}),
  )

/** How the signing service knows the person: as registered there, else as personnel has it. */
export async function bbDanhTinh(): Promise<Identity> {
  const uid = me.id
  const [known, soCccd] = await Promise.all([read<Identity & SignerIdentity>(SIGNER_IDENTITY, uid), cardNumber(uid)])
  let { email, position } = known
  let phoneNumber = known.phoneNumber || known.phone // the management system's page writes `phone`
  // Personnel is read when the phone or the email is missing; a missing position alone does not
  // cause it. The ||= below fills gaps, so registered values win.
  if (!phoneNumber || !email) {
    const own = await read<Personnel & { positionName?: string }>(PERSONNEL, uid)
    // Keeps digits and plus signs: '+84 (90) 12-34' becomes '+84901234'.
    phoneNumber ||= own.phone?.replace(/[^\d+]/g, '')
    email ||= (own.personalEmail || own.email)?.trim()
    position ||= own.positionName || mainAssignment(own)?.positionName
  }
  // Empty values are left out rather than passed as '': submit falls back to the name of the role
  // with ??, which an empty position would stop.
  return {
    ...(phoneNumber && { phoneNumber }),
    ...(email && { email }),
    ...(position && { position }),
    ...(soCccd && { soCccd }),
  }
}

/** What worked stands ready for the next signature. */
export async function bbNhoDanhTinh({ phoneNumber, email, position }: Identity) {
  // Empty values are dropped, so that the merge below does not overwrite what is already stored.
  // The card number is not among the fields written.
  const identity = Object.fromEntries(Object.entries({ phoneNumber, email, position }).filter(([, value]) => value))
  await setDoc(doc(db, SIGNER_IDENTITY, me.id), { ...identity, updatedAt: serverTimestamp() }, { merge: true }).catch(
    (error: unknown) => console.warn('[ký số] nhớ danh tính:', error),
  )
}

/** The person's signature without the prefix of a data address; '' for none. */
export async function bbAnhChuKy() {
  return bareSignature(await read<UserSignature>(USER_SIGNATURES, me.id))
}

export function bbMoLuuChuKy() {
  // The input is not put on the page; clicking it is enough to open the browser's file choice.
  const field = document.createElement('input')
  field.type = 'file'
  // This only guides the choice, so keepSignature checks the chosen file itself.
  field.accept = 'image/png,image/jpeg'
  field.onchange = () => field.files?.[0] && void keepSignature(field.files[0])
  field.click()
}

async function keepSignature(file: File) {
  const problem = signatureProblem(file)
  if (problem) return showToast(problem === 'type' ? 'Chỉ nhận PNG hoặc JPG' : 'Ảnh chữ ký không quá 1MB', 'error')
  showToast('Đang lưu ảnh chữ ký…', 'info')
  try {
    await storeSignature(file, { uid: me.id, userName: me.name, withoutFile: true })
    // Storing the picture does not resume the signing; the person has to press the button again.
    showToast(`Đã lưu ảnh chữ ký — bấm Ký số${companyTag} lại`, 'success')
  } catch (error) {
    showToast(`Lỗi lưu chữ ký: ${reasonOf(error)}`, 'error')
  }
}

/** Other after each confirmation and each saved block: nobody signs what he has not seen. */
const contentOf = (minutes: Minutes) =>
  [minutes?.xacNhan?.luc, ...Object.keys(BB_KHOI).map((block) => blockOf(minutes, block)._luc)].join()
const NOT_YET = 'Biên bản chưa ở bước ký'
const CHANGED = 'Biên bản vừa được sửa. Xem lại nội dung rồi ký.'
/**
 * Also serves as a marker: bbKy compares the refusal with it and shows this one as a success.
 */
const SIGNED = 'Vai này bạn đã ký rồi'
const UNSAVED = 'Có mục vừa nhập mà chưa lưu. Lưu mục rồi ký.'

// ---- the digital signature

const ownRow = (kyKey: string) => bbDanhSachKy(form.data).find((row) => row.kyKey === kyKey && row.uid === me.id)

export async function bbKySo(kyKey: string) {
  // The row must carry the person's own uid, so a key of somebody else's row ends here.
  const row = ownRow(kyKey)
  if (!row) return
  if (showsTyped()) return showToast(UNSAVED, 'error')
  if (storing) return showToast('Đang lưu một bản đã ký — chờ xong rồi ký tiếp', 'info')
  // The earlier bbChoKy then returns without touching the status line, which from here on belongs
  // to this row.
  waiting?.abort() // one at a time
  tell({ id: form.id, oKey: row.oKey, status: 'Đang gửi biên bản đi ký…', label: '⏳ Đang gửi…', busy: true })
  const stop = (status: string) => tell({ status, label: '', busy: false })
  try {
    // No answer means that the job was sent; the button then stays busy until bbChoKy or
    // storeSigned releases it.
    const refusal = await submit(row)
    if (refusal) stop(refusal)
  } catch (error) {
    console.error('[ký số]', error)
    stop(`❌ ${reasonOf(error)}`)
  }
}

/** Answers why it was not sent. */
async function submit(row: SigningRow) {
  // Taken before the first await, because the form may turn to other minutes meanwhile.
  const bbId = form.id
  // What the person has on the screen, to be compared with the fresh read. If a block was saved
  // since, its _luc differs, the two strings differ, and nothing is sent.
  const shown = contentOf(form.data)
  const data = await readAgain(bbId) // somebody may have signed a newer version
  if (signatureOf(data, row)) return `✅ ${SIGNED}` // in another window
  if (bbTrangThai(data) !== 'choKy') return `❌ ${NOT_YET}`
  if (contentOf(data) !== shown) return `❌ ${CHANGED}`
  if (staleToSign(data)) return `❌ ${staleToSign(data)}`
  const { pdfPath, pdfVersion, oKy, maBienBan, soBienBan } = data
  if (!pdfPath || !pdfVersion) return '❌ Biên bản chưa có bản PDF để ký — nhờ tổ trưởng bấm “🔄 Dựng lại bản PDF”.'
  // The place of this row's signature in the PDF; its fields go to the service together with the
  // picture.
  const box = oKy?.[row.oKey]
  if (!box) return '❌ Bản PDF chưa có ô ký của bạn — nhờ tổ trưởng bấm “🔄 Dựng lại bản PDF”.'
  const cfg = await bbApiCfg()
  if (!cfg) return '❌ Chưa có cấu hình ký số — báo quản trị viên, hoặc dùng “xác nhận điện tử”.'
  const [identity, imageBase64] = await Promise.all([bbDanhTinh(), bbAnhChuKy()])
  if (!imageBase64) {
    bbMoLuuChuKy()
    return `Bạn chưa có ảnh chữ ký — chọn ảnh PNG hoặc JPG, rồi bấm Ký số${companyTag} lại.`
  }
  // In the file name each run of characters other than unaccented letters, digits, '_', '.' and
  // '-' becomes one hyphen: '12/BB GS' gives '12-BB-GS.pdf'.
  const number = soBienBan || maBienBan
  const answer = await KySo.guiKy(cfg, {
    // The production side approves what the group has drawn up.
    vaiTro: row.vai === 'doi' ? 'duyet' : 'tao',
    phone: identity.phoneNumber,
    email: identity.email,
    soCccd: identity.soCccd,
    fileName: `${number.replace(/[^\w.-]+/g, '-')}.pdf`,
    title: `Biên bản giám sát ${number}`,
    signerInfo: { name: row.ten, position: identity.position ?? bbTenVai(row.vai) },
    signatureImages: [{ type: 'signature', ...box, imageBase64 }],
    pdfUrl: await getDownloadURL(fileAt(pdfPath)),
    purpose: signingPurpose(SUPERVISION_MINUTES, bbId, row.kyKey),
  })
  if (!answer.success) return `❌ ${answer.thongBao || answer.error || 'Dịch vụ ký số không nhận hồ sơ.'}`
  const { jobId = '', cach } = answer
  // Must be set before bbChoKy is called, which returns at once when there is no job.
  job = { bbId, jobId, cfg, basePdfVersion: pdfVersion, ten: row.ten, kyKey: row.kyKey, signedPdfUrl: '', identity }
  tell({ status: 'Đã gửi — mở app Pellam trên điện thoại để duyệt.', label: '⏳ Chờ duyệt…' })
  // Not awaited: submit ends here, and the wait goes on by itself.
  void bbChoKy(jobId, cfg, pdfVersion, row.ten, cach)
}

const AGAIN = '✍ Ký lại'

/** Waits for the signer's approval, at most five minutes; only one job at a time. */
export async function bbChoKy(jobId: string, cfg: SigningSettings, version: number, ten: string, cach: 1 | 2) {
  waiting?.abort()
  // The local name keeps this wait tied to its own signal after a later one has replaced
  // `waiting`.
  const mine = (waiting = new AbortController())
  if (!job) return
  // A copy, so that a later job put into `job` does not change what is stored for this one.
  const current = { ...job, jobId, cfg, basePdfVersion: version, ten }
  const { status, signedPdfUrl, message } = await waitForSigning(
    cfg,
    { jobId, cach },
    {
      every: 3000,
      signal: mine.signal,
      // This only updates the status line. 'approved' is not the end, as the service still has to
      // sign the file.
      onState(state) {
        if (state.status === 'approved') tell({ status: 'Bạn đã duyệt — hệ thống đang ký file…' })
        else if (state.status === 'pending' && state.message) tell({ status: state.message })
      },
    },
  )
  // Another wait has taken over, and a message here would overwrite its status.
  if (status === 'stopped') return
  if (status === 'late') return tell({ status: '⌛ Hết 5 phút chờ duyệt. Bấm ký lại.', label: AGAIN, busy: false })
  if (status !== 'signed') return tell({ status: `❌ ${message || status}`, label: AGAIN, busy: false })
  await storeSigned({ ...current, signedPdfUrl }, '✅ Đã ký — đang lưu file về hệ thống…')
}

/** A line that counts the seconds until it is stopped. */
function counting(line: (seconds: number) => string) {
  // The seconds come from the clock and not from the number of ticks, so a delayed timer still
  // shows the right time: after 12,400 ms the line says 12. The caller has to call the returned
  // function, or the line goes on replacing later messages.
  const start = Date.now()
  const say = () => tell({ status: line(Math.round((Date.now() - start) / 1000)) })
  const timer = setInterval(say, 1000)
  return () => clearInterval(timer)
}

const fetchSigned = ({ bbId, jobId, signedPdfUrl, basePdfVersion, ten, kyKey }: Job) =>
  callFunction<{ pdfVersion?: number; doThoiGian?: object }>('bbFetchSignedPdf', {
    bbId,
    jobId,
    signedPdfUrl,
    basePdfVersion,
    ten,
    kyKey,
  })

/** The minutes have gone on meanwhile: this file can never be stored. */
const isOutdated = (error: unknown) => /failed-precondition/.test((error as { code?: string }).code ?? '')

async function storeSigned(signed: Job, line: string) {
  tell({ status: line, label: '⏳ Đang lưu…', busy: true })
  storing = true
  const stop = counting((seconds) => `${line} (${seconds}s)`)
  try {
    const { pdfVersion = '', doThoiGian } = await fetchSigned(signed)
    // Stopped before the result is told, since the next tick would write the counting line over
    // it.
    stop()
    if (doThoiGian) console.info('[ký số] chặng lưu file:', doThoiGian)
    kept = undefined
    void bbNhoDanhTinh(signed.identity)
    tell({ status: `✅ Xong — đã ghi chữ ký của bạn (bản ${pdfVersion}).`, label: '', busy: false })
    showToast('Ký số thành công', 'success')
    await bbLoad()
    // A second read six seconds later picks up what has been written to the minutes in between.
    setTimeout(() => void bbLoad(), 6000)
  } catch (error) {
    stop()
    const message = reasonOf(error) || 'không rõ nguyên nhân'
    console.error('[ký số] lưu file thất bại:', error)
    showToast(`Chưa lưu được file đã ký: ${message}`, 'error')
    // Trying again cannot help here, so the job is not kept and the button offers a new signing.
    if (isOutdated(error)) {
      tell({ status: `❌ ${message}`, label: AGAIN, busy: false })
      return bbLoad()
    }
    // The signature exists at the service, so the whole job is kept for another try at storing it.
    kept = signed
    tell({
      status: `❌ Đã ký trên hệ thống${companyTag} nhưng chưa lưu được về đây: ${message} — bấm "Lưu lại bản đã ký".`,
      label: KEEP_SIGNED,
      busy: false,
    })
  } finally {
    storing = false
  }
}
export const KEEP_SIGNED = '💾 Lưu lại bản đã ký'

/** Stores the signed file again; its address may have run out since. */
export async function bbLuuLaiBanKy() {
  if (!kept) return showToast('Không còn bản đã ký để lưu — bấm ký lại', 'error')
  // Held locally, because `kept` is cleared on success and when the file is outdated.
  const signed = kept
  storing = true
  tell({ label: '⏳ Đang lưu…', busy: true })
  const stop = counting((seconds) => `Đang lưu bản đã ký… (${seconds}s)`)
  try {
    // Asks the service for a new address of the file; if that fails, the old one is tried.
    const fresh = await KySo.layTep(signed.cfg, signed.jobId).catch((error: unknown) => {
      console.warn('[ký số] xin lại link tệp đã ký:', reasonOf(error))
      return signed.signedPdfUrl
    })
    const { pdfVersion = '', doThoiGian } = await fetchSigned({ ...signed, signedPdfUrl: fresh })
    if (doThoiGian) console.info('[ký số] chặng lưu file:', doThoiGian)
    kept = undefined
    tell({ status: `✅ Xong — đã ghi chữ ký của bạn (bản ${pdfVersion}).`, label: '', busy: false })
    showToast('Đã lưu bản đã ký', 'success')
    await bbLoad()
  } catch (error) {
    console.error('[ký số] lưu lại thất bại:', error)
    const message = reasonOf(error) || 'Lưu lại thất bại'
    // Has to come before the label is chosen, which depends on whether a job is still kept.
    if (isOutdated(error)) kept = undefined
    tell({ status: `❌ ${message}`, label: kept ? KEEP_SIGNED : AGAIN, busy: false })
    showToast(`Lưu lại thất bại: ${message}`, 'error')
  } finally {
    stop()
    storing = false
  }
}

// ---- without a digital signature

export async function bbKy(kyKey: string) {
  if (bbTrangThai(form.data) !== 'choKy') return showToast(NOT_YET, 'error')
  const row = ownRow(kyKey)
  if (!row) return showToast('Không tìm thấy dòng ký của bạn', 'error')
  if (signatureOf(form.data, row)) return showToast(SIGNED, 'success')
  if (showsTyped()) return showToast(UNSAVED, 'error')
  // Taken before the question is asked: the dialog may stay open while somebody saves a block, and
  // the transaction then answers CHANGED.
  const shown = contentOf(form.data)
  const text = `Ký xác nhận với vai “${bbTenVai(row.vai)}”?\nBiên bản khoá khi đủ chữ ký của tất cả các vai.`
  if (!(await ask({ title: 'Xác nhận điện tử', text: html`<span class="k-lines">${text}</span>`, yes: 'Ký xác nhận' })))
    return
  const signature: MinutesSignature = { ten: me.name, vai: row.vai, luc: minutesStamp(), cach: 'dientu' }
  const ref = doc(db, SUPERVISION_MINUTES, form.id)
  try {
    // Answers '' when the signature was written, else the reason. Firestore may run this function
    // again when the document changes meanwhile, so each check uses the copy read inside and no
    // message is shown from here.
    const refusal = await runTransaction(db, async (transaction) => {
      const stored = (await transaction.get(ref)).data() as SupervisionMinutes | undefined
      if (stored && signatureOf(stored, row)) return SIGNED // in another window
      if (bbTrangThai(stored) !== 'choKy') return NOT_YET
      if (contentOf(stored) !== shown) return CHANGED
      if (staleToSign(stored)) return staleToSign(stored)
      // As a FieldPath the key counts as one name even if it contains dots, and the update leaves
      // the other signatures in chuKy untouched.
      const path = new FieldPath('chuKy', row.kyKey)
      transaction.update(ref, path, signature, 'updatedAt', serverTimestamp(), 'updatedBy', me.id)
      return ''
    })
    if (refusal) {
      showToast(refusal, refusal === SIGNED ? 'success' : 'error')
      // Loads the minutes again, so that the person sees the state that caused the refusal.
      return await bbLoad()
    }
  } catch (error) {
    return showToast(`Lỗi ký: ${reasonOf(error)}`, 'error')
  }
  showToast('Đã ký. Biên bản khoá khi tất cả thành viên ký xong.', 'success')
  await bbLoad()
}
