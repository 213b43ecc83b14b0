import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import type { Panel } from '#records/panels'
import { addDays, today } from '#utils/dates'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { loadMaster, loadPc } from '#sanluong/catalogs'
import { PCS, TRASHED_PANELS, ENDED_PANELS } from '#sanluong/page'
import { SanluongAssign } from './assign'
import {
  archivePanel,
  changePanel,
  createPanels,
  mainPanelBeside,
  moveToLots,
  purgePanel,
  reopenPanel,
  restorePanel,
  panelFormValues,
  wasWeighed,
} from './panels'

const entry = {
  team: 'J',
  point: 'J.1',
  lot: 'VA1',
  kind: 'chinh' as const,
  ordinal: 1,
  sessions: ['A', 'B'],
  worker: 'CN1',
  from: '2026-03-01',
  hectares: 1.5,
  trees: 300,
}
const change = { ...entry, session: 'A', from: '2026-05-01' }

/** As the form does it: all else stays. */
async function correctDay(id: string, from: string, also = {}) {
  await loadPc()
  const panel = PCS.find((one) => one.id === id)!
  const shown = panelFormValues(panel) as Parameters<typeof changePanel>[1]
  await changePanel(id, { ...shown, ...also, from, isOtherDay: true }, panel)
}

async function garden(documents: Record<string, object> = {}) {
  const backend = await withBackend(documents)
  await CatalogCache.forget('cansanluong_phancao')
  await loadPc()
  const panel = (id: string) => backend.documents.get<Panel>(`cansanluong_phancao/${id}`)
  const ledger = (code: string) =>
    backend.documents
      .list<Record<string, string>>('cansanluong_phancong', { where: [['phanCaoId', '==', code]], orderBy: 'tuNgay' })
      .map(({ data }) => `${data.idnhanvien} ${data.toId} ${data.tuNgay}–${data.denNgay ?? ''}`)
  return { backend, panel, ledger }
}

test('new panels: one for each session, all or none, with their lines in the ledger', async () => {
  const { panel, ledger } = await garden()
  expect(await createPanels(entry)).toEqual(['VA1_A01', 'VA1_B01'])
  expect(panel('VA1_B01__2026-03-01')).toMatchObject({ nhom: 'Phần chính', idnhanvien: 'CN1', ngay_hethieuluc: null })
  expect(ledger('VA1_A01')).toEqual(['CN1 J.1 2026-03-01–'])
  await expect(createPanels({ ...entry, sessions: ['C', 'A'], ordinal: 2 })).rejects.toThrow(
    'đã có phần CHÍNH "VA1_A01"',
  )
  expect(panel('VA1_C02__2026-03-01')).toBeNull()
})

test('another tapper takes the period over, another point begins a new one', async () => {
  const { panel, ledger } = await garden()
  await createPanels(entry)
  const id = 'VA1_A01__2026-03-01'
  await changePanel(id, { ...change, worker: 'CN2' })
  expect(panel(id)).toMatchObject({ idnhanvien: 'CN2', assignedAt: '2026-05-01', ngay_hieuluc: '2026-03-01' })
  expect(ledger('VA1_A01')).toEqual(['CN1 J.1 2026-03-01–2026-04-30', 'CN2 J.1 2026-05-01–'])

  await expect(changePanel(id, { ...change, worker: 'CN2', session: 'B' })).rejects.toThrow('Phiên mã (A)')
  await expect(changePanel(id, { ...change, worker: '', from: '2026-02-01' })).rejects.toThrow('không nhập lùi được')

  await changePanel(id, { ...change, worker: 'CN2', point: 'J.2', from: '2026-06-01' })
  expect(panel(id)).toMatchObject({ idbophan: 'J.1', ngay_hethieuluc: '2026-05-31', ketThucLyDo: 'chuyen_to' })
  expect(panel('VA1_A01__2026-06-01')).toMatchObject({ idbophan: 'J.2', idnhanvien: 'CN2', ngay_hethieuluc: null })
  expect(ledger('VA1_A01').slice(1)).toEqual(['CN2 J.1 2026-05-01–2026-05-31', 'CN2 J.2 2026-06-01–'])
})

test('panels follow their lot to another reception point with their tappers, whenever those took them over', async () => {
  const { panel, ledger } = await garden()
  const [now, soon] = [today(), addDays(today(), 9)]
  await createPanels(entry)
  await createPanels({ ...entry, sessions: ['C'], from: soon })
  await loadPc()
  // One that somebody has put into the trash meanwhile keeps none of the others back.
  const gone = { ...PCS[0]!, id: 'gone', idvc_phancao: 'VA1_Z01' }
  const lot = { idvc_danhmuc_lo: 'VA1', idphongban: 'J', idbophan: 'J.2' }
  const left = await moveToLots([gone, ...PCS].map((panel) => ({ panel, lot })))
  expect(left).toMatchObject([{ panel: gone, reason: expect.stringContaining('không còn hiệu lực') }])
  expect(panel(`VA1_A01__${now}`)).toMatchObject({ idbophan: 'J.2', idnhanvien: 'CN1', ngay_hethieuluc: null })
  expect(panel('VA1_A01__2026-03-01')).toMatchObject({ idbophan: 'J.1', ngay_hethieuluc: addDays(now, -1) })
  expect(ledger('VA1_B01')).toEqual([`CN1 J.1 2026-03-01–${addDays(now, -1)}`, `CN1 J.2 ${now}–`])
  expect(panel(`VA1_C01__${soon}`)?.idbophan).toBe('J.2')
})

test('the day of a hand-over is put right, and the ledger follows; so is the first day of a period', async () => {
  const { panel, ledger } = await garden()
  await createPanels(entry)
  const id = 'VA1_A01__2026-03-01'
  await changePanel(id, { ...change, worker: 'CN2' })
  await correctDay(id, '2026-04-20', { trees: 310 })
  const righted = { idnhanvien: 'CN2', assignedAt: '2026-04-20', ngay_hieuluc: '2026-03-01', so_cay_cao: 310 }
  expect(panel(id)).toMatchObject(righted)
  expect(ledger('VA1_A01')).toEqual(['CN1 J.1 2026-03-01–2026-04-19', 'CN2 J.1 2026-04-20–'])
  await expect(correctDay(id, '2026-03-01')).rejects.toThrow('nhận phần cạo này từ 01/03/2026')
  await expect(changePanel(id, { ...change, worker: 'CN1', from: '2062-12-24' })).rejects.toThrow('không quá 31 ngày')
  const before = changePanel(id, { ...change, worker: 'CN3', from: '2026-04-10' })
  await expect(before, 'while CN1 still had it').rejects.toThrow('nhận phần cạo này từ 20/04/2026')

  await changePanel(id, { ...change, worker: 'CN2', point: 'J.2', from: '2026-06-01' })
  await loadPc()
  await correctDay('VA1_A01__2026-06-01', '2026-05-25')
  expect([panel(id)?.ngay_hethieuluc, panel('VA1_A01__2026-06-01')?.ngay_hieuluc]).toEqual(['2026-05-24', '2026-05-25'])
  expect(ledger('VA1_A01').slice(1)).toEqual(['CN2 J.1 2026-04-20–2026-05-24', 'CN2 J.2 2026-05-25–'])

  // Two tappers change for some days and back: his first days stay, also when he comes back on the day that was corrected.
  const other = 'VA1_B01__2026-03-01'
  await changePanel(other, { ...change, session: 'B', worker: 'CN2', from: '2026-05-10' })
  await correctDay(other, '2026-05-01')
  for (const [worker, from] of [
    ['CN1', '2026-05-05'],
    ['CN2', '2026-05-10'],
  ] as const)
    await changePanel(other, { ...change, session: 'B', worker, from })
  expect(ledger('VA1_B01').slice(1)).toEqual([
    'CN2 J.1 2026-05-01–2026-05-04',
    'CN1 J.1 2026-05-05–2026-05-09',
    'CN2 J.1 2026-05-10–',
  ])
})

test('hand-overs in the last days before a new plan leave its tappers their days', async () => {
  const { backend, panel, ledger } = await garden()
  await createPanels(entry)
  const [id, now] = ['VA1_A01__2026-03-01', today()]
  const [last, next] = [addDays(now, 5), addDays(now, 6)]
  const closed = { ngay_hethieuluc: last, closedByImport: 'x', ketThucLyDo: 'doi_cong_nhan' }
  backend.documents.update(`cansanluong_phancao/${id}`, closed)
  backend.documents.set('cansanluong_phancao/next', { ...panel(id), ngay_hethieuluc: null, ngay_hieuluc: next })
  const planned = { phanCaoId: 'VA1_A01', phien: 'A', toId: 'J.1', idnhanvien: 'CN9', tuNgay: next }
  await SanluongAssign.openAssignment({ ...planned, source: 'import-pc:x' })

  await changePanel(id, { ...change, worker: 'CN2', from: now })
  const first = `CN1 J.1 2026-03-01–${addDays(now, -1)}`
  expect(ledger('VA1_A01')).toEqual([first, `CN2 J.1 ${now}–${last}`, `CN9 J.1 ${next}–`])
  await correctDay(id, addDays(now, -1))
  expect(ledger('VA1_A01')[1]).toBe(`CN2 J.1 ${addDays(now, -1)}–${last}`)
  await SanluongAssign.transferWorker({ idnhanvien: 'CN2', loai: 'to', denTo: 'J.3', ngayHieuLuc: addDays(now, 2) })
  expect(ledger('VA1_A01').slice(1)).toEqual([`CN2 J.1 ${addDays(now, -1)}–${addDays(now, 1)}`, `CN9 J.1 ${next}–`])
  // Who goes on at another point had the panel since before the ledger began.
  const old = {
    ...panel(id),
    idvc_phancao: 'VA1_C01',
    idphiencao: 'C',
    idnhanvien: 'CN9',
    assignedAt: '',
    trongChoPhan: false,
  }
  backend.documents.set('cansanluong_phancao/old', old)
  await SanluongAssign.openAssignment({ ...planned, phanCaoId: 'VA1_C01', phien: 'C', toId: 'J.2' })
  await SanluongAssign.retireWorker('CN9', now)
  expect(ledger('VA1_C01')[0]).toBe(`CN9 J.1 2026-03-01–${now}`)
})

test('who saves an older view of a panel keeps what others have changed since', async () => {
  const { backend, panel, ledger } = await garden()
  await createPanels(entry)
  await loadPc()
  const id = 'VA1_A01__2026-03-01'
  const first = PCS.find((one) => one.id === id)!
  await changePanel(id, { ...change, worker: 'CN2', hectares: 2 })
  await changePanel(id, { ...change, trees: 310 }, first)
  expect(panel(id)).toMatchObject({ idnhanvien: 'CN2', dien_tich: 2, so_cay_cao: 310 })
  expect(ledger('VA1_A01')).toHaveLength(2)
  await expect(changePanel(id, { ...change, worker: 'CN3' }, first)).rejects.toThrow('Người khác vừa đổi')
  // Pressed again, because the answer got lost: nobody else has changed anything.
  const stands = panel(id)!
  await changePanel(id, { ...change, worker: 'CN2', from: stands.assignedAt! }, first)
  expect([panel(id)?.idnhanvien, ledger('VA1_A01').length]).toEqual(['CN2', 2])

  // An import has begun the panel's next period while the form was open.
  const [now, next] = [today(), `VA1_A01__${today()}`]
  backend.documents.set(`cansanluong_phancao/${next}`, { ...stands, ngay_hieuluc: now, assignedAt: '' })
  backend.documents.update(`cansanluong_phancao/${id}`, { ngay_hethieuluc: addDays(now, -1) })
  await changePanel(id, { ...change, worker: 'CN2', hectares: 3 }, { ...stands })
  expect([panel(id)?.dien_tich, panel(next)?.dien_tich, panel(next)?.idnhanvien]).toEqual([2, 3, 'CN2'])
  await expect(changePanel(id, { ...change, worker: 'CN3' }, first)).rejects.toThrow('Người khác vừa đổi')

  await expect(purgePanel(id)).rejects.toThrow('vừa được khôi phục')
  backend.documents.update(`cansanluong_phancao/${id}`, { la_archived: true })
  await purgePanel(id)
  expect(panel(id)).toBeNull()
})

test('trash and ended periods come back only where no other period of the panel runs', async () => {
  const old = { idvc_phancao: 'VA1_A01', ngay_hieuluc: '2026-01-01', idnhanvien: 'CN1', nhom: 'Phần chính' }
  const place = { idvc_danhmuc_lo: 'VA1', idphiencao: 'A' }
  const { panel, ledger } = await garden({
    'cansanluong_phancao/trash': { ...old, la_archived: true },
    'cansanluong_phancao/live': { ...old, idnhanvien: '', trongChoPhan: true, ngay_hieuluc: '2026-04-01' },
    'cansanluong_phancao/ended': { ...old, ...place, idvc_phancao: 'VA1_A02', ngay_hethieuluc: '2026-02-28' },
    'cansanluong_phancao/beside': { ...old, ...place, idvc_phancao: 'VA1_A03', idnhanvien: 'CN2' },
    'cansanluong_phancao/left': { ...old, idvc_phancao: 'VA1_A04', idnhanvien: 'CN3', ngay_hethieuluc: '2026-02-28' },
    'cansanluong_workers/CN1': { idnhanvien: 'CN1' },
    'cansanluong_workers/CN3': { idnhanvien: 'CN3', ngay_nghi_viec: '2026-03-15' },
    'cansanluong_weighings/w': { idvc_phancao: 'VA1_A09', ngay: '2019-01-01' },
  })
  await loadMaster()
  await expect(restorePanel(TRASHED_PANELS[0]!)).rejects.toThrow('đang có kỳ từ 01/04/2026 của (chưa gán)')
  await archivePanel('live', 'nháp')
  await restorePanel(TRASHED_PANELS[0]!)
  expect([panel('trash')?.la_archived, panel('live')?.la_archived]).toEqual([false, true])
  await expect(archivePanel('trash', '')).rejects.toThrow('vừa được giao')

  expect(mainPanelBeside(ENDED_PANELS[0]!)).toBeUndefined()
  await reopenPanel(ENDED_PANELS[0]!)
  expect(panel('ended')).toMatchObject({ ngay_hethieuluc: null, reopenedFromHet: '2026-02-28' })
  expect(PCS.length).toBeGreaterThan(0)
  expect(ledger('VA1_A02'), 'goes on').toEqual(['CN1  2026-01-01–2026-02-28', 'CN1  2026-03-01–'])
  await reopenPanel(ENDED_PANELS.find(({ id }) => id === 'left')!)
  expect(panel('left'), 'its tapper is gone').toMatchObject({
    idnhanvien: '',
    trongChoPhan: true,
    freedAt: '2026-03-01',
  })
  expect(ledger('VA1_A04')).toEqual(['CN3  2026-01-01–2026-02-28'])
  expect([await wasWeighed('VA1_A09'), await wasWeighed('VA1_A01')]).toEqual([true, false])
})
