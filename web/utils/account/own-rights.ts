// What the server says that the signed-in person may do: pages ask it through `Permissions` and `me`.
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { changed } from '#utils/news'
import type { AppRights } from '#records/personnel'
import { auth } from '#utils/server/backend'
import { postFunction } from '#utils/server/functions'
import { MY_RIGHTS } from './identity'
import { hasRight, placesOfRight as placesIn, type Right, type Rights } from './rights'

declare module '#utils/news' {
  interface News {
    /** The signed-in person may do other things than before. */
    rights: void
  }
}

/** `getUserRolesHttp` */
interface Answer {
  userId: string
  globalRole?: string
  appRolesCache?: Record<string, AppRights>
  userRoles?: unknown[]
  rights?: string[]
  /** He gets more with a password of his own. */
  awaitsPassword?: boolean
}

let rights: Rights = new Set()
let isAwaited = false

export const takeRights = (held: Iterable<string>) => void (rights = new Set(held))
/** May the person do this? "fuel.manage". An auditor is shown what others may do; the read-only guard stops him. */
export const mayDo = (right: Right) => hasRight(rights, right, true)
/** Of which departments, units or teams? Undefined: of all. */
export const placesOf = (right: Right) => placesIn(rights, right)
/** Some rights open once the person has a password that nobody else knows. */
export const needsOwnPassword = () => isAwaited

/** On the device, for a start without a network. */
interface KeptRights {
  uid: string
  rights: string[]
}

export async function askServer() {
  const answer = await postFunction<Answer>('getUserRolesHttp')
  const next = answer.rights ?? []
  const { awaitsPassword = false } = answer
  const isNew = next.length !== rights.size || next.some((right) => !rights.has(right)) || awaitsPassword !== isAwaited
  takeRights(next)
  isAwaited = awaitsPassword
  keepOnDevice(MY_RIGHTS, { uid: answer.userId, rights: next } satisfies KeptRights)
  if (isNew) changed('rights')
  return answer
}

/**
 * Then `mayDo` answers: `startPage` and the portal do it. Where the network is slow the rights of the last visit count,
 * until the server's come as news. Throws when there are neither.
 */
export async function loadRights(wait = 2500) {
  const last = deviceValue<KeptRights>(MY_RIGHTS)
  const kept = last?.uid === auth.currentUser?.uid ? last : undefined
  const answer = askServer()
  const late = new Promise<false>((done) => setTimeout(done, wait, false))
  const answered = await Promise.race([kept ? answer.catch(() => false) : answer, late])
  if (answered) return
  answer.catch(() => {})
  if (!kept) throw new Error('Máy chủ không trả lời. Kiểm tra mạng rồi thử lại.')
  takeRights(kept.rights)
}
