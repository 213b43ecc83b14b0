// Who comes to stand further above others than when he chose his password is asked for another one, and has what he had until
// then. Whoever may know the old one could give that old standing to any account of his own making, but no higher one. Who comes
// down is asked when he rises again: he may have stood there for a minute, in which somebody else chose.
import { forgetRights, readerOf, rightsIn } from '#backend/rules/kept-rights'
import { accountsReached, givingPlaces, standingOf } from '#backend/rules/rights-given'
import { rightsAtWork } from '#backend/rules/rights-of'
import { sendPush } from '#backend/outside/push'
import type { Backend } from '#backend/services'
import { USER_NOTIFICATIONS, type UserNotification } from '#records/notices'
import { ALL } from '#utils/account/rights'
import { onWrite } from '#backend/jobs/index'

type People = Pick<Backend, 'store' | 'identity'>

/**
 * Notes how far these people stand above others, and answers who is asked for another password from now on: somebody only if this
 * `asks`, and nobody whose account an administrator made.
 */
export function followStandings({ store, identity }: People, uids: readonly string[], asks = false) {
  const asked = uids.filter((uid) => {
    const maker = identity.makerOf(uid)
    if (!maker) return false
    const standing = standingOf(rightsAtWork(readerOf(store), uid))
    return identity.followStanding(uid, standing, asks && !rightsIn(store, maker).has(ALL))
  })
  if (uids.length) forgetRights(store)
  return asked
}

/** Earlier builds knew less of standings, or measured them otherwise: nobody is asked because of an update. */
export function takeOverLeaders(backend: People & Pick<Backend, 'documents'>) {
  const { documents, identity } = backend
  const uids = identity.listUsers().map(({ uid }) => uid)
  followStandings(backend, uids)
  for (const { id, path, data } of documents.list<{ rights?: string[] }>('everLed')) {
    if (data.rights?.length) identity.guard(id)
    documents.delete(path)
  }
}

const notice = {
  title: 'Bạn được giao quyền quản lý',
  body: 'Hãy mở Trang chủ, đăng nhập và đổi mật khẩu: các quyền mới mở ngay sau đó. Nếu đã khai email khôi phục, hãy khai lại.',
}

// All are asked at once: telephones are reached later, or not at all.
for (const collection of givingPlaces)
  onWrite(collection, ({ backend, path, before, after }) => {
    const to = followStandings(backend, accountsReached(readerOf(backend.store), path, before, after), true)
    for (const userId of to) {
      const told = { ...notice, userId, type: 'info', createdAt: new Date(), read: false } satisfies UserNotification
      backend.documents.add(USER_NOTIFICATIONS, told)
    }
    return to.length ? sendPush(backend, { to, ...notice }) : undefined
  })
