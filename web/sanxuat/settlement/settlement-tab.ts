// The tab of the materials settlement: the month's table, its output, and the year.
import { inParts } from '#components/tables/behind'
import { keepInSight } from '#components/page/frame'
import { html, nothing } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { goToField, markField, refusalOf } from '#components/fields/field-marks'
import { phoneScreen } from '#components/page/phone'
import { inAddress, partInAddress } from '#components/page/place'
import { failure } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import { storedValue, unlessTyped } from '#components/fields/unless-typed'
import { showDay, yearsBack } from '#utils/dates'
import { DM_BY, SEC, OUTPUTS } from './core/catalogue'
import { figureText, readFigure } from './core/numbers'
import { bangQT, coSo, isOver, type SettlementRow } from './core/table'
import { openNorms } from './norm-dialog'
import {
  chooseInView,
  cellNumber,
  maySettle,
  monthsWithData,
  pullResult,
  refusedIn,
  type SettlementView,
  syncState,
  TabVatTu,
  followYear,
} from './settlement'
import { docFile, xuatExcel } from './spreadsheets'

/**
 * The keys serve three times: in the address, on the buttons and in body(), which draws the
 * month's table for a key other than 'sl' and 'nam'.
 */
const views: readonly (readonly [SettlementView, string])[] = [
  ['qt', 'Quyết toán tháng'],
  ['sl', 'Sản lượng'],
  ['nam', 'Cả năm'],
]

/**
 * The result is the text found in the address, which `linked` takes apart below. The `take`
 * callback uses monthOf, a const defined further down, so it must not be called before this module
 * has finished loading.
 */
const month = inAddress('thang', {
  of: 'vattu',
  // Empty until a year is set. The month is written without a leading zero, as in "2025-3".
  read: () => (TabVatTu._nam ? `${TabVatTu._nam}-${TabVatTu._thang}` : ''),
  take: (text) => text && chooseInView(monthOf(text)),
})
/**
 * "2025-3" gives year 2025 and month 3. "2025", "2025-0" and "2025-13" give an empty object, which
 * changes nothing when it is spread or passed on as a choice.
 */
const monthOf = (text: string) => {
  const [year, number] = text.split('-').map(Number)
  return year && number && number <= 12 ? { _nam: year, _thang: number } : {}
}
const part = partInAddress({
  of: 'vattu',
  keys: views.map(([key]) => key),
  read: () => TabVatTu._xem,
  open: (key) => chooseInView({ _xem: key }),
})
/**
 * What the address asked for waits here until open() runs, because the choice may be made only
 * after TabVatTu.init().
 */
let linked = { ...monthOf(month), ...(part && { _xem: part }) }

/**
 * The address counts once: `linked` is emptied after its first use, so coming back to the tab
 * keeps the month and view chosen since.
 */
export function open() {
  TabVatTu.init()
  if (Object.keys(linked).length) chooseInView(linked)
  linked = {}
}

/**
 * The first state that applies wins: a problem hides a save under way, and that hides the tick.
 * Waiting is looked up for the month on screen, so a save still running for another month does not
 * show here.
 */
const syncLabel = () =>
  syncState.problem
    ? `⚠ ${syncState.problem}`
    : syncState.waiting.has(TabVatTu._thang)
      ? '⏳ đang lưu…'
      : syncState.answered
        ? '✓ đã đồng bộ'
        : ''

export function view() {
  const { _nam: year, _thang: month, _xem: shown } = TabVatTu
  const years = yearsBack({ shown: year })
  // Option values are text, hence String here and Number in the handlers, which keep _thang and
  // _nam numeric.
  const months = Array.from({ length: 12 }, (_, at) => ({ value: String(at + 1), label: `Tháng ${at + 1}` }))
  // The body is keyed by year and month: lit builds its inputs anew when either changes, so text
  // typed in a cell for March cannot stay in the same cell for April. Other redraws keep the
  // inputs and with them the focus.
  return html`<div id="vatTuRoot" class="d-grid gap-3" style="grid-template-columns:minmax(0,1fr)">
    <div class="k-bar align-items-center">
      ${filterSelect('vtThang', 'Tháng', choices(months, String(month)), (value) => chooseInView({ _thang: Number(value) }))}
      ${filterSelect('vtNam', 'Năm', choices(years, String(year)), (value) => chooseInView({ _nam: Number(value) }))}
      <span id="vtSync" class="text-secondary" role="status">${syncLabel()}</span>
      <span class="k-push k-bar">
        <button type="button" class="btn btn-outline-secondary" @click=${openNorms}>⚙ Định mức</button>
        <label class="btn btn-outline-secondary" data-write
          >⇪ Nạp Excel quyết toán<input
            type="file"
            class="visually-hidden"
            id="vtFile"
            accept=".xlsx,.xls"
            @change=${({ target }: Event) => docFile(target as HTMLInputElement)}
        /></label>
        ${busyButton('⬇ Xuất Excel', xuatExcel, { look: 'btn btn-outline-secondary', busy: '…' })}
      </span>
    </div>
    <nav class="k-tabs nav nav-pills" aria-label="Nội dung" ${keepInSight()}>
      ${views.map(
        ([key, label]) =>
          html`<button
            type="button"
            class=${key === shown ? 'nav-link vt-chip active' : 'nav-link vt-chip'}
            aria-current=${key === shown ? 'page' : nothing}
            data-k=${key}
            @click=${() => chooseInView({ _xem: key })}
          >
            ${label}
          </button>`,
      )}
    </nav>
    <div id="vtBody" class="d-grid gap-3" style="grid-template-columns:minmax(0,1fr)">
      ${keyed(`${year}-${month}`, body())}
    </div>
  </div>`
}

/**
 * A problem comes before an earlier answer: once syncState.problem is set, the retry notice
 * replaces the table, and its button calls followYear.
 */
function body() {
  if (syncState.problem)
    return failure('Không tải được quyết toán của năm này.', 'Kiểm tra mạng rồi thử lại.', followYear)
  if (!syncState.answered) return html`<p class="text-secondary" role="status">Đang tải…</p>`
  // An error thrown while these templates are built ends in a notice inside the body, so the bar
  // with month, year and view stays usable.
  try {
    return TabVatTu._xem === 'sl' ? output() : TabVatTu._xem === 'nam' ? yearView() : settlement()
  } catch (error) {
    console.error('[VatTu]', error)
    return html`<div class="alert alert-warning m-0" role="alert">Lỗi hiển thị: ${(error as Error).message}</div>`
  }
}

// ---- cells

/** A cell of the month; what was typed stands there as it was understood. */
function cell(field: 'sl' | 'tt' | 'dmTay', id: string, label: string, hint = '') {
  // The month is fixed when the cell is drawn, while stored() goes back to TabVatTu for the
  // records, so after a save it sees their present state and not the one drawn.
  const { _thang, _thangs } = TabVatTu
  const stored = () => cellNumber(TabVatTu._thangs[_thang]?.[field]?.[id])
  // luuO decides what becomes of the text. Refused with the edit right, the text stays and is
  // marked for correction; refused without that right, the stored figure returns, as the user
  // could not correct it. Another truthy answer rewrites the text as it was read, and a falsy one
  // leaves the input as it is.
  async function save({ target }: Event) {
    const input = target as HTMLInputElement
    // `shown` tells luuO which stored value the user had in front of them. After a refusal the
    // cell shows a value that never was stored, so there is none to pass.
    const shown = refusedIn(`${field}.${id}`) ? undefined : storedValue(input)
    const answer = await TabVatTu.luuO(field, id, input.value, shown)
    if (answer === 'refused' && maySettle('edit')) {
      // Must be asked before markField puts its own mark on the input; afterwards a cell without a
      // reason could not be told from one that had it.
      const doubted = !refusalOf(input)
      markField(input, { text: refusalOf(input) || 'Chưa lưu, hãy sửa lại' })
      if (doubted) goToField(input) // the question stood between: Enter had gone on to the next row
    } else if (answer === 'refused') input.value = stored()
    else if (answer) input.value = cellNumber(readFigure(input.value))
  }
  // A refused value outlives a redraw: it is drawn again with its mark and the problem as title,
  // so that the typing is not lost.
  const refused = refusedIn(`${field}.${id}`)
  // The test is on `refused` itself and not on its value: a refused null must show as empty and
  // not fall back to the stored figure.
  const value = refused ? (refused.value as number | null) : _thangs[_thang]?.[field]?.[id]
  return html`<input
    class=${`form-control form-control-sm text-end ${refused ? 'is-invalid' : ''}`}
    title=${refused ? `Chưa lưu được: ${refused.problem}` : nothing}
    style="min-width:6.5rem"
    id="vt-${field}-${id}"
    aria-label=${label}
    inputmode="decimal"
    autocomplete="off"
    placeholder=${hint}
    ?disabled=${!maySettle('edit')}
    .value=${unlessTyped(cellNumber(value))}
    @change=${save}
  />`
}

/** Rows of the tables in one frame: on a phone each is a card with ten figures. */
const atOnce = () => (phoneScreen.matches ? 5 : 100)

// ---- the month

/** Rows with a title in front of each section and each named group. */
function withTitles<Row extends { s: string; g: string }>(
  rows: readonly Row[],
  columns: number,
  draw: (row: Row) => unknown,
) {
  // Rows must come sorted by section and group, as bangQT gives them, since a title depends only
  // on the row just before. The first row handed in has none before it and so gets its titles,
  // which lets a part of the table begin in the middle of a section.
  return rows.map((row, at) => {
    const before = rows[at - 1]
    const section = SEC.find(({ k }) => k === row.s)
    // A group without a name gets no title row. The same group key in a new section does get one
    // again, because the section is compared as well.
    const group = section?.g.find(([key]) => key === row.g)?.[1]
    return [
      before?.s === row.s
        ? nothing
        : html`<tr class="table-active">
            <th colspan=${columns}>${section?.t}</th>
          </tr>`,
      !group || (before?.s === row.s && before.g === row.g)
        ? nothing
        : html`<tr>
            <th colspan=${columns} class="fst-italic">${group}</th>
          </tr>`,
      draw(row),
    ]
  })
}

/**
 * Keyed by NormSource, for the tooltip of the norm cell; an empty text stands where the figure
 * needs no remark.
 */
const sources = { tay: '', tt: 'bằng thực tế', dm: '', thieu: 'thiếu sản lượng' }
/**
 * soSanh gives null when a figure is missing or the norm is 0, and the cell then stays empty.
 * 104.26 shows as "104,3%".
 */
const percent = (value: number | null) => (value === null ? '' : `${figureText(value, 1)}%`)
const mark = (over: boolean) => (over ? 'k-num text-danger fw-semibold' : 'k-num')

/** Norms that somebody has changed hold for every month: whoever reads the table should know that they are not the decision's. */
function changedNorms() {
  const { cach, norm, suaBoi, suaLuc } = TabVatTu._ch
  // Merging both maps by id names an item once even if its method and its amounts were changed.
  // Ids that the catalogue lacks drop out through the empty array.
  const names = Object.keys({ ...cach, ...norm }).flatMap((id) => DM_BY[id]?.t ?? [])
  return names.length
    ? html`<div class="alert alert-warning m-0" id="vtDMKhac">
        Định mức khác QĐ 868: ${names.join(', ')}${suaBoi ? ` (${suaBoi} sửa ${showDay(suaLuc)})` : ''}.
      </div>`
    : nothing
}

function settlement() {
  const { _thangs, _thang: month, _nam: year, _ch } = TabVatTu
  // Red follows the difference and not the rounded percentage: 12 used against 10 gives 2 and
  // 120%, both red, while 10.0004 against 10 stays within the margin of isOver. The norm cell
  // holds a typed norm as its value; a computed one appears only as the hint, so it is not taken
  // for something entered.
  const line = (row: SettlementRow) =>
    html`<tr>
      <td>${row.t}${row.them ? html` <small class="text-secondary">(riêng tháng này)</small>` : nothing}</td>
      <td class="k-off">${row.dv}</td>
      <td data-label="Thực tế (${row.dv})">${cell('tt', row.id, `${row.t}, thực tế`)}</td>
      <td data-label="Định mức" title=${sources[row.dmNguon]}>
        ${cell('dmTay', row.id, `${row.t}, định mức`, row.dmNguon === 'thieu' ? 'thiếu SL' : figureText(row.dm))}
      </td>
      <td class=${mark(isOver(row.cl, row.dm))} data-label="TT − ĐM">${figureText(row.cl)}</td>
      <td class=${mark(isOver(row.cl, row.dm))}>${percent(row.pt)}</td>
      <td class="k-num" data-label="Lũy kế TT">${figureText(row.lkTT)}</td>
      <td class="k-num" data-label="ĐM">${figureText(row.lkDM)}</td>
      <td class="${mark(isOver(row.lkCL, row.lkDM))} k-off">${figureText(row.lkCL)}</td>
      <td class=${mark(isOver(row.lkCL, row.lkDM))}>${percent(row.lkPT)}</td>
    </tr>`
  // The title rows span 10 columns, six for the month and four from January on; a new column must
  // be added to that number too. The explanation below the table follows the rule of the cells:
  // refused text is shown before stored text, and is saved without a `shown` value.
  return html`<p class="text-secondary m-0">
      Định mức tự tính theo sản lượng tháng (QĐ 868); gõ số vào ô Định mức để dùng số khác cho riêng tháng này. Số đỏ =
      vượt định mức.
    </p>
    ${changedNorms()}
    <div class="card k-scroll">
      <table class="table table-sm k-table k-edit k-stack k-fields m-0">
        <thead>
          <tr>
            <th rowspan="2">Vật tư / hoá chất</th>
            <th rowspan="2">ĐVT</th>
            <th rowspan="2" class="k-num">Thực tế</th>
            <th rowspan="2" class="k-num">Định mức</th>
            <th rowspan="2" class="k-num">TT − ĐM</th>
            <th rowspan="2" class="k-num">%</th>
            <th colspan="4" class="text-center">Lũy kế từ tháng 1</th>
          </tr>
          <tr>
            <th class="k-num">TT</th>
            <th class="k-num">ĐM</th>
            <th class="k-num">TT − ĐM</th>
            <th class="k-num">%</th>
          </tr>
        </thead>
        <tbody>
          ${inParts(bangQT(_thangs, month, _ch), (some) => withTitles(some, 10, line), atOnce())}
        </tbody>
      </table>
    </div>
    <div>
      <label class="form-label" for="vtGT"
        >Giải trình hóa chất sử dụng vượt so với định mức — tháng ${month}/${year}</label
      >
      <textarea
        class="form-control"
        id="vtGT"
        rows="4"
        ?disabled=${!maySettle('edit')}
        .value=${unlessTyped((refusedIn('giaiTrinh')?.value as string) ?? _thangs[month]?.giaiTrinh)}
        @change=${({ target }: Event) => {
          const field = target as HTMLTextAreaElement
          return TabVatTu.luuGT(field.value, refusedIn('giaiTrinh') ? undefined : storedValue(field))
        }}
      ></textarea>
    </div>`
}

// ---- output

function output() {
  const { _thangs, _thang: month } = TabVatTu
  // Reckoned from the stored record and not from the inputs, so the totals follow once a cell has
  // been saved. Blank outputs count as nothing: a month without entries shows 0.
  const made = coSo(_thangs[month]?.sl)
  // These come from the same reckoning that dmTinh multiplies by the norms, which makes them the
  // place to check a surprising norm. The CV line is a part of the one above it, so the three must
  // not be added up.
  const sums: [string, number][] = [
    ['Cộng mủ cốm SVR', made.sx],
    ['trong đó SVR CV', made.cv],
    ['Cộng latex ly tâm', made.lt],
  ]
  return html`<div class="k-bar align-items-center">
      ${busyButton('⇩ Lấy HA, LA từ sổ ly tâm', () => TabVatTu.layLyTam(), {
        look: 'btn btn-outline-secondary',
        busy: 'Đang đọc…',
      })}
      <span id="vtLTmsg" role="status">${pullResult.text}</span>
    </div>
    <div class="card k-scroll" style="max-width:34rem">
      <table class="table table-sm k-table k-edit m-0">
        <thead>
          <tr>
            <th>Sản phẩm</th>
            <th class="k-num">Sản lượng (tấn)</th>
          </tr>
        </thead>
        <tbody>
          ${OUTPUTS.map(
            ({ k, t }) =>
              html`<tr>
                <td>${t}</td>
                <td>${cell('sl', k, t)}</td>
              </tr>`,
          )}
        </tbody>
        <tfoot>
          ${sums.map(
            ([label, value]) =>
              html`<tr>
                <td>${label}</td>
                <td class="k-num">${figureText(value)}</td>
              </tr>`,
          )}
        </tfoot>
      </table>
    </div>`
}

// ---- the year

function yearView() {
  const { _nam: year, _thangs, _ch } = TabVatTu
  const months = monthsWithData()
  // The running totals are taken from this month's table alone, so monthsWithData has to give the
  // months in ascending order.
  const last = months.at(-1)
  if (last === undefined)
    return html`<p class="m-0">
      Năm ${year} chưa có tháng nào được nhập hoặc nạp Excel. Dùng nút <b>⇪ Nạp Excel quyết toán</b> để đưa số các tháng
      đã lập vào.
    </p>`
  // One full table for each month, by row id. Each call of bangQT adds up from January again, so
  // the last table already holds the totals of the year so far. Rows of one month's own are
  // missing from the tables of months without them.
  const tables = new Map(
    months.map((month) => [month, new Map(bangQT(_thangs, month, _ch).map((row) => [row.id, row]))]),
  )
  // A later entry replaces an earlier one in a Map, so reversing the tables lets the earliest
  // month win: if an own row is named A in January and B in March, A is shown.
  const rows = new Map([...tables.values()].reverse().flatMap((table) => [...table]))
  // Ids stand in the order in which they are first met. January's rows keep their printed order,
  // and a row that first occurs in March follows after them.
  const order = [...new Set([...tables.values()].flatMap((table) => [...table.keys()]))].map((id) => rows.get(id)!)
  // `row` is undefined when the month lacks this item: the cell stays empty and isOver is false.
  // The title may rely on row! because `over` is true only with a row that has a norm.
  const one = (row: SettlementRow | undefined, month: number) => {
    const over = isOver(row?.cl, row?.dm)
    return html`<td
      class="${mark(over)} ${row?.tt ? '' : 'k-off'}"
      data-label="T${month}"
      title=${over ? `ĐM ${figureText(row!.dm)}` : nothing}
    >
      ${figureText(row?.tt)}
    </td>`
  }
  const line = ({ id, t }: SettlementRow) => {
    // Undefined for an item that the last month does not list, such as an own row of an earlier
    // month; its total cells then stay empty.
    const total = tables.get(last)!.get(id)
    return html`<tr>
      <td>${t}</td>
      ${months.map((month) => one(tables.get(month)!.get(id), month))}
      <td class="k-num" data-label="LK TT"><b>${figureText(total?.lkTT)}</b></td>
      <td class="k-num" data-label="LK ĐM">${figureText(total?.lkDM)}</td>
      <td class="${mark(isOver(total?.lkCL, total?.lkDM))} k-lead">${percent(total?.lkPT ?? null)}</td>
    </tr>`
  }
  // Section titles span the name, the months and the three total columns, hence months.length + 4:
  // with 3 months that is 7. As in the month's table, the first row of a part has no row before it
  // and gets its section title.
  return html`<p class="text-secondary m-0">
      Thực tế từng tháng; ô đỏ = vượt định mức tháng đó. Cột cuối = lũy kế đến tháng ${last}.
    </p>
    <div class="card k-scroll">
      <table class="table table-sm table-hover k-table k-stack k-led m-0">
        <thead>
          <tr>
            <th>Vật tư / hoá chất</th>
            ${months.map((month) => html`<th class="k-num">T${month}</th>`)}
            <th class="k-num">LK TT</th>
            <th class="k-num">LK ĐM</th>
            <th class="k-num">%</th>
          </tr>
        </thead>
        <tbody>
          ${inParts(
            order,
            (some) =>
              some.map((row, at) => [
                some[at - 1]?.s === row.s
                  ? nothing
                  : html`<tr class="table-active">
                      <th colspan=${months.length + 4}>${SEC.find(({ k }) => k === row.s)?.t}</th>
                    </tr>`,
                line(row),
              ]),
            atOnce(),
          )}
        </tbody>
      </table>
    </div>`
}
