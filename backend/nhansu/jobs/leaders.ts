// Who begins to lead others is asked once to choose a password anew, so that whoever made his account, or helped him with it,
// does not come along. Until then he has what he had.
import { readerOf, rightsIn } from '#backend/rules/kept-rights'
import { accountsReached, givingPlaces, leadsOthers } from '#backend/rules/rights-given'
import { rightsAtWork } from '#backend/rules/rights-of'
import { sendPush } from '#backend/outside/push'
import type { Backend } from '#backend/services'
import { USER_NOTIFICATIONS, type UserNotification } from '#records/notices'
import { PERSONNEL } from '#records/personnel'
import { ALL } from '#utils/account/rights'
import { onWrite } from '#backend/jobs/index'

type People = Pick<Backend, 'store' | 'identity'>

const leads = ({ store }: People, uid: string) => leadsOthers(rightsAtWork(readerOf(store), uid))

/** What he has chosen as a leader is nobody else's any more. */
export function settlePassword(people: People, uid: string) {
  if (leads(people, uid)) people.identity.settlePassword(uid)
}

/** Earlier builds knew otherwise whom they had asked, and whose password was the administrators' to set. */
export function takeOverLeaders(backend: People & Pick<Backend, 'documents'>) {
  const { documents, identity } = backend
  for (const { id } of documents.list(PERSONNEL)) if (identity.makerOf(id)) settlePassword(backend, id)
  for (const { id, path, data } of documents.list<{ rights?: string[] }>('everLed')) {
    if (data.rights?.length) identity.guard(id)
    documents.delete(path)
  }
}

function beginsToLead(people: People, uid: string) {
  const maker = people.identity.makerOf(uid)
  return !!maker && !rightsIn(people.store, maker).has(ALL) && leads(people, uid)
}

const notice = {
  title: 'Bạn được giao quyền quản lý',
  body: 'Hãy mở Trang chủ, đăng nhập và đổi mật khẩu: các quyền mới mở ngay sau đó.',
}

// All are asked at once: telephones are reached later, or not at all.
for (const collection of givingPlaces)
  onWrite(collection, ({ backend, path, before, after }) => {
    const people = accountsReached(readerOf(backend.store), path, before, after)
    const to = people.filter((uid) => beginsToLead(backend, uid) && backend.identity.askForPassword(uid))
    for (const userId of to) {
      const told = { ...notice, userId, type: 'info', createdAt: new Date(), read: false } satisfies UserNotification
      backend.documents.add(USER_NOTIFICATIONS, told)
    }
    return to.length ? sendPush(backend, { to, ...notice }) : undefined
  })
