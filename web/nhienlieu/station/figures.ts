// The four figures of the dashboard: today, and the period's litres, value and daily average against the period before.
import { html, nothing } from 'lit-html'
import { chart, type ChartConfig } from '#components/pictures/chart'
import { type Tile, tiles } from '#components/tables/tiles'
import type { DayTotals } from '#records/fuel'
import { addDays, showShortDay, today } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { fmtTienGon } from '#nhienlieu/core/format'
import {
  type Change,
  chuoiDu,
  changeBetween,
  periodBefore,
  periodLook,
  soNgayGiua,
  tongKhoang,
} from '#nhienlieu/core/period'
import { isStationUnread, page } from '#nhienlieu/page'

function sparkline(id: string, label: string, values: number[], line: boolean) {
  const config = {
    type: line ? 'line' : 'bar',
    data: {
      labels: values.map(() => ''),
      datasets: [{ data: values, pointRadius: 0, borderWidth: line ? 2 : 0, fill: line && 'origin', borderRadius: 2 }],
    },
    options: {
      events: [],
      scales: { x: { display: false }, y: { display: false, beginAtZero: true } },
      plugins: { legend: { display: false }, tooltip: { enabled: false } },
    },
  } as ChartConfig
  return chart(config, { id, label, height: '2.4rem', small: true })
}

const badge = (change: Change | null) =>
  change
    ? change.look
      ? html`<span class=${change.look === 'up' ? 'k-up' : 'k-down'}>${change.text}</span> so kỳ trước`
      : change.text
    : nothing

export function veKPI() {
  const { khoang, tomTat } = page
  const { chuoi = [] } = tomTat
  const { tu, den } = khoang
  const now = today()
  const days = soNgayGiua(tu, den)
  const { sparkLine } = periodLook(days)
  const rowOf = (day: string): DayTotals => chuoi.find(({ d }) => d === day) ?? { d: day, lit: 0, tien: 0, luot: 0 }
  const [of, yesterday] = [rowOf(now), rowOf(addDays(now, -1))]
  const before = periodBefore(khoang)
  const sum = tongKhoang(chuoi, tu, den)
  const last = tongKhoang(chuoi, before.tu, before.den)
  const rows = chuoiDu(chuoi, tu, den)
  const end = now >= tu && now <= den ? now : den
  const fortnight = chuoiDu(chuoi, addDays(end, -13), end)
  const note = (text: unknown, line: unknown) => html`${text}${line}`
  const filled = of.luot ? `${showNumber(of.luot)} lượt · ${fmtTienGon(of.tien)} đ` : 'Chưa có lượt cấp nào hôm nay'

  const all: Tile[] = [
    {
      label: html`<strong>Hôm nay · ${showShortDay(now)}</strong>`,
      value: of.lit,
      decimals: 1,
      unit: 'lít',
      colour: 'var(--k-c3)',
      note: note(
        `${filled} · hôm qua ${showNumber(yesterday.lit, 0)} L`,
        sparkline(
          'spHomNay',
          'Số lít 14 ngày',
          fortnight.map(({ lit }) => lit),
          false,
        ),
      ),
    },
    {
      label: `Tổng cấp phát kỳ · ${days} ngày`,
      value: sum.lit,
      decimals: 0,
      unit: 'lít',
      note: note(
        badge(changeBetween(sum.lit, last.lit)),
        sparkline(
          'spLit',
          'Số lít theo ngày',
          rows.map(({ lit }) => lit),
          sparkLine,
        ),
      ),
    },
    {
      label: 'Giá trị cấp phát kỳ',
      value: fmtTienGon(sum.tien),
      unit: 'đ',
      note: note(
        badge(changeBetween(sum.tien, last.tien)),
        sparkline(
          'spTien',
          'Giá trị theo ngày',
          rows.map(({ tien }) => tien),
          sparkLine,
        ),
      ),
    },
    {
      label: 'Bình quân ngày có cấp',
      value: sum.ngayCo ? sum.lit / sum.ngayCo : 0,
      decimals: 0,
      unit: 'lít',
      note: note(
        `${sum.ngayCo}/${days} ngày có cấp · ${showNumber(sum.luot)} lượt`,
        sparkline(
          'spLuot',
          'Số lượt theo ngày',
          rows.map(({ luot }) => luot),
          sparkLine,
        ),
      ),
    },
  ]
  return html`<div id="kpis">${tiles(all, 'Cấp phát nhiên liệu', { read: !isStationUnread() })}</div>`
}
