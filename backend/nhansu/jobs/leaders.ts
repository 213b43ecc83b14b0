// Who begins to lead others is asked to choose a password anew, and once more when an administrator gives him what colleagues
// cannot: whoever made his account, or helped him with it, does not come along. Until then he has what he had. It is so each
// time that he begins to lead: he may have led for a minute, and somebody else chosen.
import { readerOf, rightsIn } from '#backend/rules/kept-rights'
import { accountsReached, givingPlaces, standingOf } from '#backend/rules/rights-given'
import { rightsAtWork } from '#backend/rules/rights-of'
import { sendPush } from '#backend/outside/push'
import type { Backend } from '#backend/services'
import { USER_NOTIFICATIONS, type UserNotification } from '#records/notices'
import { PERSONNEL } from '#records/personnel'
import { ALL } from '#utils/account/rights'
import { onWrite } from '#backend/jobs/index'

type People = Pick<Backend, 'store' | 'identity'>

const standing = ({ store, identity }: People, uid: string) =>
  standingOf(rightsAtWork(readerOf(store), uid), rightsIn(store, identity.makerOf(uid) ?? ''))

/** What he has chosen in this standing is nobody else's. */
export const settlePassword = (people: People, uid: string) =>
  people.identity.settlePassword(uid, standing(people, uid))

/** Earlier builds knew otherwise whom they had asked, and whose password was the administrators' to set. */
export function takeOverLeaders(backend: People & Pick<Backend, 'documents'>) {
  const { documents, identity } = backend
  for (const { id } of documents.list(PERSONNEL)) if (identity.makerOf(id)) settlePassword(backend, id)
  for (const { id, path, data } of documents.list<{ rights?: string[] }>('everLed')) {
    if (data.rights?.length) identity.guard(id)
    documents.delete(path)
  }
}

/** Is he asked now? Who leads no longer will be when he begins anew. */
function isAsked(people: People, uid: string) {
  const { store, identity } = people
  const maker = identity.makerOf(uid)
  if (!maker) return false
  const isRisen = !rightsIn(store, maker).has(ALL) && identity.askForPassword(uid, standing(people, uid))
  settlePassword(people, uid)
  return isRisen
}

const notice = {
  title: 'Bạn được giao quyền quản lý',
  body: 'Hãy mở Trang chủ, đăng nhập và đổi mật khẩu: các quyền mới mở ngay sau đó. Nếu đã khai email khôi phục, hãy khai lại.',
}

// All are asked at once: telephones are reached later, or not at all.
for (const collection of givingPlaces)
  onWrite(collection, ({ backend, path, before, after }) => {
    const people = accountsReached(readerOf(backend.store), path, before, after)
    const to = people.filter((uid) => isAsked(backend, uid))
    for (const userId of to) {
      const told = { ...notice, userId, type: 'info', createdAt: new Date(), read: false } satisfies UserNotification
      backend.documents.add(USER_NOTIFICATIONS, told)
    }
    return to.length ? sendPush(backend, { to, ...notice }) : undefined
  })
