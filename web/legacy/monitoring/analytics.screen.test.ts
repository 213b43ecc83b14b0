/*
 * Drives `Analytics` through DOM events in a simulated page and checks which events it records.
 * Its session, event list and listeners live in the module and pass from one test to the next.
 * Only the first test calls `init`, so the later ones depend on it and on their order; `since`
 * cuts out just the events that one step added.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Analytics } from './analytics'

const { EVENT_TYPES } = Analytics
const NOW = Date.parse('2026-02-10T05:50:00+07:00')
const SESSION = 'shell_analytics_session'
beforeEach(() => {
  // Without fake timers this replaces only the date; timeouts still run in real time.
  vi.setSystemTime(NOW)
  vi.stubGlobal('location', new URL('https://shell.test/cu'))
})
afterEach(() => void vi.useRealTimers())

const since = (work: () => void) => {
  const before = Analytics.getEvents().length
  work()
  return Analytics.getEvents().slice(before)
}
const dispatch = (selector: string, event: Event) => document.querySelector(selector)!.dispatchEvent(event)

test('a session that stood still for exactly its time is over', () => {
  // Idle for exactly the timeout: the comparison is strict, so the stored session and its user are
  // not taken over.
  const lastActivity = NOW - Analytics.CONFIG.sessionTimeout
  localStorage.setItem(SESSION, JSON.stringify({ sessionId: 'old', sessionStart: 1, userId: 'lan', lastActivity }))
  const log = vi.spyOn(console, 'log').mockImplementation(() => {})
  Analytics.init()
  // The second call must do nothing, hence one log line and one page view.
  Analytics.init()
  expect(log).toHaveBeenCalledOnce()
  const [view, ...more] = Analytics.getEvents()
  expect([view!.name, more]).toEqual([EVENT_TYPES.PAGE_VIEW, []])
  expect(view).toMatchObject({ sessionId: expect.stringMatching(/^sess/), userId: null })
})

test('clicks by what was clicked', () => {
  document.body.innerHTML = `
    <button id="b"> Lưu <i></i></button><p></p>
    <a class="out" href="https://else.test/x.pdf?token=t">ra</a>
    <a class="file" href="/tep/BaoCao.PDF">tệp</a>
    <a class="anchor" href="#muc">mục</a>
    <div data-track="menu" data-track-data="1"><span></span></div>`
  // This event does not bubble; it is noticed because the click listener on the document captures.
  const click = (selector: string) => since(() => dispatch(selector, new Event('click')))
  const rows: [string, string, object][] = [
    ['i', EVENT_TYPES.CLICK, { element: 'button', text: 'Lưu', id: 'b' }],
    ['.out', EVENT_TYPES.OUTBOUND_LINK, { destination: 'https://else.test/x.pdf?token=***' }],
    ['.file', EVENT_TYPES.DOWNLOAD, { fileName: 'BaoCao.PDF' }],
    ['.anchor', EVENT_TYPES.CLICK, { href: '#muc' }],
    ['span', EVENT_TYPES.CLICK, { trackId: 'menu', trackData: '1' }],
  ]
  for (const [selector, name, properties] of rows) expect(click(selector)).toMatchObject([{ name, properties }])
  expect(click('p')).toEqual([])
})

test('one scroll of a short page passes every mark; a form tells how long it took', () => {
  // A page no taller than its window counts as fully seen, so the depth is 100 at once.
  const scrolled = since(() => dispatchEvent(new Event('scroll')))
  expect(scrolled.map(({ properties }) => properties.depth)).toEqual([25, 50, 75, 90, 100])

  document.body.innerHTML = '<form id="f" name="n"><input name="id"><input></form>'
  const steps = since(() => {
    // No field had focus before, so there is no start time and the duration is 0.
    dispatch('form', new Event('submit'))
    dispatch('input', new Event('focusin', { bubbles: true }))
    // A second focus in the same form must not start it again.
    dispatch('input', new Event('focusin', { bubbles: true }))
    vi.setSystemTime(NOW + 1500)
    dispatch('form', new Event('submit'))
  })
  expect(steps).toMatchObject([
    { name: EVENT_TYPES.FORM_SUBMIT, properties: { timeToComplete: 0, fieldCount: 2 } },
    { name: EVENT_TYPES.FORM_START, properties: { formId: 'f', formName: 'n' } },
    { name: EVENT_TYPES.FORM_SUBMIT, properties: { timeToComplete: 1500 } },
  ])
})

test('summary, newest events and CSV', () => {
  vi.setSystemTime(NOW + 7200_000)
  Analytics.trackSearch('mủ')
  vi.setSystemTime(NOW + 7200_000 + 3600_000)
  Analytics.trackPageView('Trang "đầu"')
  // The search is exactly 3600 seconds old and still counts, as the lower bound is inclusive.
  const hour = Analytics.getSummary(3600)
  expect(hour).toMatchObject({ searches: 1, pageViews: 1, clicks: 0, topPages: [{ count: 1 }] })
  // The button, the anchor and the `data-track` element from the click test; outbound links and
  // downloads have types of their own.
  expect(Analytics.getSummary().clicks).toBe(3)
  expect(Analytics.getEvents({ limit: 2 }).map(({ name }) => name)).toEqual(['page_exit', EVENT_TYPES.PAGE_VIEW])
  const lines = Analytics.exportEvents('csv').split('\n')
  expect(lines[0]).toBe('"id","name","timestamp","sessionId","userId","url"')
  // 05:50 at +07:00 is 22:50 UTC the day before; three hours later it is 01:50 UTC.
  expect(lines.at(-1)).toMatch(/,"page_view","2026-02-10T01:50:00.000Z","sess[^"]*","","https:\/\/shell.test\/cu"$/)
})
