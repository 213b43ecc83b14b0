/*
 * Drives the stability screen as a user would, on a simulated backend, and judges the result by
 * the documents stored there. Each test seeds its records, stubs the current user and loads the
 * books before it opens a form, because the forms offer only what has been loaded. Rendering and
 * saving are asynchronous, so the steps poll the page or the backend until the expected state
 * appears.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { LAB_EQUIPMENT } from '#records/laboratory'
import { CONTROL_SAMPLES, CONTROL_SHEETS, type ControlSheet } from '#records/laboratory-registers'
import { loadEquipment } from '#chatluong/equipment/equipment'
import { QlclOnDinh } from './stability'

afterAll(() => vi.unstubAllGlobals())

const press = async (text: string) => {
  // Queried again on every poll, since a render may replace the button. Of several matches the
  // last in the document is pressed.
  const button = () =>
    [...document.querySelectorAll<HTMLButtonElement>('button:not([disabled])')]
      .filter((one) => one.textContent.includes(text))
      .at(-1)
  await expect.poll(button).toBeTruthy()
  button()!.click()
}
const isGone = (id: string) => expect.poll(() => document.getElementById(id)).toBeNull()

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
    // A select ignores a value it has no option for, so the option must have arrived before the
    // value is set.
    await expect.poll(() => [...(select()?.options ?? [])].map((option) => option.value)).toContain(value)
    select()!.value = value
    select()!.dispatchEvent(new Event('change', { bubbles: true }))
  }
  const begin = async () => {
    QlclOnDinh.taoPhieu()
    await choose('odPhieu-mauId', 'qc')
    await choose('odPhieu-thietBiId', 'new')
    await press('💾 Tạo phiếu')
  }
  const means = () =>
    backend.documents.list(CONTROL_SHEETS).map(({ data }) => (data as unknown as ControlSheet).ts.mean)
  await begin()
  await expect.poll(means).toEqual([200])
  // The first dialog has to be gone, or the second round could find its old selects.
  await isGone('odPhieu-mauId')
  backend.documents.update(`${CONTROL_SAMPLES}/qc`, { mean: 200.4 })
  await begin()
  // The first sheet must still say 200 after the sample moved to 200.4. Sets are compared, so the
  // order of the listing does not matter.
  await expect.poll(() => new Set(means())).toEqual(new Set([200, 200.4]))
})

test('a sample that was named after another indicator by mistake no longer counts for it', async () => {
  const backend = await withBackend({
    [`${CONTROL_SAMPLES}/a`]: { maMau: 'MKS', chiTieuTen: 'Độ dẻo Po', chiTieu: 'Po', mean: 6, S: 0.5 },
    [`${CONTROL_SAMPLES}/b`]: { maMau: 'CŨ', chiTieu: 'ML', mean: 60, S: 1 }, // of an older program, without a name
  })
  vi.stubGlobal('currentUser', { id: 'tester', role: 'admin', hoTen: 'Lan' })
  document.body.innerHTML = '<div id="odPane"></div><div id="dialogs"></div>'
  await QlclOnDinh.loadAll()
  for (const id of ['a', 'b']) {
    QlclOnDinh.moMau(id)
    await expect
      .poll(() => document.querySelector<HTMLInputElement>('#odPane-maMau')?.value)
      .toBe(id === 'a' ? 'MKS' : 'CŨ')
    const name = document.querySelector<HTMLInputElement>('#odPane-chiTieuTen')!
    // Setting `value` from code fires no event, hence the `change` dispatched by hand.
    name.value = 'Màu'
    name.dispatchEvent(new Event('change', { bubbles: true }))
    await press('💾 Lưu')
    await isGone('odPane-maMau')
  }
  const stored = ['a', 'b'].map((id) => backend.documents.get(`${CONTROL_SAMPLES}/${id}`))
  expect(stored).toMatchObject([
    { chiTieuTen: 'Màu', chiTieu: '' },
    { chiTieuTen: 'Màu', chiTieu: 'ML' },
  ])
})
