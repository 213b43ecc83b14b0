import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import type { DiaryRow } from '#records/fertiliser'
import {
  FARMING_PLANS,
  FARMING_TEMPLATES,
  type FarmingPlan,
  type FarmingTask,
  type FarmingTemplate,
} from '#records/farming-calendar'
import { GARDEN_VISITS } from '#records/lot-visits'
import { db, doc, setDoc, updateDoc } from '#utils/db'
import { farmingYear, loadFarmingYear, reportTask, taskRows, authorStamp, readLotYear } from './calendar'
import { riskDays } from './core/mildew'
import { readMonths } from './core/months'
import {
  matchAcceptances,
  type AcceptedBy,
  doneByDiary,
  lotState,
  mergeTasks,
  statusOf,
  tasksOf,
  whyNoTasks,
} from './core/tasks'

const template = (more: Partial<FarmingTemplate> = {}): FarmingTemplate => ({
  id: 'cs_co',
  ten: 'Làm cỏ',
  dot: [
    { tu: 3, den: 4 },
    { tu: 9, den: 10 },
  ],
  lap: 2,
  klTheo: 'dt',
  ...more,
})
const lot = { loaiVuon: 'KTCB', namTrong: '2026', dienTich: 4.456 }

test('windows, times in each, and gardens that a work is not for', () => {
  expect(tasksOf(template(), lot, 2026).map(({ lan, tu, den, kl }) => [lan, tu, den, kl])).toEqual([
    [1, '2026-03-01', '2026-04-30', 4.46],
    [2, '2026-03-01', '2026-04-30', 4.46],
    [3, '2026-09-01', '2026-10-31', 4.46],
    [4, '2026-09-01', '2026-10-31', 4.46],
  ])
  expect(tasksOf(template({ hangThang: true, dot: [], lap: 1 }), lot, 2026)).toHaveLength(12)
  expect(whyNoTasks(template({ tuoiTu: 2 }), lot, 2026)).toBe('chưa tới tuổi')
  expect(whyNoTasks(template({ tuoiDen: 3 }), lot, 2029)).toBe('quá tuổi')
  expect(whyNoTasks(template({ tuoiTu: 1 }), { ...lot, namTrong: null }, 2026)).toBe('thiếu năm trồng')
  expect(whyNoTasks(template(), { ...lot, loaiVuon: 'TL' }, 2026)).toContain('loại vườn')
})

const task = (more: Partial<FarmingTask> = {}): FarmingTask => ({
  ma: 'cs_co',
  lan: 1,
  tu: '2026-03-01',
  den: '2026-04-30',
  kl: 1,
  ...more,
})
const baoXong = { ngay: '2026-04-02', kl: 1, by: 'u', byName: 'U', at: '' }

test('a plan that is made again keeps what teams said, and moves its days', () => {
  const old = [task({ baoXong }), task({ ma: 'gone' }), task({ ma: 'kept', baoXong })]
  const fresh = [task({ tu: '2026-05-01', den: '2026-05-31' }), task({ lan: 2, ma: 'a', den: '2026-01-31' })]
  const { viec, ...counts } = mergeTasks(old, fresh, '2026-06-01')
  expect(counts).toEqual({ them: 1, bo: 1, giu: 1 })
  expect(viec.map(({ ma, tu, truocLap, baoXong: done }) => [ma, tu, !!truocLap, !!done])).toEqual([
    ['a', '2026-03-01', true, false],
    ['kept', '2026-03-01', false, true],
    ['cs_co', '2026-05-01', false, true],
  ])
})

test('a report stays with the months of its work when a template gets an earlier one', () => {
  const window = (lan: number, from: string, to: string) => task({ lan, tu: `2026-${from}-01`, den: `2026-${to}-30` })
  const report = (ngay: string) => ({ baoXong: { ...baoXong, ngay } })
  const old = [
    { ...window(1, '05', '06'), ...report('2026-06-17') },
    { ...window(2, '10', '11'), ...report('2026-11-30') },
  ]
  const days = (fresh: FarmingTask[]) =>
    mergeTasks(old, fresh, '2026-12-24').viec.map(({ lan, tu, baoXong: done }) => [lan, tu.slice(5, 7), done?.ngay])
  const [may, november] = ['2026-06-17', '2026-11-30']
  expect(days([window(1, '02', '02'), window(2, '05', '06'), window(3, '10', '11')])).toEqual([
    [1, '02', undefined],
    [2, '05', may],
    [3, '10', november],
  ])
  expect(days([window(1, '02', '02'), window(2, '06', '07')])).toEqual([
    [1, '02', undefined],
    [2, '06', may],
    [3, '10', november],
  ])
})

test('each minutes record accepts one task: its kind, its disease, up to 15 days late', () => {
  const templates = new Map([
    ['cs_co', template({ loaiBB: 'benh', bbBenh: 'Phấn trắng' })],
    ['cs_bon2', template({ loaiBB: 'bonphan' })],
  ])
  const minutes = (ngay: string, benh = 'Phấn trắng') =>
    ({ loai: 'nongvu', loaiNV: 'benh', ngay, so: { benh } }) as unknown as AcceptedBy
  const of = (tasks: FarmingTask[], found: AcceptedBy[]) =>
    [...matchAcceptances(tasks, found, templates).keys()].map(({ lan }) => lan)
  const two = [task({ lan: 2 }), task()]
  expect(of(two, [minutes('2026-05-15')])).toEqual([1])
  expect(of(two, [minutes('2026-05-15', 'phấn trắng ')])).toEqual([1]) // as a phone types it
  expect(of(two, [minutes('2026-05-16')])).toEqual([])
  expect(of(two, [minutes('2026-04-01', 'Nấm hồng')])).toEqual([])
  const spread = (lan: number) => ({ loai: 'bonphan', lan, ngay: '2026-12-30' }) as unknown as AcceptedBy
  expect(of([task({ ma: 'cs_bon2' })], [spread(1)])).toEqual([])
  expect(of([task({ ma: 'cs_bon2' })], [spread(2)])).toEqual([1])
})

test('states of a task and of a lot', () => {
  const diary = [
    { lan: 1, ngay: '2026-05-03', createdByName: 'A' },
    { lan: 1, ngay: '2026-05-20', createdByName: 'B' },
  ] as DiaryRow[]
  expect(doneByDiary(task({ ma: 'cs_bon1' }), undefined, diary)).toMatchObject({ ngay: '2026-05-20', byName: 'B' })
  expect(doneByDiary(task({ ma: 'cs_bon2' }), undefined, diary)).toBeUndefined()
  const state = (one: FarmingTask, day: string, kind = '') =>
    statusOf(one, template({ loaiBB: kind }), one.baoXong, false, day)
  expect([state(task(), '2026-02-28'), state(task(), '2026-03-01'), state(task(), '2026-05-01')]).toEqual([
    'chuaden',
    'denhan',
    'quahan',
  ])
  expect(state(task({ truocLap: true }), '2026-05-01')).toBe('truoclap')
  expect([state(task({ baoXong }), '', 'co'), state(task({ baoXong }), '')]).toEqual(['xong', 'hoanthanh'])
  expect(lotState(['hoan'])).toBe('khong')
  expect(lotState(['nt', 'nt', 'quahan', 'denhan'])).toBe('quahan')
})

test('months as people type them', () => {
  const windows = (text: string) => readMonths(text).dot.map(({ tu, den }) => `${tu}-${den}`)
  expect(windows('12; 1-4')).toEqual(['12-12', '1-4'])
  expect(windows('T3, t5 – t6')).toEqual(['3-3', '5-6'])
  expect(readMonths('Hằng tháng')).toEqual({ dot: [], hangThang: true, loi: '' })
  expect(readMonths('11-2').loi).toContain('từ ≤ đến')
  expect([readMonths('13').loi, readMonths('0').loi].every((said) => said.startsWith('Đợt'))).toBe(true)
  expect([readMonths('3-').loi, readMonths(' ').loi]).toEqual(['Không hiểu "3-"', 'Nhập ít nhất một đợt tháng'])
})

test('mornings on which mildew spreads', () => {
  const hours = [
    ['2027-01-02T08:00', 28, 80],
    ['2027-01-02T07:00', 20, 90],
    ['2027-01-01T08:00', 25, 85],
    ['2027-01-03T09:00', 25, 95],
    ['2027-01-04T06:00', 28.1, 95],
    ['2027-01-05T06:00', 25, 79],
    ['2027-01-06T06:00', null, 95],
  ] as const
  const forecast = {
    time: hours.map(([time]) => time),
    temperature_2m: hours.map(([, warmth]) => warmth),
    relative_humidity_2m: hours.map(([, , damp]) => damp),
  }
  expect(riskDays(forecast)).toEqual([
    { ngay: '2027-01-01', cao: false },
    { ngay: '2027-01-02', cao: true },
  ])
})

const plan = { nam: 2026, loCode: 'VA1', loKey: 'VA1', idphongban: 'DV.VA', idbophan: '', vc: 'KD' }

test('a dossier reads the year of its lot alone, and has what the calendar of all lots has', async () => {
  const [own, other] = [
    { ...plan, nam: farmingYear.nam },
    { ...plan, nam: farmingYear.nam, loCode: 'VA2', loKey: 'VA2' },
  ]
  const minutes = { loCode: 'VA1', loKey: 'VA1', loai: 'nongvu', loaiNV: 'khac', ngay: `${farmingYear.nam}-03-01` }
  await withBackend({
    [`${FARMING_PLANS}/a`]: { ...own, viec: [task({ lan: 2 }), task()] },
    [`${FARMING_PLANS}/b`]: { ...other, viec: [task()] },
    [`${GARDEN_VISITS}/m`]: minutes,
    [`${GARDEN_VISITS}/n`]: { ...minutes, loCode: 'VA2', loKey: 'VA2' },
  })
  const alone = await readLotYear('VA1')
  expect([farmingYear.loaded, alone.tasks.length, alone.minutes.map(({ id }) => id)]).toEqual([false, 2, ['m']])
  await loadFarmingYear()
  expect(await readLotYear('VA1')).toEqual(alone)
})

test('a year that could not be read is not shown as an empty one while it is read again', async () => {
  await withBackend({}, { as: { uid: 'u', role: 'user', status: 'inactive' } })
  await loadFarmingYear(2026)
  expect(farmingYear.problem).toContain('kế hoạch')
  const again = loadFarmingYear()
  expect(farmingYear.loaded).toBe(false)
  await again
})

test('two people report different tasks of one lot; teams change nothing else of a plan', async () => {
  const person = { role: 'user', status: 'active' } as const
  const { documents } = await withBackend(
    {
      'categoryPersonnel/u': person,
      'cansanluong_config/doi_managers': { map: { u: ['DV.VA'] } },
      [`${FARMING_PLANS}/a`]: { ...plan, viec: [task(), task({ lan: 2 })] },
      [`${FARMING_PLANS}/b`]: { ...plan, idphongban: 'DV.SV', viec: [task()] },
      [`${FARMING_TEMPLATES}/cs_co`]: template(),
      'cansanluong_lo/VA1': { idvc_danhmuc_lo: 'VA1', idphongban: 'DV.VA', dienTich: 4 },
    },
    { as: { uid: 'u', ...person } },
  )
  await loadFarmingYear(2026)
  documents.set(`${FARMING_PLANS}/a`, { ...plan, viec: [task(), task({ lan: 2, baoXong })] })
  const say = (planId: string, lan: number, more = {}, seen = ',') =>
    reportTask({ planId, ma: 'cs_co', lan, seen, now: authorStamp(), baoXong: { ...baoXong, at: 'now', ...more } }, '')
  await say('a', 1)
  const stored = () => (documents.get(`${FARMING_PLANS}/a`) as unknown as FarmingPlan).viec
  expect(stored().map((one) => !!one.baoXong)).toEqual([true, true])
  expect(taskRows().filter(({ report }) => report)).toHaveLength(1) // what was said here is shown at once
  await expect(say('a', 9)).rejects.toThrow('có thể vừa sinh lại')
  await expect(say('x', 1)).rejects.toThrow('không còn trên máy chủ')
  await expect(say('b', 1)).rejects.toThrow()
  const change = (fields: object) => updateDoc(doc(db, FARMING_PLANS, 'a'), fields)
  await say('a', 1, { kl: 8, at: 'later' }, 'now,') // twice over the lot
  await expect(say('a', 1, { kl: 400 }, 'later,')).rejects.toThrow('lớn hơn diện tích lô trong danh mục (4,00 ha).')
  await expect(change({ viec: [task({ den: '2027-01-31' }), task({ lan: 2 })] })).rejects.toThrow()
  await expect(change({ idphongban: 'DV.SV' })).rejects.toThrow()
  await expect(setDoc(doc(db, 'sanluong_nongvu_mau', 'x'), { ten: 'x' })).rejects.toThrow()
  expect(farmingYear.problem).toBe('')
})
