// What a screen reads from the server and shows. Of several questions the newest one counts: an earlier answer that comes late
// is dropped.
import { html, nothing } from 'lit-html'
import { reasonOf } from '#utils/reason'
import { failure, redraw, skeleton } from '#components/screens'
import { showToast } from '#components/toast'

/**
 * For a screen that keeps more than what it has read: `const read = readerOf(state)`, then `read(async () => ({ rows }))`. The
 * answer goes into the state; a failure leaves what was there, and says why in `problem`. False: something else was asked for
 * meanwhile.
 */
export function readerOf<State extends { loading: boolean; problem: string }>(state: State) {
  let newest = 0
  return async (read: () => Promise<Partial<State> | void>) => {
    const mine = ++newest
    Object.assign(state, { loading: true, problem: '' })
    redraw()
    const found = await read().catch((error: unknown) => {
      console.error(error)
      return { problem: reasonOf(error) }
    })
    if (mine !== newest) return false
    Object.assign(state, found, { loading: false })
    redraw()
    return true
  }
}

export interface ReadingState<Found> {
  /** What was found last; a failed read leaves it. */
  data: Found | undefined
  loading: boolean
  problem: string
  load: () => Promise<void>
  /** The found, under what went wrong since; grey lines while nothing has come. */
  view: (draw: (found: Found) => unknown) => unknown
}

/** For all others: `const trends = reading('Lỗi tải xu hướng', read)`, `trends.view(draw)`. `alarm`: a failure is said in a toast too. */
export function reading<Found>(failed: string, read: () => Promise<Found>, alarm = false): ReadingState<Found> {
  const state: ReadingState<Found> = {
    data: undefined,
    loading: false,
    problem: '',
    async load() {
      const isNewest = await ask(async () => ({ data: await read() }))
      if (isNewest && state.problem && alarm) showToast(failed, 'error')
    },
    view(draw) {
      const trouble = state.problem ? failure(failed, state.problem, () => void state.load()) : nothing
      if (state.data === undefined) return state.problem ? trouble : skeleton()
      return html`${trouble} ${draw(state.data)}`
    },
  }
  const ask = readerOf(state)
  return state
}
