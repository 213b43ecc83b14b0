// What all files of the assistant share: the panel's state, the conversation of this tab, and the panel's operations.
import type {
  AssistantAccess,
  AppLink,
  AssistantLog,
  NewItems,
  ReportTemplate,
  RightsTable,
  SentFile,
} from '#utils/assistant/protocol'
import { deviceText } from '#utils/device-store'
import { auth } from '#utils/server/backend'
import { BROKEN_ANSWER } from './calls'

/** One element of the conversation, oldest first. */
export interface Entry {
  vai: 'user' | 'assistant'
  /** The question, or the answer with its blocks. */
  noi: string
  /** Names of the files that went with the question. */
  tep?: string[]
  /** The answer in the server's log: only such are rated. */
  id?: string
  lk?: AppLink[]
  danhGia?: 'tot' | 'chua_dung' | ''
  /** An error. */
  loi?: boolean
  /** A notice that is no answer: it is not read aloud. */
  chao?: boolean
}

export type View = 'chat' | 'faq' | 'nhatky' | 'quyen'

const fresh = () => ({
  mo: false,
  /** A question, a request for news or the clearing of the history runs. */
  dang: false,
  ds: [] as Entry[],
  conLai: undefined as number | undefined,
  xem: 'chat' as View,
  nk: undefined as AssistantLog | undefined,
  nkDang: false,
  qv: undefined as RightsTable | undefined,
  qvDang: false,
  quyen: undefined as AssistantAccess | undefined,
  /** The answer in progress. */
  tam: undefined as { buoc: string; chu: string } | undefined,
  huy: undefined as (() => void) | undefined,
  dsMau: [] as ReportTemplate[],
  /** What is typed for the next question, and the files that go with it. */
  go: '',
  tepCho: [] as SentFile[],
  /** Content (base64) of the files attached in this page's life, by name. */
  tepMau: {} as Record<string, string>,
  /** Pending news, and what the badges count. */
  tinMoi: undefined as NewItems['tin'] | undefined,
  tinChuaXem: 0,
  viecMo: 0,
  /** An invitation waits in the panel. */
  moi: false,
  /** The wake words are listened for at this moment. */
  nghe: false,
})
export const chat = fresh()

/** Everything as at the start: another person sits here now. */
export const resetState = () => void Object.assign(chat, fresh())

/** Of the panel, for the files below it. They do nothing until the panel's file is there. */
export const panel = {
  moKhung: () => {},
  dongKhung: () => {},
  /** Sends a question: refused while the panel is busy. */
  gui: (_question: string, _spoken = false): Promise<void> => Promise.resolve(),
  /** Draws the panel, and the badges of the button. */
  ve: () => {},
  /** The same, with the newest entry in sight. */
  veDs: () => {},
  /** Draws the answer in progress, at most once per frame. */
  veTam: () => {},
}

/**
 * One operation on the conversation at a time. What `run` gives is appended, a failure as an error in its own words or
 * these. It is dropped when another person sits here meanwhile.
 */
export async function converse(run: () => Promise<Entry | undefined>, failure: string) {
  if (chat.dang) return
  const { quyen } = chat
  chat.dang = true
  panel.veDs()
  const entry = await run().catch((error: unknown): Entry => ({
    vai: 'assistant',
    noi: (error as Error).message || failure,
    loi: true,
  }))
  if (chat.quyen !== quyen) return
  if (entry) chat.ds.push(entry)
  chat.dang = false
  keepConversation()
  panel.veDs()
}

// The conversation follows the person from page to page in this tab.

export const KHOA = 'hoiai_hoithoai_v1'
/** What stands in the input box: a reload, or a closed panel, does not take it. */
export const INPUT_KEY = 'hoiai_go_v1'
const KEPT = 60

export function keepConversation() {
  try {
    sessionStorage.setItem(KHOA, JSON.stringify(chat.ds.slice(-KEPT)))
  } catch {
    // then it lives as long as the page
  }
}

export function keepInput(text: string) {
  chat.go = text
  try {
    sessionStorage.setItem(INPUT_KEY, text)
  } catch {
    // as above
  }
}

/** Another edition may have kept other things. */
function isEntry(one: unknown): one is Entry {
  const { noi, tep = [], lk = [] } = Object(one) as Partial<Entry>
  return typeof noi === 'string' && Array.isArray(tep) && Array.isArray(lk)
}

export function docLuu() {
  try {
    chat.go = sessionStorage.getItem(INPUT_KEY) ?? ''
    const kept: unknown = JSON.parse(sessionStorage.getItem(KHOA) ?? '[]')
    chat.ds = Array.isArray(kept) ? kept.filter(isEntry) : []
  } catch {
    chat.ds = []
  }
  // The page was left before the answer came.
  if (chat.ds.at(-1)?.vai === 'user') chat.ds.push({ vai: 'assistant', noi: BROKEN_ANSWER, loi: true })
}

export const accountId = () => (auth.currentUser?.isAnonymous === false ? auth.currentUser.uid : '')

/** The page's file name; the portal's when the path ends with a slash. */
export const APP = (location.pathname.split('/').pop() || 'index').toLowerCase()

/** Where the person has put the button: fractions of the window. */
export const KHOA_VT = 'hoiai_vitri_v1'
export const buttonWasMoved = () => !!deviceText(KHOA_VT)
