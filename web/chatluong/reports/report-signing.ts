// The two signatures of a quality report: the compiler's, which hands it in, and the approver's, which publishes it. Each is
// confirmed on the signer's telephone; its stamp stands on the report's pages.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import { askReason, showConfirm } from '#components/dialog'
import { download } from '#utils/server/download'
import { me } from '#utils/me'
import { Permissions } from '#utils/account/permissions'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import { isPublished, QUALITY_REPORTS, type QualityReport, type SignAnchor } from '#records/quality-reports'
import {
  bareSignature,
  SIGNER_IDENTITY,
  signingPurpose,
  type SignerIdentity,
  USER_SIGNATURES,
  type UserSignature,
} from '#records/signing'
import { actor } from '#chatluong/trash/action-log'
import { sayWithdrawn, withdrawnSince } from '#chatluong/reports/core/report-lots-rules'
import { showDayTime, thisMoment } from '#utils/dates'
import { db, doc, getDoc, getDocFromServer } from '#utils/db'
import { getBlob, ref, storage } from '#utils/server/files'
import { publish } from '#utils/modules'
import { editPdf } from '#utils/papers/pdf-changing'
import { fileToBase64 } from '#utils/server/base64'
import { cardNumber } from '#utils/papers/signer'
import { fetchSigned, KySo, type SignatureImage, UNKNOWN_SIGNER, waitForSigning } from '#utils/papers/signing'
import { openQReportDetail, reportActions } from './report-detail'
import { isRebuilt, NOT_COMPILER } from './report-draft'
import { amendedBy, publishReport, refuseChanged, resultsRead } from './report-publication'
import {
  qualityReports,
  isStillDraft,
  changeReport,
  loadQualityReports,
  reportsOfDay,
  showPeriod,
  storeFile,
  withFinalFile,
} from './report-store'
import { companyTag } from '#utils/settings'

// ---- the stamp

const mm = (length: number) => (length * 72) / 25.4
const FONT = '"Segoe UI", Arial, sans-serif'

/** A PNG of 900 × 300 pixels as bare base64. */
function signStampPicture(name: string, role: string, time: string): string {
  // 900 × 300 has the same 3:1 shape as the 45 × 15 mm that `stampPositions` gives it, so the
  // picture is not stretched.
  const canvas = document.createElement('canvas')
  const [width, height] = [900, 300]
  Object.assign(canvas, { width, height })
  const pen = canvas.getContext('2d')!
  const fill = (colour: string, ...area: [number, number, number, number]) => {
    pen.fillStyle = colour
    pen.fillRect(...area)
  }
  const write = (text: string, y: number, style: string, colour: string) => {
    pen.font = `${style} ${FONT}`
    pen.fillStyle = colour
    pen.fillText(text, 34, y)
  }
  // The ground comes first, since it would cover whatever was drawn before it. It is slightly
  // see-through.
  fill('rgba(255, 255, 255, 0.92)', 0, 0, width, height)
  pen.strokeStyle = '#1e40af'
  pen.lineWidth = 3
  // A stroke is centred on its path: 3 pixels wide and set in by 1.5, the frame lies wholly inside
  // the canvas.
  pen.strokeRect(1.5, 1.5, width - 3, height - 3)
  fill('#1e40af', 1.5, 1.5, 14, height - 3)
  write('CHỮ KÝ SỐ', 46, '600 30px', '#1e40af')
  // NFC joins letters and their accents into single characters before the cut. Otherwise a
  // Vietnamese name would use up its 30 places sooner and could lose an accent at the end.
  write(name.normalize('NFC').toUpperCase().slice(0, 30), 100, 'bold 40px', '#0f172a')
  write(role.normalize('NFC').slice(0, 42), 146, '28px', '#334155')
  pen.strokeStyle = '#cbd5e1'
  pen.lineWidth = 2
  pen.beginPath()
  pen.moveTo(34, 172)
  pen.lineTo(876, 172)
  pen.stroke()
  write(time, 210, '27px', '#475569')
  write(`Ký số theo chuẩn PKCS#7${companyTag && ` —${companyTag}`}`, 248, 'italic 23px', '#64748b')
  // Cuts off everything up to the first comma, the "data:image/png;base64," in front.
  return canvas.toDataURL('image/png').replace(/^data:[^,]*,/, '')
}

/**
 * Only the first pages are stamped: a report of 14 pages carries stamps on pages 1 to 10.
 */
const MOST_PAGES = 10
/** Points of a landscape A4 page. */
const PAGE_HEIGHT = 595

/**
 * One stamp for each page, and at least one when the count is 0 or unknown. Step 1 stands from 150
 * to 195 mm across and step 2 from 196 to 241 mm, so the second signature leaves the first one
 * uncovered. 150 mm are about 425 points.
 */
const stampPositions = (pages: number | undefined, step: 1 | 2, imageBase64: string): SignatureImage[] =>
  Array.from({ length: Math.min(MOST_PAGES, Math.max(1, pages || 1)) }, (_, at) => ({
    type: 'signature',
    pageNumber: at + 1,
    isPtBased: true,
    x: mm(step === 1 ? 150 : 196),
    y: mm(3),
    widthPt: mm(45),
    heightPt: mm(15),
    pageHeightPt: PAGE_HEIGHT,
    imageBase64,
  }))

/** The signer's own hand in the place that the last page keeps for it. */
const handPosition = ({ page, x, y, width, height }: SignAnchor, imageBase64: string): SignatureImage => ({
  type: 'signature',
  pageNumber: page,
  isPtBased: true,
  x: mm(x),
  y: mm(y),
  widthPt: mm(width),
  heightPt: mm(height),
  pageHeightPt: PAGE_HEIGHT,
  imageBase64,
})

// ---- what a request needs

async function signingSettings() {
  // Missing settings end the signing here, before any file is fetched or a request reaches the
  // signer's telephone.
  const config = await KySo.napCauHinh()
  if (!config)
    throw new Error('Chưa cấu hình appConfig/openApiSign. Vào app-isohoso/app-vanban cấu hình credentials trước.')
  if (!config.clientUsername)
    throw new Error('Cấu hình ký số chưa có tên đơn vị ký. Vào trang ISO, mục cấu hình ký số, để bổ sung.')
  return config
}

/** The picture of the signed-in person's signature; undefined where there is none. */
async function ownSignaturePicture(): Promise<string | undefined> {
  const uid = me.id
  if (!uid) throw new Error('Chưa đăng nhập')
  // Tried in this order: the PNG file, the JPG file, then the picture kept in the database. The
  // first that can be read wins.
  for (const name of ['signature.png', 'signature.jpg'])
    try {
      return await fileToBase64(await getBlob(ref(storage, `${USER_SIGNATURES}/${uid}/${name}`)))
    } catch {
      // The next one; who has none signs with the stamp alone.
    }
  // A failed read counts as no picture, and an empty one becomes undefined, so a missing picture
  // does not stop the signing.
  const stored = await getDoc(doc(db, USER_SIGNATURES, uid)).catch(() => undefined)
  return bareSignature(stored?.data() as UserSignature | undefined) || undefined
}

export const pdfAsBase64 = async (address: string) => fileToBase64(await download(address))

// ---- signing

const steps = {
  1: { role: 'TKKL', text: 'Người lập báo cáo (TKKL)', way: 'tao', from: 'draftPdfUrl', to: 'signedPdfUrl' },
  2: {
    role: 'TPKN',
    text: 'Phụ trách phòng kiểm nghiệm (TPKN)',
    way: 'duyet',
    from: 'signedPdfUrl',
    to: 'finalPdfUrl',
  },
} as const

/** Has the report's file signed and answers the address of its signed copy. */
async function signFile(report: QualityReport, step: 1 | 2): Promise<string> {
  // The two steps form a chain: step 2 takes as its source the file that step 1 stored, so the
  // final PDF is built on the compiler's signed copy and not on the draft.
  const { role, text, way, from, to } = steps[step]
  const config = await signingSettings()
  if (!report[from]) throw new Error('Phiếu chưa có bản PDF để ký. Bấm "Dựng lại PDF" trước.')
  // Fetched only to count the pages for the stamps; the service itself is given the address.
  const pdf = await download(report[from])
  const pages = (await editPdf(pdf)).getPageCount()
  const stamp = signStampPicture(me.name, text, showDayTime(thisMoment().toISOString()))
  const hand = await ownSignaturePicture()
  // Found by the role of this step. A report without a place for that role gets the stamps alone,
  // even if the signer has a picture.
  const anchor = report.signAnchors?.find((one) => one.role === role)
  const { uid, phone, email } = me.record!
  const soCccd = await cardNumber(uid)
  const send = async () => {
    // Read at each sending, not once beforehand: after the signer has entered his details below,
    // the second sending picks them up. They come before the telephone and email of his account.
    const stored = await getDoc(doc(db, SIGNER_IDENTITY, uid)).catch(() => undefined)
    const known = stored?.data() as SignerIdentity | undefined
    return KySo.guiKy(config, {
      vaiTro: way,
      phone: known?.phone || phone,
      email: known?.email || email,
      ...(soCccd && { soCccd }),
      fileName: `bao-cao-chat-luong-${report.sampleDate || report.id}.pdf`,
      title: `Báo cáo chất lượng SVR ngày ${showPeriod(report)}`,
      signatureImages: [...stampPositions(pages, step, stamp), ...(hand && anchor ? [handPosition(anchor, hand)] : [])],
      pdfUrl: report[from],
      purpose: signingPurpose(QUALITY_REPORTS, report.id, to),
    })
  }
  let answer = await send()
  // Who signs for the first time says here by which number and address the service knows him.
  if (UNKNOWN_SIGNER.test(answer.code ?? '')) {
    // Loaded only when it is needed. If the signer closes the form without saving, the first
    // answer stands and its refusal is reported below.
    const { editSignerIdentity } = await import('#iso/signing/signature')
    if (await editSignerIdentity()) answer = await send()
  }
  if (!answer.success) throw new Error(answer.thongBao || answer.error || 'Dịch vụ ký số không nhận hồ sơ.')
  showToast('Đã gửi ký. Mở app Pellam trên điện thoại để xác nhận.', 'info')
  // The state may be reported many times with the same words; remembering the last ones shows each
  // new message once.
  let told = ''
  const { status, signedPdfUrl, message } = await waitForSigning(config, answer, {
    onState({ status: now, message: said }) {
      if (now !== 'pending' || !said || said === told) return
      told = said
      showToast(said, 'info')
    },
  })
  // Running out of time is told apart from a refusal, and must be asked first: without a signed
  // file it would otherwise read as a failed signature.
  if (status === 'late') throw new Error('Hết thời gian chờ ký (5 phút)')
  if (!signedPdfUrl) throw new Error(`Ký số thất bại: ${message || status}`)
  // The service forgets the file after a quarter of an hour.
  const signed = await fetchSigned(config, answer.jobId!, signedPdfUrl)
  // The file is stored, but the report does not point to it yet. The callers enter the address
  // through `changeReport`, after checking that the report is still the same.
  return storeFile(report.id, to, new Blob([signed], { type: 'application/pdf' }))
}

let signing = false
/**
 * One signing at a time on this page. A second is refused at once instead of waiting its turn, and
 * the mark is cleared whether the work succeeds or fails.
 */
async function alone(work: () => Promise<unknown>) {
  if (signing) throw new Error('Đang có một báo cáo chờ ký trên trang này. Ký xong rồi làm tiếp.')
  signing = true
  try {
    await work()
  } finally {
    signing = false
  }
}

/** Nobody signs what he does not see: colleagues may have rebuilt, signed or sent it back since the list was read. */
async function refuseOld({ id, status, draftPdfUrl, signedPdfUrl, sampleDate }: QualityReport) {
  // Asked of the server, since a cached copy could be as old as the list. A deleted report has no
  // status and so counts as changed.
  const now = (await getDocFromServer(doc(db, QUALITY_REPORTS, id))).data() as QualityReport | undefined
  if (now?.status !== status || now.draftPdfUrl !== draftPdfUrl || now.signedPdfUrl !== signedPdfUrl) {
    // The list is read again before the refusal, so that the signer then looks at the report as it
    // is now.
    await loadQualityReports()
    throw new Error('Phiếu đã thay đổi từ lúc bạn mở trang. Xem lại rồi làm tiếp.')
  }
  // The report itself may be unchanged while lots were withdrawn from other reports of its day;
  // those stop the signing too.
  const withdrawn = withdrawnSince(now, await reportsOfDay(sampleDate))
  if (withdrawn.length) throw new Error(sayWithdrawn(withdrawn))
}

/** The compiler's signature: the report goes to the approver. */
const qrSignDraft = (report: QualityReport) =>
  alone(async () => {
    await Permissions.loadRights() // a right that was lent may have ended since
    if (!me.may('quality.compile')) throw new Error(NOT_COMPILER)
    await refuseOld(report)
    await resultsRead()
    // Checked before the request goes out, so nobody is asked to confirm a PDF whose results no
    // longer hold.
    refuseChanged(report)
    const signedPdfUrl = await signFile(report, 1)
    await changeReport(report.id, { action: 'sign_1', note: 'TKKL ký số và gửi TPKN duyệt' }, (stored) => {
      // Minutes may pass before the signer confirms. If the draft was rebuilt meanwhile, the
      // signature belongs to the old PDF and must not be entered for the new one.
      if (!isStillDraft(stored) || stored.draftPdfUrl !== report.draftPdfUrl)
        throw new Error('Phiếu đã thay đổi trong lúc chờ ký. Mở lại phiếu để xem.')
      // One that was drawn up by itself and sent back goes the way of all others.
      return { signedPdfUrl, status: 'PENDING_APPROVAL', ...(stored.auto && { auto: false }) }
    })
    showToast('✍️ Đã ký và gửi báo cáo cho TPKN duyệt', 'success')
    await loadQualityReports()
  })

/** Two people answer for a report: who drew it up or signed first cannot approve it, administrators neither. */
function refuseSamePerson({ history }: Pick<QualityReport, 'history'>) {
  const { id } = actor()
  // Goes by the steps in the history: 'sign_1' is what `qrSignDraft` writes. Renaming that action
  // there without changing it here would let the first signer approve his own report.
  if (id && history.some((step) => step.actor === id && ['created', 'sign_1'].includes(step.action)))
    throw new Error('Bạn đã lập hoặc ký báo cáo này ở bước 1. Cần một người khác ký duyệt.')
}

/** The approver's signature; publication follows at once. */
const qrApprove = (report: QualityReport) =>
  alone(async () => {
    await Permissions.loadRights()
    if (!me.may('quality.approve')) throw new Error('⛔ Chỉ lãnh đạo phòng (TPKN) hoặc quản trị mới duyệt')
    // What needs no signature is settled first: the right, the second person and the state are
    // checked before the question is put.
    refuseSamePerson(report)
    await refuseOld(report)
    const count = report.lotsSnapshot.length
    const question = `Ký duyệt và CÔNG BỐ báo cáo ngày ${showPeriod(report)} (${count} lô)?

Kết quả sẽ hiện trên mã QR lô hàng (khách hàng xem được).`
    if (!(await showConfirm(question))) return
    // Read only after the question, which may have stood open for a long while.
    await resultsRead()
    refuseChanged(report)
    const finalPdfUrl = await signFile(report, 2)
    await withFinalFile(report.id, async () => {
      // Read once more, because waiting for the telephone took time; the check inside the
      // transaction compares with these lists.
      await resultsRead()
      await changeReport(report.id, { action: 'approve', note: 'TPKN duyệt và ký số' }, async (stored, transaction) => {
        if (stored.status !== 'PENDING_APPROVAL' || stored.signedPdfUrl !== report.signedPdfUrl)
          throw new Error('Phiếu đã thay đổi trong lúc chờ ký. Mở lại phiếu để xem.')
        refuseSamePerson(stored)
        // The stored report is still PENDING_APPROVAL here, so results and verdicts are compared
        // as well. Once it is approved, `publishReport` no longer compares them.
        refuseChanged(stored)
        await amendedBy(transaction, stored) // approved, it could neither be published nor sent back
        return { finalPdfUrl, status: 'APPROVED' }
      })
    })
    await loadQualityReports()
    // Approval and publication are two separate transactions. If this one fails, the report
    // remains APPROVED and the publishing button of report-publication can finish the work without
    // a new signature.
    await publishReport(report.id)
  })

// ---- sending back

/** Approved, but another amendment has taken the place of its report: it can never be published. */
function isStuck({ status, amends }: QualityReport) {
  // Looks only among the reports loaded on this page: if the amended one is not there, the report
  // does not count as stuck. One that amends nothing is never stuck.
  const old = qualityReports.find(({ id }) => id === amends)
  return status === 'APPROVED' && !!old && !isPublished(old)
}
const maySendBack = (report: QualityReport) => report.status === 'PENDING_APPROVAL' || isStuck(report)

async function qrRejectReport(id: string) {
  const report = qualityReports.find((one) => one.id === id)
  if (!report) return
  if (!me.may('quality.approve')) return showToast('⛔ Chỉ TPKN mới Reject', 'error')
  const WRONG_STATE = 'Báo cáo không ở trạng thái PENDING_APPROVAL'
  if (!maySendBack(report)) return showToast(WRONG_STATE, 'warning')
  const reason = await askReason('Trả lại báo cáo', {
    label: 'Lý do trả lại báo cáo (bắt buộc — TKKL sẽ thấy):',
    yes: 'Trả lại',
    danger: true,
  })
  // An empty reason stops it just as cancelling does, since the compiler is to read why the report
  // came back.
  if (!reason) return
  try {
    await changeReport(id, { action: 'reject', note: `TPKN trả lại: ${reason}`, reason }, (stored) => {
      // Asked again on the stored report: a colleague may have approved it while the reason was
      // being typed.
      if (!maySendBack(stored)) throw new Error(WRONG_STATE)
      const { id: rejectedBy, name: rejectedByName } = actor()
      const rejectedAt = thisMoment().toISOString()
      return { status: 'REJECTED', rejectReason: reason, rejectedBy, rejectedByName, rejectedAt }
    })
  } catch (error) {
    return showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
  showToast('Đã trả lại báo cáo cho TKKL', 'info')
  await loadQualityReports()
  setTimeout(() => void openQReportDetail(id), 300)
}

// ---- their buttons

reportActions.push((report) => {
  // Shown while the button waits for the signer's telephone. The button for handing in is also
  // disabled where `isRebuilt` says so of the report.
  const busy = 'Chờ xác nhận ký…'
  if (isStillDraft(report) && me.may('quality.compile'))
    return busyButton('✍️ Ký và gửi duyệt', () => qrSignDraft(report), { busy, disabled: isRebuilt(report) })
  // From here on the report can be sent back. Signing is offered beside it only if the report is
  // neither `auto` nor stuck; `qrSignDraft` clears `auto` when a compiler signs.
  if (!maySendBack(report) || !me.may('quality.approve')) return nothing
  return html`${button('↩️ Trả lại', () => qrRejectReport(report.id), { look: 'btn btn-outline-danger' })}
  ${report.auto || isStuck(report) ? nothing : busyButton('✍️ Ký duyệt và công bố', () => qrApprove(report), { busy })}`
})

publish({ qrRejectReport })
