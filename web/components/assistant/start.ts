// Start of the assistant on a page: asks the server whether this person may use it, and forgets him when another signs in.
import { onAuthStateChanged } from 'firebase/auth'
import type { AssistantAccess, FileResult, ReportTemplate } from '#utils/assistant/protocol'
import { auth } from '#utils/server/backend'
import { keepInTab, tabText, tabValue } from '#utils/device-store'
import { escapeHtml } from '#utils/html'
import { modules, publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { callFn, type CallError } from './calls'
import { accountId, PAGE_NAME, CONVERSATION_KEY, INPUT_KEY, panel, resetState, chat } from './state'

const OWNER_KEY = 'hoiai_chu_v1'
const ACCESS_KEY = 'hoiai_kiem_v2'
const MAX_AGE_MS = 30 * 60_000

interface Check {
  uid: string
  t: number
  /** Null for a refusal. */
  q: AssistantAccess | null
}

async function askAccess(uid: string): Promise<AssistantAccess | null> {
  const remember = (q: AssistantAccess | null) => keepInTab(ACCESS_KEY, { uid, t: Date.now(), q } satisfies Check)
  const known = tabValue<Check>(ACCESS_KEY)
  if (known?.uid === uid && Date.now() - known.t < MAX_AGE_MS) return known.q
  try {
    const access = await callFn<AssistantAccess>('hoiAI', { kiem: true, app: PAGE_NAME })
    if (accountId() === uid) remember(access)
    return access
  } catch (error) {
    const { code, message } = error as CallError
    console.warn('[Trợ lý AI] kiểm quyền:', code, message)
    if (code === 'PERMISSION_DENIED' && accountId() === uid) remember(null)
    return null
  }
}

let handled = ''
let generation = 0
let shown: typeof import('./panel') | undefined

function forgetPerson() {
  generation++
  shown?.removeButton()
  resetState()
  for (const key of [CONVERSATION_KEY, INPUT_KEY, OWNER_KEY, ACCESS_KEY]) keepInTab(key, undefined)
  document.dispatchEvent(new Event('hoiai:doinguoi'))
}

/** Runs when the page knows who is here, and whenever that changes. */
export async function followUser() {
  const uid = accountId()
  if (uid === handled) return
  if (handled) forgetPerson()
  handled = uid
  if (!uid) return
  if (tabText(OWNER_KEY) !== uid) {
    for (const key of [CONVERSATION_KEY, INPUT_KEY]) keepInTab(key, undefined)
    keepInTab(OWNER_KEY, uid)
  }
  const mine = ++generation
  const rights = await askAccess(uid)
  if (mine !== generation || !rights?.duoc) return
  const file = await import('./panel').catch(() => undefined)
  if (mine !== generation) return
  if (!file) return void (handled = '') // without a network: the next look tries again
  shown = file
  chat.access = rights
  file.ganNut()
  document.dispatchEvent(new Event('hoiai:sansang'))
}

/** Who has chosen a password of his own may do what was closed to him until then. */
export function checkAccessAgain() {
  keepInTab(ACCESS_KEY, undefined)
  if (!handled || chat.access) return
  handled = ''
  void followUser()
}

async function lamMoiMau(done?: () => void) {
  const { access } = chat
  const { ds } = await callFn<{ ds: ReportTemplate[] }>('hoiAI', { mauBaoCao: { lenh: 'ds' } })
  if (chat.access !== access) return
  chat.reportTemplates = ds
  done?.()
}

export const HoiAI = {
  /** Opens the panel and asks. */
  hoiNgay(question: string) {
    if (!chat.access) return
    panel.open()
    void panel.ask(question)
  },
  /** For the companions. */
  _noi: {
    callFn,
    toast: (message: string) => notify(message),
    esc: escapeHtml,
    taiTep: (result: FileResult) => import('./actions').then(({ taiTep }) => taiTep(result)),
    dsMau: () => chat.reportTemplates,
    lamMoiMau,
    /** For the portal: reads the work items, which `hoiai:viec` then tells; and opens their dialog. */
    demViec: () => import('./news').then(({ demViec }) => demViec()),
    moViec: () => import('./news').then(({ moViec }) => moViec('viec')),
  },
}
declare module '#utils/modules' {
  interface Modules {
    HoiAI: typeof HoiAI
  }
}

/** Gives the way to end it. A second call on a page changes nothing. */
export function startAssistant() {
  if (modules.HoiAI) return () => {}
  publish({ HoiAI })
  return onAuthStateChanged(auth, () => void followUser())
}
