// The tabs of a page: each is one entry of its `tabs.ts`, and a file beside its subject, which loads at its first opening.
import { goesFirst, whenOthersRest } from '#utils/page/idle'
import { isUnsaved } from '#utils/page/leaving'
import { answerSource, whenNetworkReturns } from '#utils/network'
import { bringFieldFiles } from '#utils/modules'
import { redrawn, showLater } from './drawing'
import { failure, redraw, skeleton, type View } from '#components/screens'
import { forgetMessages } from '#components/toast'
import { nothing } from 'lit-html'

export interface Tab {
  key: string
  /** With its picture: '📥 Nhận mẫu'. */
  label: string
  /** Who sees it; without it, everybody. Others don't find it, nor open it by a link. */
  for?: () => boolean
  /** What shows it: `() => import('#sanluong/lots/lot-tab')`. */
  file: () => Promise<TabFile>
  /** Behind the label: what waits there. */
  badge?: () => unknown
  /** What the address calls it; else its key. */
  link?: string
  /** A map or a sheet, which takes the height that is left and scrolls by itself. */
  fill?: boolean
}
/** Those that this person sees. */
export const offered = <One extends Pick<Tab, 'for'>>(tabs: readonly One[]) => tabs.filter((tab) => tab.for?.() ?? true)

/** The file of a tab. `open` runs at every opening: it reads what the tab shows. */
export interface TabFile {
  view: View
  open?: (...args: never[]) => unknown
  /** Reads it anew once the network is back, where `open` would turn to another day than the one that people work on. */
  reread?: () => unknown
  /** Reads what its forms need in the field, where the device has nothing of today: a page calls it when all else is done. */
  prepare?: () => unknown
}
interface Opened {
  file?: TabFile
  state: 'quiet' | 'loading' | 'missing' | 'failed' | 'ready'
  again?: () => void
}
const opened = new Map<string, Opened>()

/** Phone pages hold a camera or a way, and have readings of their own. */
const isAtWork = () =>
  !!document.querySelector('body.k-field, #dialogs .modal, main :is(input, select, textarea):focus') || isUnsaved()
// What the device had answered is read anew when the network is back, mostly as if the person came back to the tab.
whenNetworkReturns(() => {
  if (!answerSource.fromDevice || isAtWork()) return
  answerSource.fromDevice = false
  for (const [box, { again, file, state }] of opened)
    if (!document.getElementById(box)?.closest('[hidden]'))
      if (file?.reread && state !== 'failed') goesFirst(Promise.resolve(file.reread()).catch(again))
      else again?.()
})

/** Opens a tab in the element `box`: loads its file the first time, and offers a retry when that fails. */
export function openTab(load: Tab['file'], box: string, ...args: unknown[]): Promise<void> {
  const opening = bringTab(load, box, ...args)
  goesFirst(opening)
  return opening
}

async function bringTab(load: Tab['file'], box: string, ...args: unknown[]): Promise<void> {
  forgetMessages()
  const tab = opened.get(box) ?? { state: 'quiet' }
  const again = () => void openTab(load, box, ...args)
  opened.set(box, Object.assign(tab, { again }))
  const view = () => [trouble(tab, again), tab.file?.view()]
  showLater(box, view)
  redraw()
  if (!tab.file) {
    tab.state = 'quiet'
    const slow = setTimeout(() => turn(tab, 'loading'), 300)
    try {
      tab.file = await load().catch(() => pause(800).then(load))
    } catch (error) {
      console.error(`[${box}]`, error)
      return turn(tab, 'missing')
    } finally {
      clearTimeout(slow)
    }
  }
  if (tab.state !== 'ready') turn(tab, 'ready')
  if (document.getElementById(box)?.closest('[hidden]')) return // meanwhile another tab was opened
  void whenOthersRest().then(bringFieldFiles)
  const open = tab.file!.open as ((...args: unknown[]) => unknown) | undefined
  if (!open) return redrawn()
  try {
    await open(...args)
  } catch (error) {
    console.error(`[${box}]`, error)
    return turn(tab, 'failed')
  }
  await redrawn()
}

const pause = (ms: number) => new Promise((done) => setTimeout(done, ms))

function turn(tab: Opened, state: Opened['state']) {
  tab.state = state
  redraw()
}

function trouble({ state }: Opened, again: () => void) {
  if (state === 'loading') return skeleton()
  if (state === 'missing')
    return failure('Không mở được phần này.', 'Kiểm tra mạng rồi thử lại; nếu vẫn lỗi, hãy tải lại trang.', again)
  if (state === 'failed') return failure('Không tải được số liệu.', 'Kiểm tra mạng rồi thử lại.', again)
  return nothing
}
