// An open control sheet: its readings in the order of time, and the entry of a new one.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { ask, openDialog } from '#components/dialog'
import { misread } from '#components/number-field'
import { showToast } from '#components/toast'
import type { ControlReading, ControlSheet } from '#records/laboratory-registers'
import {
  byDay,
  conclude,
  controlRefusal,
  correctedValue,
  type JudgedControl,
  judgedControls,
  type RunRule,
  runRules,
  showValue,
} from '#src/chatluong/core/stability'
import { tenMay } from '#src/chatluong/next-steps/shared'
import { personChoices } from '#src/chatluong/organisation'
import type { Stored } from '#src/chatluong/register/book'
import { draft, registerFields } from '#src/chatluong/register/form'
import { userName } from '#utils/current-user'
import { showDay, today } from '#utils/dates'
import { modules } from '#utils/modules'
import { openControlChart } from './chart'
import { controlHead } from './head'
import { printControlSheet } from './print'
import { failed, isRefused, mayWrite } from '#src/chatluong/register/readings'
import { changeReadings, sheets } from './store'

/** The sheet whose dialog is open, and the one made last on this page: closing that one opens its next steps. */
let open = ''
/**
 * Cleared when that sheet closes, so its next steps open once and not at each later closing.
 */
let created = ''
export const createdNow = (id: string) => void (created = id)

export function openControlSheet(id: string) {
  const sheet = sheets.byId(id)
  if (!sheet) return showToast('Không tìm thấy phiếu', 'error')
  // Read anew at each drawing, so a reading just written or deleted shows; if the row has gone,
  // the sheet as it was opened stands in.
  const now = () => sheets.byId(id) ?? sheet
  // addControl and deleteControl are given no sheet id and find theirs through this, so it must be
  // set before their buttons can be clicked.
  open = id
  openDialog({
    title: `📋 Phiếu ${sheet.maPhieu}`,
    size: 'xl',
    firm: true,
    body: () => sheetView(now()),
    buttons: () =>
      html`<button type="button" class="btn btn-outline-secondary" @click=${() => printControlSheet(now())}>
          🖨 In phiếu
        </button>
        <button type="button" class="btn btn-outline-secondary" @click=${() => openControlChart(id)}>
          📈 Biểu đồ
        </button>`,
    closed() {
      open = ''
      // A sheet opened from the list ends here; only the one just created goes on to its next
      // steps.
      if (created !== id) return
      created = ''
      void modules.QlclBuoc?.moLoai('ondinh', now())
    },
  })
}

const looks = { '': 'k-st', dat: 'k-st ok', canhbao: 'k-st warn', khongdat: 'k-st bad' }
/**
 * Rules of level 'do' are shown in red, those of any other level in the warning colour.
 */
const rules = (all: readonly RunRule[]) =>
  all.map(({ muc, chu }) => html`<div class=${muc === 'do' ? 'text-danger' : 'text-warning-emphasis'}>⚠ ${chu}</div>`)

/**
 * Draws the facts in two columns, the first five on the left, and the readings below. The same
 * `may` decides the extra heading and the delete cell of each row, so the columns stay in line.
 * Rows are keyed by day, which needs each day to occur once in a sheet.
 */
function sheetView(sheet: Stored<ControlSheet>) {
  const readings = judgedControls(sheet)
  const may = mayWrite()
  const head = controlHead(sheet)
  return html`<div class="row row-cols-1 row-cols-lg-2 g-2">
      ${[head.slice(0, 5), head.slice(5)].map(
        (half) =>
          html`<dl class="k-facts col">
            ${half.map(
              ([name, value]) =>
                html`<dt>${name}</dt>
                  <dd>${value}</dd>`,
            )}
          </dl>`,
      )}
    </div>
    <div class="k-bar align-items-center my-3">
      <h3 class="h6 m-0">${readings.length} lần đo</h3>
      ${
        may
          ? html`<button type="button" class="btn btn-primary k-push" @click=${addControl}>📝 Nhập số liệu</button>`
          : nothing
      }
    </div>
    ${
      readings.length
        ? html`<div class="card k-scroll" style="max-height:50vh">
            <table class="table k-table mb-0">
              <thead class="sticky-top bg-white">
                <tr>
                  <th>Ngày</th>
                  <th class="k-num">Số đọc</th>
                  <th class="k-num">Giá trị</th>
                  <th>Kết luận</th>
                  <th>Xử lý</th>
                  <th>Người kiểm</th>
                  ${may ? html`<th></th>` : nothing}
                </tr>
              </thead>
              <tbody>
                ${repeat(
                  readings,
                  ({ d }) => d.ngay,
                  (one) => readingRow(one, sheet, may),
                )}
              </tbody>
            </table>
          </div>`
        : html`<p class="text-secondary">Phiếu chưa có lần đo nào.</p>`
    }`
}

/**
 * The place `i` goes to deleteControl, which counts in the order of time. Without a conclusion the
 * cell shows a dash, but broken run rules are still listed after it.
 */
const readingRow = ({ d, i, kl, vp }: JudgedControl, { ts }: ControlSheet, may: boolean) =>
  html`<tr>
    <td>${showDay(d.ngay)}</td>
    <td class="k-num">${showValue(d.soDoc, ts)}</td>
    <td class="k-num">${showValue(d.giaTri, ts)}</td>
    <td class="k-wrap">
      ${kl.chu ? html`<span class="${looks[kl.ma]} text-wrap">${kl.chu}</span>` : '—'} ${rules(vp)}
    </td>
    <td class="k-wrap">${d.xuLy}</td>
    <td>${d.nguoiKiem}</td>
    ${
      may
        ? html`<td>
            <button
              type="button"
              class="btn btn-link"
              aria-label="Xóa lần đo ngày ${showDay(d.ngay)}"
              title="Xóa"
              @click=${() => deleteControl(i)}
            >
              🗑️
            </button>
          </td>`
        : nothing
    }
  </tr>`

const alerts = { '': 'alert-light', dat: 'alert-success', canhbao: 'alert-warning', khongdat: 'alert-danger' }

/**
 * Judges a reading before it is saved, with the same correctedValue that the save uses. The new
 * value is put after the sorted readings, as the last of the run. The sum is shown only for a
 * correction other than 0: a reading of 10 with shc 0.2 begins "10 + 0.2 =".
 */
function preview(sheet: ControlSheet, soDoc: number | null) {
  const { ts } = sheet
  // Only an empty field shows nothing; a reading of 0 is judged like any other.
  if (soDoc === null) return nothing
  const giaTri = correctedValue(soDoc, ts)
  const { ma, chu } = conclude(giaTri, ts)
  return html`<div class="alert ${alerts[ma]} py-2 mb-0" role="status">
    ${ts.shc ? html`<div>${soDoc} + ${ts.shc} = ${showValue(giaTri, ts)} ${ts.donVi}</div>` : nothing}
    <b>${chu || 'Mẫu không có giới hạn: không kết luận được'}</b>
    ${rules(runRules([...byDay(sheet.dongDo), { giaTri }], ts))}
  </div>`
}

export function addControl() {
  const sheet = sheets.byId(open)
  if (!sheet || isRefused()) return
  const now = () => sheets.byId(sheet.id) ?? sheet
  const { hanDung } = sheet.ts
  // Starts on today, or on the sample's last day if that has passed: with an expiry on the 10th
  // and today the 15th, the form offers the 10th. Days are compared as text, which relies on their
  // being written year first.
  const row = {
    ngay: hanDung && hanDung < today() ? hanDung : today(),
    soDoc: null as number | null,
    nguoiKiem: userName(),
    xuLy: '',
  }
  const form = draft('odDo', row)
  openDialog({
    id: 'odDoModal',
    title: `📝 ${tenMay(sheet.thietBiId)} — ${sheet.ts.chiTieuTen}`,
    // The preview is worked out from row.soDoc at each drawing and set against the newest rows, so
    // it follows the typing.
    body: () =>
      html`<div @input=${form.typing}>
        ${registerFields(form, [
          { name: 'ngay', label: 'Ngày', kind: 'date', required: true, width: 'half' },
          {
            name: 'soDoc',
            label: 'Số đọc trên máy',
            kind: 'number',
            unit: sheet.ts.donVi,
            required: true,
            width: 'half',
          },
        ])}
        <div class="my-3">${preview(now(), row.soDoc)}</div>
        ${registerFields(form, [
          { name: 'xuLy', label: 'Xử lý', kind: 'area', width: 'full' },
          { name: 'nguoiKiem', label: 'Người kiểm', suggest: personChoices().map(({ label }) => label), width: 'full' },
        ])}
      </div>`,
    save: {
      label: '💾 Ghi',
      async run() {
        // misread finds the number fields by the dialog's id, so this name must match the id given
        // above.
        if (isRefused() || misread('odDoModal')) return false
        // An empty field gives NaN as its value, because null would count as 0 in a sum and pass
        // for a real result.
        const reading: ControlReading = {
          ngay: row.ngay,
          soDoc: row.soDoc!,
          giaTri: row.soDoc === null ? Number.NaN : correctedValue(row.soDoc, sheet.ts),
          nguoiKiem: row.nguoiKiem.trim(),
          xuLy: row.xuLy.trim(),
          ghiLuc: new Date().toISOString(),
        }
        // This first check, on the rows at hand, spares a write that is bound to be refused. The
        // variable is set again inside the callback, which is how a refusal found there reaches
        // the toast below.
        let refusal = controlRefusal(now(), reading)
        try {
          if (!refusal)
            await changeReadings(sheet, (stored) => {
              refusal = controlRefusal(stored, reading) // another device may have written meanwhile
              // On a refusal the stored readings go back unchanged; otherwise the new one is
              // sorted in by day.
              return refusal ? stored.dongDo : byDay([...stored.dongDo, reading])
            })
        } catch (error) {
          return failed(error)
        }
        if (refusal) {
          showToast(...refusal)
          return false
        }
        showToast('Đã ghi')
      },
    },
  })
  // The id joins the draft's name and the field's. If either is renamed, the focus is silently not
  // set.
  document.getElementById('odDo-soDoc')?.focus()
}

/** By its place in the order of time. */
export async function deleteControl(at: number) {
  const sheet = sheets.byId(open)
  // The place was counted in sorted readings, so they are sorted again before it is used.
  const gone = sheet && byDay(sheet.dongDo)[at]
  if (!gone || isRefused()) return
  if (!(await ask({ title: `Xóa lần đo ngày ${showDay(gone.ngay)}?`, yes: 'Xóa', no: 'Giữ lại', danger: true }))) return
  try {
    // Removes by day and not by place, since places may shift while the question is open. Of days
    // 3, 5 and 8, place 1 is day 5; if day 4 is added meanwhile, place 1 would be day 4, but day 5
    // is still the one removed.
    await changeReadings(sheet, ({ dongDo }) => dongDo.filter(({ ngay }) => ngay !== gone.ngay))
  } catch (error) {
    failed(error)
  }
}
