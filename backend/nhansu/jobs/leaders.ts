// Who begins to lead others chooses a password and a recovery address anew: whoever made his account may know the present
// ones. Until then he has what he had.
import { leadsAnybody, readerOf, rightsIn } from '#backend/rules/kept-rights'
import { givingPlaces, readerAfter, touched } from '#backend/rules/rights-given'
import { rightsOf } from '#backend/rules/rights-of'
import { sendPush } from '#backend/outside/push'
import { USER_NOTIFICATIONS, type UserNotification } from '#records/notices'
import { ALL } from '#utils/account/rights'
import { onWrite, type Written } from '#backend/jobs/index'

const notice = {
  title: 'Bạn được giao quyền quản lý',
  body: 'Hãy mở Trang chủ, đăng nhập và đổi mật khẩu: các quyền mới mở ngay sau đó.',
}

/** Did the write make him a leader whom nobody has asked yet? */
function asks({ backend, path, before }: Written, uid: string) {
  const { store, identity, documents } = backend
  // Administrators need no detour.
  if (identity.makersOf(uid).every((maker) => rightsIn(store, maker).has(ALL))) return false
  const now = readerOf(store)
  const old = readerAfter(now, new Map([[path, before]]))
  if (leadsAnybody(rightsOf(old, uid)) || !leadsAnybody(rightsOf(now, uid))) return false
  documents.delete(`accountRecovery/${uid}`)
  if (identity.getUser(uid)?.passwordBy !== undefined) return false // is asked already
  identity.askForPassword(uid)
  const told = { ...notice, userId: uid, type: 'info', createdAt: new Date(), read: false } satisfies UserNotification
  documents.add(USER_NOTIFICATIONS, told)
  return true
}

// All are asked at once: telephones are reached later, or not at all.
for (const collection of givingPlaces)
  onWrite(collection, (written) => {
    const { backend, path, before, after } = written
    if (!after) return undefined
    const people = new Set(touched(readerOf(backend.store), path, before, after))
    const to = [...people].filter(
      (uid): uid is string => typeof uid === 'string' && !!uid && !uid.includes('/') && asks(written, uid),
    )
    return to.length ? sendPush(backend, { to, ...notice }) : undefined
  })
