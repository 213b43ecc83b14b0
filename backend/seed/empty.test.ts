/*
 * Starts a whole backend, seeds it as an empty company and follows it through one test. First come
 * the records and map files left by the seed, then the outside services that are not connected,
 * then a team entered and removed, and a forgotten password. The steps share one store, and the
 * last one marks the sample company as present, so it has to stay at the end.
 */
import { statSync } from 'node:fs'
import { expect, onTestFinished, test } from 'vitest'
import { askAi } from '#backend/outside/ai'
import { controllerStatus } from '#backend/outside/fuel-station'
import { BEGINNING, knowCompany } from '#backend/outside/stand-ins'
import { startBackend } from '#backend/server'
import { DEPARTMENTS } from '#records/departments'
import { ENV_ALERTS, READINGS } from '#records/environment'
import { PERSONNEL } from '#records/personnel'
import { misfit, seed } from './index'

test('an empty company has one administrator, and nothing is invented for it', async () => {
  const backend = await startBackend({ identity: { cheapHash: true } })
  const { documents } = backend
  // Registered before anything can fail, so the backend is cleared and closed even after a failed
  // check.
  onTestFinished(async () => {
    await backend.clear()
    knowCompany(backend)
    await backend.close()
  })
  // The file's time of change shows whether seeding redrew the road map; it is read before and
  // after.
  const drawnAt = () => statSync('web/public/geojson/roads-graph.json').mtimeMs
  const ownMaps = drawnAt()
  await seed(backend, { empty: true })
  expect(drawnAt()).toBe(ownMaps)
  expect(documents.list(PERSONNEL).map(({ id }) => id)).toEqual(['admin'])
  expect(documents.count('roleDefinitions')).toBeGreaterThan(10)
  expect(misfit(backend, true)).toBe('')

  await expect(controllerStatus(backend)).rejects.toThrow('Trạm bơm chưa được nối với máy chủ này.')
  // The jobs must run through without failing and still leave no readings or alerts behind.
  for (const job of ['waterStations', 'stationCameras', 'fuelStation', 'wex', 'veTinhHangNgay'])
    await backend.runJob(job)
  expect([READINGS, ENV_ALERTS].map((name) => documents.count(name))).toEqual([0, 0])

  // The system text names a data source, and the answer must point to it; a question without one
  // is refused for want of a key.
  const question = { app: 'hoiai', system: '\n- san_luong: sản lượng', text: 'Sản lượng hôm qua?' }
  expect((await askAi(question)).text).toContain('san_luong') // which leads to the company's own figures
  await expect(askAi({ app: 'vpp' })).rejects.toThrow('AI_KEY')

  documents.set('cansanluong_doi/DV.1', { idphongban: 'DV.1', ten_doi: 'Đội sản xuất Suối Ngọc' })
  // Read afresh at each poll, because the department follows the team's record some time after the
  // write.
  const departments = () => documents.list(DEPARTMENTS).map(({ data }) => data.name)
  await expect.poll(departments).toContain('Đội sản xuất Suối Ngọc')
  documents.delete('cansanluong_doi/DV.1')
  await expect.poll(departments, { message: 'a team entered by mistake' }).not.toContain('Đội sản xuất Suối Ngọc')

  const forgotten = { method: 'POST', body: JSON.stringify({ buoc: 'quen-mk-gui', tenDangNhap: 'admin' }) }
  const said = await fetch(`${backend.url}/suite/us-central1/khoiPhucTaiKhoan`, forgotten)
  expect(await said.text()).toContain('gọi Bộ phận CNTT')

  // With this record present, the check that gave an empty text above must now object.
  documents.set(BEGINNING, { endedAt: new Date() })
  expect(misfit(backend, true)).toContain('holds the sample company')
})
