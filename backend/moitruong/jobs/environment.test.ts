/*
 * Checks how station readings are fetched, merged and stored, which alerts and letters follow from
 * them, and who may read or change the records. Most tests start a back end from a few records,
 * set the clock, run a job or call a function, and then look into the stored documents. The clock
 * is shared by test and back end, so it has to be set before the job that depends on it. Within a
 * test the steps build on each other: later expectations count what earlier runs left behind.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { stationReadings, troublesOf } from '#backend/outside/water-stations'
import { withBackend } from '#backend/testing'
import { ENV_ALERTS, type EnvAlert, type ReadingDay, READINGS } from '#records/environment'
import { collection, db, doc, getDocsFromServer, serverTimestamp, setDoc, updateDoc } from '#utils/db'
import { fetchFunction } from '#utils/server/functions'
import { addDays } from '#utils/dates'
import { checkStations } from './environment'

const tag = 'NT-VELOA'
/**
 * The search has no last day, so param must be one that does turn up as a day's first trouble.
 */
const dayWith = (param: string) => {
  for (let day = '2026-03-02'; ; day = addDays(day, 1)) if (troublesOf(tag, day)[0]?.param === param) return day
}
/**
 * The fixed offset makes the times independent of the machine's zone: 08:50 here is 01:50 UTC.
 */
const at = (day: string, time: string) => vi.setSystemTime(new Date(`${day}T${time}:00+07:00`))
// Only Date is faked. Real timers go on running, so awaited work that relies on them can still
// finish.
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }))
afterEach(() => void vi.useRealTimers())

const person = { uid: 'ca', role: 'user', hoTen: 'Ca', department: 'nm' } as const
const access = { 'appPermissions/moitruong_department_access': { departments: ['nm'] } }
const refresh = async (query = '') => (await fetchFunction(`envMonitoringRefresh${query}`)).json()

test('an exceedance raises one alert and one letter, however often the readings are fetched and checked', async () => {
  const day = dayWith('COD')
  at(day, '08:50')
  // One general address and one for this station alone: the letter below must reach both.
  const backend = await withBackend({
    'envConfig/alertRecipients': { emails: ['moitruong@x.example'], byStation: { [tag]: ['veloa@x.example'] } },
  })
  const exceeded = () =>
    backend.documents
      .list<EnvAlert>(ENV_ALERTS)
      .map(({ data }) => data)
      .filter((one) => one.tag === tag && one.kind === 'exceed')
  await backend.runJob('waterStations')
  // At 08:50 the exceedance has not been found yet, so the alert must come from one of the rounds
  // that follow.
  expect(exceeded()).toEqual([])
  // The mail server is away for most of the morning.
  vi.stubEnv('MAIL_SERVER', 'smtp://127.0.0.1:1')
  onTestFinished(() => void vi.unstubAllEnvs())
  // Nine rounds, each with a job and a refresh, give eighteen chances to raise the same alert
  // twice.
  for (const time of ['09:05', '09:20', '09:35', '09:50', '10:05', '10:20', '10:35', '10:50', '11:05']) {
    at(day, time)
    // Two rounds are left after the mail setting is restored: one can deliver the overdue letter,
    // and the other would show a second one.
    if (time === '10:50') vi.unstubAllEnvs()
    await backend.runJob('waterStations')
    await refresh()
  }
  // toMatchObject also compares the length of an array, so a second alert would fail here.
  expect(exceeded()).toMatchObject([
    { param: 'COD', status: 'open', threshold: 75, since: expect.stringMatching(/Z$/) },
  ])
  const letters = backend.documents
    .list<{ to: string[]; text: string }>('outbox')
    .filter(({ data }) => data.text.includes('vượt Cmax'))
  // One inner list means one letter with both addresses, not a letter for each.
  expect(letters.map(({ data }) => data.to)).toEqual([['moitruong@x.example', 'veloa@x.example']])

  // Fetched again, nothing doubles and nothing is lost.
  const points = () => backend.documents.get<ReadingDay>(`${READINGS}/${tag}_${day}`)!.points.length
  const before = points()
  // The day is read once more, but 0 written shows that known points are not stored again.
  expect(await refresh('?days=1')).toEqual({ success: true, written: 0 })
  expect([points(), exceeded().length]).toEqual([before, 1])

  // The source is gone: the page hears why, and the stations fall silent, once.
  backend.documents.set('appConfig/quanTracThu', { fail: 'mất mạng' })
  // The function catches the failure and reports it in its answer, whereas the job below rejects
  // with it.
  expect(await refresh()).toMatchObject({ success: false, error: 'mất mạng' })
  at(day, '12:30')
  await expect(backend.runJob('waterStations')).rejects.toThrow('mất mạng')
  // This check comes on top of the failed job, 85 minutes after the last round at 11:05, and must
  // still leave one alert for each station.
  await checkStations(backend)
  const silent = backend.documents.list<EnvAlert>(ENV_ALERTS, { where: [['kind', '==', 'offline']] })
  expect(new Set(silent.map(({ data }) => data.tag))).toEqual(new Set(['NT-MORITH', tag]))
  // The set above hides duplicates, so the count is checked separately.
  expect(silent).toHaveLength(2)

  // An analyser answers after the other readings of its minutes were checked.
  backend.documents.delete('appConfig/quanTracThu')
  at(day, '23:50')
  await backend.runJob('waterStations')
  const place = `${READINGS}/${tag}_${day}`
  const { points: all } = backend.documents.get<ReadingDay>(place)!
  // Taking COD out of the stored points imitates the late analyser. The old alerts are deleted
  // next, so a new one must come from COD values that arrive again.
  backend.documents.update(place, { points: all.map(({ COD: _late, ...others }) => others) })
  for (const { path, data } of backend.documents.list<EnvAlert>(ENV_ALERTS))
    if (data.kind === 'exceed') backend.documents.delete(path)
  await backend.runJob('waterStations')
  // The second run would show a doubled alert.
  await backend.runJob('waterStations')
  expect(exceeded()).toMatchObject([{ param: 'COD', status: 'open' }])
  expect(exceeded()[0]).not.toHaveProperty('letter')
})

test('who opens the page deals with an alert once, in his own name, and changes nothing else', async () => {
  const alert = { kind: 'exceed', status: 'open', tag, param: 'COD', value: 90, createdAtMs: 1, message: 'm' }
  const records = {
    ...access,
    'envAlerts/a': alert,
    'envReadings/r': { tag },
    'envConfig/auditLog': { entries: [{ ts: 1 }] },
  }
  await withBackend(records, { as: person })
  const refused = { code: 'permission-denied' }
  // resolvedBy has to be the signed-in person's own name, here "Ca".
  const handled = { status: 'resolved', resolvedAt: serverTimestamp(), resolvedBy: 'Ca', resolvedNote: '' }
  const ref = doc(db, 'envAlerts/a')
  // In turn: another person's name, a changed measurement beside a proper handling, and a changed
  // message without any handling. All are refused, so the alert is still open for the right update
  // below.
  for (const wrong of [{ ...handled, resolvedBy: 'Ai đó' }, { ...handled, value: 1 }, { message: 'sạch' }])
    await expect(updateDoc(ref, wrong)).rejects.toMatchObject(refused)
  await updateDoc(ref, handled)
  // Once resolved, an alert can neither be opened again nor get another note, even from the person
  // who handled it.
  await expect(updateDoc(ref, { status: 'open' })).rejects.toMatchObject(refused)
  await expect(updateDoc(ref, { ...handled, resolvedNote: 'khác' })).rejects.toMatchObject(refused)
  // Access to the page gives no right to write readings or settings, nor to create an alert:
  // envAlerts/b does not exist yet.
  for (const path of ['envReadings/r', 'envConfig/thresholds', 'envConfig/alertRecipients', 'envAlerts/b'])
    await expect(setDoc(doc(db, path), { points: [] })).rejects.toMatchObject(refused)

  await withBackend(records) // an administrator adds to the log, and rewrites nothing in it
  const log = doc(db, 'envConfig/auditLog')
  // This list would drop entry 1; the next keeps it but signs the new entry with another name.
  // Only the plain addition is accepted.
  await expect(setDoc(log, { entries: [{ ts: 2 }] })).rejects.toMatchObject(refused)
  await expect(setDoc(log, { entries: [{ ts: 1 }, { ts: 2, user: 'Ai đó' }] })).rejects.toMatchObject(refused)
  await setDoc(log, { entries: [{ ts: 1 }, { ts: 2 }] })

  // The department "khac" is not among those with access, so reading fails too.
  await withBackend(records, { as: { ...person, department: 'khac' } })
  for (const name of ['envReadings', 'envAlerts', 'envConfig'])
    await expect(getDocsFromServer(collection(db, name))).rejects.toMatchObject(refused)
  expect((await fetchFunction('envCamSnap?tag=NT-VELOA')).status).toBe(403)
  // This function is open to everybody, so the 403 comes from the ticket and not from the
  // department.
  expect((await fetchFunction('envCamLive?ticket=x')).status).toBe(403)
})

test('a station that is silent, or sends what nobody can read, keeps no other from being read', async () => {
  vi.stubEnv('WATER_ADDRESS', 'http://stations.example')
  onTestFinished(() => void vi.unstubAllEnvs())
  // The arguments become the station server's whole answer, just as they are, broken entries
  // included.
  const read = (...sent: unknown[]) => {
    vi.stubGlobal('fetch', () => Promise.resolve(Response.json(sent)))
    return stationReadings(undefined as never, '2026-03-02', '2026-03-02')
  }
  const day = { tag, date: '2026-03-02', points: [{ t: '10:00', COD: 50 }] }
  // Points that are null become an empty list, while an entry that is null or has no date is
  // dropped. The good day comes through unchanged.
  expect(await read({ tag: 'NT-X', date: '2026-03-02', points: null }, null, { tag: 'NT-Y' }, day)).toEqual([
    { tag: 'NT-X', date: '2026-03-02', points: [] },
    day,
  ])
  expect(await read({ ...day, date: '2025-03-02' }, day), 'a clock that is a year behind').toEqual([day])
  // With no readable entry at all the call fails, so a broken source is not mistaken for a quiet
  // day.
  await expect(read({ tag: 'NT-Y' })).rejects.toThrow('không đọc được')
})

test('a minute sent twice counts once, what was measured outlives an error state, and the days without a network arrive later', async () => {
  at('2026-12-30', '08:00')
  const backend = await withBackend({})
  const source: ReadingDay[] = []
  vi.stubEnv('WATER_ADDRESS', 'http://stations.example')
  onTestFinished(() => void vi.unstubAllEnvs())
  vi.stubGlobal('fetch', (url: string) => {
    // The stub looks at the first day asked for and ignores the last, so an answer holds a single
    // date.
    const from = new URL(url).searchParams.get('from')
    return Promise.resolve(Response.json(source.filter(({ date }) => date === from)))
  })
  const send = (date: string, ...points: ReadingDay['points']) => {
    // Entries pile up in source, so a second send for the same date leaves the earlier points in
    // the answer too.
    for (const one of [tag, 'NT-MORITH']) source.push({ tag: one, date, points })
    return backend.runJob('waterStations')
  }
  const stored = (date: string) => backend.documents.get<ReadingDay>(`${READINGS}/${tag}_${date}`)?.points
  await send('2026-12-30', { t: '07:50', COD: 100 }, { t: '07:51', COD: 50 })
  // "07:50:00" is the same minute as "07:50". The error text does not replace 100, pH is added,
  // and at 07:51 the later 51 replaces 50.
  await send('2026-12-30', { t: '07:50:00', COD: 'Lỗi', pH: 7 }, { t: '07:51:00', COD: 51 })
  expect(stored('2026-12-30')).toEqual([
    { t: '07:50', COD: 100, pH: 7 },
    { t: '07:51', COD: 51 },
  ])

  // The clock jumps from 30 December to 2 January, so no job ran on the two days between.
  at('2027-01-02', '08:00')
  await send('2027-01-02', { t: '07:59', COD: 50 })
  await send('2026-12-31', { t: '23:50', COD: 120 }) // all stations have newer readings by now
  await send('2027-01-01', { t: '00:10', COD: 120 }, { t: '00:20', COD: 50 })
  at('2027-01-03', '08:00')
  await send('2027-01-03', { t: '07:59', COD: 50 })
  // The missed days are expected in the store only after this job.
  await backend.runJob('waterBacklog')
  expect(stored('2026-12-31')).toEqual([{ t: '23:50', COD: 120 }])
  // Over midnight it is one exceedance.
  const late = backend.documents.list<EnvAlert>(ENV_ALERTS).filter(({ data }) => data.value === 120)
  // Each of the two stations has 120 at 23:50 and again at 00:10: four points, but two alerts.
  expect([late.length, new Set(late.map(({ data }) => data.tag))]).toEqual([2, new Set(['NT-MORITH', tag])])
})
