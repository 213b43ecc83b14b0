// Who begins to lead others is asked once to choose a password anew, so that whoever made his account, or helped him with it,
// does not come along. Until then he has what he had.
import { leads, readerOf, rightsIn } from '#backend/rules/kept-rights'
import { givingPlaces, reached, readerAfter } from '#backend/rules/rights-given'
import { sendPush } from '#backend/outside/push'
import { USER_NOTIFICATIONS, type UserNotification } from '#records/notices'
import { ALL } from '#utils/account/rights'
import { onWrite } from '#backend/jobs/index'

const notice = {
  title: 'Bạn được giao quyền quản lý',
  body: 'Hãy mở Trang chủ, đăng nhập và đổi mật khẩu: các quyền mới mở ngay sau đó.',
}

// All are asked at once: telephones are reached later, or not at all.
for (const collection of givingPlaces)
  onWrite(collection, ({ backend, path, before, after }) => {
    if (!after) return undefined
    const { store, identity, documents } = backend
    const now = readerOf(store)
    const old = readerAfter(now, new Map([[path, before]]))
    const to = [...new Set(reached(now, path, before, after))].filter((uid): uid is string => {
      if (typeof uid !== 'string' || !uid || uid.includes('/')) return false
      const maker = identity.makerOf(uid)
      const isOwn = identity.getUser(uid)?.passwordBy === undefined
      return !!maker && isOwn && !rightsIn(store, maker).has(ALL) && !leads(old, uid) && leads(now, uid)
    })
    for (const userId of to) {
      identity.askForPassword(userId)
      const told = { ...notice, userId, type: 'info', createdAt: new Date(), read: false } satisfies UserNotification
      documents.add(USER_NOTIFICATIONS, told)
    }
    return to.length ? sendPush(backend, { to, ...notice }) : undefined
  })
