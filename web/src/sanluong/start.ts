// From the sign-in to the choice of the mode, and into a mode.
import { linkedTab } from '#components/page/place'
import { redraw } from '#components/screens'
import { loadDoiManagers, loadToManagers } from '#sanluong/catalogs'
import { maySupervise } from '#sanluong/core/rights'
import { frame, type PageMode, switchTab } from '#sanluong/frame'
import { COL, type ViewGrant } from '#records/garden'
import type { CurrentUser } from '#utils/current-user'
import { isDay } from '#utils/dates'
import { db, doc } from '#utils/db'
import { goesFirst, whileIdle } from '#utils/page/idle'
import { me } from '#utils/me'
import { modules, publish } from '#utils/modules'
import { getDataSoon } from '#utils/lists/read-soon'
import { startPage } from '#profile/start'
import { bootData, readAhead } from './boot'
import { fetchTab, linked, openByLink, switchHrTab } from './frame'

const mark = (label: string) => modules.PT?.mark(label)

let supervision: Promise<ViewGrant | undefined>
let managers: Promise<unknown>
/** Everything that decides what the person sees, read at once; the catalogs come behind it. */
function meanwhile() {
  mark('đã đăng nhập')
  supervision = getDataSoon<ViewGrant>(doc(db, COL.rights, 'quyen_giamsat')).catch((error: Error) => {
    console.warn('[quyền giám sát]', error.message)
    return undefined
  })
  const ignored = () => {}
  managers = Promise.all([loadDoiManagers().catch(ignored), loadToManagers().catch(ignored)])
  const tab = linkedTab()
  // The choice of the mode needs no lists.
  if (!tab) return void whileIdle(2000, () => readAhead(tab))
  // Asked for behind them, and the tab's files behind its lists.
  void readAhead(tab)
  setTimeout(() => void fetchTab(tab))
}

async function open(user: CurrentUser) {
  await managers
  publish({
    CAN_EDIT: me.may('garden.edit'),
    CAN_VIEW_ALL: me.sees('garden.see'),
    CAN_QUYHOACH: me.sees('planning.see'),
  })
  frame.mayGiamSat = maySupervise(user, user.uid, await supervision)
  frame.known = true
  redraw()
  modules.PT?.done('SẴN SÀNG — hiện màn chọn chế độ')
  // On a weak network the tab in front has it for itself.
  const booting = followLink().then(() => whileIdle(1000, bootData)) // it is drawn first
  goesFirst(booting)
  void booting.then(() => import('./push')).then(({ setupMessaging }) => setupMessaging(), console.warn)
}

/** Enters a mode on this tab, if the person has it. A tab waits by itself for what it rests on. */
export async function chooseMode(mode: PageMode, tab?: string) {
  frame.mode = mode
  const [turnTo, usual] = mode === 'nhansu' ? [switchHrTab, 'workers'] : [switchTab, frame.tab]
  if (!(tab && (await turnTo(tab)))) await turnTo(usual)
}

/** `?tab=baocao&tu=2026-11-01&den=2026-11-15`: QR codes and messages lead into a tab. */
export async function followLink() {
  const query = new URLSearchParams(location.search)
  const tab = linkedTab()
  linked.pending = /^(hr-)?[a-z]+$/.test(tab)
  if (!linked.pending) return redraw()
  const [tu, den] = [query.get('tu'), query.get('den')]
  if (tab === 'baocao' && isDay(tu) && isDay(den)) publish({ _bcLienKet: { tu, den } })
  try {
    await openByLink(tab)
  } catch (error) {
    console.error('[lien ket tab]', error)
  } finally {
    linked.pending = false
    redraw()
  }
}

export const startSession = () => startPage({ meanwhile, open, field: true })

publish({ chooseMode })
