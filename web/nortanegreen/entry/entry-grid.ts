// Entering the quantities of a template's lines, several people at a time: the grid, the preview, and the writing.
import { html, nothing } from 'lit-html'
import { reasonOf } from '#utils/reason'
import { redraw, typed } from '#components/screens'
import { showToast } from '#components/toast'
import type { TemplatePresence } from '#records/carbon'
import { carbonApi } from '#nortanegreen/api/api'
import type { ListedLine, TemplateSummary } from '#nortanegreen/api/contract'
import { askBeforeLeaving } from '#utils/page/leaving'
import { forms } from '#nortanegreen/ui/form-kit'
import { parts } from '#nortanegreen/ui/parts'
import type { ScreenContext } from '#nortanegreen/ui/screen'
import { tools } from '#nortanegreen/ui/tools'
import {
  isChanged,
  pasteIntoGrid,
  dongBo,
  typeIntoGrid,
  takeTheirValues,
  type EntryGrid,
  openGrid,
  thayDoi,
} from './grid-rules'

/** Grids that were closed with entries in them, by template: nothing that somebody typed is lost. */
const boDo = new Map<number, EntryGrid>()
/**
 * The grid of the open form, or undefined when none is open. Its entries reach boDo when the form
 * closes, so the question before leaving has to look at both places.
 */
let dangNhap: EntryGrid | undefined
askBeforeLeaving(() => !!(boDo.size || (dangNhap && thayDoi(dangNhap).length)))

/** Changes of a hundred lines come one by one. */
const DELAY_MS = 150

/** How an entry differs from the quantity that stands there. */
function mucDoi(reference: unknown, entered: unknown) {
  // null stands for an empty cell and NaN for text that is no number. The empty cases come first,
  // because null would count as 0 in the subtraction below.
  const [before, after] = [tools.docSo(reference), tools.docSo(entered)]
  if (before === null && after === null) return nothing
  if (before === null) return html`<span class="text-success">mới</span>`
  if (after === null) return html`<span class="text-danger">xóa</span>`
  if (Number.isNaN(after)) return parts.nhan('không phải số', 'loi')
  // A quantity of 2 with 1.500 entered shows +1.498. Equal numbers show nothing, however they are
  // written.
  const difference = after - before
  if (!difference) return nothing
  return difference > 0
    ? html`<span class="text-success">+${tools.soLuong(difference)}</span>`
    : html`<span class="text-danger">−${tools.soLuong(-difference)}</span>`
}

/** A digit too many, a comma too few, a column pasted one line too low: among forty lines nobody sees them. */
const SLIP_FACTOR = 9
/**
 * Builds the warning of the preview. It stops nobody from writing: a large change may well be
 * right.
 */
function lechNhieu(changes: readonly { line: ListedLine; moi: number | null }[]) {
  const far = changes.filter(({ line, moi }) => {
    // The limit of nine also catches a tenfold slip on a quantity that changed a little as well:
    // 100 to 950 is 9.5 times. An emptied cell gives 0, and a line that had no quantity or 0 gives
    // Infinity or NaN; the test below leaves all of these out.
    const times = Number(moi) / Number(line.so_luong)
    return times > 0 && Number.isFinite(times) && (times >= SLIP_FACTOR || times <= 1 / SLIP_FACTOR)
  })
  if (!far.length) return nothing
  // Five lines are named and the others counted, so a column pasted in the wrong place does not
  // flood the note.
  const shown = far
    .slice(0, 5)
    .map(({ line, moi }) => `${line.ten_vat_tu} (${soHienTai(line)} → ${tools.soLuong(moi)})`)
  const more = far.length > shown.length ? ` và ${far.length - shown.length} dòng khác` : ''
  return parts.ghiChu(`Xem lại ${far.length} dòng lệch khoảng mười lần trở lên: ${shown.join(', ')}${more}.`, 'loi')
}

const soHienTai = (line: ListedLine) => (line.so_luong == null ? '—' : tools.soLuong(line.so_luong))

/** Enter and the arrows go from cell to cell, as in a spreadsheet. */
function diChuyen(event: KeyboardEvent) {
  // Other keys find no step here and keep their normal effect in the cell. While an input method
  // is composing, Enter confirms the text and must not move on.
  const step = { Enter: 1, ArrowDown: 1, ArrowUp: -1 }[event.key]
  if (!step || event.isComposing) return
  event.preventDefault()
  // The cells are read from the page at each key press, in the order of the rows. Past the last
  // row, or above the first, there is no next cell and the focus stays where it is.
  const cells = [...document.querySelectorAll<HTMLInputElement>('#bm-bang input')]
  const next = cells[cells.indexOf(event.target as HTMLInputElement) + step]
  next?.focus()
  next?.select()
}

/**
 * Draws everything from the grid and keeps no state, so each handler changes the grid first. The
 * cell's value is set as a property, because the attribute no longer affects a field once somebody
 * has typed in it. When pasteIntoGrid returns null, as for a single value, the browser pastes by
 * itself and the input event records it. A conflict shows units only if donViCu is set, that is
 * when the unit changed as well; an old unit that was empty appears as a dash.
 */
const veBang = (grid: EntryGrid) =>
  html`<div class="k-scroll" id="bm-bang">
    <table class="table table-sm k-table k-edit k-stack">
      <thead>
        <tr>
          <th class="k-num k-off">#</th>
          <th class="k-off">Địa điểm</th>
          <th>Vật tư / thông số</th>
          <th class="k-off">ĐVT</th>
          <th class="k-off">Mã EF</th>
          <th class="k-num">Số hiện tại</th>
          <th class="k-num">Số mới</th>
          <th class="k-num">Thay đổi</th>
        </tr>
      </thead>
      <tbody>
        ${grid.dong.map((line, at) => {
          const { id, ef_code } = line
          const conflict = grid.xungDot.get(id)
          const changed = isChanged(grid, line)
          return html`<tr
            class=${conflict ? 'dong-doi dong-xung-dot table-danger' : changed ? 'dong-doi table-warning' : nothing}
          >
            <td class="k-num text-secondary k-off">${at + 1}</td>
            <td class="k-off">${line.dia_diem_ten || '—'}</td>
            <td class="text-wrap" style="flex-basis:100%">
              <b>${line.ten_vat_tu}</b>
              <small class="d-block d-lg-none no-print text-secondary">${line.dia_diem_ten} · ${line.don_vi}</small>
              ${line.san_pham_ma ? html`<small class="d-block text-secondary">${line.san_pham_ma}</small>` : nothing}
            </td>
            <td class="k-off">${line.don_vi}</td>
            <td class="k-off">
              ${
                ef_code
                  ? html`<span class="font-monospace">${ef_code}</span>`
                  : line.loai_dong === 'THAM_CHIEU'
                    ? parts.nhan('tham chiếu', 'mo')
                    : parts.nhan('thiếu EF', 'canh-bao')
              }
            </td>
            <td class="k-num" data-label="Số hiện tại">${soHienTai(line)}</td>
            <td data-label="Số mới">
              <input
                class="form-control form-control-sm text-end"
                style="min-width:6rem"
                inputmode="decimal"
                autocomplete="off"
                aria-label=${`Số mới, ${line.ten_vat_tu ?? ''}, ${line.dia_diem_ten ?? ''}`}
                data-dong=${id}
                .value=${grid.nhap.get(id) ?? ''}
                @keydown=${diChuyen}
                @input=${({ target }: Event) => {
                  typeIntoGrid(grid, id, (target as HTMLInputElement).value)
                  redraw()
                }}
                @paste=${(event: ClipboardEvent) => {
                  const done = pasteIntoGrid(grid, at, event.clipboardData?.getData('text') ?? '')
                  if (!done) return
                  event.preventDefault()
                  const beyond = done.vuot ? ` · ${done.vuot} dòng vượt quá bảng nên bỏ qua` : ''
                  forms.thongBao(`Đã dán ${done.dan} dòng${beyond}`)
                }}
              />
            </td>
            <td class="k-num">
              ${mucDoi(line.so_luong, grid.nhap.get(id))}
              ${
                conflict?.donViCu === undefined
                  ? nothing
                  : html`<small class="d-block text-danger">${conflict.donViCu || '—'} → ${line.don_vi || '—'}</small>`
              }
              ${
                conflict
                  ? html`<button
                      type="button"
                      class="btn btn-link btn-sm"
                      @click=${() => {
                        takeTheirValues(grid, [id])
                        redraw()
                      }}
                    >
                      Lấy số của họ
                    </button>`
                  : nothing
              }
            </td>
          </tr>`
        })}
      </tbody>
    </table>
  </div>`

const ten = ({ ten, uid }: TemplatePresence) => ten || uid

/**
 * Loads the lines, lays earlier unwritten entries over them and opens the form, which then follows
 * the changes of others until it closes. An unknown template does nothing, and a failed load ends
 * in a toast without a form.
 */
export async function moNhapSoLieu(ctx: ScreenContext, id: number) {
  const template = ctx.templates?.find((one) => one.id === id)
  if (!template) return
  let lines: ListedLine[]
  try {
    lines = await ctx.whileBusy(() => carbonApi.bieuMau.dong(id))
  } catch (error) {
    return showToast(reasonOf(error), 'error')
  }
  // Entries kept from an earlier form come back here. Where the quantity on the server has moved
  // since, the cell is marked as a conflict instead of being overwritten.
  const grid = openGrid(lines, boDo.get(id))
  // Counted once at opening, so the note speaks of restored cells and does not grow with what is
  // typed now.
  let restored = grid.daGo.size
  let others: TemplatePresence[] = []
  /** Lines that followed the server since the notes were last answered. */
  const followed = new Set<number>()
  // The screen under the form is not redrawn while somebody types; this remembers to do it on
  // closing.
  let changedBelow = false

  // Set while a check is waiting, which keeps a burst of changes down to one timer.
  let planned: ReturnType<typeof setTimeout> | undefined
  async function kiemTraDoiNgoai() {
    // Cleared before the request starts, so that a change arriving while it runs can plan another
    // check. Cleared afterwards, that change would go unnoticed.
    planned = undefined
    changedBelow = true
    try {
      // dongBo returns the ids of untouched lines that took the new quantity. Lines with an entry
      // of the user's own keep it and appear in grid.xungDot instead.
      for (const line of dongBo(grid, await carbonApi.bieuMau.dong(id))) followed.add(line)
    } catch {
      return // the next change tries again
    }
    redraw()
  }

  // Up to three notes, each drawn from the present state. Going back to the current quantities
  // copies a fresh grid into the same object with Object.assign, because the table, dangNhap and
  // the check all hold that object; a new one would leave them working on the old entries.
  const veCanhBao = () => html`
    ${
      restored
        ? parts.ghiChu(
            html`${restored} ô bạn nhập lần trước nhưng chưa ghi vẫn còn trong bảng.
              <button
                type="button"
                class="btn btn-link p-0 align-baseline"
                id="bm-bo-nhap-do"
                @click=${() => {
                  Object.assign(grid, openGrid(grid.dong))
                  restored = 0
                  redraw()
                }}
              >
                Trở về số hiện tại
              </button>`,
          )
        : nothing
    }
    ${
      grid.xungDot.size
        ? parts.ghiChu(
            html`${grid.xungDot.size} ô bạn đang sửa vừa bị người khác đổi. Số của bạn vẫn được giữ nguyên. Dòng tô đỏ ở
              bảng dưới là những ô đó — đối chiếu rồi bấm Lấy số của họ nếu số kia mới đúng.
              <button
                type="button"
                class="btn btn-sm btn-outline-danger"
                id="bm-lay-tat-ca"
                @click=${() => {
                  takeTheirValues(grid)
                  followed.clear()
                  redraw()
                }}
              >
                Lấy tất cả số mới
              </button>`,
            'loi',
          )
        : nothing
    }
    ${
      followed.size
        ? parts.ghiChu(
            `${followed.size} dòng vừa được người khác cập nhật và đã tự đồng bộ vào bảng (bạn chưa sửa những dòng đó).`,
          )
        : nothing
    }
  `

  // Conflicts are mentioned only beside changes of the user's own.
  const capNhatTomTat = () => {
    const changed = thayDoi(grid).length
    const conflicts = grid.xungDot.size ? ` · ${grid.xungDot.size} ô người khác cũng đổi` : ''
    return changed ? `${changed} dòng thay đổi${conflicts}` : 'Chưa có thay đổi'
  }

  // An empty function until the form is open, so that closing can call it in any case.
  let stopPresence = () => {}
  dangNhap = grid
  forms.mo({
    tieuDe: template.ten,
    phu: template.ma,
    rong: true,
    // Given as a function, like the footer, so that each redraw reads the grid, the notes and the
    // people present afresh. The two later forms pass a finished template, since their content is
    // fixed.
    than: () =>
      html`<div id="bm-canh-bao">${veCanhBao()}</div>
        ${
          grid.dong.length
            ? veBang(grid)
            : parts.trong(
                'Biểu mẫu chưa có dòng nào',
                'Kỳ báo cáo không có dòng LCI thuộc lớp và nhóm của biểu mẫu này.',
              )
        }
        <label class="d-block mt-3"
          ><span class="form-label">Ghi chú cho lần nhập này</span
          ><input class="form-control" id="bm-ghi-chu" autocomplete="off"
        /></label>`,
    footer: () =>
      html`<span id="bm-tom-tat" class="fw-semibold">${capNhatTomTat()}</span
        ><span id="bm-nguoi-khac" class="text-secondary"
          >${others.length ? `👥 Đang cùng nhập: ${others.map(ten).join(', ')}` : nothing}</span
        >`,
    nut: [
      { nhan: 'Đóng', id: 'ht-dong' },
      { nhan: 'Xem lại để ghi', kieu: 'chinh', id: 'bm-ghi' },
    ],
    sauKhiMo(dialog) {
      dialog.querySelector('#bm-ghi')!.addEventListener('click', () => xemTruocVaGhi(ctx, template, grid))
      // ??= leaves a waiting timer alone: a hundred changes within 150 ms lead to one request.
      ctx.dangSua = () => void (planned ??= setTimeout(() => void kiemTraDoiNgoai(), DELAY_MS))
      // coMat reports who else has this template open and returns the function that ends the
      // reporting.
      stopPresence = carbonApi.bieuMau.coMat(id, (present) => {
        others = present
        redraw()
      })
    },
    // Runs for the close button and also when the preview takes the form's place.
    khiDong() {
      // A waiting check would otherwise load the lines for a form that is gone.
      clearTimeout(planned)
      dangNhap = undefined
      ctx.dangSua = null
      stopPresence()
      // Unwritten entries are put aside under the template's id, to be picked up at the next
      // opening. A grid without changes is dropped, or the question before leaving would keep
      // appearing for nothing.
      if (thayDoi(grid).length) boDo.set(id, grid)
      else boDo.delete(id)
      if (changedBelow) void ctx.veLai()
    },
  })
}

/**
 * Checks the changes and replaces the form with a preview. Any problem is reported in the form,
 * which stays open with its entries.
 */
function xemTruocVaGhi(ctx: ScreenContext, template: TemplateSummary, grid: EntryGrid) {
  // null means that the cell was emptied, which is a valid change and clears the quantity; NaN
  // means that the text is no number.
  const changes = thayDoi(grid).map((line) => ({ line, moi: tools.docSo(grid.nhap.get(line.id)) }))
  if (!changes.length) return
  const wrong = changes.filter(({ moi }) => Number.isNaN(moi))
  if (wrong.length) {
    const names = wrong.slice(0, 3).map(({ line }) => line.ten_vat_tu)
    return forms.thongBao(`${wrong.length} ô không phải số: ${names.join(', ')}`, 'loi')
  }
  // Zero and empty pass; below zero is refused.
  const below = changes.filter(({ moi }) => moi !== null && moi < 0)
  if (below.length) {
    const names = below.slice(0, 3).map(({ line }) => line.ten_vat_tu)
    return forms.thongBao(`${below.length} số lượng âm: ${names.join(', ')}`, 'loi')
  }
  // Read before the form closes, because its field disappears with it.
  const note = typed('bm-ghi-chu') || null
  // Closing puts the grid into boDo through khiDong. From there the entries come back if the user
  // leaves the preview or the writing fails.
  forms.dong()

  async function write(button: HTMLButtonElement) {
    // Remembers which form was open at the click. Comparing with it after the awaits tells whether
    // the user has gone elsewhere meanwhile.
    const mine = forms.dangMo
    // A second click must not send the same changes again; only a failure opens the button once
    // more.
    button.disabled = true
    forms.thongBao('Đang ghi…')
    try {
      // Each change carries the old quantity and the unit it was entered against, and the report
      // lists in xung_dot the ids that were refused.
      const report = await carbonApi.bieuMau.ghi(
        template.id,
        changes.map(({ line, moi }) => ({
          id: line.id,
          so_luong: moi,
          cu: line.so_luong ?? null,
          don_vi: line.don_vi,
        })),
        note,
      )
      const left = new Set(report.xung_dot)
      for (const { line } of changes) if (!left.has(line.id)) grid.daGo.delete(line.id)
      // The grid put aside is still needed while a refused entry is in it.
      if (!left.size) boDo.delete(template.id)
      if (forms.dangMo === mine) forms.dong()
      // Kept to compare by identity: the message speaks of a new calculation only if tinhLai has
      // put another result in its place.
      const before = ctx.ketQua
      await ctx.tinhLai(false)
      const skipped = report.bo_qua ? `, bỏ qua ${report.bo_qua} dòng không đổi giá trị` : ''
      const again = ctx.ketQua === before ? '' : ' Kết quả CFP đã được tính lại.'
      const kept = changes.filter(({ line }) => left.has(line.id)).map(({ line }) => line.ten_vat_tu)
      const said = `Đã ghi ${report.da_ghi} dòng${skipped}.${again}`
      const refused = kept.length
        ? `${kept.length} dòng vừa bị người khác đổi nên chưa ghi: ${kept.join(', ')}. Số của bạn vẫn còn: mở lại biểu mẫu để đối chiếu.`
        : ''
      // Over a slow network somebody types into the next form by now, which this answer must not push away.
      if (forms.dangMo) return showToast(`${said} ${refused}`.trim(), refused ? 'warning' : 'success')
      forms.mo({
        tieuDe: 'Đã chốt số liệu',
        phu: template.ma,
        than: html`<p>${said}</p>
          ${refused ? parts.ghiChu(refused, 'canh-bao') : nothing}
          <p class="text-secondary m-0">Xem lại chi tiết tại màn hình Lịch sử &amp; nhật ký.</p>`,
      })
    } catch (error) {
      console.error(error)
      // The preview can be tried again with the same changes. If it was closed in the meantime,
      // the reason goes to a toast, so that it does not land in a form it has nothing to do with.
      button.disabled = false
      if (forms.dangMo === mine) forms.thongBao(reasonOf(error), 'loi')
      else showToast(reasonOf(error), 'error')
    }
  }

  forms.mo({
    tieuDe: 'Xác nhận chốt số liệu',
    phu: `${template.ma} · ${changes.length} dòng thay đổi`,
    rong: true,
    than: html`${parts.ghiChu(
        `Sau khi ghi, kết quả CFP sẽ được tính lại. Mọi dòng dưới đây được ghi vào nhật ký kèm giá trị cũ và mới, mã biểu mẫu ${template.ma}${note ? ` và ghi chú "${note}"` : ''}.`,
        'canh-bao',
      )}
      ${lechNhieu(changes)}
      <div style="max-height:46vh;overflow:auto">
        ${parts.bang(
          [
            { nhan: 'Địa điểm', lay: ({ line }) => line.dia_diem_ten || '—' },
            { nhan: 'Vật tư', lay: ({ line }) => html`<b>${line.ten_vat_tu}</b>` },
            { nhan: 'ĐVT', lay: ({ line }) => line.don_vi },
            { nhan: 'Cũ', so: true, lay: ({ line }) => soHienTai(line) },
            { nhan: 'Mới', so: true, lay: ({ moi }) => (moi === null ? '—' : html`<b>${tools.soLuong(moi)}</b>`) },
            { nhan: 'Chênh', so: true, lay: ({ line, moi }) => mucDoi(line.so_luong, moi) },
          ],
          changes,
          { cuon: false, thap: true },
        )}
      </div>`,
    nut: [
      { nhan: 'Quay lại', id: 'ht-dong' },
      { nhan: `Ghi ${changes.length} dòng`, kieu: 'chinh', id: 'bm-xac-nhan' },
    ],
    sauKhiMo(dialog) {
      const button = dialog.querySelector<HTMLButtonElement>('#bm-xac-nhan')!
      // Nothing is sent before this click.
      button.addEventListener('click', () => void write(button))
    },
  })
}
