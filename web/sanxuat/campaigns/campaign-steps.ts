// The buttons of the campaign sheet: trolleys in and out, times that follow from the oven, rows beside the trolleys.
import { drawNow, redraw } from '#components/screens'
import type { ProcessingLine } from '#records/factories'
import { ovenDayOf } from '#sanxuat/campaigns/core/campaign-clock'
import { entrySecond, nextEntries } from '#sanxuat/campaigns/core/campaign-oven'
import { isPackedIn, lotCode } from '#sanxuat/lots/core/finished-lots'
import { bookRead, lots } from '#sanxuat/lots/lot-book'
import { newPlace } from '#sanxuat/processing/day-entries'
import { processing } from '#sanxuat/processing/processing-state'
import { showDay, showShortDay } from '#utils/dates'
import { notify } from '#utils/notify'
import { ovenPlace } from '#sanxuat/drying/drying-block'
import {
  campaignDraft,
  isOfDay,
  logRows,
  openCampaigns,
  ovenNow,
  ovenTimeFields,
  planOf,
  type CampaignRow,
  settingsOf,
  shownOven,
  trolleyRows,
  typed,
  campaignWindowsOf,
} from './campaign-block'

// ---- trolleys

/** The lot that holds a trolley; '' for none. Only when the lot book was read. */
function lotOfTrolley(record: string, date: string, trolleyNo: number): string {
  const lot = lots.find((one) => isPackedIn(one, { record, date, trolleyNo }))
  return lot ? lotCode(lot) || '(lô)' : ''
}

/** A stored trolley may leave its campaign while no lot holds it. */
function mayLeave({ record, date, trolleyNo, place, stored }: CampaignRow, what: string): boolean {
  if (!record) return true
  const lot = bookRead ? lotOfTrolley(record.id, date, trolleyNo) : ''
  const short = showShortDay(date)
  if (!bookRead) notify('Chưa đọc được sổ lô nên chưa biết thùng đã vào lô nào chưa. Thử lại khi có mạng.', 'error')
  else if (lot)
    notify(`Thùng #${trolleyNo} ngày ${short} ĐÃ vào lô ${lot} — gỡ/xoá lô đó TRƯỚC rồi mới ${what}.`, 'error')
  else campaignDraft().leaving.set(place, { record: record.id, date, trolleyNo, timeIn: stored?.timeIn })
  return bookRead && !lot
}

/** The campaign that new trolleys belong to, by line. */
const targets = new Map<string, string>()
export const targetOf = (line: string) => {
  const open = openCampaigns(line)
  return open.find(({ id }) => id === targets.get(line)) ?? open[0]
}
export function chooseTarget(line: string, campaign: string) {
  targets.set(line, campaign)
  redraw()
}

const isTypedIn = (place: string) =>
  ['in', 'out'].some((column) => String(typed().value(place, column, '') ?? '').trim())

/** `begun`: by the keyboard, which goes on to the next row by itself. */
export function addTrolley(line: string, begun = false) {
  const owner = targetOf(line)
  if (!owner) return notify('Chưa có đợt nào đang mở: bấm "+ Đợt mới" trước.', 'warning')
  const place = newPlace('new')
  const mine = campaignDraft()
  // A row that the keyboard began and nobody typed in gives its number to this one.
  mine.added = mine.added.filter((one) => one.line !== line || !one.begun || isTypedIn(one.place))
  mine.added.push({ place, line, owner: owner.id, begun })
  drawNow()
  document.querySelector<HTMLInputElement>(`[data-entry="${place}"]`)?.focus()
}

export function removeTrolley(row: CampaignRow) {
  const { carried, trolleyNo, date, place } = row
  const short = showShortDay(date)
  if (carried)
    return notify(`Thùng #${trolleyNo} là của NGĂN TRƯỚC (đang nằm trong lò) — mở lại ngăn đó rồi sửa ở đó.`, 'warning')
  if (date !== processing.date)
    return notify(
      `Thùng #${trolleyNo} vào lò ngày ${short} (còn nằm trong lò qua ngày) — chọn đúng ngày ${short} rồi mới xoá được.`,
      'warning',
    )
  if (!mayLeave(row, 'xoá thùng')) return
  const mine = campaignDraft()
  if (row.stored) mine.removed.add(place)
  else mine.added = mine.added.filter((one) => one.place !== place)
  typed().dropRow(place)
  notify(
    `Đã bỏ thùng #${trolleyNo} và tính lại giờ ra cả bảng — phải bấm "Lưu Gia Công & Sấy" thì mới xóa thật.`,
    'warning',
  )
}

export function moveTrolley(row: CampaignRow, campaign: string) {
  if (mayLeave(row, 'đổi đợt')) campaignDraft().owners.set(row.place, campaign)
  // Those that the keyboard adds after it are filled from the same compartment.
  const fresh = campaignDraft().added.find(({ place }) => place === row.place)
  if (fresh) targets.set(fresh.line, campaign)
  redraw()
}

// ---- times

/** Entries that are missing, one cycle apart, and all exits anew. */
export function calculateTimes(line: ProcessingLine) {
  const own = trolleyRows(line).filter(({ date, carried, blank }) => date === processing.date && !carried && !blank)
  const settings = settingsOf(line)
  const windows = campaignWindowsOf(line.id)
  const first = entrySecond(windows, processing.date, ovenNow(line).ovenReadyTime)
  const entries = nextEntries(
    own.map(({ entry }) => entry),
    first,
    settings,
  )
  for (const [at, time] of entries)
    if (!own[at]!.timeIn.trim())
      typed().put(own[at]!.place, 'in', time, own[at]!.stored?.timeIn ?? '', { kind: 'clock' })
  for (const { place, stored } of trolleyRows(line))
    if (typed().value(place, 'out', undefined) !== undefined)
      typed().put(place, 'out', stored?.timeOut ?? '', stored?.timeOut ?? '', { kind: 'clock' })
  campaignDraft().anew.add(line.id)
  redraw()
  const missing = !settings[0]!.cycle && own.some(({ timeIn }) => !timeIn)
  if (missing) notify('Nhập Chu kỳ ra lò (phút, giây) để tự điền giờ vào còn thiếu.', 'warning')
  else notify('Đã tính lại giờ vào còn thiếu và giờ ra của cả bảng.', 'success')
}

/** The oven's day by the shift plan, over what stands there. */
export function useSchedule(line: ProcessingLine) {
  const planned = ovenDayOf(planOf(line.id) ?? [])
  if (!planned) {
    const unread = !planOf(line.id)
    return notify(
      unread
        ? 'Chưa đọc được lịch ca. Kiểm tra mạng rồi thử lại.'
        : `Chưa xếp lịch ca cho ngày ${showDay(processing.date)} — vào Quản Lý Ca xếp trước.`,
      unread ? 'error' : 'warning',
    )
  }
  const shown = shownOven(line)
  for (const [name] of ovenTimeFields)
    typed().put(ovenPlace(line.id), name, planned[name], shown[name], { kind: 'time' })
  notify(`Đã lấy giờ lò theo lịch ca ngày ${processing.date}`, 'success')
}

// ---- rows beside the trolleys

function addRow(kind: 'newchange' | 'newlog', line: string, time: string, from = '') {
  const place = newPlace(kind)
  campaignDraft().rows.push({ place, line })
  typed().put(place, 'date', processing.date, '', { kind: 'date' })
  if (from) typed().put(place, time, from, '', { kind: 'time' })
  drawNow()
  const field = document.querySelector<HTMLInputElement>(`[data-first="${place}"]`)
  field?.closest('details')?.setAttribute('open', '')
  field?.focus()
  field?.select()
}

export const addChange = (line: string) => addRow('newchange', line, 'time')
/** It goes on where the last one of the day ended. */
export const addTemperature = (line: string) =>
  addRow(
    'newlog',
    line,
    'from',
    logRows(line)
      .filter((row) => isOfDay(line, row))
      .at(-1)?.now.to ?? undefined,
  )

export function removeRow(place: string) {
  const mine = campaignDraft()
  if (mine.rows.some((row) => row.place === place)) mine.rows = mine.rows.filter((row) => row.place !== place)
  else mine.rowsRemoved.add(place)
  typed().dropRow(place)
}
