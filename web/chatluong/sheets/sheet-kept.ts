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

/** Answers what brings the typing of an ended page back, once: `give` gets each of its days. */
export function keepSheets(kind: SheetKind, typedDays: () => TypedDay[], give: (...day: TypedDay) => void) {
  const KEPT = `qualityTests__typed_${kind}`
  const mine = () => me.id
  let looked = false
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
    for (const day of kept.days) give(...day)
    const days = kept.days.map(([key]) => showDay(key.split(' ')[1])).join(', ')
    showToast(
      `Đã lấy lại số liệu chưa lưu của ngày ${days}: trang đã bị đóng khi đang nhập. Kiểm tra rồi lưu.`,
      'warning',
    )
  }
  return takeKept
}
