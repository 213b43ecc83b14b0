// `PdpConsent`: what people have said about the processing of their personal data, and how they change it.
import type { User } from 'firebase/auth'
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { type Dialog, openDialog } from '#components/dialog'
import { failure, redraw, skeleton } from '#components/screens'
import { showToast } from '#components/toast'
import type { ConsentAction, ConsentItem, Consents, ItemConsent } from '#records/consents'
import { auth } from '#utils/server/backend'
import { showDayTime } from '#utils/dates'
import { deviceText, keepInTab, keepOnDevice, tabText } from '#utils/device-store'
import { whenSent } from '#utils/network'
import { publish } from '#utils/modules'
import { settings } from '#utils/settings'
import { whenSaved } from '#utils/documents/when-saved'
import { isForeign } from '#utils/server/whose-page'
import { readConsents, saveItemConsent } from './item-consent'
import { policyKey, savePolicyConsent } from './policy-consent'

const PHIEN_BAN: string = settings.policyVersion
/**
 * Stored with the answer, to tell from where it was given.
 */
const APP = 'web (dữ liệu cá nhân)'
/** Lives as long as the browser tab, which the next person may go on using. */
const laterKey = (uid: string) => `pdpDeSau:${uid}`

interface Item {
  ten: string
  moTa: string
  /** What those who do not agree are offered. */
  thayThe: string
}

/**
 * Keyed by `ConsentItem`: a new item without its texts here does not compile.
 */
const MUC: Record<ConsentItem, Item> = {
  khuonMat: {
    ten: 'Khuôn mặt để điểm danh',
    moTa: 'Khi đồng ý, bạn chụp 5 ảnh khuôn mặt để hệ thống tạo đặc trưng khuôn mặt (dãy số dùng để nhận diện) và chụp ảnh mỗi lần điểm danh. Mục đích: xác nhận đúng người khi chấm công. Thời hạn lưu: ảnh điểm danh 12 tháng; ảnh đăng ký và đặc trưng khuôn mặt lưu đến khi bạn nghỉ việc hoặc rút lại đồng ý. Người xem: quản lý trực tiếp, bộ phận nhân sự, quản trị hệ thống.',
    thayThe: 'Không đồng ý dùng khuôn mặt: điểm danh do quản lý trực tiếp xác nhận; không ảnh hưởng lương, đánh giá.',
  },
  viTri: {
    ten: 'Vị trí trong thời gian làm việc',
    moTa: 'Khi đồng ý, ứng dụng ghi vị trí điện thoại của người trực ca bảo vệ và người lái xe, chỉ từ lúc bắt đầu ca đến lúc kết thúc ca. Mục đích: an toàn cho người làm việc một mình, điều hành ca trực và xe. Thời hạn lưu, người xem và quyền của bạn ghi trong thông báo ghi vị trí.',
    thayThe: 'Không đồng ý ghi vị trí: ứng dụng không ghi vị trí; Công ty trao đổi để bố trí công việc khác.',
  },
}

/**
 * Needs both the agreement and the present version. If PHIEN_BAN were '2', an 'agree' given to '1'
 * would not count, and an empty record does not count either.
 */
const agreedNow = ({ action, version }: Partial<ItemConsent>) => action === 'agree' && version === PHIEN_BAN

/**
 * Undefined when the person has not answered this item; rejects when nobody is signed in.
 */
async function trangThaiMuc(item: ConsentItem) {
  return (await readConsents())[item]
}

// The policy

const policyLink = html`<a href="/chinh-sach-bao-mat" target="_blank" rel="noopener"
  >Đọc toàn văn Chính sách bảo vệ dữ liệu cá nhân ↗</a
>`

/**
 * The open question about the policy. It keeps a second one from opening on top, and `closed`
 * clears it.
 */
let asking: Dialog | undefined

function askPolicy({ uid }: User, before: Consents) {
  if (asking) return
  const answer = async (action: ConsentAction) => {
    // `stored` is false while the answer waits on the device; the person is then told that it will
    // be sent later, not that it has arrived.
    const stored = await whenSaved(savePolicyConsent(uid, { action, app: APP }))
    keepInTab(laterKey(uid), PHIEN_BAN) // also where the answer still waits for the network
    // Closing also runs `closed`, which frees `asking`. The toast therefore comes when the
    // question is gone.
    asking?.close()
    if (!stored) showToast(`Đã lưu trên máy — sẽ gửi ${whenSent()}.`, 'warning')
    else if (action === 'agree') showToast('Đã ghi nhận. Cảm ơn bạn.', 'success')
    else showToast('Đã ghi nhận: bạn không đồng ý với chính sách.', 'info')
  }
  asking = openDialog({
    title: 'Chính sách bảo vệ dữ liệu cá nhân',
    guard: false,
    cancel: 'Để sau',
    body: () =>
      html`<p>
          ${
            before.version
              ? 'Chính sách bảo vệ dữ liệu cá nhân của Công ty có phiên bản mới. Bạn đọc lại và xác nhận.'
              : 'Bạn đọc Chính sách bảo vệ dữ liệu cá nhân của Công ty và xác nhận đã đọc.'
          }
        </p>
        <p>${policyLink}</p>
        <p class="mb-0 text-secondary">
          Xác nhận này không bao gồm khuôn mặt và vị trí: hai mục đó bạn trả lời riêng, và đổi được bất cứ lúc nào trong
          Tài khoản › Dữ liệu cá nhân.
        </p>`,
    buttons: () => busyButton('Không đồng ý', () => answer('withdraw'), { look: 'btn btn-outline-secondary' }),
    save: { label: 'Tôi đã đọc và đồng ý', run: () => answer('agree') },
    // Also reached through 'Để sau': whoever postpones is left in peace in this tab until the
    // policy has another version.
    closed() {
      asking = undefined
      keepInTab(laterKey(uid), PHIEN_BAN)
    },
  })
}

/**
 * Asks whoever has not agreed to the present version, before he begins with the page. If he has begun, the next page asks; so it
 * does after a failure.
 */
async function kiem(account: User | null | undefined) {
  // Tests that need no request come first. Without a network there is no asking, as the stored
  // answer could not be looked up reliably.
  if (!account || isForeign() || !navigator.onLine) return
  // Two marks spare the reading: the one on the device for an agreement found earlier, the one in
  // the tab for an answer or a postponement. Both hold the version, so a new policy makes them
  // ineffective without anybody deleting them.
  if (deviceText(policyKey(account.uid)) === PHIEN_BAN || tabText(laterKey(account.uid)) === PHIEN_BAN) return
  try {
    const consents = await readConsents(account.uid)
    // An agreement found on the server is noted on the device, and the next pages need not read it
    // again.
    if (agreedNow(consents)) keepOnDevice(policyKey(account.uid), PHIEN_BAN)
    else if (!navigator.userActivation?.hasBeenActive) askPolicy(account, consents)
  } catch (error) {
    console.warn('[consent]', error)
  }
}

// The overview

const status = (record: Partial<ItemConsent> | undefined) => {
  // The version plays no part here, unlike in `policyState`: for the single items the last action
  // is shown, whatever policy it was given under.
  const when = record?.at ? ` · ${showDayTime(record.at)}` : ''
  if (!record?.action) return html`<span class="k-st">Chưa trả lời</span>`
  return record.action === 'agree'
    ? html`<span class="k-st ok">Đã đồng ý</span>${when}`
    : html`<span class="k-st warn">Không đồng ý / đã rút</span>${when}`
}

function open() {
  // Undefined until the first reading succeeds; the body shows the skeleton so long.
  let consents: Consents | undefined
  let failed = false

  // Reads the answers anew, at opening and after each change. The previous ones stay on the screen
  // meanwhile, so the buttons do not give way to a skeleton. A failure is kept in `failed` and not
  // thrown, so callers can simply wait for it.
  async function load() {
    failed = false
    redraw()
    try {
      consents = await readConsents()
    } catch (error) {
      console.warn('[consent]', error)
      failed = true
    }
    redraw()
  }

  const answer = async (item: ConsentItem, action: ConsentAction) => {
    let requested = false
    // The assignment is part of the promise that `whenSaved` receives: once the write is through,
    // `requested` already says whether a deletion was asked for. If the write still waits, the
    // first message below is used and `requested` does not matter.
    const write = saveItemConsent(item, action, APP).then(({ yeuCauXoa }) => (requested = yeuCauXoa))
    const stored = await whenSaved(write)
    if (!stored) showToast(`Đã lưu trên máy — sẽ gửi ${whenSent()}.`, 'warning')
    else if (requested) showToast('Đã ghi nhận. Yêu cầu xóa dữ liệu khuôn mặt đã gửi đến quản trị hệ thống.', 'success')
    else showToast('Đã ghi nhận.', 'success')
    await load()
  }

  // Offered only while the present version has no agreement; after the reading the button
  // disappears if the answer now counts.
  const policy = async () => {
    await whenSaved(savePolicyConsent(auth.currentUser!.uid, { app: APP }))
    await load()
  }

  // Offers only what would change something. Without an answer both buttons appear; after 'agree'
  // only the withdrawal, after 'withdraw' only the agreement.
  const faceButtons = (action: ConsentAction | undefined) =>
    html`${
      action === 'agree'
        ? nothing
        : busyButton('Đồng ý', () => answer('khuonMat', 'agree'), { look: 'btn btn-outline-primary' })
    }
    ${
      action === 'withdraw'
        ? nothing
        : busyButton(action === 'agree' ? 'Rút lại đồng ý' : 'Không đồng ý', () => answer('khuonMat', 'withdraw'), {
            look: 'btn btn-outline-secondary',
          })
    }`

  // The module is loaded when somebody presses the button. `moXem` ends when its dialogs are
  // closed, and only then are the answers read again, because a new choice may have been made
  // there.
  const showPositions = async () => {
    const { GpsCamKet } = await import('./gps-cam-ket')
    await GpsCamKet.moXem()
    await load()
  }

  const block = (title: string, state: unknown, text: unknown, buttons: unknown) =>
    html`<section class="border-top pt-3 mt-3">
      <h3 class="h6 mb-1">${title}</h3>
      <p class="mb-2">${state}</p>
      ${text}
      <div class="d-flex flex-wrap gap-2 mt-2">${buttons}</div>
    </section>`

  // Called from the body only after the check for missing `consents`, on which the `!` relies. The
  // item itself may still be undefined, which `status` shows as unanswered.
  const item = (key: ConsentItem, buttons: unknown) => {
    const { ten, moTa, thayThe } = MUC[key]
    const text = html`<p class="mb-2">${moTa}</p>
      <p class="border rounded p-2 m-0">${thayThe}</p>`
    return block(ten, status(consents![key]), text, buttons)
  }

  // An agreement to an older version appears as not confirmed, together with the version that is
  // now to be confirmed.
  const policyState = ({ action, version, at }: Consents) =>
    agreedNow({ action, version })
      ? html`<span class="k-st ok">Đã xác nhận</span> · phiên bản ${version}${at ? ` · ${showDayTime(at)}` : ''}`
      : html`<span class="k-st warn">Chưa xác nhận</span> · phiên bản ${PHIEN_BAN}`

  openDialog({
    title: 'Dữ liệu cá nhân',
    size: 'lg',
    guard: false,
    // The failure is tested first, so it shows even when answers from an earlier reading are still
    // held.
    body() {
      if (failed)
        return failure('Không tải được các lựa chọn của bạn.', 'Kiểm tra mạng rồi thử lại.', () => void load())
      if (!consents) return skeleton()
      return html`<h3 class="h6 mb-1">Chính sách bảo vệ dữ liệu cá nhân</h3>
        <p class="mb-2">${policyState(consents)}</p>
        <div class="d-flex flex-wrap gap-3 align-items-center">
          ${policyLink}
          ${agreedNow(consents) ? nothing : busyButton('Tôi đã đọc và đồng ý', policy, { look: 'btn btn-outline-primary' })}
        </div>
        ${item('khuonMat', faceButtons(consents.khuonMat?.action))}
        ${item(
          'viTri',
          busyButton('Xem thông báo · xác nhận / rút lại', showPositions, {
            look: 'btn btn-outline-secondary text-wrap',
            busy: 'Đang mở…',
          }),
        )}`
    },
  })
  // Started after the dialog is open, so the person sees the skeleton while the answers are being
  // read.
  void load()
}

export const PdpConsent = { PHIEN_BAN, MUC, trangThaiMuc, ghiMuc: saveItemConsent, open, kiem }

publish({ PdpConsent })
declare module '#utils/modules' {
  // Adds the member to the shared interface, so that code using `modules.PdpConsent` is checked
  // against the object above.
  interface Modules {
    PdpConsent: typeof PdpConsent
  }
}
