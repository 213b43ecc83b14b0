/*
 * Drives the proficiency round's screen against the documents of a test backend. One test makes
 * the save behind a file removal fail; the other changes the stored round while it is open, saves
 * twice, then backs out of a save with a doubtful score. Both store their rounds through
 * withBackend, load the book and open the round, in that order, then compare what is shown with
 * what is stored. The user and the open round are module state, so they are put back and closed at
 * the end.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { PT_ROUNDS, type PtRound, type PtRow } from '#records/laboratory-assurance'
import { modules } from '#utils/modules'
import { proficiencyRounds } from './assurance-books'
import { QlclAssurance } from './assurance-module'
import { open, proficiencyRegister } from './tabs/pt'

const before = modules.currentUser
beforeAll(() => void (modules.currentUser = { id: 'tester', role: 'admin' } as typeof modules.currentUser))
afterAll(() => {
  modules.currentUser = before
  QlclAssurance.closeRound()
})

test('files stay as they are stored when the round cannot be saved', async () => {
  const scan = (ten: string) => ({ ten, duong: `x/${ten}`, url: '', co: 1, ngay: '' })
  const row = {
    ma: 'CB',
    nguoiThucHien: '',
    kqPhong: null,
    giaTriGan: null,
    sd: null,
    z: null,
    kyHieu: null,
    ghiChu: '',
  }
  const round = {
    nam: 2026,
    dot: 1,
    tepBaoCao: [scan('bao-cao.pdf')],
    chiTieu: [{ ...row, hoSo: [scan('phieu.pdf')] }],
  }
  const { documents } = await withBackend({ [`${PT_ROUNDS}/r`]: round })
  await proficiencyRounds.load()
  const pane = document.createElement('div')
  pane.id = 'ptPane'
  document.body.append(pane)
  open()
  QlclAssurance.openRound('r')
  // The icon is looked for in the pane, the confirming button in the whole document. Both are
  // waited for, as each may appear only after a redraw.
  const remove = async (name: string) => {
    const press = (find: () => HTMLElement | null | undefined) => vi.waitUntil(find).then((one) => one!.click())
    await press(() => pane.querySelector<HTMLElement>(`[aria-label="Xóa tệp: ${name}"]`))
    await press(() => [...document.querySelectorAll('button')].find((one) => one.textContent?.trim() === 'Xóa tệp'))
  }
  await remove('bao-cao.pdf')
  // The first removal shows that a save normally gets through; without it the failure below would
  // prove little.
  await vi.waitUntil(() => !documents.get<PtRound>(`${PT_ROUNDS}/r`)!.tepBaoCao!.length)

  // With its document gone, the round can't be saved, so the file must still be listed after the
  // attempt.
  documents.delete(`${PT_ROUNDS}/r`)
  await remove('phieu.pdf')
  await vi.waitUntil(() => document.body.textContent!.includes('hồ sơ chưa lưu được'))
  expect(pane.textContent).toContain('phieu.pdf')
  pane.remove()
})

test('a saved round stays open with what a colleague has entered meanwhile', async () => {
  const row = (ma: string) => ({
    ma,
    nguoiThucHien: '',
    kqPhong: null,
    giaTriGan: null,
    sd: null,
    z: null,
    kyHieu: null,
  })
  const { documents } = await withBackend({
    // As an older program stored it, the last score keeps nobody from saving the rest.
    [`${PT_ROUNDS}/r`]: {
      nam: 2026,
      dot: 1,
      nhom: 'SVR',
      chiTieu: [row('CB'), row('TRO'), { ...row('BH'), z: '1.2' }],
    },
    [`${PT_ROUNDS}/bare`]: { nam: 2022, dot: 1 },
  })
  await proficiencyRounds.load()
  expect(proficiencyRounds.byId('bare')!.chiTieu).toEqual([])
  QlclAssurance.openRound('r')
  // Entered by a colleague after the round was opened: the form still holds null for CB, and
  // saving the second row must not write that null over 0.021.
  documents.update(`${PT_ROUNDS}/r`, {
    chiTieu: [{ ...row('CB'), kqPhong: 0.021 }, row('TRO'), { ...row('BH'), z: '1.2' }],
  })
  const shown = () => proficiencyRegister.row!.chiTieu.map(({ kqPhong }) => kqPhong)
  proficiencyRegister.row!.chiTieu[1]!.kqPhong = 0.4
  await proficiencyRegister.luu()
  expect(shown()).toEqual([0.021, 0.4, null])
  // A second edit after the first save shows that the form still works on the live row.
  QlclAssurance._ptSetCell(1, 'kqPhong', 0.41)
  await proficiencyRegister.luu()
  const [first, second] = documents.get<PtRound>(`${PT_ROUNDS}/r`)!.chiTieu
  expect(first).toMatchObject({ kqPhong: 0.021 })
  expect(second).toMatchObject({ kqPhong: 0.41, phuongPhap: 'TCVN 6087:2010' })

  // These give (41 - 0.4) / 0.01 = 4060, the z-score named in the question below.
  for (const [field, value] of Object.entries({ kqPhong: 41, giaTriGan: 0.4, sd: 0.01 }))
    QlclAssurance._ptSetCell(1, field as keyof PtRow, value)
  // Not awaited yet: the promise settles only once the question has been answered, so awaiting it
  // here would hang.
  const asked = QlclAssurance.saveRound()
  await vi.waitFor(() => expect(document.body.textContent).toContain('Tro: z-score 4060'))
  const no = [...document.querySelectorAll('button')].find(({ textContent }) => textContent!.trim() === 'Xem lại')
  no!.click()
  expect(await asked).toBe(false)
})
