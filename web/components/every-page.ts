// Runs on the portal and on every application page, behind their start: says that the device's clock is wrong, and brings
// the AI assistant.
import { whenIdle } from '#utils/idle'
import { onClock } from '#utils/server-clock'

// A page inside another one leaves it to the outer one.
if (top === self) {
  onClock(() => void import('./clock-line').then(({ showClock }) => showClock()).catch(() => {}))
  void whenIdle(8000)
    // Who waited long for the page has a slow line, and that belongs to the first tab now.
    .then(() => new Promise((done) => setTimeout(done, Math.min(performance.now(), 10_000))))
    .then(() => import('./assistant/start'))
    .then(({ startAssistant }) => startAssistant())
    .catch(() => {}) // without a network the page works on
}
