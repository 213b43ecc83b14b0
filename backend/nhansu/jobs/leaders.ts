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
interface EverLed {
  rights: string[]
  /** What an administrator gave last: if he takes it back before anybody else changes something, or the night, it was a slip. */
  given?: string[]
}
const memoryOf = ({ documents }: Pick<Backend, 'documents'>, uid: string): Required<EverLed> => ({
  given: [],
  rights: [],
  ...documents.get<EverLed>(`${EVER_LED}/${uid}`),
})
/** What has ever set somebody above his colleagues. */
export function everLed(backend: Pick<Backend, 'documents'>, uid: string): Rights {
  const { rights, given } = memoryOf(backend, uid)
  return new Set([...rights, ...given])
}

const remember = ({ documents }: Backend, uid: string, led: EverLed) => documents.set(`${EVER_LED}/${uid}`, led)

const leadsBeside = ({ store }: Backend, uid: string, known: Rights) =>
  rightsAbove(rightsAtWork(readerOf(store), uid), known)

const isColleague = ({ store }: Backend, uid: string | undefined) => !!uid && !rightsIn(store, uid).has(ALL)
/**
 * Who set somebody's password can act as he; administrators may do so anyway. As long as a colleague knows it he does not
 * lead yet: a new one may have got a wrong position by mistake.
 */
const awaitsOwnPassword = (backend: Backend, uid: string) =>
  isColleague(backend, backend.identity.getUser(uid)?.passwordBy)

/** Others have changed something since: it is no slip any more. */
function keepGiven(backend: Backend, uid: string) {
  if (memoryOf(backend, uid).given.length) remember(backend, uid, { rights: [...everLed(backend, uid)] })
}

export function rememberLeader(backend: Backend, uid: string) {
  if (awaitsOwnPassword(backend, uid)) return
  keepGiven(backend, uid)
  const led = everLed(backend, uid)
  const more = leadsBeside(backend, uid, led)
  if (more.length) remember(backend, uid, { rights: [...led, ...more] })
}

function rememberGiven(backend: Backend, uid: string) {
  const { rights, given: before } = memoryOf(backend, uid)
  const now = leadsBeside(backend, uid, new Set(rights))
  const given = awaitsOwnPassword(backend, uid) ? now.filter((right) => before.includes(right)) : now
  if (given.length || before.length) remember(backend, uid, { rights, given })
}

const ofEach = (work: (backend: Backend, uid: string) => void) =>
  gathered(async (backend, people) => {
    for (const [at, uid] of people.entries()) {
      work(backend, uid)
      if (at % 50 === 49) await breathe()
    }
  })
const rememberLeaders = ofEach(rememberLeader)
const rememberAllGiven = ofEach(rememberGiven)
const keepAllGiven = ofEach(keepGiven)

const everybody = ({ documents }: Backend) => documents.list(PERSONNEL).map(({ id }) => id)

/** Also those who led before anybody was remembered, and whom a new day has made a leader. */
daily('leaders', '00:15', async (backend) => {
  await keepAllGiven(backend, everybody(backend))
  await rememberLeaders(backend, everybody(backend))
})

/** Only administrators say which roles come with a position, and what they allow. */
for (const collection of ['positionRoles', 'roleDefinitions'])
  onWrite(collection, ({ backend }) => rememberAllGiven(backend, everybody(backend)))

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
    const byAdministrator = !!by && !isColleague(backend, by)
    for (const userId of to) {
      if (byAdministrator) rememberGiven(backend, userId) // before his password counts as a colleague's
      backend.identity.askForPassword(userId)
      const told = { ...notice, userId, type: 'info', createdAt: new Date(), read: false } satisfies UserNotification
      backend.documents.add(USER_NOTIFICATIONS, told)
    }
    // A level that a colleague mistypes makes leaders of all in that position: they are remembered if it stays until the night.
    const mayBeSlip = collection === POSITIONS && !!by
    const remembered = byAdministrator
      ? [rememberAllGiven(backend, people)]
      : [keepAllGiven(backend, people), !mayBeSlip && rememberLeaders(backend, people)]
    return Promise.all([...remembered, to.length && sendPush(backend, { to, ...notice })])
  })
