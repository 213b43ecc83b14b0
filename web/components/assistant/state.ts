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
import { deviceText, keepInTab, tabText, tabValue } from '#utils/device-store'
import { auth } from '#utils/server/backend'
import { BROKEN_ANSWER } from './calls'

/** One element of the conversation, oldest first. The tab keeps it under these names. */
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

export type View = 'chat' | 'faq' | 'log' | 'rights'

const fresh = () => ({
  isOpen: false,
  /** A question, a request for news or the clearing of the history runs. */
  isBusy: false,
  entries: [] as Entry[],
  questionsLeft: undefined as number | undefined,
  view: 'chat' as View,
  log: undefined as AssistantLog | undefined,
  isLogLoading: false,
  rights: undefined as RightsTable | undefined,
  isRightsLoading: false,
  access: undefined as AssistantAccess | undefined,
  /** The answer in progress. */
  answering: undefined as { step: string; text: string } | undefined,
  cancel: undefined as (() => void) | undefined,
  reportTemplates: [] as ReportTemplate[],
  /** What is typed for the next question, and the files that go with it. */
  input: '',
  pendingFiles: [] as SentFile[],
  /** Content (base64) of the files attached in this page's life, by name. */
  fileContents: {} as Record<string, string>,
  /** Pending news, and what the badges count. */
  news: undefined as NewItems['tin'] | undefined,
  unseenNews: 0,
  openWorkItems: 0,
  /** An invitation waits in the panel. */
  isInviting: false,
  /** The wake words are listened for at this moment. */
  isListening: false,
})
export const chat = fresh()

/** Everything as at the start: another person sits here now. */
export const resetState = () => void Object.assign(chat, fresh())

/** Of the panel, for the files below it. They do nothing until the panel's file is there. */
export const panel = {
  open: () => {},
  close: () => {},
  /** Sends a question: refused while the panel is busy. */
  ask: (_question: string, _spoken = false): Promise<void> => Promise.resolve(),
  /** Draws the panel, and the badges of the button. */
  draw: () => {},
  /** The same, with the newest entry in sight. */
  drawNewest: () => {},
  /** Draws the answer in progress, at most once per frame. */
  drawAnswering: () => {},
}

/**
 * One operation on the conversation at a time. What `run` gives is appended, a failure as an error in its own words or
 * these. It is dropped when another person sits here meanwhile.
 */
export async function converse(run: () => Promise<Entry | undefined>, failure: string) {
  if (chat.isBusy) return
  const { access } = chat
  chat.isBusy = true
  panel.drawNewest()
  const entry = await run().catch((error: unknown): Entry => ({
    vai: 'assistant',
    noi: (error as Error).message || failure,
    loi: true,
  }))
  if (chat.access !== access) return
  if (entry) chat.entries.push(entry)
  chat.isBusy = false
  keepConversation()
  panel.drawNewest()
}

// The conversation follows the person from page to page in this tab.

export const CONVERSATION_KEY = 'hoiai_hoithoai_v1'
/** What stands in the input box: a reload, or a closed panel, does not take it. */
export const INPUT_KEY = 'hoiai_go_v1'
const MAX_ENTRIES = 60

export const keepConversation = () => keepInTab(CONVERSATION_KEY, chat.entries.slice(-MAX_ENTRIES))

export function keepInput(text: string) {
  chat.input = text
  keepInTab(INPUT_KEY, text)
}

/** Another edition may have kept other things. */
function isEntry(one: unknown): one is Entry {
  const { noi, tep = [], lk = [] } = Object(one) as Partial<Entry>
  return typeof noi === 'string' && Array.isArray(tep) && Array.isArray(lk)
}

export function readConversation() {
  chat.input = tabText(INPUT_KEY) ?? ''
  const kept = tabValue(CONVERSATION_KEY)
  chat.entries = Array.isArray(kept) ? kept.filter(isEntry) : []
  // The page was left before the answer came.
  if (chat.entries.at(-1)?.vai === 'user') chat.entries.push({ vai: 'assistant', noi: BROKEN_ANSWER, loi: true })
}

export const accountId = () => (auth.currentUser?.isAnonymous === false ? auth.currentUser.uid : '')

/** The page's file name; the portal's when the path ends with a slash. */
export const PAGE_NAME = (location.pathname.split('/').pop() || 'index').toLowerCase()

/** Where the person has put the button: fractions of the window. */
export const BUTTON_PLACE_KEY = 'hoiai_vitri_v1'
export const buttonWasMoved = () => !!deviceText(BUTTON_PLACE_KEY)
