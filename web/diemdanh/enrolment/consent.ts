// Nobody is photographed without having agreed to the use of his face. Whoever stands before the camera answers himself.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { openDialog } from '#components/dialog'
import { whenSent } from '#utils/network'
import type { MessageType } from '#utils/notify'
import { PdpConsent } from '#profile/pdp-consent'
import type { ConsentAction } from '#records/consents'
import type { FaceEnrolment } from '#records/faces'
import { publish } from '#utils/modules'

/**
 * How the consent was given, under which version of the text and, for another person, by whose
 * account it was noted. The time is left out, as nothing here sets it.
 */
export type FaceConsent = Omit<NonNullable<FaceEnrolment['khuonMatDongY']>, 'at'>

const APP = 'app-diemdanh (đăng ký khuôn mặt)'
const TITLE = 'Dùng khuôn mặt để điểm danh'
/**
 * A slower reading counts as unknown, and the question is asked.
 */
const READING_TIMEOUT_MS = 6000
const RECORDING_TIMEOUT_MS = 8000

/** The work itself goes on. */
const hanGio = <Result>(work: Promise<Result>, ms: number) =>
  Promise.race([work, new Promise<never>((_, fail) => setTimeout(() => fail(new Error('het_gio')), ms))])

interface Question {
  tieuDe: string
  loiDau?: string
  moTa: string
  thayThe: string
  nutDongY: string
  nutKhong: string
}

/** Closed by one of its two buttons alone. */
const hopThoai = ({ tieuDe, loiDau, moTa, thayThe, nutDongY, nutKhong }: Question) =>
  new Promise<boolean>((answer) => {
    // The answer comes before the closing, because `closed` answers too: a promise keeps its first
    // result, so a "yes" cannot be overwritten by the false that follows.
    const end = (agreed: boolean, close: () => void) => {
      answer(agreed)
      close()
    }
    openDialog({
      id: 'faceConsent',
      title: tieuDe,
      firm: true,
      guard: false,
      cancel: '',
      body: () =>
        html`<p class="text-secondary">Đồng ý tự nguyện · Luật Bảo vệ dữ liệu cá nhân 2025</p>
          ${loiDau ? html`<p><b>${loiDau}</b></p>` : nothing}
          <p>${moTa}</p>
          <p class="border rounded p-2">${thayThe}</p>
          <a href="/chinh-sach-bao-mat" target="_blank" rel="noopener"
            >Đọc toàn văn Chính sách bảo vệ dữ liệu cá nhân ↗</a
          >`,
      buttons: ({ close }) =>
        html`${button(nutKhong, () => end(false, close))}
        ${button(nutDongY, () => end(true, close), { look: 'btn btn-primary' })}`,
      // Covers a closing without either button, which counts as a refusal; after a button it has
      // no effect.
      closed: () => answer(false),
    })
  })

interface Asked {
  laChinhMinh: boolean
  ten?: string
  /** Account of who takes the photos. */
  nguoiGhiUid?: string
  toast: (message: string, type: MessageType) => unknown
}

/** Nothing when the person refused. */
export async function hoiDongYKhuonMat({
  laChinhMinh,
  ten,
  nguoiGhiUid = '',
  toast,
}: Asked): Promise<FaceConsent | undefined> {
  const { moTa, thayThe } = PdpConsent.MUC.khuonMat
  const version = PdpConsent.PHIEN_BAN
  const question = { tieuDe: TITLE, moTa, thayThe, nutKhong: 'Không đồng ý' }
  // For another person the stored consent is neither read nor written: the question is put every
  // time, and the result carries the account of whoever holds the device.
  if (!laChinhMinh) {
    const loiDau = `Đưa máy cho ${ten || 'người được chụp'} đọc và tự trả lời.`
    if (await hopThoai({ ...question, loiDau, nutDongY: 'Người được chụp đồng ý' }))
      return { hinhThuc: 'truc_tiep', ghiNhanBoi: nguoiGhiUid, version }
    toast('Không chụp: người được chụp không đồng ý. Điểm danh của họ do quản lý trực tiếp xác nhận.', 'info')
    return undefined
  }
  // A failed or late reading ends as undefined, the same as no stored answer, so the person is
  // asked again.
  const stored = await hanGio(PdpConsent.trangThaiMuc('khuonMat'), READING_TIMEOUT_MS).catch(() => undefined)
  // Keeps the version the person agreed to at the time; the present one only fills in where none
  // was stored.
  if (stored?.action === 'agree') return { hinhThuc: 'tu_ghi', version: stored.version || version }
  const record = (action: ConsentAction) => PdpConsent.ghiMuc('khuonMat', action, APP)
  if (!(await hopThoai({ ...question, nutDongY: 'Đồng ý' }))) {
    // Not awaited: the refusal holds at once, whether or not it reaches the server.
    record('withdraw').catch((error) => console.warn('[consent]', error))
    toast('Đã ghi nhận: không dùng khuôn mặt. Điểm danh do quản lý trực tiếp xác nhận.', 'info')
    return undefined
  }
  try {
    // The agreement was given in the dialog, so a failure or a wait beyond eight seconds brings a
    // warning but still returns the consent. The time limit does not cancel the recording, which
    // may yet finish.
    await hanGio(record('agree'), RECORDING_TIMEOUT_MS)
  } catch (error) {
    console.warn('[consent]', error)
    toast(`Chưa gửi được xác nhận đồng ý lên máy chủ — sẽ tự gửi ${whenSent()}.`, 'warning')
  }
  return { hinhThuc: 'tu_ghi', version }
}

publish({ hoiDongYKhuonMat })
