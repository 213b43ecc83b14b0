// The rows of the fertiliser diary: which of them the filters leave, and whether one was written at its lot.
import { html } from 'lit-html'
import type { DiaryRow } from '#records/fertiliser'
import { lotKeyNow } from '#sanluong/lots/lot-codes'
import { getPlots } from '#sanluong/page'
import { whenSent } from '#utils/network'
import { containsPoint, nearestEdge, type Point } from '#utils/map/geo'
import { showNumber } from '#utils/numbers'
import { isWaiting } from '#utils/offline/outbox'
import { applicationNumber } from './calculations'
import { mayWriteLot, searchText, screenState, programme } from './programme'

/** Metres: the phone's error, and who stands at the lot's edge. */
const NEAR_METRES = 50

export interface PlaceVerdict {
  kq: 'trong' | 'ngoai' | 'khongranh'
  m: number
}

export function viTriSoVoiLo(lotKey: string, position: Point | null | undefined): PlaceVerdict | undefined {
  // Before the map has come nobody knows: that is not a lot without a boundary.
  if (!position || !getPlots().length) return undefined
  const plots = getPlots().filter((plot) => plot.geometry && lotKeyNow(plot.loCode || plot.code) === lotKey)
  if (plots.some(({ geometry }) => containsPoint(geometry, position))) return { kq: 'trong', m: 0 }
  const distances = plots.flatMap(({ geometry }) => nearestEdge(geometry, position)?.distance ?? [])
  if (!distances.length) return { kq: 'khongranh', m: 0 }
  const nearest = Math.min(...distances)
  return { kq: nearest <= NEAR_METRES ? 'trong' : 'ngoai', m: Math.round(nearest) }
}

export const diaryFilter = { from: '', to: '', lan: '' as '' | '1' | '2' }

export function filteredDiary(): DiaryRow[] {
  const text = searchText()
  return programme.diary
    .filter(
      (row) =>
        (!screenState.doi || row.doi === screenState.doi) &&
        (!screenState.to || row.idbophan === screenState.to) &&
        (!diaryFilter.from || row.ngay >= diaryFilter.from) &&
        (!diaryFilter.to || row.ngay <= diaryFilter.to) &&
        (!diaryFilter.lan || String(applicationNumber(row.lan)) === diaryFilter.lan) &&
        (!text || `${row.loCode} ${row.createdByName ?? ''}`.toUpperCase().includes(text)),
    )
    .sort((a, b) => {
      const [one, other] = [`${a.ngay} ${a.createdAt ?? ''}`, `${b.ngay} ${b.createdAt ?? ''}`]
      return one < other ? 1 : one > other ? -1 : 0
    })
}

const mark = (text: string, title: string, look: string) => html`<span class=${look} title=${title}>${text}</span>`

export function evidenceLabel({ id, source, photos = [], gps, gpsKQ, gpsCachM }: DiaryRow) {
  if (isWaiting(id)) return mark('Chờ gửi', `Đang ở trên máy này, sẽ tự gửi ${whenSent()}`, 'k-st warn')
  if (source === 'excel-form') return mark('Form', 'Nạp từ Google Form — không có ảnh/toạ độ', 'text-secondary')
  const amber = 'text-warning-emphasis'
  const far = `${showNumber(gpsCachM)} m`
  const pictures = photos.length
    ? mark(`📷${photos.length}`, `${photos.length} ảnh`, '')
    : mark('📷0', 'Không có ảnh', amber)
  const place = !gps
    ? mark('📍—', 'Không có toạ độ', amber)
    : gpsKQ === 'ngoai'
      ? mark(`📍⚠ ${far}`, `Ghi cách ranh lô ${far}`, 'text-danger fw-bold')
      : gpsKQ === 'trong'
        ? mark('📍✓', 'Ghi tại lô', 'text-success')
        : mark('📍?', 'Lô chưa có ranh trên bản đồ', '')
  return html`${pictures} ${place}`
}

/** The lot's people, and administrators. */
export const mayEditRow = (row: DiaryRow) => mayWriteLot(row) && !isWaiting(row.id)
