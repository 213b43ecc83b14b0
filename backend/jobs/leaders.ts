// Who begins to lead others chooses a password and a recovery address anew: whoever made his account may know the present
// ones. Until then he has what he had.
import { leadsAnybody, readerOf, rightsIn } from '#backend/rules/kept-rights'
import { givingPlaces, readerAfter, touched } from '#backend/rules/rights-given'
import { rightsOf } from '#backend/rules/rights-of'
import { sendPush } from '#backend/outside/push'
import { USER_NOTIFICATIONS, type UserNotification } from '#records/notices'
import { ALL } from '#utils/rights'
import { onWrite, type Written } from './index'

const notice = {
  title: 'Bạn được giao quyền quản lý',
  body: 'Hãy mở Trang chủ, đăng nhập và đổi mật khẩu: các quyền mới mở ngay sau đó.',
}

async function look({ backend, path, before }: Written, uid: string) {
  const { store, identity, documents } = backend
  // Administrators need no detour.
  if (identity.makersOf(uid).every((maker) => rightsIn(store, maker).has(ALL))) return
  const now = readerOf(store)
  const old = readerAfter(now, new Map([[path, before]]))
  if (leadsAnybody(rightsOf(old, uid)) || !leadsAnybody(rightsOf(now, uid))) return
  documents.delete(`accountRecovery/${uid}`)
  if (identity.getUser(uid)?.passwordBy !== undefined) return // is asked already
  identity.askForPassword(uid)
  const told = { ...notice, userId: uid, type: 'info', createdAt: new Date(), read: false } satisfies UserNotification
  documents.add(USER_NOTIFICATIONS, told)
  await sendPush(backend, { to: [uid], ...notice })
}

for (const collection of givingPlaces)
  onWrite(collection, async (written) => {
    const { backend, path, before, after } = written
    if (!after) return
    for (const uid of new Set(touched(readerOf(backend.store), path, before, after)))
      if (typeof uid === 'string' && uid && !uid.includes('/')) await look(written, uid)
  })
