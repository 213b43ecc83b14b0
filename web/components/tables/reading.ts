// What a screen reads from the server and shows: `const trends = reading('Lỗi tải xu hướng', read)`, `trends.view(draw)`.
import { html, nothing } from 'lit-html'
import { reasonOf } from '#utils/reason'
import { failure, redraw, skeleton } from '#components/screens'
import { showToast } from '#components/toast'

export interface ReadingState<Found> {
  /** What was found last; a failed read leaves it. */
  data: Found | undefined
  problem: string
  /** The answer of an earlier call that comes late is dropped. */
  load: () => Promise<void>
  /** The found, under what went wrong since; grey lines while nothing has come. */
  view: (draw: (found: Found) => unknown) => unknown
}

/** `alarm`: a failure is said in a toast too. */
export function reading<Found>(failed: string, read: () => Promise<Found>, alarm = false): ReadingState<Found> {
  let latest = 0
  const state: ReadingState<Found> = {
    data: undefined,
    problem: '',
    async load() {
      const mine = ++latest
      if (state.problem) {
        state.problem = ''
        redraw()
      }
      try {
        const found = await read()
        if (mine !== latest) return
        Object.assign(state, { data: found, problem: '' })
      } catch (error) {
        if (mine !== latest) return
        console.error(failed, error)
        state.problem = reasonOf(error)
        if (alarm) showToast(failed, 'error')
      }
      redraw()
    },
    view(draw) {
      const trouble = state.problem ? failure(failed, state.problem, () => void state.load()) : nothing
      if (state.data === undefined) return state.problem ? trouble : skeleton()
      return html`${trouble} ${draw(state.data)}`
    },
  }
  return state
}
