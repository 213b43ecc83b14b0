// What both simulators share: they show this moment, or play a past day at a chosen speed.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { show, type View } from '#components/screens'
import { rightNow } from '#utils/server/server-clock'

export interface Replay {
  mode: 'live' | 'replay'
  playing: boolean
  /** Minutes that pass in a second. */
  speed: number
}

const SPEEDS = [2, 5, 10, 20, 30, 60, 120]
export const newReplay = (): Replay => ({ mode: 'live', playing: false, speed: 10 })

/** The card of a simulator: drawn when it says so, and once a second while it runs and can be seen. */
export function simulatorCard(view: View, second: () => boolean) {
  let box = ''
  let timer: ReturnType<typeof setInterval> | undefined
  const draw = () => show(box, view)
  return {
    draw,
    place(id = box) {
      box = id
      draw()
      clearInterval(timer)
      timer = setInterval(() => {
        const card = document.getElementById(box)
        if (!card) return clearInterval(timer)
        if (!card.closest('[hidden]') && second()) draw()
      }, 1000)
    },
  }
}

/** Says once a minute that it is another one. */
export function minuteTurned() {
  let last = 0
  return () => {
    const minute = Math.floor(rightNow() / 60_000)
    const turned = minute !== last
    last = minute
    return turned
  }
}

export const modeButtons = (mode: Replay['mode'], choose: (mode: Replay['mode']) => void) => {
  const button = (one: Replay['mode'], label: string) =>
    html`<button
      type="button"
      class=${one === mode ? 'btn btn-sm btn-outline-secondary active' : 'btn btn-sm btn-outline-secondary'}
      aria-pressed=${one === mode}
      @click=${() => choose(one)}
    >
      ${label}
    </button>`
  return html`<div class="btn-group" role="group" aria-label="Cách xem">
    ${button('live', '● Thời gian thực')} ${button('replay', '🕓 Xem lại')}
  </div>`
}

export interface ReplayBar {
  /** Element ids: `…Date`, `…Slider`, `…Speed`. */
  id: string
  state: Replay
  dayLabel: string
  day: string
  chooseDay: (day: string) => void
  togglePlay: () => void
  /** Minutes since the beginning of what is played, and how many there are. */
  minute: number
  last: number
  slide: (minute: number) => void
  /** The moment, as the clock shows it. */
  time: string
  setSpeed: (speed: number) => void
}

export const replayBar = (bar: ReplayBar) =>
  html`<div class="k-bar align-items-center">
    ${dateField({ id: `${bar.id}Date`, label: bar.dayLabel, value: bar.day, change: bar.chooseDay })}
    <button
      type="button"
      class="btn btn-outline-secondary"
      aria-label=${bar.state.playing ? 'Tạm dừng' : 'Chạy'}
      title=${bar.state.playing ? 'Tạm dừng' : 'Chạy'}
      @click=${bar.togglePlay}
    >
      ${bar.state.playing ? '⏸' : '▶'}
    </button>
    <input
      type="range"
      class="form-range"
      style="flex:1 1 12rem"
      id="${bar.id}Slider"
      aria-label="Thời điểm"
      aria-valuetext=${bar.time}
      min="0"
      max=${bar.last}
      .value=${live(String(Math.round(bar.minute)))}
      @input=${({ target }: Event) => bar.slide(Number((target as HTMLInputElement).value))}
    />
    <b>${bar.time || nothing}</b>
    <select
      class="form-select w-auto"
      id="${bar.id}Speed"
      aria-label="Tốc độ: số phút trong một giây"
      title="Số phút trong một giây"
      @change=${({ target }: Event) => bar.setSpeed(Number((target as HTMLSelectElement).value))}
    >
      ${choices(
        SPEEDS.map((speed) => ({ value: String(speed), label: `${speed}×` })),
        String(bar.state.speed),
      )}
    </select>
  </div>`
