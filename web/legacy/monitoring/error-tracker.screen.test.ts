/*
 * Drives the tracker through the browser's own channels: direct calls, DOM events, console lines
 * and a stubbed `fetch`, and compares the reports that come out. The module keeps its errors,
 * counts and breadcrumbs between tests, so each test uses messages of its own or looks only at the
 * newest entries. Console output is silenced before each test. The last test replaces globals and
 * puts them back itself.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ErrorTracker } from './error-tracker'

const { CONFIG, captureError } = ErrorTracker
beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
// `CONFIG` is shared by all tests; an address left here would make the next captured failure post
// a report.
afterEach(() => void (CONFIG.reportEndpoint = ''))
const failure = (stack: string, message = 'abc') => ({ name: 'Error', message, stack })

test('the same failure is reported eleven times; the device keeps the newest fifty', () => {
  // This stack has one line, so the fingerprint rests on name and message alone and all twelve
  // calls share it. The twelfth finds eleven before it and gets null, yet is still counted.
  const counts = Array.from({ length: 12 }, () => captureError(failure('Error: abc'))?.count ?? null)
  expect(counts).toEqual([1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, null])
  expect(ErrorTracker.getErrors()[0]).toMatchObject({ fingerprint: 'bkso7q', stackFrames: [] })
  expect(ErrorTracker.getStats().topErrors[0]).toEqual({ fingerprint: 'bkso7q', message: 'abc', count: 12 })
  // 51 new messages, `no 0` to `no 50`, push out everything older on the device and `no 0` as
  // well.
  for (let n = 0; n < 51; n++) captureError(`no ${n}`)
  const stored = JSON.parse(localStorage.getItem(CONFIG.storageKey)!) as { message: string }[]
  expect([stored.length, stored[0]!.message]).toEqual([50, 'no 1'])
})

const loop: Record<string, unknown> = {}
// `JSON.stringify` throws on a cycle, which leads to the fallback text.
loop.self = loop
test.each<[string, unknown, object]>([
  ['a text', 'mất mạng', { name: 'Error', message: 'mất mạng' }],
  ['a record', { code: 7 }, { name: 'Error', message: '{"code":7}' }],
  ['a record that contains itself', loop, { message: '[object Object]' }],
  ['nothing', undefined, { name: 'UnknownError', message: 'undefined' }],
  [
    'addresses with secrets',
    failure('Error\n    at https://a.test/x.js?v=1&token=abc:3:9', 'GET https://a.test/f?alt=media&apiKey=s3 failed'),
    {
      message: 'GET https://a.test/f?alt=media&apiKey=*** failed',
      stack: expect.not.stringContaining('abc'),
    },
  ],
  [
    'frames with and without a name',
    failure('Error\n    at load (https://a.test/x.js:3:9)\n    at https://a.test/y.js:4:1\n    elsewhere', 'frames'),
    {
      stackFrames: [
        { function: 'load', file: 'https://a.test/x.js', line: 3, column: 9 },
        { function: 'anonymous', file: 'https://a.test/y.js', line: 4, column: 1 },
      ],
    },
  ],
])('%s', (_, passed, report) => expect(captureError(passed)).toMatchObject(report))

test('the page’s own events, clicks and requests', async () => {
  const [console_, fetch_, Request_] = [console.error, globalThis.fetch, globalThis.XMLHttpRequest]
  const network = vi.fn<typeof fetch>(async (address) => {
    if (String(address).includes('down')) throw new TypeError('no network')
    return new Response('', { status: 500 })
  })
  // It must stand in before `setupAutoBreadcrumbs`, which wraps whatever `fetch` it finds at that
  // moment.
  globalThis.fetch = network
  // Read once, during setup, so it has to be set before.
  CONFIG.captureConsoleErrors = true
  try {
    ErrorTracker.setupGlobalHandlers()
    ErrorTracker.setupAutoBreadcrumbs()
    document.body.innerHTML =
      '<a><main class="a  b c"><div id="box" class="x"><p><b><i><u>Lưu</u></i></b></p></div></main></a><img src="https://a.test/p.png?token=t">'
    // The event does not bubble; the capturing listener on the document sees it all the same. Five
    // steps up from `u` end at `div`, so `main` is left out of the selector.
    document.querySelector('u')!.dispatchEvent(new Event('click'))
    document.querySelector('img')!.dispatchEvent(new Event('error'))
    expect(ErrorTracker.getErrors()[0]).toMatchObject({
      type: ErrorTracker.ERROR_TYPES.RESOURCE,
      severity: ErrorTracker.SEVERITY.WARNING,
      message: 'Failed to load resource: https://a.test/p.png?token=***',
    })

    await expect(fetch('https://down.test/?key=k')).rejects.toThrow('no network')
    CONFIG.reportEndpoint = 'https://reports.test/' // answers 500, which counts as sent
    console.error('một', new Error('hai'))
    // One call for the address that is down, one for the report. The tracker posts through the
    // wrapped `fetch`, so its own request joins the trail below.
    await vi.waitFor(() => expect(network).toHaveBeenCalledTimes(2))
    CONFIG.reportEndpoint = ''
    expect(ErrorTracker.getErrors({ type: ErrorTracker.ERROR_TYPES.CONSOLE }).map(({ message }) => message)).toEqual([
      'một hai',
    ])
    // Only a rejected request warns; a reply with status 500 does not.
    expect(console.warn).not.toHaveBeenCalled()
    await vi.waitFor(() =>
      expect(captureError('trail')!.breadcrumbs.slice(-3)).toMatchObject([
        { category: 'ui', data: { selector: 'div#box > p > b > i > u', text: 'Lưu' } },
        { category: 'fetch', message: 'GET https://down.test/?key=***', level: 'error' },
        { category: 'fetch', message: 'POST https://reports.test/', level: 'info', data: { status: 500, ok: false } },
      ]),
    )
    // Of 60 breadcrumbs the newest 50 stay, 10 to 59, and a report takes the last 20 of these, 40
    // to 59.
    for (let n = 0; n < 60; n++) ErrorTracker.addBreadcrumb('test', String(n))
    expect(captureError('many')!.breadcrumbs.map(({ message }) => message)).toEqual(
      Array.from({ length: 20 }, (_each, at) => String(40 + at)),
    )
  } finally {
    CONFIG.captureConsoleErrors = false
    console.error = console_
    globalThis.fetch = fetch_
    globalThis.XMLHttpRequest = Request_
  }
})
