// From the sign-in to the choice of the mode, and into a mode.
import type { User } from 'firebase/auth'
import { redraw } from '#components/screens'
import { loadDoiManagers, loadToManagers } from '#sanluong/catalogs'
import { maySeePlanning, maySupervise } from '#sanluong/core/rights'
import { frame, type Mode, switchTab } from '#sanluong/frame'
import { computeCanEdit, computeCanViewAll } from '#sanluong/rights'
import { COL, type ViewGrant } from '#records/garden'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { setCurrentUser } from '#utils/current-user'
import { isDay } from '#utils/dates'
import { db, doc } from '#utils/db'
import { modules, publish } from '#utils/modules'
import { startOutbox } from '#utils/outbox'
import { getDocSoon } from '#utils/read-soon'
import { whenSignedIn } from '#utils/signed-in'
import { mountProfile } from '#profile/account'
import { bootData, startCatalogs, startModules } from './boot'
import { fetchTab, switchHrTab } from './frame'

const mark = (label: string) => modules.PT?.mark(label)

async function readGrant(name: 'quyen_quyhoach' | 'quyen_giamsat', log: string): Promise<ViewGrant | undefined> {
  try {
    return (await getDocSoon(doc(db, COL.rights, name))).data()
  } catch (error) {
    console.warn(log, (error as Error).message)
    return undefined
  }
}

let booting: Promise<void> | undefined

/** Everything that decides what the person sees, read at once; the catalogs come behind it. */
export async function signedIn(account: User) {
  const { uid, email } = account
  mark('đã đăng nhập')
  const planning = readGrant('quyen_quyhoach', '[quyền quy hoạch]')
  const supervision = readGrant('quyen_giamsat', '[quyền giám sát]')
  const ignored = () => {}
  const rights = Promise.all([
    getDocSoon(doc(db, PERSONNEL, uid)).then(
      (snapshot) => snapshot.data() as Personnel | undefined,
      () => undefined,
    ),
    loadDoiManagers().catch(ignored),
    loadToManagers().catch(ignored),
  ])
  // Asked for behind them.
  void startCatalogs()
  void startModules()
  const [record] = await rights
  const user = setCurrentUser(uid, record ?? { name: email ?? '' })
  publish({ CAN_EDIT: computeCanEdit(), CAN_VIEW_ALL: computeCanViewAll() })
  const [mayPlan, maySee] = await Promise.all([planning, supervision])
  publish({ CAN_QUYHOACH: maySeePlanning(user, uid, mayPlan) })
  frame.mayGiamSat = maySupervise(user, uid, maySee)
  frame.known = true
  redraw()
  modules.PT?.done('SẴN SÀNG — hiện màn chọn chế độ')
  booting = bootData()
  void import('./push').then(({ setupMessaging }) => setupMessaging()).catch(console.warn)
  mountProfile()
  startOutbox()
  void followLink()
}

/** Enters a mode, as soon as the catalogs have come; the garden on this tab, if the person has it. */
export async function chooseMode(mode: Mode, tab = frame.tab) {
  if (!frame.dataReady && booting) {
    if (frame.waiting) return
    frame.waiting = true
    redraw()
    await booting
    frame.waiting = false
  }
  frame.mode = mode
  if (mode === 'nhansu') await switchHrTab('workers')
  else if (!(await switchTab(tab))) await switchTab(frame.tab)
}

/** `?tab=baocao&tu=2026-11-01&den=2026-11-15`: QR codes and messages lead into a tab. */
export async function followLink() {
  const query = new URLSearchParams(location.search)
  const tab = query.get('tab') ?? ''
  if (!/^[a-z]+$/.test(tab)) return
  const [tu, den] = [query.get('tu'), query.get('den')]
  if (tab === 'baocao' && isDay(tu) && isDay(den)) publish({ _bcLienKet: { tu, den } })
  history.replaceState(history.state, '', location.pathname)
  try {
    void fetchTab(tab)
    await chooseMode('sanluong', tab)
  } catch (error) {
    console.error('[lien ket tab]', error)
  }
}

export const startSession = () => whenSignedIn(signedIn)

publish({ chooseMode })
