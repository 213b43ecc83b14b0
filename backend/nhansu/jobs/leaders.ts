// Who begins to lead others is asked once to choose a password anew, so that whoever made his account, or helped him with it,
// does not come along. Until then he has what he had.
import { readerOf, rightsIn } from '#backend/rules/kept-rights'
import { accountsReached, givingPlaces, rightsAbove } from '#backend/rules/rights-given'
import { rightsOf } from '#backend/rules/rights-of'
import { sendPush } from '#backend/outside/push'
import type { Backend } from '#backend/services'
import { USER_NOTIFICATIONS, type UserNotification } from '#records/notices'
import { PERSONNEL } from '#records/personnel'
import { ALL } from '#utils/account/rights'
import { onWrite } from '#backend/jobs/index'

type People = Pick<Backend, 'store' | 'identity'>

const leadsWithOwnPassword = ({ store, identity }: People, uid: string) =>
  identity.getUser(uid)?.passwordBy === undefined && rightsAbove(rightsOf(readerOf(store), uid), new Set()).length > 0

/** What he chooses as a leader is nobody else's any more. */
export function noteOwnPassword(people: People, uid: string) {
  if (leadsWithOwnPassword(people, uid)) people.identity.forgetMaker(uid)
}

/**
 * Earlier builds kept the guarded among the documents, and knew otherwise whom they had asked: who leads by now would be
 * asked again with the next position that somebody renames.
 */
export function takeOverLeaders(backend: People & Pick<Backend, 'documents'>) {
  const { documents, identity } = backend
  for (const { id } of documents.list(PERSONNEL)) if (identity.makerOf(id)) noteOwnPassword(backend, id)
  for (const { id, path } of ['loweredPeople', 'everLed'].flatMap((name) => documents.list(name))) {
    identity.guard(id)
    documents.delete(path)
  }
}

function beginsToLead(people: People, uid: string) {
  const maker = people.identity.makerOf(uid)
  return !!maker && !rightsIn(people.store, maker).has(ALL) && leadsWithOwnPassword(people, uid)
}

const notice = {
  title: 'Bạn được giao quyền quản lý',
  body: 'Hãy mở Trang chủ, đăng nhập và đổi mật khẩu: các quyền mới mở ngay sau đó.',
}

// All are asked at once: telephones are reached later, or not at all.
for (const collection of givingPlaces)
  onWrite(collection, ({ backend, path, before, after }) => {
    const people = accountsReached(readerOf(backend.store), path, before, after)
    const to = people.filter((uid) => beginsToLead(backend, uid))
    for (const userId of to) {
      backend.identity.askForPassword(userId)
      const told = { ...notice, userId, type: 'info', createdAt: new Date(), read: false } satisfies UserNotification
      backend.documents.add(USER_NOTIFICATIONS, told)
    }
    return to.length ? sendPush(backend, { to, ...notice }) : undefined
  })
