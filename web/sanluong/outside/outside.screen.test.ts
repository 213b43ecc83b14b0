/*
 * Drives the outside-garden form through the published module, against a backend filled with test
 * documents, and checks what ends up stored. One garden, VĐ4, passes through its whole life:
 * registered, edited by two people at once, handed to another contractor, and corrected after its
 * lots are gone. Each stage builds on the documents and the loaded register that the one before
 * left behind, so the order cannot be changed. Other people's work is imitated by writing to the
 * backend directly, without telling the open form.
 */
import { afterAll, expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { drawNow } from '#components/screens'
import { DOIS, LOS, refill, TOS } from '#sanluong/page'
import { teamManagers } from '#sanluong/rights'
import { showDay, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { SanluongVuonNgoai } from './outside-register'
import { gardenRegister } from './outside-state'

// The register, the managers and the three lists are module state shared with whatever else
// imports them, so they are emptied again, and so is the page.
afterAll(() => {
  gardenRegister.gardens = undefined
  delete teamManagers.leader
  publish({ currentUser: null })
  for (const list of [DOIS, TOS, LOS]) refill<unknown>(list, [])
  document.body.replaceChildren()
})

/**
 * Each lot has 2.5 ha, so the expected area tells how many lots were counted: 2.5 for one, 5 for
 * both.
 */
const lots = ['1', '2'].map((ten_lo) => ({
  idvc_danhmuc_lo: `J${ten_lo}`,
  ten_lo,
  idphongban: 'J',
  idbophan: 'J.1',
  dienTich: 2.5,
  chung_chi: 'PEFC' as const,
}))
/**
 * Setting a value by script raises no event, so the change is sent by hand. Drawing at once lets
 * the next step work on the updated form.
 */
const fill = (id: string, value: string) => {
  const field = document.getElementById(id) as HTMLInputElement
  field.value = value
  field.dispatchEvent(new Event('change'))
  drawNow()
}

test('a team leader registers a garden; a code or lot that somebody took meanwhile is refused, and the input stays', async () => {
  const backend = await withBackend(
    {
      'cansanluong_config/doi_managers': { map: { leader: ['J'] } },
      ...Object.fromEntries(lots.map((lot) => [`cansanluong_lo/${lot.idvc_danhmuc_lo}`, lot])),
    },
    { as: { uid: 'leader', role: 'user', hoTen: 'Lê An' } },
  )
  document.body.innerHTML = '<div id="page"></div><div id="dialogs"></div><div id="vnBang"></div>'
  // The user's rights on gardens are set up by the team list below: leader of J, but not of K.
  publish({ currentUser: { uid: 'leader', id: 'leader', hoTen: 'Lê An' }, CAN_EDIT: false })
  teamManagers.leader = ['J']
  refill(DOIS, [
    { id: 'J', idphongban: 'J' },
    { id: 'K', idphongban: 'K' },
  ])
  refill(TOS, [{ id: 'J.1', idbophan: 'J.1', idphongban: 'J' }])
  refill(
    LOS,
    lots.map((lot) => ({ ...lot, id: lot.idvc_danhmuc_lo })),
  )
  await SanluongVuonNgoai.render()
  const dialog = SanluongVuonNgoai.moSua(null)!
  drawNow()
  // Typed in small letters, and expected below as VĐ4.
  fill('vnMa', 'vđ4')
  fill('vnTen', 'Vành đai 4')
  fill('vnTo', 'J.1')
  // Two spellings of a lot on two lines, with and without the word in front; both are expected to
  // be ticked.
  fill('vnDan', 'lô 1\n2')
  SanluongVuonNgoai._dan()
  drawNow()

  // Somebody else takes J2 after the form was opened. The register in memory does not know of it,
  // so only a check against the stored documents can refuse the save.
  backend.documents.set('cansanluong_vuon_ngoai/TLL', { ma: 'TLL', lo: ['J2'], idphongban: 'J' })
  expect(await SanluongVuonNgoai.luu(dialog)).toBe(false)
  expect(dialog.problem).toBe('Lô đang thuộc vườn khác: 2 → TLL. Bỏ tick ở vườn kia trước.')
  // The same dialog goes on after the refusal: only the lot in dispute is unticked, and the name
  // and code typed before must still be there.
  SanluongVuonNgoai._tick('J2', false)
  await SanluongVuonNgoai.luu(dialog)
  expect(backend.documents.get('cansanluong_vuon_ngoai/VĐ4')).toMatchObject({
    ma: 'VĐ4',
    ten: 'Vành đai 4',
    lo: ['J1'],
    dienTich: 2.5,
    chungChi: '100P',
    active: true,
    updatedByName: 'Lê An',
  })
  // The dialog was opened for a new garden, so saving it once more meets the code that it has just
  // stored itself.
  expect(await SanluongVuonNgoai.luu(dialog)).toBe(false)
  expect(dialog.problem).toBe('Mã VĐ4 đã có — mở dòng đó để sửa.')
  dialog.close()
  await SanluongVuonNgoai.nap()
  drawNow()
  expect(document.getElementById('vnBang')!.textContent).toContain('✓ Đang dùng')

  // Two people in one garden: each keeps what the other has changed.
  const again = SanluongVuonNgoai.moSua('VĐ4')!
  drawNow()
  // A second lot and a telephone number that the open form has not seen, with a time of change
  // later than any it can have read.
  const theirs = { lo: ['J1', 'J2'], dienThoai: '0900', updatedAt: '2099-01-01T00:00:00.000Z' }
  // TLL is deleted in the same commit, which frees J2; otherwise the lot would stand in two
  // gardens.
  backend.documents.commit([
    { delete: 'cansanluong_vuon_ngoai/TLL' },
    { set: 'cansanluong_vuon_ngoai/VĐ4', data: theirs, merge: true },
  ])
  fill('vnTen', 'Vành đai Bắc')
  await SanluongVuonNgoai.luu(again)
  // Their lots and telephone number survive next to the new name. The area must be 5, that is 2 ×
  // 2.5, although the form was opened with one lot.
  expect(backend.documents.get('cansanluong_vuon_ngoai/VĐ4')).toMatchObject({
    ten: 'Vành đai Bắc',
    lo: ['J1', 'J2'],
    dienTich: 5,
    dienThoai: '0900',
  })
  again.close()

  // Last month is paid after the garden has gone on to somebody else. A lot whose code was corrected since stays in it.
  const corrected = { ...lots[1]!, idvc_danhmuc_lo: 'J9', maCu: ['J2'] }
  // J2 becomes J9 and keeps its former code in `maCu`, while the stored garden still lists J2.
  backend.documents.commit([{ delete: 'cansanluong_lo/J2' }, { set: 'cansanluong_lo/J9', data: corrected }])
  refill(LOS, [
    { ...lots[0]!, id: 'J1' },
    { ...corrected, id: 'J9' },
  ])
  backend.documents.update('cansanluong_vuon_ngoai/VĐ4', { nguoiNhanKhoan: 'Võ Hải', ghiChu: 'Gần suối' })
  // Has to follow the refill: loadRegister translates former lot codes by means of LOS at the time
  // of loading.
  await SanluongVuonNgoai.nap()
  const handedOn = SanluongVuonNgoai.moSua('VĐ4')!
  drawNow()
  fill('vnNguoi', 'Lê Bình')
  // The save is started but not awaited, because it waits for the answer to a question. Awaiting
  // it before the click would hang the test.
  const answer = async (label: string) => {
    const saved = SanluongVuonNgoai.luu(handedOn)
    const button = () => [...document.querySelectorAll('button')].find((one) => one.textContent!.includes(label))
    await expect.poll(button).toBeTruthy()
    button()!.click()
    return saved
  }
  // Going back to look again stores nothing, and the dialog stays open for the second attempt.
  expect(await answer('Xem lại')).toBe(false)
  expect(backend.documents.get('cansanluong_vuon_ngoai/VĐ4')).toMatchObject({ nguoiNhanKhoan: 'Võ Hải' })
  await answer('Đúng, đổi người')
  // The former holder is added behind the existing remark, with today as the last day, and the
  // corrected lot code is now stored too.
  expect(backend.documents.get('cansanluong_vuon_ngoai/VĐ4')).toMatchObject({
    lo: ['J1', 'J9'],
    nguoiNhanKhoan: 'Lê Bình',
    ghiChu: `Gần suối; Võ Hải nhận khoán đến ${showDay(today())}`,
  })
  handedOn.close()

  // Its trees are felled and the lots have left the catalogue: who tapped it can still be corrected, and paid.
  refill(LOS, [])
  // With an empty catalogue loadRegister finds no current code and keeps the stored ones, so the
  // garden still has J1 and J9.
  await SanluongVuonNgoai.nap()
  const felled = SanluongVuonNgoai.moSua('VĐ4')!
  drawNow()
  fill('vnDT', '0911')
  await SanluongVuonNgoai.luu(felled)
  expect(backend.documents.get('cansanluong_vuon_ngoai/VĐ4')).toMatchObject({ lo: ['J1', 'J9'], dienThoai: '0911' })
})
