// What the station dispensed in the period, as charts: by day, by fuel type, by pump column and by shift.
import '#components/pictures/chart-fullscreen'
import type { ChartOptions, TooltipItem } from 'chart.js'
import { html, nothing } from 'lit-html'
import { chart, type ChartConfig } from '#components/pictures/chart'
import { empty, skeleton } from '#components/screens'
import type { FuelDay } from '#records/fuel'
import { showShortDay, today } from '#utils/dates'
import { round, showNumber } from '#utils/numbers'
import { shortYearDay, fmtLit, fmtTien } from '#nhienlieu/core/format'
import { chuoiDu, type DimensionRow, gomChieu, periodLook, shiftsOf } from '#nhienlieu/core/period'
import { isStationUnread, page, tenLoaiTheoId } from '#nhienlieu/page'
import { nhanDonut, nhanSo } from './chart-marks'
import { detail } from './load'

/** What a detail shows for a period without fills. */
const TRONG_KY = html`<strong>Không có lượt cấp nào trong kỳ này.</strong><span>Chọn khoảng ngày khác.</span>`
export const nothingInPeriod = (icon = '⛽') =>
  html`<div class="k-state"><span class="k-icon" aria-hidden="true">${icon}</span>${TRONG_KY}</div>`

const colour = (name: string) => getComputedStyle(document.body).getPropertyValue(name).trim()
/** The one that matters in the house's green, the others paler. */
const emphasised = (count: number, at: number) => {
  const green = colour('--k-c1')
  return Array.from({ length: count }, (_, one) => (one === at ? green : `${green}88`))
}

/** Pixels below which a bar's label goes one word a line. */
const LABEL_PX = 90

type Lines = (at: number) => string[]
const tooltip = (lines: Lines, title?: (at: number) => string) => ({
  callbacks: {
    ...(title && { title: ([item]: TooltipItem<'bar'>[]) => (item ? title(item.dataIndex) : '') }),
    label: ({ dataIndex }: TooltipItem<'bar'>) => lines(dataIndex),
  },
})
const card = (title: string, body: unknown, { caption, tag }: { caption?: string; tag?: string } = {}) =>
  html`<section class="card h-100">
    <div class="card-header k-bar align-items-center">
      <h2 class="h6 m-0">
        ${title}${caption ? html` <small class="text-secondary fw-normal">${caption}</small>` : nothing}
      </h2>
      ${tag ? html`<span class="k-push text-secondary">${tag}</span>` : nothing}
    </div>
    <div class="card-body">${body}</div>
  </section>`

function bars(
  id: string,
  label: string,
  rows: DimensionRow[],
  names: (string | string[])[],
  most: number,
  lines: Lines,
) {
  const config = {
    type: 'bar',
    data: {
      labels: names,
      datasets: [{ data: rows.map(({ lit }) => round(lit, 1)), backgroundColor: emphasised(rows.length, most) }],
    },
    options: {
      layout: { padding: { top: 18 } },
      scales: {
        x: {
          ticks: {
            maxRotation: 0,
            autoSkip: false,
            font: { size: 12 },
            callback(_, at) {
              const label = names[at]!
              return typeof label === 'string' || this.chart.width / names.length > LABEL_PX
                ? label
                : [label[0]!, ...label.slice(1).flatMap((line) => line.split(' '))]
            },
          },
        },
        y: { beginAtZero: true, ticks: { precision: 0 } },
      },
      plugins: { legend: { display: false }, tooltip: tooltip(lines) },
    } as ChartOptions,
    plugins: [nhanSo()],
  } as ChartConfig
  return chart(config, { id, label })
}

export function chartNgay() {
  const { tu, den } = page.khoang
  const rows = chuoiDu(page.tomTat.chuoi ?? [], tu, den)
  const { line, values } = periodLook(rows.length)
  const most = Math.max(...rows.map(({ lit }) => lit))
  const top = most > 0 ? rows.find(({ lit }) => lit === most) : undefined
  const caption = `${showShortDay(tu)} – ${showShortDay(den)} · ngày không cấp tính 0`
  const tag = top && `Cao nhất ${showNumber(top.lit, 0)} L · ${showShortDay(top.d)}`
  const title = 'Cấp phát theo ngày'
  if (isStationUnread()) return nothing
  if (!top)
    return card(
      title,
      empty(
        'Chưa có lượt cấp nhiên liệu nào trong kỳ này.',
        'Chọn khoảng ngày khác, hoặc chờ trạm bơm phát sinh giao dịch — số tự cập nhật mỗi giờ.',
        '⛽',
      ),
      { caption },
    )
  const green = colour('--k-c1')
  const now = rows.findIndex(({ d }) => d === today())
  const series = line
    ? { fill: 'origin', pointRadius: 0, borderWidth: 2, borderColor: green, backgroundColor: `${green}33` }
    : { backgroundColor: now < 0 ? green : emphasised(rows.length, now) }
  const config = {
    type: line ? 'line' : 'bar',
    data: {
      labels: rows.map(({ d }) => showShortDay(d)),
      datasets: [{ data: rows.map(({ lit }) => round(lit, 1)), ...series }],
    },
    options: {
      layout: { padding: { top: 18 } },
      interaction: { mode: 'index', intersect: false },
      scales: {
        x: { ticks: { maxRotation: 0, autoSkip: true, maxTicksLimit: 16 } },
        y: { beginAtZero: true, ticks: { precision: 0 } },
      },
      plugins: {
        legend: { display: false },
        tooltip: tooltip(
          (at) => {
            const { lit, tien, luot } = rows[at]!
            return lit ? [`Cấp phát: ${fmtLit(lit)}`, `Giá trị: ${fmtTien(tien)}`, `Số lượt: ${luot}`] : ['Không cấp']
          },
          (at) => shortYearDay(rows[at]!.d),
        ),
      },
    } as ChartOptions,
    plugins: values ? [nhanSo()] : [],
  } as ChartConfig
  return card(title, chart(config, { id: 'chartNgay', label: 'Số lít cấp phát theo ngày' }), { caption, tag })
}

function chartLoai(days: FuelDay[]) {
  const rows = gomChieu(days, 'theoLoai', tenLoaiTheoId).filter(({ lit }) => lit > 0)
  if (!rows.length) return nothingInPeriod()
  const total = rows.reduce((sum, { lit }) => sum + lit, 0)
  const share = (lit: number) => showNumber((lit / total) * 100, 0)
  const config = {
    type: 'doughnut',
    data: {
      labels: rows.map(({ ten, lit }) => `${ten}  ${showNumber(lit, 0)} L (${share(lit)}%)`),
      datasets: [{ data: rows.map(({ lit }) => round(lit, 1)) }],
    },
    options: {
      cutout: '62%',
      plugins: {
        tooltip: tooltip(
          (at) => [`${rows[at]!.ten}: ${fmtLit(rows[at]!.lit)} · ${fmtTien(rows[at]!.tien)}`],
          () => '',
        ),
      },
    },
    plugins: [nhanDonut('lít')],
  } as ChartConfig
  return chart(config, { id: 'chartLoai', label: 'Số lít theo loại nhiên liệu' })
}

/** By pump column: the fuel type of the last day that names one, else that of its last fill. */
export function loaiTheoCot(days: readonly FuelDay[]) {
  const names = new Map(Object.entries(page.tomTat.cotBom ?? {}).map(([column, { loai }]) => [column, loai ?? '']))
  for (const { theoCot = {} } of [...days].sort((a, b) => (a.date < b.date ? -1 : 1)))
    for (const [column, { loai }] of Object.entries(theoCot)) if (loai) names.set(column, loai)
  return names
}

function chartCot(days: FuelDay[]) {
  const rows = gomChieu(days, 'theoCot')
  const total = rows.reduce((sum, { lit }) => sum + lit, 0)
  if (!total) return nothingInPeriod()
  const types = loaiTheoCot(days)
  const names = rows.map(({ k }) => (types.get(k) ? [`Cột ${k}`, types.get(k)!] : `Cột ${k}`))
  return bars('chartCot', 'Số lít theo cột bơm', rows, names, 0, (at) => {
    const { lit, tien, luot } = rows[at]!
    return [`${fmtLit(lit)} · ${showNumber((lit / total) * 100, 1)}%`, `${fmtTien(tien)} · ${luot} lượt`]
  })
}

function chartCa(days: FuelDay[]) {
  const { rows, busiest } = shiftsOf(days)
  const total = rows.reduce((sum, { lit }) => sum + lit, 0)
  if (!total) return nothingInPeriod()
  const names = rows.map(({ k }) => `Ca ${k}`)
  const most = rows.findIndex(({ k }) => k === busiest)
  return bars('chartCa', 'Số lít theo ca', rows, names, most, (at) => {
    const { lit, luot } = rows[at]!
    return [`${fmtLit(lit)} · ${showNumber((lit / total) * 100, 1)}%`, `${luot} lượt`]
  })
}

/** Those of the day records that were read last; the period bar says when they are older ones. */
export function detailCharts() {
  const days = page.chiTiet?.ngay
  if (!days) return detail.loading ? html`<section class="card">${skeleton()}</section>` : nothing
  return html`<div class="row g-3">
    <div class="col-12 col-lg-4">${card('Theo loại nhiên liệu', chartLoai(days))}</div>
    <div class="col-12 col-lg-4">${card('Theo cột bơm', chartCot(days))}</div>
    <div class="col-12 col-lg-4">${card('Theo ca', chartCa(days))}</div>
  </div>`
}
