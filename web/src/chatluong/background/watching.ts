// Many departments see the laboratory's page. Who has no task there only reads: no button changes anything, and the page's
// own upkeep rests. The server asks the same of each write.
import { modules, publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { Permissions } from '#utils/permissions'

let watching = false

export function watch() {
  // Without an answer of the server nobody knows: then nothing is taken away.
  const now = Permissions.may('staff') && !Permissions.may('laboratory.work')
  if (now === watching || (now && modules.__RO_ACTIVE__)) return
  watching = now
  publish({ __RO_ACTIVE__: now })
  document.getElementById('labWatching')?.remove()
  if (!now) return
  const strip = document.createElement('div')
  strip.id = 'labWatching'
  strip.className = 'k-readonly'
  strip.setAttribute('role', 'status')
  strip.style.cssText =
    'position:fixed;top:auto;left:0;bottom:0;max-width:100vw;padding:.15rem .6rem;font-size:.9375rem'
  strip.textContent = '👁 Chỉ xem: bạn chưa được phân công việc ở phòng kiểm nghiệm.'
  document.body.append(strip)
}

onChanged('rights', watch)
watch()
