// A veil over the page during a step that nobody may disturb, with a line of text and how far it is.
import { html, nothing, render } from 'lit-html'
import { button } from '#components/button'
import { askBeforeLeaving } from '#utils/page/leaving'
import { placeBeside } from './mount'

export interface Progress {
  /** `progress.say('Đang tải tờ 3…', 3, 12)`; without figures the bar is left out. */
  say: (text: string, done?: number, total?: number) => void
  /** Somebody pressed "Dừng"; only where `stoppable` was asked for. */
  readonly stopped: boolean
}

let running = 0
/** A step that is left in the middle does half its work: an import, the plans of a year. */
askBeforeLeaving(() => running > 0)

/** Runs a long step under the veil, which leaves with it, also when it fails. */
export async function withProgress<T>(
  text: string,
  run: (progress: Progress) => T | Promise<T>,
  { stoppable = false } = {},
): Promise<T> {
  const holder = document.createElement('div')
  const state = { text, done: 0, total: 0, stopped: false }
  const draw = () => render(veil(state, stoppable && stop), holder)
  const stop = () => {
    state.stopped = true
    draw()
  }
  draw()
  placeBeside('dialogs').append(holder)
  const page = document.getElementById('page')
  const reachable = page && !page.inert // else another step has it
  if (reachable) page.inert = true
  running++
  try {
    return await run({
      say(line, done = 0, total = 0) {
        Object.assign(state, { text: line, done, total })
        draw()
      },
      get stopped() {
        return state.stopped
      },
    })
  } finally {
    running--
    holder.remove()
    if (reachable) page.inert = false
  }
}

interface State {
  text: string
  done: number
  total: number
  stopped: boolean
}

const veil = ({ text, done, total, stopped }: State, stop: false | (() => void)) => {
  const percent = total ? Math.round((100 * done) / total) : 0
  return html`<div class="modal-backdrop show k-veil"></div>
    <div class="modal d-block k-veil" role="dialog" aria-modal="true" aria-label=${text}>
      <div class="modal-dialog modal-dialog-centered modal-sm">
        <div class="modal-content">
          <div class="modal-body d-grid gap-3 text-center p-4">
            <span class="spinner-border text-success mx-auto" aria-hidden="true"></span>
            <span class="k-lines" role="status">${text}</span>
            ${
              total
                ? html`<div class="progress" role="progressbar" aria-valuenow=${percent} aria-label="Tiến độ">
                      <div class="progress-bar" style="width:${percent}%"></div>
                    </div>
                    <span class="text-secondary">${done} / ${total}</span>`
                : nothing
            }
            ${stop ? button(stopped ? 'Đang dừng…' : 'Dừng', stop, { disabled: stopped }) : nothing}
          </div>
        </div>
      </div>
    </div>`
}
