// Many departments see the laboratory's page. Who has no task there only reads: no button changes anything, and the page's
// own upkeep rests. The server asks the same of each write.
import { syncLocalToFirestore } from '#chatluong/frame/lists'
import { staffAssignments } from '#chatluong/frame/page'
import { watchOnly } from '#chatluong/frame/watch-only'
import { endedText, loadStaff } from '#chatluong/people/staff'
import { onChanged } from '#utils/news'
import { Permissions } from '#utils/account/permissions'
import { onNewDay } from '#utils/page/present'

let isSaid = false

function reason() {
  const ended = endedText()
  return ended
    ? `phân công của bạn ${ended}`
    : 'bạn chưa được phân công việc. Quản lý phòng thêm ở Hồ sơ kỹ thuật → Nhân sự & năng lực → Phân Công.'
}

export function watch() {
  const now = watchOnly()
  if (now === isSaid) return
  isSaid = now
  document.getElementById('labWatching')?.remove()
  if (!now) return void syncLocalToFirestore().catch(() => {}) // what was refused meanwhile
  const strip = document.createElement('div')
  strip.id = 'labWatching'
  strip.className = 'k-readonly'
  strip.setAttribute('role', 'status')
  strip.style.cssText =
    'position:fixed;top:auto;left:0;bottom:0;max-width:100vw;padding:.15rem .6rem;font-size:.9375rem'
  const tell = () => (strip.textContent = `👁 Chỉ xem: ${reason()}`)
  tell()
  if (!staffAssignments.length) void loadStaff().then(tell)
  document.body.append(strip)
}

onChanged('rights', watch)
onNewDay(() => Permissions.loadRights())
watch()
