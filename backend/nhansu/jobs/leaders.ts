// Who begins to lead others is asked once to choose a password anew, so that whoever made his account, or helped him with it,
// does not come along. Until then he has what he had.
import { leads, readerOf, rightsIn } from '#backend/rules/kept-rights'
import type { Reader } from '#backend/rules/place-ids'
import { rightsAbove, givingPlaces, accountsReached, readerAfter } from '#backend/rules/rights-given'
import { rightsAtWork } from '#backend/rules/rights-of'
import { sendPush } from '#backend/outside/push'
import type { Backend } from '#backend/services'
import { USER_NOTIFICATIONS, type UserNotification } from '#records/notices'
import { ALL } from '#utils/account/rights'
import { onWrite } from '#backend/jobs/index'

const notice = {
  title: 'Bạn được giao quyền quản lý',
  body: 'Hãy mở Trang chủ, đăng nhập và đổi mật khẩu: các quyền mới mở ngay sau đó.',
}

const LOWERED = 'loweredPeople'
const LATELY = 30 * 86_400_000
/**
 * Has somebody brought him within his own reach, and not an administrator? Made an ordinary colleague for a minute, a manager
 * would lose his account to whoever may set their passwords.
 */
export const isLowered = ({ documents }: Pick<Backend, 'documents'>, uid: string) =>
  Number(documents.get(`${LOWERED}/${uid}`)?.until) > Date.now()

// All are asked at once: telephones are reached later, or not at all.
for (const collection of givingPlaces)
  onWrite(collection, ({ backend, path, before, after, judged, by = '' }) => {
    const { store, identity, documents } = backend
    const now = readerOf(store)
    const old = readerAfter(now, new Map([[path, before]]))
    const people = [...new Set(accountsReached(now, path, before, after))].filter(
      (uid): uid is string => typeof uid === 'string' && !!uid && !uid.includes('/'),
    )
    const mine = rightsIn(store, by)
    const isAbove = (reader: Reader, uid: string) => rightsAbove(rightsAtWork(reader, uid), mine).length > 0
    if (judged && !mine.has(ALL))
      for (const uid of people)
        // A new colleague, put into a wrong position and out of it, has no password yet that only he knows.
        if (identity.makerOf(uid) !== by && isAbove(old, uid) && !isAbove(now, uid))
          documents.set(`${LOWERED}/${uid}`, { until: Date.now() + LATELY })
    if (!after) return undefined
    const to = people.filter((uid) => {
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
