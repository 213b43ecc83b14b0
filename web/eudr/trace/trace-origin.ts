// Where a product comes from, as a trace shows it: tanks, trucks, garden plots and reception points.
import { html, nothing } from 'lit-html'
import { table } from '#components/tables/plain-table'
import { redraw } from '#components/screens'
import { unroll } from '#components/tables/unroll'
import type { TracedPlot, TracedPoint, TracedTank, TracedTrip } from '#eudr/trace/core/way-back'
import { compareText } from '#utils/text'
import { organisationName, localFigure, bilingual } from './trace-language'
import { panel, countText, kgText, statusBadge } from './trace-cards'

/** Above so many vehicles a list is folded. */
const MAX_UNFOLDED = 25

/**
 * Holds both languages rather than a finished text, because the choice is made at drawing time. A
 * key that is not listed is left out on a tank's card, while a receipt shows it as it stands.
 */
const categories: Record<string, [string, string]> = {
  dong: ['Mủ đông', 'Coagulum'],
  chen: ['Mủ chén', 'Cup lump'],
  dongchen: ['Mủ đông + chén', 'Coagulum + cup lump'],
  day: ['Mủ dây', 'Tree lace'],
}

export function tankCard(tank: TracedTank) {
  const { kind, code, date, lastDate, vehicles, plots, tankNo } = tank
  // All three titles are built and the kind picks one. Only the latex title carries the tank
  // number; for a blending tank it follows among the facts, and a bin shows none.
  const title = {
    latex: `🛢️ ${bilingual('Bồn tồn trữ latex', 'Latex storage tank')}: ${code}${tankNo ? ` (${bilingual('bồn', 'tank')} ${tankNo})` : ''}`,
    bin: `🧱 ${bilingual('Ngăn lưu trữ', 'Storage bin')}: ${bilingual('Ngăn', 'Bin')} ${code}`,
    tank: `🫙 ${bilingual('Hồ phối liệu', 'Blending tank')}: ${code}`,
  }[kind]
  // Groups the vehicles by day. Those without a day share the key "?", and a vehicle without a
  // plate is listed as "?", so the sizes of the groups still add up to vehicles.length.
  const days = new Map<string, string[]>()
  for (const { ngay, xe } of vehicles) days.set(ngay || '?', [...(days.get(ngay || '?') ?? []), xe || '?'])
  const category = categories[tank.category]
  // Entries that do not apply come out as false, undefined, 0 or '' and are filtered out before
  // joining. The dates and the number of plots always remain, even as "—" and 0. A tank from
  // 2026-08-01 to 2026-08-10 reads "2026-08-01 → 2026-08-10"; with equal dates the day stands
  // once.
  const facts = [
    `${date || '—'}${lastDate && lastDate !== date ? ` → ${lastDate}` : ''}`,
    category && bilingual(...category),
    kind === 'tank' && tankNo && `${bilingual('Tăng', 'Tank')} ${tankNo}`,
    // A partner's vehicles are told below, by its reception points.
    vehicles.length && `${countText(vehicles.length, 'xe', 'vehicle')} · ${countText(days.size, 'ngày', 'day')}`,
    countText(plots, 'lô nguồn', 'source plot'),
  ]
  // The list starts open up to 25 vehicles and folded from 26 on. Days are sorted here, since the
  // map keeps them in the order in which the vehicles came. Sorting the plates in place is
  // harmless to the tank, as the arrays were made above.
  return panel(
    title,
    html`<div>${facts.filter(Boolean).join(' · ')}</div>
      ${
        vehicles.length
          ? html`<details ?open=${vehicles.length <= MAX_UNFOLDED}>
              <summary class="py-2 py-md-0">
                ${bilingual(`Xem ${vehicles.length} xe (gom theo ngày)`, `View ${vehicles.length} vehicles (by date)`)}
              </summary>
              ${[...days]
                .sort(([one], [other]) => compareText(one, other))
                .map(
                  ([day, list]) =>
                    html`<div class="mt-1">
                      <small class="text-secondary">${day} · ${list.length} ${bilingual('xe', 'veh.')}</small>
                      ${list.sort(compareText).map((truck) => html`<span class="badge text-bg-light border">${truck}</span> `)}
                    </div>`,
                )}
            </details>`
          : nothing
      }`,
  )
}

/**
 * Made once outside tripsCard: created inside, it would begin anew at every redraw.
 */
const moreTrips = unroll()
export function tripsCard(trips: readonly TracedTrip[]) {
  // The heading counts all trips, even where the table shows only a part. lit-html sets the open
  // attribute again only when its condition changes, so a list that the reader unfolded stays open
  // over redraws. Weighings or kilograms of 0 read "—", as does a trip without team or points.
  return panel(
    `🚛 ${bilingual('Chuyến xe từ vườn', 'Deliveries from the garden')} (${trips.length})`,
    html`<details ?open=${trips.length <= MAX_UNFOLDED}>
      <summary class="py-2 py-md-0">${bilingual('Xem từng chuyến', 'View each trip')}</summary>
      ${table({
        columns: [
          { label: bilingual('Ngày', 'Date'), show: ({ ngay }) => ngay },
          { label: bilingual('Xe', 'Vehicle'), show: ({ xe }) => xe },
          { label: bilingual('Đội', 'Team'), show: ({ team }) => organisationName(team) || '—', breaks: true },
          {
            label: bilingual('Điểm giao', 'Reception points'),
            show: ({ points }) => points.map(organisationName).join(', ') || '—',
            breaks: true,
          },
          { label: bilingual('Phiếu cân', 'Weighings'), show: ({ weighings }) => weighings || '—', number: true },
          { label: 'kg', show: ({ kg: weight }) => (weight ? localFigure(Math.round(weight)) : '—'), number: true },
        ],
        rows: trips,
        more: moreTrips,
        rest: (rest) => bilingual(`… và ${rest} chuyến nữa`, `… and ${rest} more`),
        stack: true,
      })}
    </details>`,
  )
}

/** On phones the map stands below the plots. */
const rowsShown = () => (matchMedia('(max-width: 767.98px)').matches ? 8 : 25)
/**
 * Outside plotsCard, so that the unfolded list survives redraws; the button sets it and nothing
 * here sets it back.
 */
let allPlots = false

export function plotsCard(plots: readonly TracedPlot[]) {
  // Area, compliance and teams are counted over located plots only, while the total takes in all.
  // With 40 plots of which 2 are unknown the line begins "38/40".
  const known = plots.filter(({ unknown }) => !unknown)
  // A plot without an area adds 0, so the sum stays a number.
  const area = known.reduce((sum, plot) => sum + (plot.area || 0), 0)
  const compliant = known.filter(({ status }) => status === 'compliant').length
  const teams = new Set(known.map(({ team }) => team).filter(Boolean))
  // The order is shared with the rows below: the numbers of the third and fourth column take their
  // labels from heads[2] and heads[3], the classes of the header cells go by position, and an
  // unknown plot spans the four columns between code and status. A new column has to be added in
  // all these places.
  const heads = [
    bilingual('Mã lô', 'Plot'),
    bilingual('Đội', 'Team'),
    bilingual('Diện tích (ha)', 'Area (ha)'),
    bilingual('Năm trồng', 'Planted'),
    bilingual('Chứng chỉ', 'Certificate'),
    bilingual('Trạng thái', 'Status'),
  ]
  // Cut to 8 rows on a narrow screen and 25 otherwise. The figures above the table still cover all
  // plots, and the button appears only when something was cut off: 25 plots on a wide screen need
  // none.
  const shown = allPlots ? plots : plots.slice(0, rowsShown())
  return panel(
    `🌳 ${bilingual('Lô vườn nguồn', 'Source plots')} (${plots.length})`,
    html`<p class="mb-2">
        ${bilingual(
          `${known.length}/${plots.length} lô có tọa độ · ${compliant} lô tuân thủ · ${localFigure(area, 2)} ha · ${teams.size} đội`,
          `${known.length}/${plots.length} plots located · ${compliant} compliant · ${localFigure(area, 2)} ha · ${teams.size} ${teams.size === 1 ? 'team' : 'teams'}`,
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
                      ⚠ ${bilingual('Không có trong bản đồ vườn (thiếu tọa độ)', 'Not in garden map (no coordinates)')}
                    </td>
                    <td class="k-end k-lead">${statusBadge('pending')}</td>
                  </tr>`
                : html`<tr>
                    <td class="ps-0">${plot.code}</td>
                    <td>${organisationName(plot.team) || '—'}</td>
                    <td class="k-num" data-label=${heads[2]!}>${plot.area ? localFigure(plot.area, 2) : '—'}</td>
                    <td class="k-num" data-label=${heads[3]!}>${plot.year || '?'}</td>
                    <td>${plot.certificate || '—'}</td>
                    <td class="k-end k-lead">${statusBadge(plot.status)}</td>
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
              ${bilingual(`Hiện cả ${plots.length} lô`, `Show all ${plots.length} plots`)}
            </button>`
          : nothing
      }`,
  )
}

/**
 * Gives nothing without points, so no empty panel appears. The kilograms of a point are summed
 * first and rounded once: 1200.4 and 800.3 make 2001 kg, while each receipt below shows its own
 * figure without that rounding.
 */
export const receptionPanel = (points: readonly TracedPoint[]) =>
  points.length
    ? panel(
        `📍 ${bilingual('Điểm tiếp nhận nguyên liệu', 'Material reception points')} (${points.length})`,
        points.map(
          ({ name, receipts }) =>
            html`<div class="mb-2">
              <b>${name || bilingual('(không rõ điểm)', '(unknown point)')}</b>
              ${receipts.length} ${bilingual('phiếu', 'receipts')} ·
              ${kgText(receipts.reduce((sum, { freshKg }) => sum + freshKg, 0))} ${bilingual('tươi', 'fresh')}
              ${receipts.map(
                ({ ngay, vehicleNo, subtype, freshKg }) =>
                  html`<div class="text-secondary">
                    ${[
                      ngay,
                      vehicleNo || bilingual('không số xe', 'no vehicle'),
                      categories[subtype] ? bilingual(...categories[subtype]) : subtype,
                      `${localFigure(freshKg)} kg`,
                    ].join(' · ')}
                  </div>`,
              )}
            </div>`,
        ),
      )
    : nothing
