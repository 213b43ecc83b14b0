/*
 * Drives the register of alerts against a backend filled by each test: alerts are loaded into the
 * shared `page`, drawn into a detached element, and compared as text. The tests cover failed
 * reads, acknowledging an alert, old open alerts among many newer ones, and the explanation of a
 * single alert. `page` and `filter` are module state, so they are set back around each test.
 */
import { render } from 'lit-html'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { page } from '#moitruong/page'
import type { EnvAlert } from '#records/environment'
import { setCurrentUser } from '#utils/current-user'
import { publish } from '#utils/modules'
import { alSetKind, alToggle, filter } from './filters'
import { openCounts, renderAlerts, rtDetail } from './register'
import { ackAlert, loadAlerts } from './store'

/**
 * Runs of white space become one blank, so the expectations do not depend on line breaks in the
 * templates.
 */
const shown = (content: unknown) => {
  const box = document.createElement('div')
  render(content, box)
  return box.textContent.replace(/\s+/g, ' ')
}
const access = 'appPermissions/moitruong_department_access'
const alert = (more: Partial<EnvAlert>): EnvAlert => ({
  status: 'open',
  tag: 'NT-VELOA',
  message: 'm',
  createdAtMs: 1,
  ...more,
})

beforeEach(() => {
  // The acknowledgement puts its form and its notices into the document, which therefore needs
  // these two places.
  document.body.innerHTML = '<div id="dialogs"></div><div id="toasts"></div>'
  Object.assign(filter, { handled: 'open', kind: 'all' })
})

afterEach(() => {
  publish({ currentUser: undefined })
  Object.assign(page, { currentUser: null, mayWork: false, alertsCache: [], alertsLoaded: false, alertsFailed: false })
})

test('a failed read keeps what was known and never looks like clean water; who deals with an alert does it once', async () => {
  const person = { uid: 'ca', role: 'user', hoTen: 'Ca', department: 'nm' } as const
  const backend = await withBackend(
    {
      [access]: { departments: ['nm'] },
      'envAlerts/a': alert({ param: 'COD', value: 90, threshold: 75, message: 'COD cao' }),
      'envAlerts/b': alert({ kind: 'offline', value: 61, message: 'Im lặng', createdAtMs: 2 }),
    },
    { as: person },
  )
  setCurrentUser('ca', person)
  page.mayWork = true
  // Taking the department out of the access document makes the next read fail. Nothing has been
  // loaded yet, so the register must say that it does not know.
  backend.documents.set(access, { departments: [] })
  await loadAlerts()
  expect(shown(renderAlerts())).toContain('Chưa biết có cảnh báo nào hay không')

  backend.documents.set(access, { departments: ['nm'] })
  await loadAlerts()
  // Opens the row of alert 'a', whose explanation the next line expects.
  alToggle('r|a')
  expect(shown(renderAlerts())).toMatch(/1 vượt đang mở.*1 thiết bị.*COD cao.*Vì sao cảnh báo.*Im lặng/)
  alSetKind('device')
  expect(shown(renderAlerts())).not.toContain('COD cao')
  // Choosing the same kind again takes the filter off, and 'COD cao' is expected to show once more
  // below.
  alSetKind('device')

  // This time the read fails after a good one: the notice of the failure and the alerts already
  // known must appear together.
  backend.documents.set(access, { departments: [] })
  await loadAlerts()
  const old = shown(renderAlerts())
  expect(old).toMatch(/Không tải được cảnh báo.*COD cao.*Vì sao/)
  expect(old).not.toContain('Không có sự kiện nào')
  backend.documents.set(access, { departments: ['nm'] })

  const acknowledge = async (note: string) => {
    // The promise must not be awaited before the form is sent, because it settles only once the
    // dialog has been answered.
    const done = ackAlert('a')
    document.querySelector('textarea')!.value = note
    document.querySelector('form')!.dispatchEvent(new Event('submit', { cancelable: true }))
    await done
  }
  // A note of blanks is stored as an empty one and does not stop the acknowledgement.
  await acknowledge(' ')
  const stored = () => backend.documents.get<EnvAlert>('envAlerts/a')!
  expect(stored()).toMatchObject({ status: 'resolved', resolvedBy: 'Ca', resolvedNote: '' })
  expect(shown(rtDetail(stored()))).toMatch(/✔ Xử lý: Ca · \d/)
  // The second attempt must leave the first note in place and name the person who was there
  // before.
  await acknowledge('lần hai')
  expect(stored().resolvedNote).toBe('')
  expect(document.getElementById('toasts')!.textContent).toContain('Ca đã ghi nhận xử lý')
  await loadAlerts() // the reads that an acknowledgement begins are over, too
})

test('an alert that nobody has dealt with stays on the list, however many have come since', async () => {
  // The 300 resolved alerts have times from 2 to 301, all later than the open one at 1. A load
  // that took just the newest ones could miss it.
  const later = Array.from({ length: 300 }, (_, at) => [
    `envAlerts/${at}`,
    alert({ status: 'resolved', createdAtMs: at + 2 }),
  ])
  await withBackend({ 'envAlerts/old': alert({}), ...Object.fromEntries(later) })
  await loadAlerts()
  expect(page.alertsCache.filter(({ status }) => status === 'open').map(({ id }) => id)).toEqual(['old'])
})

test('each alert is explained by the limit of its time', () => {
  const says = (more: Partial<EnvAlert>) => shown(rtDetail(alert(more)))
  // The limit stored with the alert comes first: 90 of 60 is 150 percent. Without one the current
  // limit of 75 is used, and 90 of 75 is 120 percent.
  expect(says({ param: 'COD', value: 90, threshold: 60 })).toContain('Cmax 60,00 mg/L — bằng 150,0% Cmax')
  expect(says({ param: 'COD', value: 90 })).toContain('Cmax 75,00 mg/L — bằng 120,0% Cmax')
  // A value below the lower limit is told without a percentage.
  const under = says({ param: 'pH', value: 5, direction: 'under' })
  expect(under).toContain('Số đo pH = 5,00 thấp hơn giới hạn dưới 6,00 (QCVN')
  expect(under).not.toContain('%')
  expect(says({ kind: 'offline', value: 75 })).not.toContain('Xem biểu đồ')
  // An alert without a kind counts as an exceedance, a sensor fault counts under devices, and a
  // resolved alert is not counted.
  expect(openCounts([alert({}), alert({ kind: 'sensor' }), alert({ status: 'resolved' })])).toEqual({
    exceed: 1,
    prealarm: 0,
    device: 1,
  })
})
