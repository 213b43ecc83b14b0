// All about one storage lot: what came in and left, its tests, the samples at the laboratory, and what can be done.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { tiles } from '#components/tables/tiles'
import type { LotStatus, StorageLot, LastEdit } from '#records/latex-workbook'
import { datCT, nonRubber } from '#sanxuat/lytam/core/limits'
import { drcLo, exportCheck, resultsOf, type StoredResult } from '#sanxuat/lytam/core/lot-tests'
import { showRounded, toNumber } from '#sanxuat/lytam/core/numbers'
import { firstDayOf, tonLo } from '#sanxuat/lytam/core/stock'
import { showDay } from '#utils/dates'
import { printButton, addButton, judgedCell } from '#sanxuat/lytam/cells'
import { verdictTag } from '#sanxuat/lytam/parts'
import { standardLimits, INDICATOR_DECIMALS, SAMPLE_KINDS, TEN_CT, tenLoai, TT_LO } from '#sanxuat/lytam/specification'
import { checkStateToday, mayRemove, operation, mayDo, TabLyTam } from '#sanxuat/lytam/workbook'
import { redraw } from '#components/screens'
import { lotEvents } from './print-lots'

/**
 * A finished lot gets the plain look without a colour of its own, as nothing more is expected of
 * it.
 */
const looks: Record<LotStatus, string> = { nap: 'k-st info', day: 'k-st ok', xuat: 'k-st warn', het: 'k-st' }
export const statusTag = (status: LotStatus) => html`<span class=${looks[status]}>${TT_LO[status]}</span>`

// ---- what can be done

const close = ['het', 'Kết thúc lô'] as const
/**
 * The changes offered for each status, as target and label. These are only offers: doiTTLo asks
 * statusFault before it carries one out. A finished lot goes back to xuat and not straight to
 * filling; if nothing has left it, stepsOf then offers the steps of a full lot, among them the way
 * back to filling.
 */
const steps: Record<LotStatus, readonly (readonly [LotStatus, string])[]> = {
  nap: [['day', 'Chốt đầy bồn'], close],
  day: [['nap', 'Mở lại nạp'], close],
  xuat: [close],
  het: [['xuat', 'Mở lại lô']],
}
/** Whose only slip was a mistake stands there as a full one: it may be filled on. */
const stepsOf = (lot: StorageLot) => steps[lot.status === 'xuat' && !tonLo(lot).xuat ? 'day' : lot.status]

/** A button that calls an operation of the workbook; none where its book is missing. */
const button = (name: string, label: string, ...args: unknown[]) =>
  operation(name)
    ? busyButton(label, () => operation(name)?.(...args), { look: 'btn btn-outline-secondary', busy: label })
    : nothing

/**
 * Changing the status, the code and the sync need the right to edit and stand in a part marked as
 * writing. Tracing and printing change nothing here and are offered without that right.
 */
const actions = (lot: StorageLot) =>
  html`<div class="k-bar">
    ${
      mayDo('edit')
        ? html`<span class="k-bar" data-write
            >${stepsOf(lot).map(([target, label]) => button('doiTTLo', label, lot.id, target))}
            ${button('suaMaLo', 'Sửa mã lô', lot.id)} ${button('dongBoEudr', '⇄ Đồng bộ EUDR', lot.id)}</span
          >`
        : nothing
    }
    ${button('truyLo', '🔎 Truy xuất lô', lot.id)} ${printButton('inLo', '🖨 Sổ theo dõi bồn (3f)', { args: [lot.id] })}
  </div>`

// ---- tests

const shown = ['ph', 'mg', 'vfa', 'koh', 'nh3', 'tsc', 'drc', 'non', 'mst', 'nhot'] as const

/**
 * Used for test results and for treatments alike. Both named operations therefore have to take the
 * lot's id first and the entry's id second.
 */
const rowActions = (lot: string, row: LastEdit & { id: string }, change: string, remove: string) => {
  // The operation is looked up at the press and not while drawing, so a book that was added after
  // the drawing is found. If there is none by then, the press does nothing.
  const act = (name: string, label: string) =>
    html`<button type="button" class="btn btn-link lt-mini" @click=${() => operation(name)?.(lot, row.id)}>
      ${label}
    </button>`
  // Editing depends on the person's right alone, removing also on the row itself. That is why the
  // row is handed over with the marks of its last edit and not just its id.
  return html`${mayDo('edit') ? act(change, 'Sửa') : nothing}${mayRemove(row) ? act(remove, 'Xoá') : nothing}`
}

function testLine(lot: StorageLot, result: StoredResult) {
  const limits = standardLimits(lot.loai)
  // The non-rubber part is not stored with a result but derived from it here. Under its own key it
  // then passes through the same rounding and judging as the measured values.
  const values = { ...result, non: nonRubber(result) }
  // The label of an empty cell is left out altogether, so that no label stands without a value. A
  // reading without a limit for this type of latex gets null as its verdict and is shown without
  // being judged.
  return html`<tr>
    <td class="k-name">${showDay(result.ngay)}</td>
    <td>${SAMPLE_KINDS[result.loaiMau ?? 'khac']}</td>
    <td data-label=${result.soCC ? 'Số CC' : nothing}>${result.soCC}</td>
    ${shown.map((key) =>
      judgedCell(
        showRounded(toNumber(values[key]), INDICATOR_DECIMALS[key]),
        limits[key] ? datCT(values[key], limits[key]) : null,
        TEN_CT[key],
      ),
    )}
    <td data-label=${result.nguoiTest ? 'KN viên' : nothing}>${result.nguoiTest}</td>
    <td class="k-wrap">
      ${result.ghiChu} ${result.cuaLoKhac ? 'Mẫu của lô khác: không tính cho mủ còn lại.' : nothing}
    </td>
    <td class="k-end k-acts text-nowrap text-end" data-write>${rowActions(lot.id, result, 'moKN', 'xoaKN')}</td>
  </tr>`
}

/**
 * The heading gives the verdict for export, the table the single results behind it.
 */
function tests(lot: StorageLot) {
  const results = resultsOf(lot)
  // Without a check to judge by, no tag is drawn at all, and the heading keeps only its buttons.
  const check = exportCheck(lot)
  // A failed verdict is shown even if latex came in after the test. Any other verdict gives way to
  // the call for a new sample in that case. So a lot that passed and was then filled on shows the
  // warning, while one that failed and was filled on still shows its failure. If some readings are
  // missing, a good verdict names them and claims only the part that was tested.
  return html`<section class="card">
    <div class="card-header k-bar align-items-center">
      <h3 class="h6 m-0">Kết quả kiểm nghiệm</h3>
      ${
        !check
          ? nothing
          : check.isOld && check.verdict.dat !== false
            ? html`<span class="k-st warn text-wrap">
                Nhận thêm mủ sau lần kiểm ${showDay(check.test.ngay)}: lấy mẫu kiểm lại trước khi xuất
              </span>`
            : verdictTag(check.verdict, {
                none: 'Chưa có chỉ tiêu của TCVN 6314:2013',
                good: check.thieu.length
                  ? `Đạt phần đã kiểm, còn thiếu ${check.thieu.join(', ')}`
                  : 'Đạt TCVN 6314:2013',
                bad: 'Chưa đạt TCVN 6314:2013: ',
              })
      }
      <span class="k-push k-bar">
        ${mayDo('create') ? html`<span data-write>${button('moMauQLCL', 'Gửi mẫu phòng QLCL', lot.id)}</span>` : nothing}
        ${addButton(() => operation('moKN')?.(lot.id), '+ Thêm kết quả')}
      </span>
    </div>
    ${
      results.length
        ? html`<div class="k-scroll">
            <table class="table table-hover k-table k-stack">
              <thead>
                <tr>
                  <th class="k-name">Ngày</th>
                  <th>Loại mẫu</th>
                  <th>Số CC</th>
                  ${shown.map((key) => html`<th class="k-num">${TEN_CT[key]}</th>`)}
                  <th>KN viên</th>
                  <th>Ghi chú</th>
                  <th class="k-end k-acts"></th>
                </tr>
              </thead>
              <tbody>
                ${results.map((result) => testLine(lot, result))}
              </tbody>
            </table>
          </div>`
        : html`<p class="card-body m-0 text-secondary">Lô chưa có kết quả kiểm nghiệm: chưa được xuất.</p>`
    }
  </section>`
}

// ---- what came in and left

function ledger(lot: StorageLot) {
  // Tests have a section of their own and are dropped here. The running stock was already worked
  // out by lotEvents, so leaving these lines out does not change the figures of the others.
  const events = lotEvents(lot).filter(({ kn }) => !kn)
  // A finished lot takes no more treatments, so both the button for a new one and the actions on
  // the rows go away. Only rows that come from a treatment can be changed here; the others carry
  // no xl.
  return html`<section class="card">
    <div class="card-header k-bar align-items-center">
      <h3 class="h6 m-0">Nhập – xuất – xử lý</h3>
      <span class="k-push"
        >${lot.status === 'het' ? nothing : addButton(() => operation('moXL')?.(lot.id), '+ Xử lý / điều chỉnh')}</span
      >
    </div>
    ${
      events.length
        ? html`<div class="k-scroll">
            <table class="table table-hover k-table k-stack k-led">
              <thead>
                <tr>
                  <th>Ngày</th>
                  <th>Nội dung</th>
                  <th class="k-num">Vào (kg)</th>
                  <th class="k-num">Ra (kg)</th>
                  <th class="k-num">Tồn (kg)</th>
                  <th class="k-end k-acts"></th>
                </tr>
              </thead>
              <tbody>
                ${events.map(
                  ({ ngay, tu, den, ghiChu, vao, ra, ton, xl }) =>
                    html`<tr>
                      <td>${showDay(ngay)}</td>
                      <td class="k-wrap">${tu ?? den ?? ghiChu}</td>
                      <td class=${vao ? 'k-num' : 'k-num k-off'} data-label="Vào">${showRounded(vao)}</td>
                      <td class=${ra ? 'k-num' : 'k-num k-off'} data-label="Ra">${showRounded(ra)}</td>
                      <td class="k-num fw-semibold k-lead" data-label="kg tồn">${showRounded(ton)}</td>
                      <td class="k-end k-acts text-nowrap text-end" data-write>
                        ${xl && lot.status !== 'het' ? rowActions(lot.id, { ...lot.xuLy?.[xl], id: xl }, 'moXL', 'xoaXL') : nothing}
                      </td>
                    </tr>`,
                )}
              </tbody>
            </table>
          </div>`
        : html`<p class="card-body m-0 text-secondary">Chưa có mủ vào lô.</p>`
    }
  </section>`
}

export function lotView(lot: StorageLot) {
  // Intake, export, adjustment and stock come from one reckoning, so the four tiles fit each
  // other.
  const { nhap, xuat, dieuChinh, ton } = tonLo(lot)
  // The note under the birthday is chosen in this order: with a next test day it shows that day,
  // in red once it is overdue; without one it shows the age in days. The age is compared with
  // null, so a lot of age 0 still shows 0 days.
  const { sn, ke, tre, tuoi } = checkStateToday(lot)
  // The chosen lot lives in the shared state of the tab. Clearing it without drawing again would
  // leave the old view on the screen.
  const back = () => {
    TabLyTam._loChon = null
    redraw()
  }
  // The day of the end is shown only while the lot is finished, because a lot that was opened
  // again still carries it. The section of the laboratory is drawn by a function that another book
  // adds, and it is simply absent where that book is not loaded.
  return html`<div class="k-bar align-items-center">
      <button type="button" class="btn btn-outline-secondary" @click=${back}>← Các bồn</button>
      <h2 class="h5 m-0">Bồn ${lot.bon} · Lô ${lot.code} · ${tenLoai(lot.loai)}</h2>
      ${statusTag(lot.status)}
    </div>
    ${actions(lot)}
    ${tiles([
      { label: 'Tồn', value: ton, decimals: 0, unit: 'kg' },
      { label: 'Nhập', value: nhap, decimals: 0, unit: 'kg', note: `từ ${showDay(firstDayOf(lot))}` },
      { label: 'Xuất', value: xuat, decimals: 0, unit: 'kg' },
      { label: 'Điều chỉnh', value: dieuChinh, decimals: 0, unit: 'kg' },
      { label: 'DRC', value: showRounded(drcLo(lot), 2), unit: '%' },
      {
        label: 'Sinh nhật',
        value: showDay(sn),
        note: ke
          ? tre
            ? html`<span class="text-danger fw-semibold">⚠ quá hạn kiểm ${showDay(ke)}</span>`
            : `kiểm kế ${showDay(ke)}`
          : tuoi === null
            ? ''
            : `${tuoi} ngày`,
      },
    ])}
    ${
      lot.ghiChu || lot.ngayDay || lot.ngayKetThuc
        ? html`<p class="m-0">
            ${[
              lot.ngayDay && `Đầy bồn ngày ${showDay(lot.ngayDay)}`,
              lot.status === 'het' && lot.ngayKetThuc && `Kết thúc ngày ${showDay(lot.ngayKetThuc)}`,
              lot.ghiChu,
            ]
              .filter(Boolean)
              .join(' · ')}
          </p>`
        : nothing
    }
    ${tests(lot)} ${TabLyTam._veQLCL?.(lot)} ${ledger(lot)}`
}
