// The card that says who was recognised, and how many were today on this device.
import { html, nothing } from 'lit-html'
import { redraw, show } from '#components/screens'
import type { CheckinMethod } from '#records/checkins'
import { today } from '#utils/dates'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'

const KEPT = 'dd_diem_danh_hom_nay'
let count = deviceValue<{ day: string; people: number }>(KEPT)
/** Also after an empty battery; a page that stays open over midnight begins anew. */
export const recognisedToday = () => (count?.day === today() ? count.people : 0)
export function incrementTodayRecognitionsCount() {
  count = { day: today(), people: recognisedToday() + 1 }
  keepOnDevice(KEPT, count)
  redraw()
}

let card: { name: string; confidence: number; method: CheckinMethod; leaving: boolean } | undefined
let timer: ReturnType<typeof setTimeout> | undefined

const view = () => {
  if (!card) return nothing
  const { name, confidence, method, leaving } = card
  return html`<div
    role="status"
    class=${leaving ? 'card p-4 text-center k-pop k-pop-off' : 'card p-4 text-center k-pop'}
  >
    <div class="display-3" aria-hidden="true">✅</div>
    <b class="h4">${name}</b>
    <div>Độ chính xác: ${showNumber(confidence, 1)}%</div>
    <div>${method === 'FACE_ID_OFFLINE' ? '🔒 Nhận diện Offline' : '🌐 Nhận diện Online'}</div>
  </div>`
}

export function showSuccessAnimation(name: string, confidence: number, method: CheckinMethod) {
  if (!document.getElementById('recognised')) {
    document.body.append(Object.assign(document.createElement('div'), { id: 'recognised' }))
    show('recognised', view)
  }
  const now = { name, confidence, method, leaving: false }
  card = now
  clearTimeout(timer)
  timer = setTimeout(() => {
    now.leaving = true
    redraw()
    timer = setTimeout(() => {
      card = undefined
      redraw()
    }, 300)
  }, 2500)
  redraw()
}

publish({ showSuccessAnimation, incrementTodayRecognitionsCount })
