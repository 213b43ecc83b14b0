// From draft over signing to completion and back: confirming the minutes, building their PDF anew, reopening, deleting.
import { html, nothing } from 'lit-html'
import { ask, openDialog } from '#components/dialog'
import { showToast } from '#components/toast'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import {
  type MinutesPdf,
  type Reopening,
  SUPERVISION_MINUTES,
  type SupervisionMinutes,
} from '#records/supervision-minutes'
import { showDay, today } from '#utils/dates'
import { arrayUnion, db, deleteDoc, deleteField, doc, runTransaction, serverTimestamp, updateDoc } from '#utils/db'
import { BB_KHOI, COMMENT_FIELD } from './core/blocks'
import { bbDaCoChuKy, bbLaToTruong, bbTrangThai, bbXoaDuoc, blockOf, mayReopen } from './core/rights'
import { minutesStamp } from './core/values'
import { bbList } from './list'
import { bbLoad, empty, entryHere, form, isTyped } from './minutes'
import { openMinutesDialog, bbLoi } from './modal'
import { bbBanBuoc, bbBanDong, bbBanKhoaHuy, bbBanMo, bbDangBan, isCancelled, type OverlayTask } from './overlay'
import { newVersion, readAgain } from './pdf'
import { reweighed } from './production'
import { bbSinhMa, saveTyped } from './saving'

/**
 * Called afresh for each write, so a write carries its own server time marker and the id of
 * whoever is signed in then. `change` spreads it last, so these two fields win over the same names
 * in what `decide` returns.
 */
const traces = () => ({ updatedAt: serverTimestamp(), updatedBy: me.id })
/**
 * The text goes into the template as a value, so lit-html escapes names and error reasons in it.
 * Callers take a falsy answer as leaving and stop there.
 */
const question = (title: string, text: string, yes: string, danger = false) =>
  ask({ title, text: html`<span class="k-lines">${text}</span>`, yes, danger })

/** Changes the minutes by what is stored at that moment. */
const change = (id: string, decide: (stored: SupervisionMinutes) => object | undefined) =>
  runTransaction(db, async (transaction) => {
    const ref = doc(db, SUPERVISION_MINUTES, id)
    // Firestore runs the transaction again when the document changes before the commit, so
    // `decide` may be called more than once. It must work from `stored` alone, and whatever it
    // sets outside has to be overwritten on each run, as `count` is in bbMoLaiNhap.
    const stored = (await transaction.get(ref)).data() as SupervisionMinutes | undefined
    if (!stored) throw new Error('Biên bản không còn')
    // `decide` has three ways out: throwing gives up the write and passes the error to the caller,
    // undefined writes nothing, and an object is written. An empty object counts as a change too,
    // so the traces are still stored.
    const changes = decide(stored)
    if (changes) transaction.update(ref, { ...changes, ...traces() })
    // False means that `decide` declined, not that something failed; `store` takes it as the sign
    // to try again.
    return !!changes
  })

/** Over a slow network people open others meanwhile: these must not be taken for the ones that they had confirmed. */
function mustStay(id: string) {
  // To be called after each wait with the id taken before it, since `form` is shared and bbMo may
  // have filled it with other minutes. It throws, so nothing after it runs and the caller's catch
  // tells the person.
  if (form.id !== id) throw new Error('Biên bản khác vừa được mở. Mở lại biên bản cần làm rồi bấm lại.')
}

/** The PDF holds what is saved: text that still stands in the form goes there first. */
async function settleTyped() {
  // With nothing typed there may still be an entry on its way to the server. A PDF built now would
  // lack it, so the answer is false until that entry is gone.
  if (!isTyped()) {
    if (entryHere()) showToast('Còn nội dung chờ gửi lên máy chủ. Khi nào gửi xong thì bấm lại.', 'info')
    return !entryHere()
  }
  const text = 'Có mục vừa nhập mà chưa lưu. Bản PDF chỉ có những gì đã lưu.'
  if (!(await question('Lưu nội dung vừa nhập?', text, 'Lưu rồi tiếp tục'))) return false
  // A save that fails stops the caller as well, because its result is passed on as the answer.
  return saveTyped()
}

/** Named at most; of the others only the number is said. */
const MAX_NAMED = 8

/** Weighings are corrected after the tables were filled: nobody signs kilograms that the station no longer has. */
async function settleWeighed(id: string) {
  // `news` only tells what differs; the new weights are not used before `take` is called, which
  // waits for the person's consent.
  const { news, take } = await reweighed()
  mustStay(id)
  if (!news.length) return true
  // With 11 changed lines, 8 are listed and the last line says 3 others; with exactly 8 nothing is
  // added.
  const more = news.length > MAX_NAMED ? `\n… và ${news.length - MAX_NAMED} dòng khác` : ''
  const text = `Từ lúc lấy sản lượng vào biên bản:\n${news.slice(0, MAX_NAMED).join('\n')}${more}`
  // Refusing ends the whole action: there is no way on to signing with the old weights.
  if (!(await question('Trạm cân đã sửa phiếu cân', text, 'Lấy số mới rồi tiếp tục'))) return false
  // The question was another wait. `take` and `saveTyped` are not told an id, so the form has to
  // be checked again right before them.
  mustStay(id)
  take()
  return saveTyped()
}

/** People go on saving while the picture is taken. It counts only if it shows the very state that is confirmed. */
const MAX_TRIES = 4
/**
 * Each round builds a PDF, then compares it with the stored minutes inside the transaction that
 * would write it. If someone saved in between, `change` returns false and the next round takes a
 * new picture. Only such a stale picture leads to another round; an error from `newVersion` or
 * `decide` leaves at once.
 */
async function store(
  task: OverlayTask,
  version: number,
  last: string,
  decide: (stored: SupervisionMinutes, pdf: MinutesPdf) => object,
) {
  // Taken before the first wait, so all rounds write to the same minutes even if the form moves on
  // to others.
  const { id } = form
  for (let attempt = 0; attempt < MAX_TRIES; attempt++) {
    // `version` is the same in all rounds: a picture that was not accepted uses up no number.
    const { fields, isCurrent } = await newVersion(version, task)
    bbBanKhoaHuy(task, last)
    // `isCurrent` is asked about the state read in the transaction, so no save can slip in between
    // the check and the write. The PDF fields are spread last and win over those from `decide`.
    if (await change(id, (stored) => (isCurrent(stored) ? { ...decide(stored, fields), ...fields } : undefined))) return
    bbBanBuoc(task, 'Có người vừa lưu thêm nội dung — đang chụp lại…')
  }
  throw new Error('Nhiều người đang lưu nội dung. Chờ mọi người nhập xong rồi bấm lại.')
}

// ---- confirming

/** Asks for the number of the minutes; null when the leader leaves. `news`: blocks that he may not have read yet. */
export function bbHoiSoBB(code: string, news: readonly string[] = []) {
  // The promise is settled in `closed` alone, so it gets its answer however the dialog ends.
  // `number` stays null unless saving has accepted a value.
  return new Promise<string | null>((answer) => {
    let number: string | null = null
    openDialog({
      title: 'Số biên bản',
      guard: false,
      // The code is set as the default value, not the value, so drawing the dialog again does not
      // overwrite what has been typed.
      body: () =>
        html`<label class="form-label k-req" for="bbSoBB">Số ghi trên biên bản</label>
          <input class="form-control" id="bbSoBB" autocomplete="off" .defaultValue=${code} />
          <p class="form-text m-0">Để nguyên mã của biên bản, hoặc ghi số theo sổ của đơn vị.</p>
          ${
            news.length
              ? html`<div class="alert alert-warning mt-3 mb-0">
                  Có người vừa lưu mục ${news.join(', ')}. Nếu chưa đọc, đóng hộp này để xem lại trước.
                </div>`
              : nothing
          }`,
      save: {
        label: 'Xác nhận biên bản',
        run(dialog) {
          number = dialog.element.querySelector('input')!.value.trim()
          if (number) return
          // An entry of blanks trims to an empty string. It is put back to null so that closing
          // the dialog afterwards still counts as leaving.
          number = null
          dialog.problem = '✕ Chưa ghi số biên bản.'
          return false
        },
      },
      closed: () => answer(number),
    })
  })
}

/**
 * The order matters: typed text and corrected weights are stored first, then the minutes are read
 * again, and only on that reading are missing blocks and the code decided. The number is asked
 * last, just before `confirm`, so the warnings rest on a state as fresh as possible.
 */
export async function bbXacNhan() {
  if (!bbLaToTruong(form.data, me.id)) return showToast('Chỉ tổ trưởng được xác nhận', 'error')
  // `shown` is what the leader had in front of him when he pressed the button. It is kept to be
  // compared with the later reading.
  const { id, data: shown } = form
  if (!id || !(await settleTyped())) return
  try {
    mustStay(id)
    if (!(await settleWeighed(id))) return
    const data = await readAgain(id)
    mustStay(id)
    // Members go on filling in their blocks, and the production side comments on them.
    const isNews = (block: string) => {
      const [was, now] = [blockOf(shown, block), blockOf(data, block)]
      // An unchanged time of entry leaves only the comment to compare. A changed time is news
      // unless the leader himself made the last entry: a block going from 08:00 to 08:20 is named
      // if a member saved it, but not if he did.
      return now._luc === was._luc ? (now[COMMENT_FIELD] ?? '') !== (was[COMMENT_FIELD] ?? '') : now._boi !== me.id
    }
    const news = Object.entries(BB_KHOI).flatMap(([block, [label]]) => (isNews(block) ? label : []))
    if (!data.thanhVien?.length) return showToast('Lập tổ giám sát trước (chọn tổ trưởng và tổ viên)', 'error')
    // A block counts as missing by its time of entry, not by its fields: saving a block that is
    // not filled stores an empty `_luc`.
    const missing = Object.entries(BB_KHOI).filter(([block, [, required]]) => required && !blockOf(data, block)._luc)
    const text = `Còn ${missing.length} mục bắt buộc chưa nhập:${missing.map(([, [label]]) => `\n  • ${label}`).join('')}

Vẫn xác nhận để chuyển sang bước ký?`
    // Missing blocks only call for a second consent. Without members, by contrast, confirming has
    // already ended above, as nobody could sign.
    if (missing.length && !(await question('Xác nhận biên bản', text, 'Vẫn xác nhận'))) return
    const minutesCode = data.maBienBan || (await newCode(id, data))
    mustStay(id)
    const minutesNumber = await bbHoiSoBB(minutesCode, news)
    // Asked only after the dialog, since other work may have begun while it stood open.
    if (!minutesNumber || bbDangBan()) return
    mustStay(id)
    await confirm(minutesCode, minutesNumber)
  } catch (error) {
    bbLoi(error)
  }
}

async function newCode(id: string, { ngay, doiId, toId, diemGiao, toGiamSatId }: SupervisionMinutes) {
  const code = await bbSinhMa(ngay || today(), doiId, toId || diemGiao, toGiamSatId)
  // A failed write is only logged and the code is returned all the same. `confirmed` then stores
  // it together with the confirmation, as the minutes still have none.
  await updateDoc(doc(db, SUPERVISION_MINUTES, id), { maBienBan: code, ...traces() }).catch(console.warn)
  return code
}

async function confirm(maBienBan: string, soBienBan: string) {
  const { id } = form
  const uid = me.id
  // Judged by the stored state, so when two devices confirm at once the second one gets the error
  // instead of replacing the first confirmation. A code that is already stored stays; the one
  // passed in only fills a gap.
  const confirmed = (stored: SupervisionMinutes) => {
    if (bbTrangThai(stored) !== 'nhap') throw new Error('Biên bản này đã được xác nhận rồi')
    const xacNhan = { luc: minutesStamp(), boi: me.name, uid }
    return { trangThai: 'choKy', soBienBan, xacNhan, ...(!stored.maBienBan && { maBienBan }) }
  }
  const LAST = 'Đang chuyển biên bản sang bước ký…'
  // Not a constant, because the way without a PDF opens a second overlay, and `finally` has to
  // close whichever is the latest.
  let task = bbBanMo('Đang dựng bản ký biên bản', 'Đang tải công cụ dựng PDF…')
  form.number = soBienBan // stands on the sheet before its picture is taken
  try {
    try {
      await store(task, 1, LAST, confirmed)
    } catch (error) {
      // Cancelling leaves the minutes a draft. `finally` still clears the number and closes the
      // overlay, but no success is announced.
      if (isCancelled(error)) return
      console.error('[biên bản] dựng PDF gốc:', error)
      bbBanDong(task)
      const text = `Chưa dựng được bản PDF gốc (${reasonOf(error)}).\nVẫn xác nhận? Người ký sẽ phải đợi bạn dựng lại.`
      if (!(await question('Xác nhận biên bản', text, 'Vẫn xác nhận'))) return
      task = bbBanMo('Đang dựng bản ký biên bản', LAST)
      bbBanKhoaHuy(task, LAST)
      // Writes the confirmation without any PDF fields; bbDungLaiPDF can add them later. The state
      // is checked once more here, and an error from it goes through `finally` to the catch in
      // bbXacNhan.
      await change(id, confirmed)
    }
  } finally {
    form.number = ''
    // After a refused question this closes a task that is closed already, so bbBanDong must bear a
    // second call.
    bbBanDong(task)
  }
  showToast('Đã xác nhận — mời các thành viên ký. Từ giờ chỉ tổ trưởng sửa được nội dung.', 'success')
  await bbLoad()
}

/** The next version, while nobody has signed. */
export async function bbDungLaiPDF() {
  if (!bbLaToTruong(form.data, me.id)) return showToast('Chỉ tổ trưởng dựng lại được', 'error')
  const SIGNED = 'Đã có người ký — dùng “Mở lại để sửa” nếu cần đổi nội dung'
  // Spares the work of building when a signature is already known. The same test is made again in
  // the transaction, for someone may sign while the PDF is being built.
  if (bbDaCoChuKy(form.data)) return showToast(SIGNED, 'error')
  const { id } = form
  if (bbDangBan() || !(await settleTyped())) return
  try {
    mustStay(id)
    if (!(await settleWeighed(id))) return
  } catch (error) {
    return bbLoi(error)
  }
  const task = bbBanMo('Đang dựng lại bản ký biên bản', 'Đang tải công cụ dựng PDF…')
  let version = 0
  try {
    // Counted from the server's reading: 2 gives 3. Where no version is stored, as after a
    // confirmation without a PDF, it gives 1.
    version = ((await readAgain()).pdfVersion ?? 0) + 1
    await store(task, version, 'Đang lưu bản mới vào biên bản…', (stored) => {
      if (bbDaCoChuKy(stored)) throw new Error(SIGNED)
      // Nothing besides the PDF fields and the traces is to change; returning undefined here would
      // drop the whole write only if it reached `change`, so the empty object keeps the meaning
      // plain.
      return {}
    })
  } catch (error) {
    if (isCancelled(error)) return
    console.error(error)
    return showToast(`Dựng lại thất bại: ${reasonOf(error)}`, 'error')
  } finally {
    bbBanDong(task)
  }
  showToast(`Đã dựng bản PDF mới (bản ${version}) — mọi người ký trên bản này`, 'success')
  await bbLoad()
}

// ---- back to a draft

const FINISHED = `Đây là biên bản ĐÃ HOÀN THÀNH.

Mở khoá để sửa sẽ huỷ toàn bộ chữ ký số đã có và cả tổ phải ký lại.
Việc này được ghi lại trong nhật ký biên bản.

Tiếp tục?`
const signedBy = (names: string[]) => `Đã có ${names.length} người ký: ${names.join(', ')}.

Chữ ký số nằm bên trong file PDF nên không gỡ riêng của một người được. Mở lại để sửa sẽ:
  • huỷ toàn bộ chữ ký
  • bỏ bản PDF đã ký (vẫn lưu lại trong nhật ký để tra cứu)
  • sau khi sửa xong, xác nhận lại và mọi người ký lại trên bản mới

Tiếp tục?`
const ONLY_ADMIN = 'Biên bản đã đủ chữ ký và bị khoá — chỉ admin mở lại được'

/**
 * Turns the map of signatures into a list for the log. Where a name is missing, the part of the
 * key before "#" stands in, while `uid` keeps the whole key: "u7#2" gives the name "u7". No
 * signatures give an empty list.
 */
const cancelled = ({ chuKy = {} }: Partial<SupervisionMinutes>): Reopening['daKy'] =>
  Object.entries(chuKy).map(([uid, { ten, luc, cach }]) => ({ uid, ten: ten || uid.split('#')[0]!, luc, cach }))

export async function bbMoLaiNhap() {
  const { id, data } = form
  if (!data) return
  const uid = me.id
  const finished = bbTrangThai(data) === 'hoanThanh'
  if (!mayReopen(data, uid, me.isAdmin)) return showToast(finished ? ONLY_ADMIN : 'Chỉ tổ trưởng mở lại được', 'error')
  const title = 'Mở lại để sửa'
  // Finished minutes that carry signatures are asked about twice, first for unlocking them and
  // then for the signatures by name.
  if (finished && !(await question(title, FINISHED, 'Mở khoá', true))) return
  const names = cancelled(data).map(({ ten }) => ten)
  if (names.length && !(await question(title, signedBy(names), 'Huỷ chữ ký và mở lại', true))) return
  let count = 0
  try {
    await change(id, (stored) => {
      // The right is tested again on the stored state: the last signature may have come in while
      // the questions stood open, and then only an admin may go on.
      if (!mayReopen(stored, uid, me.isAdmin)) throw new Error(ONLY_ADMIN)
      const daKy = cancelled(stored)
      // Counted in the transaction, so the message at the end tells how many signatures were
      // really cancelled, not how many the form knew of. A repeated run overwrites it.
      count = daKy.length
      // Keeps the address, path and version of the PDF that the same write takes out of the
      // minutes. The fallbacks are needed because Firestore rejects undefined as a value.
      const entry: Reopening = {
        luc: minutesStamp(),
        boi: me.name,
        uid,
        adminMoKhoa: bbTrangThai(stored) === 'hoanThanh',
        trangThaiTruoc: stored.trangThai,
        pdfUrl: stored.pdfUrl ?? '',
        pdfPath: stored.pdfPath ?? '',
        pdfVersion: stored.pdfVersion ?? 0,
        daKy,
      }
      // `pdfVersion` goes too, so the next confirmation starts again at version 1; the earlier
      // number remains in the log entry.
      const none = ['pdfUrl', 'pdfVersion', 'pdfPath', 'pdfPages', 'oKy', 'pdfLuc'].map((name) => [name, deleteField()])
      return { trangThai: 'nhap', chuKy: {}, lichSuKy: arrayUnion(entry), ...Object.fromEntries(none) }
    })
  } catch (error) {
    return bbLoi(error)
  }
  showToast(
    count ? `Đã mở lại để sửa — đã huỷ ${count} chữ ký, sửa xong nhớ xác nhận lại` : 'Đã mở lại để sửa',
    'success',
  )
  await bbLoad()
}

// ---- deleting

export function bbXoaBB() {
  const { id, data } = form
  if (!data) return showToast('Chưa mở biên bản nào', 'error')
  if (!bbXoaDuoc(data, me.id, me.isAdmin))
    return showToast('Chỉ tổ trưởng đã lập biên bản hoặc admin mới xoá được', 'error')
  // This is also the word that must be typed, so minutes without a code are deleted by typing
  // their id.
  const code = data.maBienBan || id
  const signatures = Object.keys(data.chuKy ?? {}).length
  openMinutesDialog(
    'Xoá biên bản',
    () =>
      html`<p>
          Biên bản <strong>${code}</strong> — ngày ${showDay(data.ngay)}, ${data.toGiamSatTen}.
          ${signatures ? html`<strong>Đã có ${signatures} chữ ký số.</strong>` : ''}
        </p>
        <p class="text-danger">
          Xoá rồi không khôi phục được. Tệp PDF đã ký vẫn còn trong kho tệp để đối chứng sau này.
        </p>
        <label class="form-label" for="bbXoaMa">Gõ đúng mã biên bản để xác nhận</label>
        <input class="form-control" id="bbXoaMa" placeholder=${code} autocomplete="off" />`,
    async () => {
      // Blanks around the word are forgiven, but upper and lower case must match.
      if ((document.getElementById('bbXoaMa') as HTMLInputElement).value.trim() !== code) {
        showToast('Mã không khớp — chưa xoá gì cả', 'error')
        return false
      }
      // Deletes the document alone, which is why the dialog can say that the signed file remains.
      await deleteDoc(doc(db, SUPERVISION_MINUTES, id))
      showToast(`Đã xoá biên bản ${code}`, 'success')
      // The form is emptied before anything is read again, so that it does not go on holding
      // minutes that no longer exist. While the form is in front, bbList merely marks the list as
      // old.
      empty()
      await Promise.all([bbLoad(), bbList()])
      return true
    },
  )
}
