// Where a product comes from, as a trace shows it: tanks, trucks, garden plots and reception points.
import { html, nothing } from 'lit-html'
import { table } from '#components/tables/plain-table'
import { redraw } from '#components/screens'
import { unroll } from '#components/tables/unroll'
import type { TracedPlot, TracedPoint, TracedTank, TracedTrip } from '#eudr/trace/core/way-back'
import { compareText } from '#utils/text'
import { _enName, _figure, _t } from './trace-language'
import { box, counted, kg, _pill } from './trace-cards'

/** Above so many vehicles a list is folded. */
const FOLD = 25

const categories: Record<string, [string, string]> = {
  dong: ['Mủ đông', 'Coagulum'],
  chen: ['Mủ chén', 'Cup lump'],
  dongchen: ['Mủ đông + chén', 'Coagulum + cup lump'],
  day: ['Mủ dây', 'Tree lace'],
}

export function tankCard(tank: TracedTank) {
  const { kind, code, date, lastDate, vehicles, plots, tankNo } = tank
  const title = {
    latex: `🛢️ ${_t('Bồn tồn trữ latex', 'Latex storage tank')}: ${code}${tankNo ? ` (${_t('bồn', 'tank')} ${tankNo})` : ''}`,
    bin: `🧱 ${_t('Ngăn lưu trữ', 'Storage bin')}: ${_t('Ngăn', 'Bin')} ${code}`,
    tank: `🫙 ${_t('Hồ phối liệu', 'Blending tank')}: ${code}`,
  }[kind]
  const days = new Map<string, string[]>()
  for (const { ngay, xe } of vehicles) days.set(ngay || '?', [...(days.get(ngay || '?') ?? []), xe || '?'])
  const category = categories[tank.category]
  const facts = [
    `${date || '—'}${lastDate && lastDate !== date ? ` → ${lastDate}` : ''}`,
    category && _t(...category),
    kind === 'tank' && tankNo && `${_t('Tăng', 'Tank')} ${tankNo}`,
    // A partner's vehicles are told below, by its reception points.
    vehicles.length && `${counted(vehicles.length, 'xe', 'vehicle')} · ${counted(days.size, 'ngày', 'day')}`,
    counted(plots, 'lô nguồn', 'source plot'),
  ]
  return box(
    title,
    html`<div>${facts.filter(Boolean).join(' · ')}</div>
      ${
        vehicles.length
          ? html`<details ?open=${vehicles.length <= FOLD}>
              <summary class="py-2 py-md-0">
                ${_t(`Xem ${vehicles.length} xe (gom theo ngày)`, `View ${vehicles.length} vehicles (by date)`)}
              </summary>
              ${[...days]
                .sort(([one], [other]) => compareText(one, other))
                .map(
                  ([day, list]) =>
                    html`<div class="mt-1">
                      <small class="text-secondary">${day} · ${list.length} ${_t('xe', 'veh.')}</small>
                      ${list.sort(compareText).map((truck) => html`<span class="badge text-bg-light border">${truck}</span> `)}
                    </div>`,
                )}
            </details>`
          : nothing
      }`,
  )
}

const moreTrips = unroll()
export function tripsCard(trips: readonly TracedTrip[]) {
  return box(
    `🚛 ${_t('Chuyến xe từ vườn', 'Deliveries from the garden')} (${trips.length})`,
    html`<details ?open=${trips.length <= FOLD}>
      <summary class="py-2 py-md-0">${_t('Xem từng chuyến', 'View each trip')}</summary>
      ${table({
        columns: [
          { label: _t('Ngày', 'Date'), show: ({ ngay }) => ngay },
          { label: _t('Xe', 'Vehicle'), show: ({ xe }) => xe },
          { label: _t('Đội', 'Team'), show: ({ team }) => _enName(team) || '—', breaks: true },
          {
            label: _t('Điểm giao', 'Reception points'),
            show: ({ points }) => points.map(_enName).join(', ') || '—',
            breaks: true,
          },
          { label: _t('Phiếu cân', 'Weighings'), show: ({ weighings }) => weighings || '—', number: true },
          { label: 'kg', show: ({ kg: weight }) => (weight ? _figure(Math.round(weight)) : '—'), number: true },
        ],
        rows: trips,
        more: moreTrips,
        rest: (rest) => _t(`… và ${rest} chuyến nữa`, `… and ${rest} more`),
        stack: true,
      })}
    </details>`,
  )
}

/** On phones the map stands below the plots. */
const rowsShown = () => (matchMedia('(max-width: 767.98px)').matches ? 8 : 25)
let allPlots = false

export function plotsCard(plots: readonly TracedPlot[]) {
  const known = plots.filter(({ unknown }) => !unknown)
  const area = known.reduce((sum, plot) => sum + (plot.area || 0), 0)
  const compliant = known.filter(({ status }) => status === 'compliant').length
  const teams = new Set(known.map(({ team }) => team).filter(Boolean))
  const heads = [
    _t('Mã lô', 'Plot'),
    _t('Đội', 'Team'),
    _t('Diện tích (ha)', 'Area (ha)'),
    _t('Năm trồng', 'Planted'),
    _t('Chứng chỉ', 'Certificate'),
    _t('Trạng thái', 'Status'),
  ]
  const shown = allPlots ? plots : plots.slice(0, rowsShown())
  return box(
    `🌳 ${_t('Lô vườn nguồn', 'Source plots')} (${plots.length})`,
    html`<p class="mb-2">
        ${_t(
          `${known.length}/${plots.length} lô có tọa độ · ${compliant} lô tuân thủ · ${_figure(area, 2)} ha · ${teams.size} đội`,
          `${known.length}/${plots.length} plots located · ${compliant} compliant · ${_figure(area, 2)} ha · ${teams.size} ${teams.size === 1 ? 'team' : 'teams'}`,
        )}
      </p>
      <div class="k-scroll">
        <table class="table k-table k-stack k-led mb-0">
          <thead>
            <tr>
              ${heads.map((head, at) => html`<th class=${['ps-0', '', 'k-num', 'k-num', '', 'k-end'][at]!}>${head}</th>`)}
            </tr>
          </thead>
          <tbody>
            ${shown.map((plot) =>
              plot.unknown
                ? html`<tr class="table-danger">
                    <td class="ps-0">${plot.code}</td>
                    <td colspan="4">
                      ⚠ ${_t('Không có trong bản đồ vườn (thiếu tọa độ)', 'Not in garden map (no coordinates)')}
                    </td>
                    <td class="k-end k-lead">${_pill('pending')}</td>
                  </tr>`
                : html`<tr>
                    <td class="ps-0">${plot.code}</td>
                    <td>${_enName(plot.team) || '—'}</td>
                    <td class="k-num" data-label=${heads[2]!}>${plot.area ? _figure(plot.area, 2) : '—'}</td>
                    <td class="k-num" data-label=${heads[3]!}>${plot.year || '?'}</td>
                    <td>${plot.certificate || '—'}</td>
                    <td class="k-end k-lead">${_pill(plot.status)}</td>
                  </tr>`,
            )}
          </tbody>
        </table>
      </div>
      ${
        plots.length > shown.length
          ? html`<button
              type="button"
              class="btn btn-link"
              @click=${() => {
                allPlots = true
                redraw()
              }}
            >
              ${_t(`Hiện cả ${plots.length} lô`, `Show all ${plots.length} plots`)}
            </button>`
          : nothing
      }`,
  )
}

export const receptionPanel = (points: readonly TracedPoint[]) =>
  points.length
    ? box(
        `📍 ${_t('Điểm tiếp nhận nguyên liệu', 'Material reception points')} (${points.length})`,
        points.map(
          ({ name, receipts }) =>
            html`<div class="mb-2">
              <b>${name || _t('(không rõ điểm)', '(unknown point)')}</b>
              ${receipts.length} ${_t('phiếu', 'receipts')} ·
              ${kg(receipts.reduce((sum, { freshKg }) => sum + freshKg, 0))} ${_t('tươi', 'fresh')}
              ${receipts.map(
                ({ ngay, vehicleNo, subtype, freshKg }) =>
                  html`<div class="text-secondary">
                    ${[
                      ngay,
                      vehicleNo || _t('không số xe', 'no vehicle'),
                      categories[subtype] ? _t(...categories[subtype]) : subtype,
                      `${_figure(freshKg)} kg`,
                    ].join(' · ')}
                  </div>`,
              )}
            </div>`,
        ),
      )
    : nothing
