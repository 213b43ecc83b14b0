// The roadmap in tables below its charts: by project, handover year, team and lot.
import { html, nothing, type TemplateResult } from 'lit-html'
import { onPaper } from '#components/print/paper'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { unroll } from '#components/tables/unroll'
import type { PlanningLink } from '#records/planning'
import { showNumber, sum } from '#utils/numbers'
import { groupByTeam, groupByProject, groupByYear, inHandoverOrder } from './core/planning-groups'
import { SanluongQuyHoach } from './planning'
import { plantingChart, projectChart, teamChart, teamName, yearCharts, yearColour, yearName } from './planning-charts'

const two = (value: number) => showNumber(value, 2)
/**
 * A whole of 0 gives 0% instead of NaN; 25 of 200 gives 12,5%.
 */
const percent = (part: number, whole: number) => `${showNumber(whole ? (part / whole) * 100 : 0, 1)}%`

/**
 * A plain string is an ordinary heading; a pair adds the class for columns of numbers.
 */
type Head = string | readonly [name: string, look: 'k-num']
/**
 * `rows` goes straight into the table body, so it must be made of complete `tr` elements with as
 * many cells as there are heads. The height is a share of the window, in vh.
 */
const grid = (height: number, heads: readonly Head[], rows: unknown) =>
  html`<div class="card">
    <div class="k-scroll" style="max-height:${height}vh">
      <table class="table table-hover k-table k-stack k-led">
        <thead>
          <tr>
            ${heads.map((head) =>
              typeof head === 'string' ? html`<th>${head}</th>` : html`<th class=${head[1]}>${head[0]}</th>`,
            )}
          </tr>
        </thead>
        <tbody>
          ${rows}
        </tbody>
      </table>
    </div>
  </div>`
/**
 * Compares with `nothing` because the chart functions return it when they have no data; otherwise
 * an empty card would stand above the table.
 */
const charted = (chart: unknown, rest: TemplateResult) =>
  html`${chart === nothing ? nothing : html`<div class="card p-2 mb-2">${chart}</div>`}${rest}`
const kept = html`<span class="text-success">🌳 giữ lại</span>`

const projects: PlainColumn<ProjectGroup>[] = [
  { label: 'Dự án', long: true, show: ({ duAn }) => html`<b>${duAn}</b>` },
  { label: 'Nhóm', phone: 'bare', show: ({ nhom }) => nhom },
  {
    label: 'Bàn giao',
    // Text with anything but digits, such as 2030-2032, is shown as written, since one number
    // would hide the range. Plain digits or empty text fall through to the year, and a year of 0
    // to a question mark.
    show: (group) =>
      group.kept
        ? html`<span class="text-success">giữ lại</span>`
        : /\D/.test(group.raw)
          ? group.raw
          : group.nam || '?',
  },
  { label: 'Số lô', number: true, show: ({ soLo }) => soLo },
  { label: 'Diện tích (ha)', number: true, phone: 'first', show: ({ dt }) => two(dt) },
  { label: 'Đội', phone: 'bare', show: ({ doi }) => [...doi].sort().join(', ') },
]
/**
 * Taken from what groupByProject returns, so the columns above fail to compile when a field they
 * use goes away.
 */
type ProjectGroup = ReturnType<typeof groupByProject>[number]

/**
 * The chart leaves out the rubber that is kept, while the table lists it too, in green.
 */
export const projectTable = (rows: readonly PlanningLink[]) =>
  charted(
    projectChart(rows),
    html`<div class="card">
      ${table({
        columns: projects,
        rows: groupByProject(rows),
        rowClass: (group) => (group.kept ? 'table-success' : ''),
        height: '52vh',
      })}
    </div>`,
  )

const MAX_SHOWN = 800
/**
 * Made once for the module, so each drawing hands the table the same one.
 */
const more = unroll()

/**
 * The button in the first column stops its event from reaching the row, which opens the same lot;
 * without that one press would open it twice.
 */
const lots: PlainColumn<PlanningLink>[] = [
  { label: 'Mã lô', show: ({ maLo }) => dossierButton(maLo) },
  { label: 'Tên lô', phone: 'none', show: ({ tenLo }) => tenLo },
  { label: 'Đội', phone: 'bare', show: ({ doi }) => doi },
  { label: 'Dự án', long: true, phone: 'bare', show: ({ laConLai, duAn }) => (laConLai ? kept : duAn) },
  {
    label: 'Bàn giao',
    show: (link) => (link.laConLai ? '—' : link.namBanGiaoRaw || link.namBanGiao || '?'),
  },
  {
    label: 'DT phần (ha)',
    number: true,
    phone: 'first',
    // The default covers a part without a count of pieces. The note on pieces appears from 2
    // upwards, beside an area that is already their sum.
    show: ({ soManh = 1, dienTich }) =>
      html`${
        soManh > 1
          ? html`<small
              class="text-secondary"
              title="Lô bị cắt thành nhiều mảnh rời cho cùng dự án — diện tích đã cộng dồn"
              >${soManh} mảnh</small
            > `
          : nothing
      }${two(Number(dienTich) || 0)}`,
  },
  { label: 'Năm trồng', show: ({ namTrong }) => namTrong },
  { label: 'Giống', phone: 'bare', show: ({ giong }) => giong },
  { label: 'Xã', phone: 'bare', show: ({ xa }) => xa },
]

/**
 * The chart is drawn from all the rows, even when the table is cut short.
 */
export function byLot(rows: readonly PlanningLink[]) {
  // The cut comes after the ordering, so the first 800 in handover order remain. Of 1000 rows the
  // screen offers 800 and says 800/1000; paper gets them all, without the note.
  const all = inHandoverOrder(rows)
  return charted(
    plantingChart(rows),
    html`<div class="card">
        ${table({
          columns: lots,
          rows: onPaper.matches ? all : all.slice(0, MAX_SHOWN),
          more,
          rest: 'lô',
          rowClass: ({ laConLai }) => (laConLai ? 'table-success' : ''),
          press: ({ maLo }) => SanluongQuyHoach.goLo(maLo),
          height: '60vh',
        })}
      </div>
      ${
        all.length > MAX_SHOWN && !onPaper.matches
          ? html`<p class="form-text">Hiển thị ${MAX_SHOWN}/${all.length} dòng — xuất Excel để xem hết.</p>`
          : nothing
      }`,
  )
}

/** The row opens the dossier too, for the pointer. */
export const dossierButton = (code: string) =>
  html`<button
    type="button"
    class="btn btn-link p-0"
    @click=${(event: Event) => {
      event.stopPropagation()
      SanluongQuyHoach.goLo(code)
    }}
  >
    <b>${code}</b>
  </button>`

export function teamTable(rows: readonly PlanningLink[]) {
  const { groups, years } = groupByTeam(rows)
  // `at` is the place in `years`, so the areas passed to `line` must follow that order. A 0
  // becomes a pale dash without a label.
  const cell = (value: number, at: number) =>
    value
      ? html`<td class="k-num text-danger" data-label=${yearName(years[at]!)}>${two(value)}</td>`
      : html`<td class="k-num text-secondary opacity-50 k-off">—</td>`
  // Used for the teams and for the total row, which keeps their columns in step. The share is of
  // the team's whole area: 30 ha kept and 70 ha taken give 30%. An empty lot count, as in the
  // total row, also loses its label.
  const line = (name: string, lots: unknown, areas: number[], taken: number, left: number) =>
    html`<td>${name}</td>
      <td class="k-num" data-label=${lots === '' ? nothing : 'Số lô'}>${lots}</td>
      ${areas.map(cell)}
      <td class="k-num text-danger k-lead" data-label="ha thu hồi">${two(taken)}</td>
      <td class="k-num text-success" data-label="Giữ lại">${two(left)}</td>
      <td class="k-num">${percent(left, left + taken)}</td>`
  // Adds the unrounded areas of the teams; rounding happens only on display.
  const total = (of: 'taken' | 'kept') => sum(groups.map((group) => group[of]))
  return charted(
    teamChart(rows),
    html`${grid(
        56,
        [
          'Đội',
          ['Số lô', 'k-num'],
          ...years.map((year) => [yearName(year), 'k-num'] as const),
          ['Tổng thu hồi', 'k-num'],
          ['Giữ lại', 'k-num'],
          ['% giữ lại', 'k-num'],
        ],
        html`${groups.map(
            ({ doi, lots, nam, taken, kept: left }) =>
              html`<tr>
                ${line(
                  teamName(doi),
                  lots.size,
                  years.map((year) => nam.get(year) ?? 0),
                  taken,
                  left,
                )}
              </tr>`,
          )}
          <tr class="fw-bold">
            ${line(
              'TOÀN CÔNG TY',
              '',
              years.map((year) => sum(groups.map(({ nam }) => nam.get(year) ?? 0))),
              total('taken'),
              total('kept'),
            )}
          </tr>`,
      )}
      <p class="form-text">
        Diện tích là <b>phần bị cắt</b> của từng lô cho từng dự án, không phải cả lô — quy hoạch thường chỉ lấy một
        phần.
      </p>`,
  )
}

export function yearTable(rows: readonly PlanningLink[]) {
  // `total` includes the rubber that is kept, so the handed-over area is total minus left. With
  // 1000 ha in all and 600 left, 400 go, and a year that takes 100 shows 10%, not 25%.
  const { total, kept: left, years } = groupByYear(rows)
  if (!years.length) return html`<p class="k-state">Không có dự án nào trong bộ lọc đang chọn.</p>`
  // yearCharts may also return `nothing`, hence the Array.isArray below. Both group the same rows,
  // so after the check above there are years to draw.
  const charts = yearCharts(rows)
  return html`<div class="qh-charts mb-2">
      ${(Array.isArray(charts) ? charts : [charts]).map((one) => html`<div class="card p-2">${one}</div>`)}
    </div>
    ${grid(
      56,
      [
        'Năm bàn giao',
        ['Số dự án', 'k-num'],
        ['Số lô', 'k-num'],
        ['Diện tích thu hồi (ha)', 'k-num'],
        ['% tổng', 'k-num'],
        ['Cao su còn lại sau năm đó (ha)', 'k-num'],
      ],
      html`${years.map(
          ({ nam, soDA, soLo, dt, conLai }) =>
            html`<tr>
              <td><span class="k-key" style="background:${yearColour(nam)}"></span><b>${nam || 'chưa rõ'}</b></td>
              <td class="k-num" data-label="Số dự án">${soDA}</td>
              <td class="k-num" data-label="Số lô">${soLo}</td>
              <td class="k-num k-lead" data-label="ha thu hồi">${two(dt)}</td>
              <td class="k-num" data-label="% tổng">${percent(dt, total)}</td>
              <td class="k-num" data-label="Còn lại sau năm đó (ha)">${two(conLai)}</td>
            </tr>`,
        )}
        <tr class="fw-bold">
          <td>CỘNG</td>
          <td></td>
          <td></td>
          <td class="k-num k-lead" data-label="ha thu hồi">${two(total - left)}</td>
          <td></td>
          <td class="k-num" data-label="Còn lại (ha)">${two(left)}</td>
        </tr>`,
    )}
    <p class="alert alert-success py-2 mt-2">
      🌳 Bắt đầu <b>${two(total)} ha</b>, sau toàn bộ lộ trình còn <b>${two(left)} ha</b> (${percent(left, total)}).
    </p>`
}
