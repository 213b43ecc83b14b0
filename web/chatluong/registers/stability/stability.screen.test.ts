import { afterAll, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { LAB_EQUIPMENT } from '#records/laboratory'
import { CONTROL_SAMPLES, CONTROL_SHEETS, type ControlSheet } from '#records/laboratory-registers'
import { loadEquipment } from '#chatluong/equipment/equipment'
import { QlclOnDinh } from './stability'

afterAll(() => vi.unstubAllGlobals())

test('a balance that replaces a broken one is offered, and a weight with new values gets a new sheet', async () => {
  const backend = await withBackend({
    [`${LAB_EQUIPMENT}/old`]: { code: 'CB-01', name: 'Cân', status: 'broken' },
    [`${LAB_EQUIPMENT}/new`]: { code: 'CB-02', name: 'Cân', status: 'active' },
    [`${CONTROL_SAMPLES}/qc`]: { maMau: 'QC-200', mean: 200, S: 0.1, thietBiIds: ['old'] },
  })
  vi.stubGlobal('currentUser', { id: 'tester', role: 'admin', hoTen: 'Lan' })
  await loadEquipment()
  await QlclOnDinh.loadAll()
  const choose = async (id: string, value: string) => {
    const select = () => document.getElementById(id) as HTMLSelectElement | null
    await expect.poll(() => [...(select()?.options ?? [])].map((option) => option.value)).toContain(value)
    select()!.value = value
    select()!.dispatchEvent(new Event('change', { bubbles: true }))
  }
  const begin = async () => {
    QlclOnDinh.taoPhieu()
    await choose('odPhieu-mauId', 'qc')
    await choose('odPhieu-thietBiId', 'new')
    ;[...document.querySelectorAll('button')]
      .filter((one) => one.textContent.includes('💾 Tạo phiếu'))
      .at(-1)!
      .click()
  }
  const means = () =>
    backend.documents.list(CONTROL_SHEETS).map(({ data }) => (data as unknown as ControlSheet).ts.mean)
  await begin()
  await expect.poll(means).toEqual([200])
  await expect.poll(() => document.getElementById('odPhieu-mauId')).toBeNull()
  backend.documents.update(`${CONTROL_SAMPLES}/qc`, { mean: 200.4 })
  await begin()
  await expect.poll(() => new Set(means())).toEqual(new Set([200, 200.4]))
})
