// A periodic payment that was started as a package: the editor says so, and makes a statement of it with its files.
import { html, nothing } from 'lit-html'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { whileButtonBusy } from '#hosomuasam/documents/merge-pdf'
import { on } from '#hosomuasam/events'
import { showDialog } from '#hosomuasam/messages'
import { loadLatestChanges } from '#hosomuasam/packages/lists'
import { closePackage } from '#hosomuasam/packages/open-package'
import { luuGoi, page } from '#hosomuasam/page'
import { C_GOI } from '#records/procurement'
import { today } from '#utils/dates'
import { db, doc, increment, serverTimestamp, updateDoc } from '#utils/db'
import { getBytes, ref, storage } from '#utils/server/files'
import { dauHieuDinhKy, thangCuaGoi } from './core/periodic'
import { tenBk } from './core/statement'
import { docChungTuBk } from './read-vouchers'
import { statementPage, taiDsBk, taoBangKe } from './statements'

/**
 * Nothing is drawn when no package is open or dauHieuDinhKy finds no sign in it. The signs found
 * are printed, joined by semicolons, so the person sees why the notice appears. The button is
 * drawn for a person with me.writes; its click arrives through the listener at the end, which is
 * bound to the button's id.
 */
export function veCanhDinhKy() {
  const signs = page.package ? dauHieuDinhKy(page.package) : []
  if (!signs.length) return nothing
  return html`<div class="alert alert-warning" role="alert">
    <h3 class="h5">🧾 Hồ sơ này là THANH TOÁN CHI PHÍ ĐỊNH KỲ — không làm theo quy trình mua sắm</h3>
    <p>
      App nhận ra: ${signs.join('; ')}. Khoản chi hộ bằng thẻ (Claude AI, Google Cloud…) theo tờ trình chủ trương làm
      bằng 🧾 Bảng kê như bộ tháng 8: đọc hoá đơn + biên nhận, tra tỷ giá Vietcombank, in bảng kê và giấy thanh toán
      từng người — không cần 3 báo giá, dự toán, hợp đồng.
    </p>
    ${
      me.writes
        ? html`<button type="button" class="btn btn-primary" id="btnSangBangKe">
              → Tạo bộ hồ sơ thanh toán định kỳ</button
            >${page.package!.tep_bg?.length ? ' (mang theo các file đã tải)' : ''}`
        : nothing
    }
  </div>`
}

/**
 * Downloads run one after another, so the result keeps the stored order. A file that cannot be
 * fetched is reported and left out, so the list may come back shorter or empty, while the move to
 * the statement goes on.
 */
async function filesOf(stored: { ten: string; path: string; kieu?: string }[]) {
  const files: File[] = []
  for (const { ten, path, kieu } of stored)
    try {
      files.push(new File([await getBytes(ref(storage, path))], ten, { type: kieu || 'application/pdf' }))
    } catch (error) {
      console.error(error)
      showToast(`Không lấy được file ${ten}: ${reasonOf(error)}`, 'error')
    }
  return files
}

export const chuyenSangBangKe = (button: HTMLButtonElement) =>
  whileButtonBusy(button, async () => {
    // Both are taken before the first wait: the dialog at the end must offer to delete the package
    // the move started from, even if another is open by then.
    const { package: pack, packageId: id } = page
    if (!pack || !me.writes) return
    // Unsaved edits go first. If they cannot be saved, the error ends the move before a statement
    // is made, and the catch below shows it.
    if (!(await luuGoi())) throw new Error('gói còn thay đổi chưa lưu được')
    const ten = pack.ten_goi.trim()
    const all = pack.tep_bg ?? []
    // The first file of a name wins: of a.pdf, b.pdf, a.pdf the third goes, because findIndex
    // answers 0 for it and not 2.
    const stored = all.filter((file, at) => all.findIndex((one) => one.ten === file.ten) === at)
    await taiDsBk()
    // Kept to compare by identity after taoBangKe. Without this check the package's files could be
    // read into a statement that was already open.
    const before = statementPage.statement
    await taoBangKe({ month: thangCuaGoi(pack, today()), name: ten })
    if (!statementPage.statement || statementPage.statement === before) return // the person stayed with an unsaved one
    page.pane = 'statements'
    redraw()
    scrollTo(0, 0)
    const name = tenBk(statementPage.statement)
    const files = await filesOf(stored)
    // With an empty list docChungTuBk would complain about the kind and size of files, hence the
    // test.
    if (files.length) await docChungTuBk(files)
    // Counted on the statement and not on the fetched files, since reading can turn some away or
    // fail to store them.
    const brought = statementPage.statement.tep.length
    showDialog(
      'Đã chuyển sang Bảng kê',
      html`<p>
          Hồ sơ đang ở bộ 🧾 ${name}${brought ? ` — đã mang ${brought} file sang` : ''}. Kiểm người thanh toán, chủ
          trương từng dòng rồi in bảng kê + giấy thanh toán.
        </p>
        <p class="mb-0">
          Gói ${ten} lập nhầm theo quy trình mua sắm — xoá khỏi danh sách? (Dữ liệu vẫn giữ trong hệ thống, khôi phục
          được.)
        </p>`,
      [{ label: 'Xoá gói lập nhầm', look: 'danger', run: () => void xoaGoiNham(id) }, { label: 'Giữ lại' }],
    )
  }).catch((error: unknown) => {
    console.error(error)
    showToast(`Không chuyển được sang Bảng kê: ${reasonOf(error)}`, 'error')
  })

/** Also when another package is open by now. The new version stops whoever still edits it. */
async function xoaGoiNham(id: string) {
  try {
    // The record is marked and stays in the database. The server does the increment, so no earlier
    // version number has to be read first.
    await updateDoc(doc(db, C_GOI, id), {
      da_xoa: true,
      _ver: increment(1),
      sua_luc: serverTimestamp(),
      sua_boi: me.id,
      sua_boi_ten: me.name,
    })
    // The pane is noted before closePackage and set again after it, so the person stays where they
    // were, for example in the new statement.
    const { pane } = page
    if (page.packageId === id) closePackage()
    page.pane = pane
    // A failed refresh is just logged: the package is deleted by now, and the message below still
    // holds.
    await loadLatestChanges().catch(console.error)
    redraw()
    showToast('Đã xoá gói lập nhầm', 'info')
  } catch (error) {
    showToast(`Không xoá được gói: ${reasonOf(error)}`, 'error')
  }
}

on<HTMLButtonElement>('click', '#btnSangBangKe', chuyenSangBangKe)
