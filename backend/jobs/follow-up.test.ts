import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { Admin } from '#backend/documents/admin'
import { openStore } from '#backend/documents/store'
import { startBackend } from '#backend/server'
import { CONSENTS } from '#records/consents'
import { FACES } from '#records/faces'
import { clockInDoubt, daily, gathered, onWrite, RUNS } from './index'

test('after a kill, what follows a write is done at the start; jobs of a wrong clock, and those that an update brings, run', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'followed-'))
  onTestFinished(() => rmSync(dataDir, { recursive: true }))
  const face = `${FACES}/p`
  const ran = vi.fn()
  daily('test of a wrong clock', '00:00', ran)
  const full = () => {
    throw Object.assign(new Error('the disk is full'), { errcode: 13 })
  }
  const followed = vi.fn().mockImplementationOnce(full)
  onWrite('testOfFullDisk', ({ id, before, after }) => followed(id, before, after))
  const together = vi.fn().mockImplementationOnce(full)
  const tellAll = gathered((_, ids) => together([...ids].sort()) as undefined)
  onWrite('testOfGathered', ({ backend, id }) => tellAll(backend, [id]))

  const start = () => startBackend({ dataDir, timers: true, identity: { cheapHash: true } })
  const first = await start()
  first.documents.commit([
    { set: `${CONSENTS}/p`, data: { khuonMat: { action: 'agree', at: new Date(0) } } },
    { set: face, data: { status: 'active', faceDescriptor: [1] } },
    { set: `${RUNS}/test of a wrong clock`, data: { startedAt: new Date(Date.now() + 400 * 86_400_000) } },
  ])
  first.documents.set('testOfFullDisk/a', { n: 1 })
  first.documents.set('testOfFullDisk/a', { n: 2 })
  first.documents.commit(['a', 'b'].map((id) => ({ set: `testOfGathered/${id}`, data: {} })))
  await first.close()
  expect(ran).not.toHaveBeenCalled()

  // The process ends between the write and what follows it.
  const store = openStore(join(dataDir, 'documents.db'))
  store.follow((path) => path.startsWith(CONSENTS))
  new Admin(store).set(`${CONSENTS}/p`, { khuonMat: { action: 'withdraw', at: new Date(1) } })
  store.close()

  const updated = vi.fn()
  daily('test of an update', '00:00', updated)
  const second = await start()
  await second.settled()
  expect(updated).toHaveBeenCalledOnce()
  expect(second.documents.get(face)).toMatchObject({ status: 'deleted', hasOfflineDescriptor: false })
  expect(second.documents.get(face)).not.toHaveProperty('faceDescriptor')
  expect(followed.mock.lastCall).toEqual(['a', null, { n: 2 }])
  expect(together.mock.lastCall).toEqual([['a', 'b']])
  expect(ran).toHaveBeenCalledOnce()
  await second.close()

  // Nothing is followed twice. And time goes on from what pages were told, however far the clock is behind.
  const after = openStore(join(dataDir, 'documents.db'))
  expect(after.follow(() => false)).toEqual([])
  const told = after.now()
  after.close()
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() - 86_400_000 })
  onTestFinished(() => void vi.useRealTimers())
  const behind = openStore(join(dataDir, 'documents.db'))
  expect(behind.now()).toBeGreaterThan(told)
  behind.close()
})

test('a clock that leaps a year ahead clears nothing away: timed work waits, and goes on when the clock is put right', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'leap-'))
  onTestFinished(() => void vi.useRealTimers())
  onTestFinished(() => rmSync(dataDir, { recursive: true }))
  const clears = vi.fn()
  daily('test of a leap', '00:00', clears)
  const run = async () => {
    const backend = await startBackend({ dataDir, timers: true, identity: { cheapHash: true } })
    const doubt = clockInDoubt(backend)
    await backend.close()
    return doubt
  }
  const now = Date.now()
  await run()
  vi.useFakeTimers({ toFake: ['Date'], now: now + 400 * 86_400_000 })
  expect(+(await run())!.since).toBeGreaterThan(now + 399 * 86_400_000)
  expect(await run()).not.toBeNull() // whoever starts the server again has not looked at the clock
  expect(clears).not.toHaveBeenCalled()
  vi.setSystemTime(now + 86_400_000)
  expect(await run()).toBeNull()
  expect(clears).toHaveBeenCalledOnce()
})
