// Who leads others is remembered for good, so that nobody takes his account by making him an ordinary colleague first. Who
// begins to lead is asked once to choose a password anew, so that whoever made his account, or helped him with it, does not
// come along. Until then he has what he had.
import { setImmediate as breathe } from 'node:timers/promises'
import { readerOf, rightsIn } from '#backend/rules/kept-rights'
import { accountsReached, givingPlaces, rightsAbove } from '#backend/rules/rights-given'
import { rightsAtWork, rightsOf } from '#backend/rules/rights-of'
import { sendPush } from '#backend/outside/push'
import type { Backend } from '#backend/services'
import { POSITIONS } from '#records/departments'
import { USER_NOTIFICATIONS, type UserNotification } from '#records/notices'
import { PERSONNEL } from '#records/personnel'
import { ALL, type Rights } from '#utils/account/rights'
import { daily, gathered, onWrite } from '#backend/jobs/index'

const EVER_LED = 'everLed'
/** What has ever set somebody above his colleagues. */
export const everLed = ({ documents }: Pick<Backend, 'documents'>, uid: string): Rights =>
  new Set(documents.get<{ rights: string[] }>(`${EVER_LED}/${uid}`)?.rights)

/** Who set somebody's password can act as he; administrators may do so anyway. */
const isColleague = ({ store }: Backend, uid: string | undefined) => !!uid && !rightsIn(store, uid).has(ALL)

/** As long as a colleague knows his password he does not lead yet: a new one may have got a wrong position by mistake. */
export function rememberLeader(backend: Backend, uid: string) {
  if (isColleague(backend, backend.identity.getUser(uid)?.passwordBy)) return
  const led = everLed(backend, uid)
  const more = rightsAbove(rightsAtWork(readerOf(backend.store), uid), led)
  if (more.length) backend.documents.set(`${EVER_LED}/${uid}`, { rights: [...led, ...more] })
}

const rememberLeaders = gathered(async (backend, people) => {
  for (const [at, uid] of people.entries()) {
    rememberLeader(backend, uid)
    if (at % 50 === 49) await breathe()
  }
})

/** Also those who led before anybody was remembered, and whom a role or a new day has made a leader. */
daily('leaders', '00:15', (backend) =>
  rememberLeaders(
    backend,
    backend.documents.list(PERSONNEL).map(({ id }) => id),
  ),
)

const notice = {
  title: 'Bạn được giao quyền quản lý',
  body: 'Hãy mở Trang chủ, đăng nhập và đổi mật khẩu: các quyền mới mở ngay sau đó.',
}

function beginsToLead(backend: Backend, uid: string) {
  const { store, identity } = backend
  const isOwn = identity.getUser(uid)?.passwordBy === undefined
  if (!isOwn || !isColleague(backend, identity.makerOf(uid)) || everLed(backend, uid).size) return false
  return rightsAbove(rightsOf(readerOf(store), uid), new Set()).length > 0
}

// All are asked at once: telephones are reached later, or not at all.
for (const collection of givingPlaces)
  onWrite(collection, ({ backend, path, before, after, by }) => {
    const people = accountsReached(readerOf(backend.store), path, before, after)
    const to = people.filter((uid) => beginsToLead(backend, uid))
    for (const userId of to) {
      backend.identity.askForPassword(userId)
      const told = { ...notice, userId, type: 'info', createdAt: new Date(), read: false } satisfies UserNotification
      backend.documents.add(USER_NOTIFICATIONS, told)
    }
    // A level that a colleague mistypes makes leaders of all in that position: they are remembered if it stays until the night.
    const mayBeSlip = collection === POSITIONS && isColleague(backend, by)
    const remembered = mayBeSlip ? undefined : rememberLeaders(backend, people)
    return Promise.all([remembered, to.length && sendPush(backend, { to, ...notice })])
  })
