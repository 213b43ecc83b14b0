// An open monitoring sheet: its head, its readings in the order of time, and the entry of a new one.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { ask, openDialog } from '#components/dialog'
import { misread } from '#components/number-field'
import { drawNow } from '#components/screens'
import { showToast } from '#components/toast'
import type { EnvReading, EnvSheet } from '#records/laboratory-registers'
import {
  corrected,
  figure,
  inOrder,
  isLimited,
  type JudgedReading,
  judged,
  limitsOf,
  MT_BUOI,
  quantities,
  refusalOf,
  shortDays,
  span,
  violations,
} from '#src/chatluong/core/environment'
import { personnelList } from '#src/chatluong/page'
import type { Stored } from '#src/chatluong/register/book'
import { draft, registerFields } from '#src/chatluong/register/form'
import { userName } from '#utils/current-user'
import { showDay, timeNow, today } from '#utils/dates'
import { modules } from '#utils/modules'
import { openCharts } from './charts'
import { headOf, type ValueColumn, valueColumns } from './head'
import { printSheet } from './print'
import { failed, isRefused, mayWrite } from '#src/chatluong/register/readings'
import { changeReadings, sheets } from './store'

/** The sheet whose dialog is open, and the one made last on this page: closing that one opens its next steps. */
let open = ''
let created = ''
/**
 * Must be called before the sheet is closed: `closed` in `openSheet` compares this id with its
 * own. `void` drops the value of the assignment.
 */
export const createdNow = (id: string) => void (created = id)

/** The last readings are what people look for. */
function toTheEnd() {
  // The table has to be in the page before its height can be measured, hence the drawing at once.
  // A sheet without readings has no such list, and nothing is scrolled.
  drawNow()
  const list = document.getElementById('mtDongDo')
  if (list) list.scrollTop = list.scrollHeight
}

export function openSheet(id: string) {
  const sheet = sheets.byId(id)
  if (!sheet) return showToast('Không tìm thấy phiếu', 'error')
  // Looks the sheet up again at each use, so the dialog, the print and the next steps see readings
  // added since it was opened. If the sheet has left the store, the copy from the opening serves.
  const now = () => sheets.byId(id) ?? sheet
  // `addReading` and `deleteReading` get no id; they work on whichever sheet is named here.
  open = id
  openDialog({
    title: `📋 Phiếu ${sheet.maPhieu}`,
    size: 'xl',
    firm: true,
    body: () => sheetView(now()),
    buttons: () =>
      html`<button type="button" class="btn btn-outline-secondary" @click=${() => printSheet(now())}>🖨 In phiếu</button>
        <button type="button" class="btn btn-outline-secondary" @click=${() => openCharts(id)}>📈 Biểu đồ</button>`,
    // With `open` emptied, the two functions that change readings find no sheet. Next steps follow
    // only for the sheet just created, and `created` is cleared first, so that closing it a second
    // time doesn't bring them up again.
    closed() {
      open = ''
      if (created !== id) return
      created = ''
      void modules.QlclBuoc?.moLoai('moitruong', now())
    },
  })
  toTheEnd()
}

function sheetView(sheet: Stored<EnvSheet>) {
  // Each entry carries the reading `d`, its place `i` and the list `vp` of what is out of range;
  // the rows below are drawn from these, not from `dongDo`.
  const readings = judged(sheet)
  const missing = shortDays(sheet)
  const may = mayWrite()
  const head = headOf(sheet)
  const values = valueColumns(sheet)
  // The head is split after its fifth fact into two lists, which stand side by side on wide
  // screens and one below the other on small ones.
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
      <h3 class="h6 m-0">${readings.length} lần ghi</h3>
      ${
        may
          ? html`<button type="button" class="btn btn-primary k-push" @click=${addReading}>📝 Ghi nhận</button>`
          : nothing
      }
    </div>
    ${
      readings.length
        ? html`<div class="card k-scroll" id="mtDongDo" style="max-height:50vh">
            <table class="table k-table mb-0">
              <thead class="sticky-top bg-white">
                <tr>
                  <th>Ngày</th>
                  <th>Buổi</th>
                  ${values.map(({ label }) => html`<th class="k-num">${label}</th>`)}
                  <th>Đánh giá</th>
                  <th>Xử lý</th>
                  <th>Người ghi</th>
                  ${may ? html`<th></th>` : nothing}
                </tr>
              </thead>
              <tbody>
                ${repeat(
                  readings,
                  ({ d }) => `${d.ngay} ${d.buoi} ${d.ghiLuc}`,
                  (one) => readingRow(one, values, may),
                )}
              </tbody>
            </table>
          </div>`
        : html`<p class="text-secondary">Phiếu chưa có lần ghi nào.</p>`
    }
    ${
      missing.length
        ? html`<details class="mt-3">
            <summary>
              <span class="k-st warn">${missing.length} ngày ghi thiếu</span> so với ${missing[0]!.can} lần/ngày
            </summary>
            <p class="mb-0 mt-1">${missing.map(({ ngay, co, can }) => `${showDay(ngay)} (${co}/${can})`).join(', ')}</p>
          </details>`
        : nothing
    }`
}

/**
 * `i` goes to `deleteReading` as it is, so it must be the place in the order of `inOrder`. With
 * `vp` empty the reading has passed. A part of the day that `MT_BUOI` doesn't know is shown by its
 * stored code.
 */
const readingRow = ({ d, i, vp }: JudgedReading, values: ValueColumn[], may: boolean) =>
  html`<tr>
    <td>${showDay(d.ngay)}</td>
    <td>${MT_BUOI[d.buoi] ?? d.buoi}</td>
    ${values.map(({ show }) => html`<td class="k-num">${show(d)}</td>`)}
    <td class="k-wrap">
      ${vp.length ? html`<span class="text-danger">✕ ${vp.join(' · ')}</span>` : html`<span class="k-st ok">Đạt</span>`}
    </td>
    <td class="k-wrap">${d.xuLy}</td>
    <td>${d.nguoiGhi}</td>
    ${
      may
        ? html`<td>
            <button
              type="button"
              class="btn btn-link"
              aria-label="Xóa ghi nhận ngày ${showDay(d.ngay)}"
              title="Xóa"
              @click=${() => deleteReading(i)}
            >
              🗑️
            </button>
          </td>`
        : nothing
    }
  </tr>`

/** The first slot of the day that is still open, from the present part of the day on. */
function nextSlot({ dongDo }: EnvSheet, day: string) {
  // Only readings of that same day occupy a slot; other days don't matter.
  const taken = new Set(dongDo.filter(({ ngay }) => ngay === day).map(({ buoi }) => buoi))
  // Times are compared as text, which works because hours have two digits: '09:30' comes before
  // '12:00'. The slots are compared as text as well.
  const now = timeNow() < '12:00' ? '1' : timeNow() < '18:00' ? '2' : '3'
  const slots = Object.keys(MT_BUOI)
  // With slots 1 to 3 at 14:00: if 1 and 2 are taken, 3 is offered; if 2 and 3 are taken, the
  // search goes back to 1; if all are taken, the present slot 2 is returned and `refusalOf`
  // decides when it is saved.
  return slots.find((slot) => slot >= now && !taken.has(slot)) ?? slots.find((slot) => !taken.has(slot)) ?? now
}

/**
 * Corrected values of a reading not yet made. It also gives `quyDoi` the type of its result, so
 * the two must name the same fields.
 */
const blank = { nhietDo: null, doAm: null }
/**
 * Turns what was read on the device into corrected values, under the field each quantity names as
 * its `key`. Preview and saving both use it, so what is shown is what gets stored.
 */
const quyDoi = ({ ts }: EnvSheet, row: Pick<EnvReading, 'nhietDoDo' | 'doAmDo'>) =>
  Object.fromEntries(quantities.map((one) => [one.key, corrected(row[one.read], one, ts)])) as typeof blank

function readingPreview(sheet: EnvSheet, row: EnvReading) {
  const { ts } = sheet
  const limits = limitsOf(ts)
  // The corrected values go into a copy; the row behind the form keeps only what was typed. The
  // result is reckoned anew at each drawing.
  const reading = { ...row, ...quyDoi(sheet, row) }
  const reasons = violations(reading, ts)
  return html`<div role="status">
    ${quantities.map((one) => {
      const { name, unit, key, read, correction, min, max } = one
      if (reading[read] === null) return nothing
      return html`<div>
        ${name}: ${figure(reading[read])} + ${figure(limits[correction])} =
        <b>${figure(reading[key])} ${unit}</b>
        ${isLimited(ts, one) ? html`<span class="text-secondary">(${span(limits[min], limits[max])})</span>` : nothing}
      </div>`
    })}
    ${
      reasons.length
        ? html`<div class="alert alert-danger py-2 mt-2 mb-0">
            ⚠ <b>Ngoài ngưỡng:</b> ${reasons.join(' · ')}<br />Vẫn ghi được — nhưng phải điền ô <b>Xử lý</b>.
          </div>`
        : nothing
    }
  </div>`
}

export function addReading() {
  const sheet = sheets.byId(open)
  // Covers a call while no sheet is open: `open` is then empty and finds no sheet.
  if (!sheet || isRefused()) return
  const last = sheet.ts.hanHC
  // Once `hanHC` has passed, that last day is proposed instead of today, so that late entries
  // still fall within the sheet. Without such a day, today is taken.
  const ngay = last && last < today() ? last : today()
  // The form writes into this object, and `body` reads it again for the preview. `ghiLuc` stays
  // empty until saving, when the reading gets its time.
  const row: EnvReading = {
    ngay,
    buoi: nextSlot(sheet, ngay),
    nhietDoDo: null,
    doAmDo: null,
    ...blank,
    nguoiGhi: userName(),
    xuLy: '',
    ghiLuc: '',
  }
  // The name given here begins the ids of the fields; the focus at the end relies on it with
  // 'mtGhi-nhietDoDo'.
  const form = draft('mtGhi', row)
  const people = personnelList.map(({ hoTen, name }) => hoTen || name || '').filter(Boolean)
  openDialog({
    id: 'mtGhiModal',
    title: `📝 Ghi nhận — ${sheet.ts.tenKhuVuc}`,
    body: () =>
      html`<div @input=${form.typing}>
        ${registerFields(form, [
          { name: 'ngay', label: 'Ngày', kind: 'date', required: true, width: 'half' },
          {
            name: 'buoi',
            label: 'Buổi',
            options: Object.entries(MT_BUOI).map(([value, label]) => ({ value, label })),
            width: 'half',
          },
          { name: 'nhietDoDo', label: 'Nhiệt độ đọc trên máy', kind: 'number', unit: '°C', width: 'half' },
          { name: 'doAmDo', label: 'Độ ẩm đọc trên máy', kind: 'number', unit: '%', width: 'half' },
        ])}
        <div class="my-3">${readingPreview(sheet, row)}</div>
        ${registerFields(form, [
          { name: 'xuLy', label: 'Xử lý', kind: 'area', width: 'full' },
          { name: 'nguoiGhi', label: 'Người ghi', suggest: people, width: 'full' },
        ])}
      </div>`,
    save: {
      label: '💾 Ghi nhận',
      // Checks first against the sheet in the store, then again inside the change against the
      // stored one. A refusal or a misread number gives false and stores nothing.
      async run() {
        if (isRefused() || misread('mtGhiModal')) return false
        // The corrected values are reckoned here because the row's own are still null. They are
        // stored beside the readings of the device, so both can be seen later.
        const reading: EnvReading = {
          ...row,
          ...quyDoi(sheet, row),
          nguoiGhi: row.nguoiGhi.trim(),
          xuLy: row.xuLy.trim(),
          ghiLuc: new Date().toISOString(),
        }
        // Uses the newest copy in the store, since readings may have come in while the form was
        // open. A refusal found here saves the write.
        let refusal = refusalOf(sheets.byId(sheet.id) ?? sheet, reading)
        try {
          if (!refusal)
            await changeReadings(sheet, (stored) => {
              // Assigned to the outer variable, so that the code after the write can tell a
              // refused change from a stored one. On refusal the list goes back as it was.
              refusal = refusalOf(stored, reading) // another device may have taken the slot
              return refusal ? stored.dongDo : inOrder([...stored.dongDo, reading])
            })
        } catch (error) {
          return failed(error)
        }
        // Reached after a refusal from either check; its parts are the arguments of the toast.
        if (refusal) {
          showToast(...refusal)
          return false
        }
        showToast('Đã ghi nhận')
      },
    },
    closed: toTheEnd,
  })
  document.getElementById('mtGhi-nhietDoDo')?.focus()
}

/**
 * Readings have no id of their own. Day and part of the day name the slot, and the time of
 * recording tells apart two entries in it.
 */
const sameReading = (one: EnvReading, other: EnvReading) =>
  one.ngay === other.ngay && one.buoi === other.buoi && one.ghiLuc === other.ghiLuc

/** By its place in the order of time. */
export async function deleteReading(at: number) {
  const sheet = sheets.byId(open)
  // `at` counts in the sorted list, not in `dongDo` as stored, so the same sorting has to come
  // before the lookup. A place that doesn't exist ends the call.
  const gone = sheet && inOrder(sheet.dongDo)[at]
  if (!gone || isRefused()) return
  const title = `Xóa ghi nhận ngày ${showDay(gone.ngay)}?`
  if (!(await ask({ title, text: MT_BUOI[gone.buoi], yes: 'Xóa', no: 'Giữ lại', danger: true }))) return
  try {
    // Removed by likeness and not by place: while the question was open, other readings may have
    // come in and shifted the places. If the reading is already gone, the filter leaves the list
    // as it is.
    await changeReadings(sheet, ({ dongDo }) => dongDo.filter((one) => !sameReading(one, gone)))
  } catch (error) {
    failed(error)
  }
}
