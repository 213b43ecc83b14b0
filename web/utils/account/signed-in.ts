// Pages stand behind the sign-in: the portal takes whoever is not signed in, and leads back to the page that was asked for.
import { onAuthStateChanged, type User } from 'firebase/auth'
import { auth } from '#utils/server/backend'
import { whenIdle } from '#utils/page/idle'
import { takePage } from '#utils/server/whose-page'

let leaving = false
/** Who signs out wants the portal itself. */
export const leaveForGood = () => (leaving = true)

/** The portal's address from here. `uid`: only this person is led back. */
export function signInAddress(uid = '', { pathname, search, hash } = location) {
  const next = pathname + search + hash
  return leaving ? '/' : `/?${new URLSearchParams(uid ? { next, uid } : { next })}`
}

/** Runs before a page whose person is no longer signed in goes to the portal. */
export const beforePortal: (() => Promise<unknown>)[] = []
/** Nobody waits longer for it, ms. */
const TIMEOUT_MS = 3000

/** A page's start: runs for whoever is signed in, everybody else goes to the portal. */
export function whenSignedIn(begin: (account: User) => unknown) {
  let uid = ''
  onAuthStateChanged(auth, (account) => {
    if (account) {
      // Somebody signed in anew in another tab. Where typed text is left the browser asks, and the page goes on with it.
      if (uid) return self.location.reload()
      uid = account.uid
      takePage(uid)
      void whenIdle(5000)
        .then(() => Promise.all([import('./leavers'), import('./partners')]))
        .then(([{ watchLeaving }, { keepPartnersOut }]) => {
          watchLeaving(account.uid)
          return keepPartnersOut(account)
        })
        .catch(console.warn) // the server refuses them anyway
      return void begin(account)
    }
    const { location } = top ?? self // a page may stand inside another
    const go = () => location.replace(signInAddress(uid, location))
    if (!uid || !beforePortal.length) return go()
    const late = new Promise((done) => setTimeout(done, TIMEOUT_MS))
    void Promise.race([Promise.allSettled(beforePortal.map((run) => run())), late]).then(go)
  })
}

/** For the portal: where this person came from. Nothing but the pages named leads on, whatever the address says. */
export function pageBehind(uid: string, pages: string[], { origin, search } = location) {
  const asked = new URLSearchParams(search)
  const next = asked.get('next')
  if (!next || (asked.get('uid') ?? uid) !== uid) return
  try {
    const page = new URL(next, origin)
    const name = page.pathname.slice(1).replace(/\.html$/, '')
    if (page.origin === origin && pages.includes(name) && name !== 'index')
      return page.pathname + page.search + page.hash
  } catch {
    // no address at all
  }
  return undefined
}
