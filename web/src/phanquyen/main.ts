// The role page, for administrators: who has which roles in which application.
import '#utils/console-gate'
import '#utils/read-only-guard'
import type { User } from 'firebase/auth'
import { busyButton } from '#components/dialog'
import { goTo, startFrame } from '#components/frame'
import { failure, redraw, skeleton, tabFiles } from '#components/screens'
import { showToast } from '#components/toast'
import { applications, refresh } from '#nhansu/roles/page'
import { accountChip, mountProfile } from '#profile/account'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { applications as all } from '#utils/applications'
import { setCurrentUser } from '#utils/current-user'
import { db, doc, getDocFromServer } from '#utils/db'
import { whenSignedIn } from '#utils/signed-in'
import { html } from 'lit-html'

for (const { id, icon, name, for: whom, unfinished } of all)
  if (whom !== 'admins' && !unfinished) applications.push({ id, icon, name, open: !whom || whom === 'everybody' })

const labels = {
  overview: '📊 Tổng quan',
  people: '👥 Người dùng',
  roles: '🎭 Vai trò',
  matrix: '🧮 Ma trận',
  settings: '⚙️ Cài đặt',
}
const load = (key: string) => async () => (await import('#nhansu/roles/tabs')).tabs[key]

let admitted = false
let failed = false
const waiting = () =>
  html`<main class="k-main">
    ${
      failed
        ? failure('Không đọc được quyền của bạn.', 'Kiểm tra mạng rồi thử lại.', () => location.reload())
        : html`<div class="card">${skeleton()}</div>`
    }
  </main>`
startFrame({
  title: '🔑 Phân quyền',
  groups: () =>
    admitted ? [{ label: 'Phân quyền', tabs: Object.entries(labels).map(([key, label]) => ({ key, label })) }] : [],
  between: () => (admitted ? '' : waiting()),
  files: tabFiles(Object.fromEntries(Object.keys(labels).map((key) => [key, load(key)]))),
  user: () =>
    html`${busyButton('↻', () => (admitted ? refresh() : location.reload()), { look: 'btn btn-sm', busy: '', title: 'Tải lại' })}
    ${accountChip()}`,
})

async function signedIn({ uid, email }: User) {
  let record: Personnel | undefined
  try {
    record = (await getDocFromServer(doc(db, PERSONNEL, uid))).data() as Personnel | undefined
  } catch (error) {
    console.error(error)
    failed = true
    redraw()
    return showToast('Lỗi nạp dữ liệu: máy chủ không trả lời. Kiểm tra mạng rồi tải lại trang.', 'error')
  }
  if (record?.role !== 'admin') {
    showToast('Chỉ Admin mới truy cập được', 'error')
    setTimeout(() => location.assign('/'), 1800)
    return
  }
  setCurrentUser(uid, { ...record, email: email || record.email })
  admitted = true
  redraw()
  mountProfile()
  void goTo()
  await refresh()
}

whenSignedIn(signedIn)
