// How the fertiliser programme shows its figures, and what its screens have in common.
import { html } from 'lit-html'
import { askReason, showAlert } from '#components/dialog'
import { table } from '#components/tables/plain-table'
import type { FertiliserAmounts, HistoryEntry } from '#records/fertiliser'
import { showDay, showDayTime } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { BAG_KG, TEN } from './constants'

export const showHectares = (area: number) => showNumber(area, 2)
export const showKilos = (kg: number) => showNumber(kg, 0)
export const showBags = (kg: number) => showNumber(kg / BAG_KG, Number.isInteger(kg / BAG_KG) ? 0 : 1)
export const showPercent = (share: number) => `${showNumber(share, 1)}%`
/** Millions of đồng. */
export const showMillions = (amount: number) => showNumber(amount / 1e6, 1)
export const withSign = (value: number, text: string) => (value > 0 ? `+${text}` : text)
/** "Urê (U) 3 bao, Kali (K) 1 bao" */
export const kindsText = (bags: FertiliserAmounts) =>
  TEN.flatMap((name, kind) => (bags[kind] ? [`${name} ${showNumber(bags[kind])} bao`] : [])).join(', ')

/** The question for a reason that must not be empty; null when the person leaves. */
export async function requireReason(title: string, missing = 'Phải ghi lý do.') {
  const reason = await askReason('Ghi lý do', { text: title, optional: true })
  if (reason === null) return null
  if (reason.trim()) return reason.trim()
  await showAlert(missing)
  return null
}

/** A part of a view that folds. */
export const foldingCard = (title: unknown, body: unknown, open = false) =>
  html`<details class="card" ?open=${open}>
    <summary class="card-header fw-bold">${title}</summary>
    ${body}
  </details>`

export const FIELDS: Record<string, string> = {
  trangThai: 'Trạng thái',
  vc: 'Vườn cây',
  namTrong: 'Năm trồng',
  bienThe: 'Biến thể',
  cocau: 'Cơ cấu',
  cocauKH: 'Cơ cấu KH công ty',
  pp: 'PP bón',
  tkHang: 'Thiết kế hàng',
  dt: 'DT lô (ha)',
  dtGiam: 'DT không bón (ha)',
  ghiChu: 'Ghi chú',
  cd1: 'Thêm/bớt lần 1 (bao)',
  cd2: 'Thêm/bớt lần 2 (bao)',
  loCode: 'Lô',
  ngay: 'Ngày bón',
  lan: 'Lần bón',
  bao: 'Số bao U/L/K/H',
  dtBon: 'DT bón (ha)',
}

/** `place`: with the column that names the lot or team. */
export function historyTable(entries: readonly HistoryEntry[], place = true) {
  if (!entries.length) return html`<p class="text-secondary m-0">Chưa có điều chỉnh nào.</p>`
  return table({
    columns: [
      { label: 'Lúc', show: ({ at }) => showDayTime(at) },
      !!place && { label: 'Lô / đội', show: ({ loCode, doi }) => loCode || (doi ? `Đội ${doi}` : ''), phone: 'first' },
      { label: 'Việc', show: ({ hanhDong }) => hanhDong, long: true, phone: 'bare' },
      {
        label: 'Thay đổi',
        show: ({ thayDoi = [] }) =>
          thayDoi.map(
            ({ k, tu, den }) =>
              html`<div>
                <b>${FIELDS[k] ?? k}</b>: ${k === 'ngay' ? showDay(tu) : tu} →
                <b>${k === 'ngay' ? showDay(den) : den}</b>
              </div>`,
          ),
        long: true,
        phone: 'bare',
      },
      { label: 'Lý do', show: ({ lyDo }) => lyDo, long: true },
      { label: 'Người', show: ({ byName }) => byName, phone: 'bare' },
    ],
    rows: entries,
    stack: true,
  })
}
