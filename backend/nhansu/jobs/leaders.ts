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
  /**
   * Not yet for good, each with whether an administrator gave it. What he takes back himself was a slip, and so was what a
   * colleague gave and anybody takes back.
   */
  recent?: Record<string, boolean>
}
const memoryOf = ({ documents }: Pick<Backend, 'documents'>, uid: string): Required<EverLed> => ({
  recent: {},
  rights: [],
  ...documents.get<EverLed>(`${EVER_LED}/${uid}`),
})
/** What has ever set somebody above his colleagues. */
export function everLed(backend: Pick<Backend, 'documents'>, uid: string): Rights {
  const { rights, recent } = memoryOf(backend, uid)
  return new Set([...rights, ...Object.keys(recent).filter((right) => recent[right])])
}

const remember = ({ documents }: Backend, uid: string, led: EverLed) => documents.set(`${EVER_LED}/${uid}`, led)

const leadsBeside = ({ store }: Backend, uid: string, known: readonly string[]) =>
  rightsAbove(rightsAtWork(readerOf(store), uid), new Set(known))

const isColleague = ({ store }: Backend, uid: string | undefined) => !!uid && !rightsIn(store, uid).has(ALL)
/**
 * Who set somebody's password can act as he; administrators may do so anyway. As long as a colleague knows it he does not
 * lead yet: a new one may have got a wrong position by mistake.
 */
const awaitsOwnPassword = (backend: Backend, uid: string) =>
  isColleague(backend, backend.identity.getUser(uid)?.passwordBy)

export function rememberLeader(backend: Backend, uid: string) {
  if (awaitsOwnPassword(backend, uid)) return
  const led = [...everLed(backend, uid)]
  const rights = [...led, ...leadsBeside(backend, uid, led)]
  if (rights.length > memoryOf(backend, uid).rights.length) remember(backend, uid, { rights })
}

/** `appoints`: what he has now is from an administrator, also where a colleague had given him the same before. */
function noteChange(backend: Backend, uid: string, byAdministrator: boolean, appoints = false) {
  const { rights, recent } = memoryOf(backend, uid)
  const now = leadsBeside(backend, uid, rights)
  const ended = Object.keys(recent).filter((right) => !now.includes(right))
  if (!now.length && !ended.length) return
  const taken = byAdministrator ? [] : ended.filter((right) => recent[right])
  const left = Object.fromEntries(now.map((right) => [right, appoints || (recent[right] ?? byAdministrator)]))
  remember(backend, uid, { rights: [...rights, ...taken], recent: left })
}

const ofEach = (work: (backend: Backend, uid: string) => void) =>
  gathered(async (backend, people) => {
    for (const [at, uid] of people.entries()) {
      work(backend, uid)
      if (at % 50 === 49) await breathe()
    }
  })
const rememberLeaders = ofEach(rememberLeader)
const noteAdministrators = ofEach((backend, uid) => noteChange(backend, uid, true))
const noteAppointments = ofEach((backend, uid) => noteChange(backend, uid, true, true))
const noteColleagues = ofEach((backend, uid) => noteChange(backend, uid, false))

const everybody = ({ documents }: Backend) => documents.list(PERSONNEL).map(({ id }) => id)

/** Also those who led before anybody was remembered, and whom a new day has made a leader. */
daily('leaders', '00:15', (backend) => rememberLeaders(backend, everybody(backend)))

/** Only administrators say which roles come with a position, and what they allow. */
for (const collection of ['positionRoles', 'roleDefinitions'])
  onWrite(collection, ({ backend }) => noteAppointments(backend, everybody(backend)))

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
    // The server's functions don't say for whom they write: a new colleague's place is from whoever made his account.
    const isByColleague = (uid: string) => (by ? isColleague(backend, by) : awaitsOwnPassword(backend, uid))
    const byColleague = people.filter(isByColleague)
    const byAdministrator = people.filter((uid) => !isByColleague(uid))
    const appoints = by && (collection === PERSONNEL || collection === POSITIONS)
    const to = people.filter((uid) => beginsToLead(backend, uid))
    for (const userId of to) {
      backend.identity.askForPassword(userId)
      const told = { ...notice, userId, type: 'info', createdAt: new Date(), read: false } satisfies UserNotification
      backend.documents.add(USER_NOTIFICATIONS, told)
    }
    return Promise.all([
      noteColleagues(backend, byColleague),
      (appoints ? noteAppointments : noteAdministrators)(backend, byAdministrator),
      to.length && sendPush(backend, { to, ...notice }),
    ])
  })
