// How long ago something was, in words, and whether a position is too old to count.
import { instantOf, showDay, type StoredDate } from '#utils/dates'
import { rightNow } from '#utils/server/server-clock'

const MINUTE = 60_000
/** An application in the background reports more often or not at all. */
const BACKGROUND_MINUTES = 3

export function isOlder(time: StoredDate, limit: number, isBackground = false, now = rightNow()) {
  const at = instantOf(time)
  return !at || now - at.getTime() > (isBackground ? BACKGROUND_MINUTES : limit) * MINUTE
}

function ago(time: StoredDate, now: number) {
  const minutes = Math.floor((now - (instantOf(time)?.getTime() ?? now)) / MINUTE)
  if (minutes < 1) return 'vừa xong'
  if (minutes < 60) return `${minutes} phút trước`
  return minutes < 1440 ? `${Math.floor(minutes / 60)} giờ trước` : Math.floor(minutes / 1440)
}

/** "Vừa xong", "12 phút trước"; from a day on the date. */
export function formatTimeAgo(time: StoredDate, now = rightNow()) {
  const text = ago(time, now)
  return typeof text === 'number' ? showDay(time) : text[0]!.toUpperCase() + text.slice(1)
}

/** The same with "3 ngày trước", and for no time "không xác định". */
export function getTimeAgo(time: StoredDate, now = rightNow()) {
  const text = instantOf(time) ? ago(time, now) : 'không xác định'
  return typeof text === 'number' ? `${text} ngày trước` : text
}

/** "Nguyễn Văn An" is "V.An". */
export function getShortName(name: string | null | undefined) {
  const parts = (name ?? '').trim().split(/\s+/)
  const last = parts.at(-1)
  if (!last) return '?'
  return parts.length > 2 ? `${parts.at(-2)![0]}.${last}` : last
}
