// What is typed lies on the device while nobody looks at the page, and comes back when it was reloaded, closed or ended by the
// phone.
import { showToast } from '#components/toast'
import type { SheetKind } from '#chatluong/terms/core/indicators'
import { showDay } from '#utils/dates'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { me } from '#utils/me'
import type { Typed } from './sheet-typing'

type TypedDay = readonly [key: string, typed: Record<string, Typed>]
interface KeptTyping {
  by: string
  days: TypedDay[]
}

/** `takeKept` brings the typing of an ended page back, once: `give` gets each of its days. */
export function keepSheets(kind: SheetKind, typedDays: () => TypedDay[], give: (...day: TypedDay) => void) {
  const KEPT = `qualityTests__typed_${kind}`
  const mine = () => me.id
  let looked = false
  let taken: TypedDay[] = []
  document.addEventListener('visibilitychange', () => {
    if (!looked) return // what an earlier page left still waits there
    const days = document.hidden && mine() ? typedDays() : []
    keepOnDevice(KEPT, days.length ? ({ by: mine(), days } satisfies KeptTyping) : undefined)
  })
  function takeKept() {
    if (looked || !mine()) return
    looked = true
    const kept = deviceValue<KeptTyping>(KEPT)
    keepOnDevice(KEPT, undefined)
    if (kept?.by !== mine()) return
    taken = kept.days
    for (const day of taken) give(...day)
  }
  /** Once the day has been read: what a page was saving when it ended has mostly arrived. */
  function tellKept() {
    const unsaved = new Set(typedDays().map(([key]) => key))
    const days = taken.flatMap(([key]) => (unsaved.has(key) ? showDay(key.split(' ')[1]) : []))
    taken = []
    if (days.length)
      showToast(
        `Đã lấy lại số liệu chưa lưu của ngày ${days.join(', ')}: trang đã bị đóng khi đang nhập. Kiểm tra rồi lưu.`,
        'warning',
      )
  }
  return { takeKept, tellKept }
}
