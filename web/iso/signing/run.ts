// One signature, from the request to the signing service until the signed file lies in our store; then the document goes on.
import { isIsoAdmin } from '#iso/page'
import { download } from '#utils/server/download'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import { isAsShown, type Signer } from '#iso/documents/core/signatures'
import { mayApproveFor } from '#iso/documents/core/workflow'
import { storeFile } from '#iso/documents/files'
import { carries, type SignedFile, takeSignedStep } from '#iso/documents/steps'
import { getPersonName } from '#iso/names'
import { addressOf } from '#iso/viewers/stored-file'
import { ISO_DOCUMENTS, type IsoDocument } from '#records/iso-documents'
import { bareSignature, SIGNER_IDENTITY, signingPurpose, USER_SIGNATURES, type UserSignature } from '#records/signing'
import { db, doc, getDocFromServer } from '#utils/db'
import { modules, publish } from '#utils/modules'
import { fileToBase64 } from '#utils/server/base64'
import { cardNumber } from '#utils/papers/signer'
import { fetchSigned, KySo, waitForSigning, UNKNOWN_SIGNER } from '#utils/papers/signing'
import { type SignContext, tell } from './context'
import { rememberPerson } from '#iso/pickers/people'
import { thisMoment } from '#utils/dates'
import { SignTimer } from './sign-timer'
import { signatureImages } from './turned-pages'
import { editSignerIdentity, forgetIdentity, signerIdentity, openUserSignatureModal } from './signature'

export const START = '✍️ Bắt đầu ký'

const _urlToBase64 = async (address: string) => fileToBase64(await download(address))

/** The person's picture, or the way to one. */
async function ownSignature() {
  // Prefers what is already loaded and asks the server only when that is null or undefined.
  // Without a picture it opens the signature dialog and throws, so the run ends before anything is
  // sent and has to be started again.
  const own =
    modules.userSignatureData ??
    ((await getDocFromServer(doc(db, USER_SIGNATURES, me.id))).data() as UserSignature | undefined)
  const picture = bareSignature(own)
  if (picture) return picture
  openUserSignatureModal()
  throw new Error('Bạn chưa có ảnh chữ ký. Tải ảnh lên rồi ký lại.')
}

/**
 * Settles everything that can stop the run first: configuration, boxes, picture, identity, and
 * whether the document is unchanged. Only then does it send the request, wait for the signer,
 * fetch the signed file and store it. Every failure is thrown to executeSignDocument, which shows
 * it and restores the button.
 */
async function signFile(context: SignContext): Promise<SignedFile> {
  const { doc: shown, role, pdf, signatures, left } = context
  const config = modules.apiSignConfig ?? (await KySo.napCauHinh(true))
  if (!config?.clientUsername) throw new Error('Chưa có cấu hình ký số. Báo quản trị ISO.')
  if (!signatures.length) throw new Error('Bấm đúp vào trang PDF để đặt ô ký trước.')
  const imageBase64 = await ownSignature()
  // A function rather than a value, because it is asked again after the identity has been read
  // from the server.
  const isKnown = () => !!(signerIdentity().phone && signerIdentity().email)
  // The page's start may have failed to read it: nobody types anew what he has registered.
  if (!isKnown()) publish({ signerIdentity: (await getDocFromServer(doc(db, SIGNER_IDENTITY, me.id))).data() ?? {} })
  if (!isKnown() && !(await editSignerIdentity())) throw new Error('Cần số điện thoại và email đã đăng ký ký số.')
  const { phone, email } = signerIdentity()
  // Read after the dialogs above, which may have stood open for a while. If the document no longer
  // matches what the signer was shown, the run stops; the address sent below comes from this fresh
  // copy.
  const now = (await getDocFromServer(doc(db, ISO_DOCUMENTS, shown.id))).data() as IsoDocument | undefined
  if (!now || !isAsShown(shown, now)) throw new Error('Tài liệu đã thay đổi. Đóng và mở lại để ký bản mới nhất.')

  const pdfKB = Math.round(pdf.size / 1024)
  // Starts only now, so the time somebody spends typing an identity is not measured. After an
  // earlier failure, SignTimer.end(false) finds nothing running and does nothing.
  SignTimer.begin({ docCode: shown.docCode, flowType: role, pdfKB, guiBang: 'địa chỉ tệp' })
  tell(context, 'Đang gửi tài liệu đi ký…')
  const soCccd = await cardNumber(me.id)
  const name = shown.docCode || 'document'
  // The service gets an address of the PDF, not the bytes held in the context, which give only the
  // size for the timer. Reviewer and approver are both sent as 'duyet'; the exact role still goes
  // into purpose. An absent card number leaves its field out altogether.
  const answer = await KySo.guiKy(config, {
    vaiTro: role === 'drafter' ? 'tao' : 'duyet',
    phone,
    email,
    ...(soCccd && { soCccd }),
    fileName: `${name}.pdf`,
    title: `${name} — ${shown.title ?? ''}`,
    signatureImages: await signatureImages(context, imageBase64),
    pdfUrl: await addressOf({ url: now.pdfUrl, path: now.pdfPath }),
    purpose: signingPurpose(ISO_DOCUMENTS, shown.id, role),
  })
  SignTimer.mark('Gửi yêu cầu ký', answer.jobId)
  // A refusal ends the run here. Only a code matching UNKNOWN_SIGNER also calls forgetIdentity,
  // and that is awaited before the error is thrown.
  if (!answer.success) {
    if (UNKNOWN_SIGNER.test(answer.code ?? '')) await forgetIdentity()
    throw new Error(answer.thongBao || answer.error || 'Dịch vụ ký số không nhận hồ sơ.')
  }
  const jobId = answer.jobId!
  tell(context, 'Đã gửi — mở app Pellam trên điện thoại để xác nhận.')

  let questions = 0
  let confirmed = false
  // Asks at an interval of 3000 until the wait ends; closing the dialog aborts left, whose signal
  // is passed along. onState counts the answers and keeps the status line up to date.
  const { status, signedPdfUrl, message } = await waitForSigning(config, answer, {
    every: 3000,
    signal: left.signal,
    onState(state) {
      SignTimer.info('soLanHoi', ++questions)
      // Several answers may say 'approved'; the flag lets the stage and the message appear once.
      if (state.status === 'approved' && !confirmed) {
        confirmed = true
        SignTimer.mark('Chờ người ký xác nhận')
        tell(context, 'Bạn đã xác nhận — dịch vụ đang ký file…')
      } else if (state.status === 'pending' && state.message) tell(context, state.message)
    },
  })
  // Names the stretch that has just ended. Approval seen after 20 s and an end after 26 s give
  // stages of 20 s and 6 s; if no answer said 'approved', the whole 26 s count as waiting for the
  // signer.
  SignTimer.mark(confirmed ? 'Dịch vụ ký file' : 'Chờ người ký xác nhận')
  if (status === 'stopped') {
    // The cancellation is not awaited, so the run ends without waiting for the service's reply.
    if (answer.cach === 2) void KySo.huy(config, jobId)
    throw new Error('Đã dừng ký.')
  }
  if (status === 'late') throw new Error('Hết thời gian chờ ký (5 phút)')
  // The address of the signed file decides, not the status: any other ending without one counts as
  // a failure.
  if (!signedPdfUrl) throw new Error(message || `Ký số thất bại: ${status}`)

  tell(context, 'Đã ký — đang lưu file về hệ thống…')
  const signed = await fetchSigned(config, jobId, signedPdfUrl)
  SignTimer.mark('Tải file đã ký')
  const file = new File([signed], `${name}_signed.pdf`, { type: 'application/pdf' })
  const { url, path } = await storeFile(file, `iso/${shown.id}`)
  SignTimer.mark('Lưu file vào hệ thống')
  const sigMeta = { signedBy: me.id, signedAt: thisMoment().toISOString(), jobId }
  // The service's answer travels along as data, because isStored later compares it with the
  // document's record.
  return { pdfUrl: url, pdfPath: path, pdfSize: file.size, sigMeta, data: answer }
}

/**
 * Runs from the main button and catches its own errors. The busy flag is set before the first
 * await, so a second press cannot start another signature.
 */
export async function executeSignDocument() {
  const context = modules.signCtx
  if (!context || context.button.busy) return
  const before = context.signedResult
  tell(context, '', { does: 'sign', label: '⏳ Đang ký...', busy: true })
  try {
    // An earlier result is still here when an approver's signature succeeded but its submission
    // failed. If the server already has it, the run ends as a success without signing again. If
    // this question itself fails, the result is kept, since it is cleared only below.
    if (before && (await isStored(context, before))) return succeed(context, '')
    // Cleared before signing, so that a failed run leaves no old result for submit to send.
    context.signedResult = null
    context.signedResult = await signFile(context)
    SignTimer.end()
  } catch (error) {
    SignTimer.end(false)
    console.error('[sign]', error)
    // With the dialog closed there is no status line left to write to; the error stays in the
    // console.
    if (context.left.signal.aborted) return
    return tell(context, `❌ ${reasonOf(error)}`, { does: 'sign', label: START })
  }
  if (context.left.signal.aborted) return
  // An approver names nobody after him, so his step is submitted at once. The others first choose
  // the next person, and their button turns to 'submit'.
  if (context.role === 'approver') return finalizeApproverSubmit()
  const [who, label] = context.role === 'drafter' ? ['xem xét', SEND] : ['phê duyệt', PASS]
  tell(context, `✅ Đã ký. Chọn người ${who} rồi gửi.`, { does: 'submit', label })
}

/** An approval may have been stored although its answer was lost. */
async function isStored({ doc: { id }, role }: SignContext, { data }: SignedFile) {
  const now = await getDocFromServer(doc(db, ISO_DOCUMENTS, id))
  return now.exists() && carries(now.data(), role, data)
}

// ---- the document goes on

const SEND = '✅ Gửi xem xét'
const PASS = '✅ Gửi phê duyệt'
const CLOSE = '✅ Hoàn thành — Đóng'

/**
 * Gives the toast and the closing status line for each role. The approver's entry ignores the
 * name, which is why succeed may be called with an empty one.
 */
const endings: Record<Signer, (to: string) => [toast: string, line: string]> = {
  drafter: (to) => [`✅ Đã ký số và gửi xem xét cho ${to}`, `✅ Hoàn tất! Đã chuyển sang người xem xét: ${to}`],
  reviewer: (to) => [`✅ Đã gửi phê duyệt cho ${to}`, `✅ Hoàn tất! Đã chuyển sang người phê duyệt: ${to}`],
  approver: () => ['✅ Đã ký số và ban hành tài liệu', '✅ Hoàn tất! Tài liệu đã được ban hành — trạng thái: Hiệu lực'],
}

function succeed(context: SignContext, to: string) {
  const [toast, line] = endings[context.role](getPersonName(to))
  showToast(toast, 'success')
  tell(context, line, { does: 'close', label: CLOSE })
}

/**
 * Shared by all three roles. The role check matters because the finalizers are published and can
 * be called while a dialog for another role is open.
 */
async function submit(role: Signer, failed: (reason: string) => void) {
  const context = modules.signCtx
  if (!context?.signedResult || context.role !== role) return
  // Taken out before the await, so the person stored, remembered and named in the message is the
  // same even if the choice changes while sending.
  const { doc: document, signedResult, to, comment } = context
  tell(context, context.line, { does: 'submit', label: '⏳ Đang gửi...', busy: true })
  try {
    await takeSignedStep(document, role, signedResult, { to, comment })
  } catch (error) {
    console.error('[sign]', error)
    return failed(reasonOf(error))
  }
  if (role !== 'approver') rememberPerson(role === 'drafter' ? 'reviewer' : 'approver', document.department, to)
  succeed(context, to)
}

/**
 * Builds the failure handler for drafter and reviewer. The button stays on 'submit' and
 * signedResult is kept, so another press sends the same signature without signing again. The
 * context is read anew because the dialog may be closed by then.
 */
const again = (label: string) => (reason: string) => {
  showToast(`Lỗi gửi: ${reason}`, 'error')
  const context = modules.signCtx
  if (context) tell(context, `❌ ${reason}`, { does: 'submit', label })
}

export async function finalizeDrafterSubmit() {
  const context = modules.signCtx
  if (!context?.signedResult) return
  if (!context.to) return showToast('Vui lòng chọn người xem xét', 'error')
  await submit('drafter', again(SEND))
}

export async function finalizeReviewerSubmit() {
  const context = modules.signCtx
  if (!context?.signedResult) return
  if (!context.to) return showToast('Vui lòng chọn người phê duyệt', 'error')
  // Checked before submit, so a refused choice leaves the button and the signed file as they were,
  // and another person can be picked.
  if (!mayApproveFor(context.doc, context.to, { uid: me.id, isAdmin: isIsoAdmin() }))
    return showToast('❌ Người phê duyệt phải khác người soạn (ISO 9001 điều khoản 7.5.2)', 'error')
  await submit('reviewer', again(PASS))
}

/**
 * Unlike the other roles, a failure puts the button back to 'sign'. The retry goes through
 * executeSignDocument, which first asks the server whether the approval was stored after all.
 */
const finalizeApproverSubmit = () =>
  submit('approver', (reason) => {
    showToast(`Lỗi ban hành: ${reason}`, 'error')
    const context = modules.signCtx
    if (context) tell(context, `❌ ${reason}`, { does: 'sign', label: '✒️ Thử lại' })
  })

publish({
  executeSignDocument,
  finalizeDrafterSubmit,
  finalizeReviewerSubmit,
  finalizeApproverSubmit,
  _urlToBase64,
})
