// The main pane's second content: the payment statements, or the open one.
import { html, nothing } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import { ask } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { uploadZone } from '#components/fields/upload-zone'
import { showToast } from '#components/toast'
import { dayFirst } from '#hosomuasam/core/dates'
import { dinhDangSo, lamTron } from '#hosomuasam/core/numbers'
import { on } from '#hosomuasam/events'
import { loadPersonnelLater } from '#hosomuasam/people/personnel'
import type { Statement, Voucher } from '#records/payment-statements'
import { tenBk, tinhBangKe } from './core/statement'
import { newStatementLine } from './core/vouchers'
import { xuatExcelBk, xuatPdfGopBk, xuatZipBk } from './exports'
import { onRemoveRow, onStatementButton } from './fields'
import { statementGeneral } from './general'
import { statementLines } from './lines'
import { veDs } from './list'
import { traTyGiaBk } from './rates'
import { docChungTuBk } from './read-vouchers'
import { veGiayBk, veKiemBk } from './sheets'
import {
  statementPage,
  henLuuBk,
  luuBk,
  moBangKe,
  statementDraft,
  deleteStatement,
  deleteVoucherFiles,
} from './statements'

/**
 * For each state of the draft its label and text class. The pane looks the state up here without a
 * fallback, so a new state needs an entry too.
 */
const states = {
  saved: ['✓ Đã lưu', 'text-success'],
  waiting: ['Chưa lưu…', ''],
  saving: ['Đang lưu…', ''],
  conflict: ['⚠ Chưa lưu — xung đột', 'text-danger'],
  failed: ['⚠ Lỗi lưu', 'text-danger'],
} as const

/**
 * Draws the list while no statement is open, otherwise the whole open statement. Nothing is
 * remembered between draws: total, findings and payment sheets are worked out again from the
 * draft, so a change made in place shows after the next redraw.
 */
export function statementsPane() {
  const { statement } = statementPage
  if (!statement) return veDs()
  loadPersonnelLater()
  const [state, look] = states[statementDraft.state]
  const { total } = tinhBangKe(statement)
  // The key is compared by identity. Edits change the same object and keep the fields on the page,
  // with focus and cursor; a record that was read again is a new object, and its fields are built
  // from scratch instead of keeping what had been typed into them.
  return keyed(
    statement, // another one, or the same read anew: new fields
    html`<div class="k-bar align-items-start mb-3">
        <div class="flex-fill" style="flex-basis:20rem">
          <h2 class="h4 mb-1">${tenBk(statement)}</h2>
          Tổng <b>${dinhDangSo(lamTron(total))} đ</b> · <b id="ttLuuBk" class=${look} role="status">${state}</b>
          ${
            statementDraft.state === 'conflict'
              ? html`<button type="button" class="btn btn-link p-0" id="btnBkTaiLai">↻ Tải lại bản mới</button>`
              : nothing
          }
        </div>
        <div class="k-push d-flex flex-wrap gap-2">
          <button type="button" class="btn btn-outline-secondary" id="btnBkDs">← Các bộ hồ sơ</button>
          <button type="button" class="btn btn-primary" id="btnBkExcel">📊 Bảng kê Excel</button>
          <button type="button" class="btn btn-outline-secondary" id="btnBkPdf">📄 Ghép chứng từ PDF</button>
          <button type="button" class="btn btn-outline-secondary" id="btnBkZip">⬇ Chứng từ .zip</button>
          ${me.writes ? ownButtons : nothing}
        </div>
      </div>
      ${statementGeneral(statement)}
      <section class="card mb-3">
        <div class="card-body k-bar">
          <h3 class="h5 mb-0">Chứng từ và các dòng thanh toán</h3>
          ${me.writes ? lineButtons : nothing}
        </div>
        ${me.writes ? html`<div class="px-3 pb-3">${dropVouchers}</div>` : nothing} ${veTep(statement)}
        ${statementLines(statement)}
      </section>
      <div class="row g-3">
        <section class="col-lg-5">
          <div class="card card-body">
            <h3 class="h5">Kiểm tra</h3>
            <div id="bkKiem">${veKiemBk()}</div>
          </div>
        </section>
        <section class="col-lg-7">
          <div class="card card-body" id="bkGiay">${veGiayBk()}</div>
        </section>
      </div>`,
  )
}

/**
 * Has nothing that depends on the statement, so it is built once. The pane includes it only for
 * people who may write; the clicks are handled by id.
 */
const ownButtons = html`<button
    type="button"
    class="btn btn-outline-secondary"
    id="btnBkNhanBan"
    title="Tạo bộ mới, chép chủ trương và người chi hộ của bộ này"
  >
    ⎘ Nhân bản
  </button>
  <button type="button" class="btn btn-outline-secondary" id="btnBkXoa" title="Xoá bộ hồ sơ" aria-label="Xoá bộ hồ sơ">
    🗑
  </button>`
const lineButtons = html`<div class="k-push d-flex flex-wrap gap-2">
  <button type="button" class="btn btn-outline-secondary" id="btnBkDong">＋ Thêm dòng</button>
  <button type="button" class="btn btn-outline-secondary" id="btnBkTyGia" title="Chỉ điền các dòng chưa có tỷ giá">
    💱 Tra tỷ giá
  </button>
  <button type="button" class="btn btn-outline-secondary" id="btnBkTyGiaDe" title="Thay cả tỷ giá đã gõ">
    💱 Tra và ghi đè
  </button>
</div>`
/**
 * Built once for the module, not per draw. The pane places it only where the person may write.
 */
const dropVouchers = uploadZone({
  id: 'tepChungTu',
  text: '🤖 Đọc hoá đơn, biên nhận',
  note: 'Kéo thả hoặc chọn nhiều PDF / ảnh, tối đa 18 MB mỗi file — AI đọc thành các dòng bên dưới',
  accept: '.pdf,application/pdf,image/*',
  multiple: true,
  // The reading runs on after the files are picked, so its failure is caught here and told in a
  // toast; otherwise it would end as an unhandled rejection.
  pick: (files) =>
    docChungTuBk(files).catch((error: unknown) => showToast(`Không đọc được chứng từ: ${reasonOf(error)}`, 'error')),
})

on('click', '#btnBkExcel', xuatExcelBk)
on('click', '#btnBkZip', xuatZipBk)
on<HTMLButtonElement>('click', '#btnBkPdf', xuatPdfGopBk)
// The flag says whether rates that are already there get replaced: false fills only the lines
// without one, true overwrites typed rates as well.
on('click', '#btnBkTyGia', () => traTyGiaBk(false))
on('click', '#btnBkTyGiaDe', () => traTyGiaBk(true))

// The new line goes to the end of dong, so the positions of the lines before it stay as they were.
onStatementButton('#btnBkDong', ({ dong }) => dong.push(newStatementLine()))
// The last function names the line to the person from what is filled in. The receipt number stands
// in for a missing invoice number, and empty parts or an amount of 0 drop out: supplier Cloud, no
// invoice number, receipt 99 and amount 0 give “Cloud · 99”.
onRemoveRow(
  '[data-bk-bo-dong]',
  ({ dong }) => dong,
  (line) => [line.ncc, line.so_hd || line.so_bn, line.so_tien && dinhDangSo(line.so_tien)].filter(Boolean).join(' · '),
)
on('click', '#btnBkXoa', deleteStatement)
// Only offered in the conflict state, where what was typed can no longer be stored over the newer
// record.
on('click', '#btnBkTaiLai', async () => {
  const sure = await ask({
    title: 'Tải lại bản mới?',
    text: 'Phần bạn vừa gõ sẽ mất — hãy chép lại nếu cần.',
    yes: 'Tải lại',
    no: 'Để sau',
    danger: true,
  })
  // With true the statement is opened without trying to save first. That attempt would run into
  // the same conflict and ask a second question about the text just given up.
  if (sure) await moBangKe(statementPage.statementId, true)
})

// ---- voucher files

const veTep = ({ tep }: Statement) =>
  tep.length
    ? html`<div class="px-3 pb-3 d-flex flex-wrap column-gap-3" id="bkTep">
        ${tep.map(
          ({ ten, luc }, at) =>
            html`<span>
              <button
                type="button"
                class="btn btn-link btn-sm p-0 text-break"
                data-bk-mo-tep=${at}
                title="Thêm ngày ${dayFirst(luc)}"
              >
                📄 ${ten}</button
              >${
                me.writes
                  ? html`<button
                      type="button"
                      class="btn btn-link btn-sm text-danger py-0 px-1"
                      data-bk-bo-tep=${at}
                      title="Gỡ file"
                      aria-label="Gỡ ${ten}"
                    >
                      ✕
                    </button>`
                  : nothing
              }
            </span>`,
        )}
      </div>`
    : nothing

// The attribute holds the position in tep at the time of drawing, so whatever changes tep has to
// redraw, or a button would point to another file.
on('click', '[data-bk-mo-tep]', async ({ dataset }) => {
  const file = statementPage.statement?.tep[Number(dataset.bkMoTep)]
  if (!file) return
  const tab = window.open('', '_blank') // before anything is awaited: browsers refuse it later
  // Cuts the new page off from this one. It is done by hand because window.open with noopener
  // returns null, and the tab is still needed below to send it to the file.
  if (tab) tab.opener = null
  try {
    // Loaded only when a file is opened; the tab already exists by then, so the wait does no harm.
    const { getDownloadURL, ref, storage } = await import('#utils/server/files')
    const address = await getDownloadURL(ref(storage, file.path))
    // A relative address is resolved against this page, since the blank tab has no address of its
    // own to go by.
    if (tab) tab.location.replace(new URL(address, location.href))
    else showToast('Trình duyệt chặn cửa sổ mới — cho phép rồi bấm lại', 'error')
  } catch (error) {
    // Otherwise an empty tab would stay behind after the failure.
    tab?.close()
    showToast(`Không mở được file: ${reasonOf(error)}`, 'error')
  }
})
// Takes the file out of the statement first and out of the file store last. The lines that were
// read from it stay.
on('click', '[data-bk-bo-tep]', async ({ dataset }) => {
  const { statement } = statementPage
  // The file itself is held, not its position: while the question is open the list may change, and
  // the position could then mean another file.
  const file: Voucher | undefined = statement?.tep[Number(dataset.bkBoTep)]
  if (!statement || !file || !me.writes) return
  const sure = await ask({ title: `Gỡ file ${file.ten}?`, text: 'Các dòng đã đọc từ file vẫn giữ.', yes: 'Gỡ file', no: 'Giữ lại', danger: true }) // prettier-ignore
  if (!sure || statementPage.statement !== statement) return
  // Compares by identity, so another entry with the same name, or even the same path, stays.
  statement.tep = statement.tep.filter((one) => one !== file)
  henLuuBk()
  redraw()
  // The stored file goes only after the record without it has been saved. In the other order a
  // failed save would leave a record that names a missing file. A path that a remaining entry
  // still uses is not removed.
  if (await luuBk()) await deleteVoucherFiles([file], statement.tep)
})
