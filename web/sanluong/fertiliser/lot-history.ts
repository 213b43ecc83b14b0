// The fertiliser tab of a lot's dossier: planned and applied by year, and each application with its evidence.
import { html, nothing } from 'lit-html'
import { lbOpen } from '#components/pictures/lightbox'
import { table } from '#components/tables/plain-table'
import { showDay } from '#utils/dates'
import {
  amountsByKind,
  fertiliserPrices,
  chinhThuc,
  chiPhi,
  dtBon,
  isFertilised,
  applicationNumber,
  thucHien,
} from './calculations'
import { TEN } from './constants'
import { evidenceLabel } from './diary-rows'
import { type LotHistory, MAP_SET, trangThaiLo } from './status'
import { showHectares, showKilos, showMillions } from './texts'

/**
 * Draws the fertiliser history of one lot as two tables built from the same LotHistory. yearsOf
 * joins plan, diary and settings into one row for each year in nams; lotHistoryView shows those
 * rows and, when the diary nk holds anything, lists the applications below them. Nothing is stored
 * or changed here: the caller hands over the records, and amounts, costs and states are worked out
 * anew whenever the view is drawn.
 */
function yearsOf({ kh, nk, cfgs, nams }: LotHistory) {
  return nams.map((year) => {
    const plan = kh.find((one) => Number(one.nam) === year)
    // thucHien keys its result by lot and the history is of one lot, so the first value is the
    // whole year. With no diary rows for the year, done is undefined and the table shows 0 kg
    // applied.
    const [done] = Object.values(thucHien(nk.filter((row) => Number(row.nam) === year)))
    const config = cfgs[year]
    // A year known only from the diary has no plan; the four zeros let the columns and the cost
    // still index planned by kind.
    return { year, plan, done, config, planned: plan ? chinhThuc(config, plan).ofYear : [0, 0, 0, 0] }
  })
}

export function lotHistoryView(history: LotHistory) {
  const { nk, nams } = history
  // nams alone decides whether there is anything to draw, so it must also list years that have
  // only diary rows.
  if (!nams.length) return html`<p class="text-secondary">Lô này chưa có kế hoạch hay nhật ký bón phân nào.</p>`
  // Rows follow the order of nams. The diary is copied before sorting because sort works in place
  // and would reorder the caller's nk; the newest day comes first.
  return html`${table({
    columns: [
      { label: 'Năm', show: ({ year }) => html`<b>${year}</b>` },
      { label: 'Cơ cấu', show: ({ plan }) => (plan ? (isFertilised(plan) ? plan.cocau : 'không bón') : '—') },
      { label: 'PP bón', show: ({ plan }) => plan?.pp },
      { label: 'DT bón (ha)', show: ({ plan }) => (plan ? showHectares(dtBon(plan)) : '-'), number: true },
      ...TEN.map((name, kind) => ({
        label: `${name} KH/đã bón (kg)`,
        show: ({ planned, done }: ReturnType<typeof yearsOf>[number]) =>
          `${showKilos(planned[kind]!)} / ${showKilos(done?.ofYear[kind] ?? 0)}`,
        number: true,
      })),
      {
        label: 'Chi phí KH (tr.đ)',
        show: ({ planned, config }) => showMillions(chiPhi(planned, fertiliserPrices(config))),
        number: true,
      },
      {
        label: 'Trạng thái',
        show: ({ config, plan, done }) => MAP_SET[trangThaiLo(config, plan, done)].label,
        phone: 'first',
      },
    ],
    rows: yearsOf(history),
  })}
  ${
    nk.length
      ? html`<h3 class="h6 mt-3">Các lần bón</h3>
          ${table({
            columns: [
              { label: 'Ngày', show: ({ ngay }) => showDay(ngay) },
              { label: 'Lần', show: ({ lan }) => applicationNumber(lan) },
              ...TEN.map((name, kind) => ({
                label: `${name} (bao)`,
                show: ({ bao }: (typeof nk)[number]) => amountsByKind(bao)[kind] || '-',
                number: true,
              })),
              { label: 'DT (ha)', show: ({ dtBon: area }) => showHectares(area), number: true, phone: 'first' },
              { label: 'PP bón', show: ({ pp }) => pp, phone: 'bare' },
              { label: 'Bằng chứng', show: proofOf, phone: 'bare' },
              { label: 'Người ghi', show: ({ createdByName }) => createdByName, phone: 'bare' },
            ],
            rows: [...nk].sort((a, b) => (a.ngay < b.ngay ? 1 : -1)),
          })}`
      : nothing
  }`
}

/**
 * Shows at most three photos, so a row with five offers the first three; a row without photos gets
 * only the label.
 */
const proofOf = (row: LotHistory['nk'][number]) =>
  html`${evidenceLabel(row)}
  ${(row.photos ?? []).slice(0, 3).map(
    (photo) =>
      html`<button type="button" class="btn p-0" aria-label="Xem ảnh" @click=${() => lbOpen(photo)}>
        <img src=${photo} alt="" width="36" height="36" style="object-fit:cover" />
      </button>`,
  )}`
