/*
 * Runs the laboratory part of the workbook against a test backend and reads the stored documents
 * afterwards. A test stores a day's book or the factory's settings, opens the day, then calls the
 * writing functions or fills in and presses as a person would. Changes by a second person are
 * written straight to the backend between opening and saving. TabLyTam and the applied settings
 * are shared by the tests, so what one puts there has to be taken out again.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { drawNow } from '#components/screens'
import { type LabRun, STORAGE_LOTS, WORKBOOK_DAYS, WORKBOOK_SETTINGS, type WorkbookDay } from '#records/latex-workbook'
import { goiYPL1, luuPL1 } from './books/pl1'
import { moPTN } from './books/ptn'
import { applyAverages } from './lab-averages'
import { luuCauHinh, moCauHinh } from './parameters'
import { applySettings } from './specification'
import { fillIn, leaveDay, openDay, press, said } from './testing'
import { TabLyTam } from './workbook'

const day = '2026-03-02'
const path = `${WORKBOOK_DAYS}/A2_${day}`
const lot = `${STORAGE_LOTS}/A2_2026_B03_1`

afterEach(() => {
  leaveDay()
  // One test puts a stub here; left in place, it would take the calls of the tests after it.
  delete TabLyTam._dongBoNhap
})

// Run p2 has no TSC, and null is left out of the average: DRC is (30 + 31) / 2 = 30.5, TSC stays
// 32 and not 16. Cells beside the averages, such as mg 20, mst 300 and soCC '12', must survive the
// write.
test('averages reach all places that use a sample, and the sheet of two people keeps the cells of both', async () => {
  const run = (mau: string, kq: LabRun['kq']) => ({ loai: 'tscdrc', mau, kq })
  const backend = await withBackend({
    [path]: {
      factory: 'A2',
      ngay: day,
      ho: { h1: { hoSo: '1', nl: { mg: 20 } } },
      tc: { t1: { loai: 'HA', loId: 'A2_2026_B03_1' }, t2: { loai: 'LA', loId: 'other' } },
      clNgay: { HA: { mst: 300 } },
      ptn: {
        p1: run('hoNL:h1', { drc: 30, tsc: 32 }),
        p2: run('hoNL:h1', { drc: 31, tsc: null }),
        p3: run('cl:HA', { drc: 60.2 }),
        p4: run('lo:A2_2026_B03_1', { drc: 60.4 }),
      },
    } satisfies WorkbookDay,
    [lot]: { factory: 'A2', bon: 3, loai: 'HA', status: 'day', kn: { ptn_20260302: { ngay: day, soCC: '12' } } },
  })
  await openDay(day)
  // The lot is written only if the page knows it, so the test waits for the lots to be loaded.
  await vi.waitFor(() => expect(TabLyTam._lots).toHaveLength(1))
  const refilled = vi.fn()
  TabLyTam._dongBoNhap = refilled

  // 'khac:' and null name no place in the books and must pass without an error.
  await applyAverages(['hoNL:h1', 'cl:HA', 'lo:A2_2026_B03_1', 'khac:', null], day)
  expect(backend.documents.get(path)).toMatchObject({
    ho: { h1: { nl: { mg: 20, drc: 30.5, tsc: 32 } } },
    clNgay: { HA: { mst: 300, drc: 60.2 } },
  })
  expect(backend.documents.get(lot)).toMatchObject({ kn: { ptn_20260302: { soCC: '12', drc: 60.4 } } })
  // Only the lot whose sample was named is handed on, once; 'other', which t2 fills, is not.
  expect(refilled).toHaveBeenCalledExactlyOnceWith(day, ['A2_2026_B03_1'])

  // The suggestion is made before the other device writes, so the save has to join two versions:
  // chiThi comes from the other one, noiDungCa from this one, although null was stored there
  // meanwhile.
  await goiYPL1()
  backend.documents.update(path, { pl1: { chiThi: 'CT-9', noiDungCa: null } }) // meanwhile, on another device
  await luuPL1()
  const { pl1 } = backend.documents.get<WorkbookDay>(path)!
  expect(pl1).toMatchObject({ chiThi: 'CT-9', ngayCa: day })
  expect(pl1!.noiDungCa).toContain('Chu kỳ hoạt động máy ly tâm')
})

test('a run that was booked on the wrong sample takes its result along', async () => {
  // These weights give the results stored below: (11.236 − 10) / 2 = 61.8% TSC and 1.208 / 2 =
  // 60.4% DRC.
  const readings = { tlDia: 10, tlLatex: 2, tlSau: 11.236, tlLatexD: 2, tlKhoD: 1.208 }
  const { documents } = await withBackend({
    [path]: {
      factory: 'A2',
      ngay: day,
      clNgay: { HA: { mst: 700, tsc: 61.8, drc: 60.4 } },
      ptn: { p1: { loai: 'tscdrc', mau: 'cl:HA', tenMau: 'HA', lan: 1, ...readings, kq: { tsc: 61.8, drc: 60.4 } } },
    },
  })
  await openDay(day)
  moPTN('p1')
  fillIn({ pMau: 'cl:LA' })
  await press('Lưu')
  await vi.waitFor(() =>
    expect(documents.get<WorkbookDay>(path)!.clNgay).toEqual({
      HA: { mst: 700, tsc: null, drc: null },
      LA: { tsc: 61.8, drc: 60.4 },
    }),
  )
})

test('with a new standard solution in use an older run keeps its result, unless its person has it reckoned anew', async () => {
  // The result belongs to a strength of 0.1: 1.7 × 0.1 × 10.4 / 2.5 = 0.7072. The run itself
  // carries no strength.
  const run = { loai: 'nh3ph', mau: 'cl:HA', tlLatex: 2.5, vHCl: 10.4, ph: 10.5, kq: { nh3: 0.7072, ph: 10.5 } }
  const { documents } = await withBackend({ [path]: { factory: 'A2', ngay: day, ptn: { p1: run } } })
  await openDay(day)
  applySettings({ PTN: { nHCl: 0.098 } })
  const correct = async (cells: Record<string, string>, answer: string) => {
    moPTN('p1')
    fillIn({ pMau: 'cl:HA', ...cells })
    await press('Lưu')
    await press(answer)
    await vi.waitFor(() => expect(said()).toContain('Đã lưu'))
    // The next round opens the same run again, so the form must have left the document first.
    await vi.waitFor(() => expect(document.getElementById('pGhi')).toBeNull())
    return documents.get<WorkbookDay>(path)!.ptn!.p1!.kq
  }
  expect(await correct({ pGhi: '14 giờ' }, 'Giữ theo lúc thử')).toEqual(run.kq)
  // Reckoned with 0.098: 1.7 × 0.098 × 10.4 / 2.5 = 0.6931.
  expect(await correct({ pGhi: '15 giờ' }, 'Tính lại')).toEqual({ nh3: 0.6931, ph: 10.5 })
  applySettings({ PTN: { nHCl: 0.2 } })
  // A corrected volume changes the result even when the old strength is kept. That strength is
  // 0.098, from the last reckoning, and not the 0.2 now in use: 1.7 × 0.098 × 10.5 / 2.5 = 0.6997.
  expect(await correct({ km_vHCl: '10,5' }, 'Giữ theo lúc thử')).toEqual({ nh3: 0.6997, ph: 10.5 })
  applySettings(null)
})

test('two people change the process parameters: what each changed holds, and who writes over the other hears it', async () => {
  const settings = `${WORKBOOK_SETTINGS}/A2`
  const { documents } = await withBackend({ [settings]: { factory: 'A2', SPEC: { HA: { xlVFA: 0.06 } } } })
  await openDay(day)
  TabLyTam._cauHinh = documents.get(settings)
  applySettings(TabLyTam._cauHinh)
  moCauHinh()
  drawNow()
  // Stored after the form was drawn, so the form still goes by xlVFA 0.06 and knows nothing of
  // xlKOH.
  documents.set(settings, { factory: 'A2', SPEC: { HA: { xlVFA: 0.07, xlKOH: 0.55 } } })
  const type = (path: string, text: string) => {
    document.querySelector<HTMLInputElement>(`[data-cf="${path}"]`)!.value = text
  }
  type('SPEC.HA.nap.drc.min', '40')
  // A minimum above its maximum stops the save, and the form stays usable for the correction.
  expect(await luuCauHinh()).toBe(false)
  expect(said()).toContain('lớn hơn mức tối đa')
  type('SPEC.HA.nap.drc.min', '22')
  type('SPEC.HA.xlVFA', '0,05')
  type('SPEC.LA.nh3TC', '0,28')
  expect(await luuCauHinh()).toBe(true)
  expect(documents.get(settings)).toMatchObject({
    SPEC: { HA: { xlVFA: 0.05, xlKOH: 0.55, nap: { drc: { min: 22 } } }, LA: { nh3TC: 0.28 } },
    TY_TRONG: 0.94,
  })
  // The pattern allows no semicolon before 0,07: the overwritten xlVFA is the only value reported,
  // as xlKOH was not touched here.
  expect(said()).toMatch(/người khác cũng vừa ghi: [^;]+ 0,07\./)
  applySettings(null)
})
