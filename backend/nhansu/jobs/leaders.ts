// Who begins to lead others is asked to choose a password anew, so that whoever made his account, or helped him with it, does
// not come along. Until then he has what he had. It is so each time: he may have led for a minute, and somebody else chosen.
import { readerOf, rightsIn } from '#backend/rules/kept-rights'
import { accountsReached, givingPlaces, leadsOthers } from '#backend/rules/rights-given'
import { rightsAtWork } from '#backend/rules/rights-of'
import { sendPush } from '#backend/outside/push'
import type { Backend } from '#backend/services'
import { USER_NOTIFICATIONS, type UserNotification } from '#records/notices'
import { PERSONNEL, roleOf } from '#records/personnel'
import { ALL } from '#utils/account/rights'
import { onWrite } from '#backend/jobs/index'

type People = Pick<Backend, 'store' | 'identity'>

const leads = ({ store }: People, uid: string) => leadsOthers(rightsAtWork(readerOf(store), uid))

/** What he has chosen as a leader is nobody else's, for as long as he leads. */
export const settlePassword = (people: People, uid: string) => people.identity.settlePassword(uid, leads(people, uid))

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
  const isLeader = leads(people, uid)
  const begins = isLeader && !rightsIn(store, maker).has(ALL) && identity.askForPassword(uid)
  identity.settlePassword(uid, isLeader)
  return begins
}

const notice = {
  title: 'Bạn được giao quyền quản lý',
  body: 'Hãy mở Trang chủ, đăng nhập và đổi mật khẩu: các quyền mới mở ngay sau đó.',
}

// All are asked at once: telephones are reached later, or not at all.
for (const collection of givingPlaces)
  onWrite(collection, ({ backend, path, id, before, after }) => {
    // He may have had the password from whoever made him the leader of a group.
    const [was, is] = [before, after].map((person) => !!person && roleOf(person) === 'admin')
    if (collection === PERSONNEL && is && !was) backend.identity.settlePassword(id, false)
    const people = accountsReached(readerOf(backend.store), path, before, after)
    const to = people.filter((uid) => isAsked(backend, uid))
    for (const userId of to) {
      const told = { ...notice, userId, type: 'info', createdAt: new Date(), read: false } satisfies UserNotification
      backend.documents.add(USER_NOTIFICATIONS, told)
    }
    return to.length ? sendPush(backend, { to, ...notice }) : undefined
  })
