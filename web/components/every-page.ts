// Runs on the portal and on every application page, behind their start: looks at the device's clock, and brings the AI
// assistant.
import { whenIdle } from '#utils/idle'

// A page inside another one leaves it to the outer one.
if (top === self) {
  import('./clock').then(({ watchClock }) => watchClock()).catch(() => {})
  void whenIdle(8000)
    // Who waited long for the page has a slow line, and that belongs to the first tab now.
    .then(() => new Promise((done) => setTimeout(done, Math.min(performance.now(), 10_000))))
    .then(() => import('./assistant/start'))
    .then(({ startAssistant }) => startAssistant())
    .catch(() => {}) // without a network the page works on
}
