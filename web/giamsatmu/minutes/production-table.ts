// The production tables as they stand on the sheet, the choice of lots above them, and the raw slips to check them by.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { busyButton } from '#components/busy-button'
import { redraw } from '#components/screens'
import { cnName, showFigure } from '#giamsatmu/page'
import type { ProductionKind, ProductionRow, Reconciliation } from '#records/supervision-minutes'
import { LOAI, shortLatexNames, type Weighing } from '#records/weighings'
import { kgOf } from '#sanluong/yield/core/yield-factors'
import { dayOf, showDay, showShortDay } from '#utils/dates'
import { round, sum } from '#utils/numbers'
import { compareText } from '#utils/text'
import { PRODUCTION } from './core/blocks'
import { productionKinds } from './core/production'
import { form, mayEdit } from './minutes'
import {
  lotsThatCount,
  lotOfSlip,
  lotLabel,
  bbApDungLo,
  bbDongPanelLo,
  bbMoChonLo,
  bbSanLuong,
  bbTickLo,
  offeredLots,
  productionBlock,
  lastSlips,
  slipsHere,
  tickedLots,
} from './production'

const one = (value: number) => showFigure(value, 1)
const signed = (value: number) => `${value > 0 ? '+' : ''}${one(value)}`
const titles = { nuoc: 'Mủ nước', tap: 'Mủ tạp (mủ chén và mủ đông)' }

// ---- a table

function row(line: ProductionRow, at: number) {
  const { ma, ten, lo, phien, truoc, nay, truocNgay, cach, canhBao, nang } = line
  const place = [lo && lotLabel(lo), phien && `phiên ${phien}`].filter(Boolean).join(' · ')
  const difference = truoc === '' ? undefined : round(nay - truoc, 1)
  return html`<tr>
    <td class="text-center k-off">${at + 1}</td>
    <td class="k-wrap k-called"><strong>${ten}</strong> <small>${ma}</small><br /><small>${place}</small></td>
    <td class="k-num" data-label="Phiên trước">
      ${truoc === '' ? '—' : one(truoc)}<br /><small
        >${
          truocNgay ? `${showShortDay(truocNgay)}${cach ? ` · cách ${cach} ngày` : ''}` : 'chưa thấy trong 9 ngày'
        }</small
      >
    </td>
    <td class="k-num k-lead" data-label="kg">${one(nay)}</td>
    <td class="k-num" data-label=${difference === undefined ? nothing : 'Tăng/giảm'}>
      ${
        difference === undefined
          ? nothing
          : html`<span class=${difference < 0 ? 'text-danger fw-bold' : ''}>${signed(difference)}</span>`
      }
    </td>
    <td class=${nang ? 'text-danger fw-bold' : ''} style=${nang ? nothing : 'color:#475569'}>${canhBao}</td>
  </tr>`
}

const emptyRow = (_: unknown, at: number) =>
  html`<tr>
    <td class="text-center">${at + 1}</td>
    ${[1, 2, 3, 4, 5].map(() => html`<td>&nbsp;</td>`)}
  </tr>`

const totalsOf = (rows: readonly ProductionRow[]) => ({
  before: round(sum(rows.map(({ truoc }) => truoc || 0)), 1),
  now: round(sum(rows.map(({ nay }) => nay)), 1),
})

function totalRow(rows: readonly ProductionRow[]) {
  const { before, now } = totalsOf(rows)
  const difference = round(now - before, 1)
  return html`<tr class="fw-bold">
    <td></td>
    <td class="k-called">Tổng${rows.length ? ` · ${rows.length} CN` : ''}</td>
    <td class="k-num" data-label=${before ? 'Phiên trước' : nothing}>${before ? one(before) : ''}</td>
    <td class="k-num k-lead" data-label=${now ? 'kg' : nothing}>${now ? one(now) : ''}</td>
    <td class="k-num" data-label=${before ? 'Tăng/giảm' : nothing}>${before ? signed(difference) : ''}</td>
    <td>Tăng/giảm: ${before ? `${signed(round((difference / before) * 100, 1))}%` : '……'}</td>
  </tr>`
}

/** One table of the minutes, with what reconciles it with the station. */
export function bbBangSL(kind: ProductionKind) {
  const block = productionBlock()
  const rows = block[kind] ?? []
  return html`<h4 class="h6 mt-3 mb-1">${titles[kind]}</h4>
    <div class="k-scroll">
      <table class="table table-bordered k-table k-stack k-led k-named bb-paper m-0" id="bbBang_${kind}">
        <thead>
          <tr>
            <th>TT</th>
            <th>Lô/tên CN<sup>(1)</sup></th>
            <th class="k-num">Lượng mủ phiên trước (kg)</th>
            <th class="k-num">Lượng mủ ngày kiểm tra (kg)</th>
            <th class="k-num">Tăng/giảm (kg)</th>
            <th>Ghi chú</th>
          </tr>
        </thead>
        <tbody class=${rows.length ? nothing : 'k-off'}>
          ${rows.length ? rows.map(row) : Array.from({ length: 5 }, emptyRow)}
        </tbody>
        <tbody>
          ${totalRow(rows)}
        </tbody>
      </table>
    </div>
    ${rows.length ? reconciliation(kind, rows, block._doiChieu?.[kind]) : nothing}`
}

function reconciliation(kind: ProductionKind, rows: readonly ProductionRow[], found?: Reconciliation) {
  if (!found) return nothing
  const { ngay, tongNgay, loai, chen, dong, ngoai } = found
  const { before, now } = totalsOf(rows)
  const texts: string[] = []
  if (kind === 'tap')
    texts.push(`Mủ tạp trong bảng ${one(now)} kg = chén ${one(chen)} + đông ${one(dong)} (biểu mẫu không tính mủ dây).`)
  if (ngoai.length) {
    const rinsed = ngoai.map(({ ten, kg }) => `${ten} ${one(kg)} kg`).join(', ')
    const all = round(now + sum(ngoai.map(({ kg }) => kg)), 1)
    texts.push(
      `Trạm cân còn ghi ${rinsed} — không thuộc công nhân nào nên không đưa vào bảng; cộng lại ${one(all)} kg như báo cáo trạm cân.`,
    )
  }
  if (ngay) {
    const day = showShortDay(ngay)
    const away = loai.map(({ ten, kg, nay }) => `${ten} ${one(kg)} kg — ${nay}`).join('; ')
    const missing = loai.length
      ? `, còn ${loai.length} người giao ${day} nhưng hôm nay không giao loại mủ này (${one(sum(loai.map(({ kg }) => kg)))} kg, không đưa vào bảng): ${away}`
      : ''
    texts.push(
      `Phiên trước ${day}: trạm cân ghi cả điểm tiếp nhận ${one(tongNgay)} kg; cột "phiên trước" chỉ cộng ${one(before)} kg của người có mặt trong bảng${missing}.`,
    )
  }
  return texts.length ? html`<p class="small mt-1 mb-0 no-print">Đối chiếu Zid Oze: ${texts.join(' ')}</p>` : nothing
}

// ---- the choice of lots

/** The button tells what is chosen. */
export function bbCapNhatNutLo() {
  const block = productionBlock()
  const part = (kind: ProductionKind) => {
    const chosen = lotsThatCount(kind)
    if (!chosen) return 'tất cả'
    return `${chosen.length}/${(kind === 'tap' ? block._loTongTap : block._loTongNuoc) || chosen.length}`
  }
  const all = productionKinds.every((kind) => !lotsThatCount(kind))
  return busyButton(
    html`<span style=${all ? '' : 'font-weight:700;color:#b45309'}
      >🌿 Lô: ${all ? 'tất cả' : `nước ${part('nuoc')} · tạp ${part('tap')}`}</span
    >`,
    bbMoChonLo,
    { id: 'bbLoBtn', look: 'btn btn-sm btn-outline-secondary', busy: 'Đang tải…' },
  )
}

const kindNames = { nuoc: '💧 Mủ nước', tap: '🪵 Mủ tạp' }
const boxClass = { nuoc: 'form-check-input bbLoCkN', tap: 'form-check-input bbLoCkT' }

/** How many lots of each kind are ticked. */
export function bbDemLo() {
  const parts = productionKinds.map((kind) => {
    const all = offeredLots(kind).length
    const some = tickedLots[kind].size
    if (!all) return html`${kindNames[kind]}: không có lô nào`
    if (!some) return html`${kindNames[kind]}: <span class="text-danger">chưa tick lô nào</span>`
    return html`${kindNames[kind]}: <strong>${some === all ? `tất cả ${all} lô` : `${some}/${all} lô`}</strong>`
  })
  const rest = productionKinds.some((kind) => tickedLots[kind].size < offeredLots(kind).length)
  return html`${parts[0]}&nbsp;·&nbsp;${parts[1]}${rest ? ' — sản lượng lô không tick sẽ KHÔNG vào biên bản.' : ''}`
}

function lotPanel() {
  const box = (kind: ProductionKind, code: string, label: string, disabled: boolean) =>
    html`<input
      type="checkbox"
      class=${boxClass[kind]}
      data-ma=${code}
      aria-label="${kindNames[kind]}, lô ${label}"
      ?disabled=${disabled}
      .checked=${live(tickedLots[kind].has(code))}
      @change=${({ target }: Event) => bbTickLo(kind, code, (target as HTMLInputElement).checked)}
    />`
  const head = (kind: ProductionKind) => {
    const all = offeredLots(kind)
    return html`<th class="text-center">
      ${kindNames[kind]}
      ${
        all.length
          ? html`<br /><button
                type="button"
                class="btn btn-sm btn-link p-0"
                @click=${() => bbTickLo(kind, undefined, tickedLots[kind].size < all.length)}
              >
                ${tickedLots[kind].size < all.length ? 'chọn tất cả' : 'bỏ hết'}
              </button>`
          : nothing
      }
    </th>`
  }
  return html`<div class="card card-body my-2 no-print" id="bbLoPanel">
    <p class="mb-2">Chọn những lô được đưa vào biên bản:</p>
    <div class="k-scroll" style="max-height:18rem">
      <table class="table table-sm k-table m-0">
        <thead>
          <tr>
            <th>Lô</th>
            ${productionKinds.map(head)}
          </tr>
        </thead>
        <tbody>
          ${form.dayLots.map(
            ({ code, label, ...has }) =>
              html`<tr>
                <td>${label}${label === code ? '' : html` <small class="text-secondary">${code}</small>`}</td>
                ${productionKinds.map((kind) => html`<td class="text-center">${box(kind, code, label, !has[kind])}</td>`)}
              </tr>`,
          )}
        </tbody>
      </table>
    </div>
    <p class="my-2" id="bbLoDem" role="status">${bbDemLo()}</p>
    <div class="k-bar">
      <button type="button" class="btn btn-sm btn-primary" @click=${bbApDungLo}>Áp dụng</button>
      <button type="button" class="btn btn-sm btn-outline-secondary" @click=${bbDongPanelLo}>Đóng</button>
    </div>
  </div>`
}

// ---- the slips

let viewer = false
export async function bbSoiPhieu() {
  viewer = !viewer
  if (viewer && form.point) await slipsHere()
  redraw()
}

const MAX_SHOWN = 200
const kg = (slips: readonly Weighing[], kind: (typeof LOAI)[number]) => {
  const total = sum(slips.map((slip) => kgOf(slip[kind])))
  return html`<td class=${total ? 'k-num' : 'k-num k-off'} data-label=${shortLatexNames[kind]}>${one(total)}</td>`
}
const rest = (label: string, value: unknown) =>
  html`<td class=${value ? '' : 'k-off'} data-label=${label}>${value}</td>`

function slipViewer() {
  const slips = [...lastSlips.slips].sort(
    (a, b) => compareText(b.ngay ?? '', a.ngay ?? '') || compareText(a.idnhanvien, b.idnhanvien),
  )
  const days = new Map<string, Weighing[]>()
  for (const slip of slips) days.set(slip.ngay || '?', [...(days.get(slip.ngay || '?') ?? []), slip])
  const table = (title: string, heads: string, body: unknown) =>
    html`<h4 class="h6 mt-3">${title}</h4>
      <div class="k-scroll" style="max-height:22rem">
        <table class="table table-sm k-table k-stack m-0">
          <thead>
            <tr>
              ${heads.split('|').map((head) => html`<th>${head}</th>`)}
            </tr>
          </thead>
          <tbody>
            ${body}
          </tbody>
        </table>
      </div>`
  return html`${table(
    'Tổng theo ngày',
    'Ngày|Số phiếu|Số CN|Nước (kg)|Chén|Đông|Dây',
    [...days].map(
      ([day, own]) =>
        html`<tr>
          <td>${day === '?' ? day : showDay(day)}</td>
          <td class="k-num" data-label="Số phiếu">${own.length}</td>
          <td class="k-num" data-label="Số CN">${new Set(own.map(({ idnhanvien }) => idnhanvien)).size}</td>
          ${LOAI.map((kind) => kg(own, kind))}
        </tr>`,
    ),
  )}
  ${table(
    'Từng phiếu (200 dòng gần nhất)',
    'Ngày cân|Mã CN|Công nhân|Lô|Phần cạo|Phiên|Nước|Chén|Đông|Dây|Phiên tạp|Ngày trả phiên tạp|Tạp trong ngày|Nguồn',
    slips.slice(0, MAX_SHOWN).map(
      (slip) =>
        html`<tr>
          <td>${showDay(slip.ngay)}</td>
          <td class="k-off">${slip.idnhanvien}</td>
          <td>${slip.ten_nvns || cnName(slip.idnhanvien ?? '')}</td>
          <td>${lotLabel(lotOfSlip(slip, 'nuoc'))}</td>
          <td>${slip.idvc_phancao}</td>
          <td data-label="Phiên">${slip.idphiencao}</td>
          ${LOAI.map((kind) => kg([slip], kind))} ${rest('Phiên tạp', slip.idphiencao_tap)}
          ${rest('Trả phiên tạp', slip.ngay_tra_mu_tap && showDay(dayOf(slip.ngay_tra_mu_tap)))}
          ${rest('Tạp trong ngày', Number(slip.mu_tap_trong_ngay) ? 'x' : '')}
          <td>${slip.nguon}</td>
        </tr>`,
    ),
  )}`
}

/** The block `m7` above its other fields. */
export const productionTables = () =>
  html`<div class="k-bar no-print">
      ${
        mayEdit(PRODUCTION)
          ? html`${busyButton('⬇ Lấy sản lượng từ trạm cân', () => bbSanLuong(), {
              id: 'bbSLBtn',
              look: 'btn btn-sm btn-outline-primary',
              busy: 'Đang tải…',
            })}
            ${bbCapNhatNutLo()}`
          : nothing
      }
      ${busyButton(viewer ? '🔍 Ẩn phiếu cân' : '🔍 Soi phiếu cân', bbSoiPhieu, {
        look: 'btn btn-sm btn-outline-secondary',
        busy: 'Đang tải…',
      })}
    </div>
    ${form.lotPanel ? lotPanel() : nothing}
    <div id="bbSoi" class="no-print">${viewer ? slipViewer() : nothing}</div>
    ${productionKinds.map(bbBangSL)}
    <p class="small mt-1 mb-2">
      (1) Công nhân có giao mủ trong ngày kiểm tra, theo phiếu cân của điểm tiếp nhận; xếp từ người giảm nhiều nhất.
    </p>`
