import { expect, test, vi } from 'vitest'
import { scriptAnswers } from '#backend/outside/ai'
import { withBackend } from '#backend/testing'
import { periodIn } from '#backend/assistant/period'
import type { StoredWork } from '#backend/assistant/records'
import { storeFindings } from '#backend/assistant/work'
import type { AssistantAccess, Answer, AssistantLog, RightsTable, WorkList } from '#utils/assistant/protocol'
import { callFunction } from '#utils/server/functions'
import { today } from '#utils/dates'

const hoi = <Reply>(data: object) => callFunction<Reply>('hoiAI', data)
const refused = (call: Promise<unknown>) =>
  call.then(
    () => 'done',
    (error: { code: string }) => error.code.split('/')[1],
  )

const company = {
  'categoryPositions/gd': { name: 'Phó Tổng Giám đốc', level: 1 },
  'categoryPositions/dt': { name: 'Đội trưởng', level: 3 },
  'categoryPositions/nv': { name: 'Nhân viên', level: 6 },
  'cansanluong_doi/V': { idphongban: 'V', ten_doi: 'Đội sản xuất Veloa' },
  'cansanluong_doi/Q': { idphongban: 'Q', ten_doi: 'Đội sản xuất Quenby' },
  'categoryDepartments/doi-v': { name: 'Đội sản xuất Veloa' },
  'sanluong_lo_yield_meta/current': { asOf: '2026-11-03', wpAsOf: '2026-11-03', computedAt: new Date('2026-11-04') },
  'harvestData/1': { importDate: '2026-11-03', donVi: 'NT Veloa', tongQKho: 1200 },
  'harvestData/2': { importDate: '2026-11-03', donVi: 'Đội sản xuất Quenby', tongQKho: 3400 },
}
const leader = { uid: 'leader', role: 'user' as const, hoTen: 'Đội trưởng', position: 'dt', department: 'doi-v' }

test('who may ask, and whose figures he gets', async () => {
  vi.setSystemTime('2026-12-01T05:00:00Z') // "tháng 11" is the last one
  const question = { cauHoi: 'Sản lượng ngày 3/11/2026 theo đội?', app: 'app-sanluong' }
  const cases = [
    [{ ...leader, position: 'nv' }, false, []],
    [leader, true, ['Veloa']],
    [{ ...leader, position: 'gd' }, true, ['Quenby', 'Veloa']],
    [{ uid: 'boss' }, true, ['Quenby', 'Veloa']],
  ] as const
  for (const [as, allowed, teams] of cases) {
    await withBackend(company, { as })
    const { duoc, nhomDuLieu = [] } = await hoi<Partial<AssistantAccess>>({ kiem: true })
    expect([duoc, nhomDuLieu.includes('nhamay')]).toEqual([allowed, teams.length > 1])
    if (!allowed) {
      expect(await refused(hoi(question))).toBe('permission-denied')
      continue
    }
    // Nobody takes his own team's figures for another's.
    const ofOther = refused(hoi({ ...question, cauHoi: 'Sản lượng đội Quenby ngày 3/11/2026?' }))
    expect(await ofOther).toBe(teams.length === 1 ? 'permission-denied' : 'done')
    expect((await hoi<Answer>({ ...question, cauHoi: 'Từ đầu tháng 11 được bao nhiêu mủ?' })).traLoi).toContain(
      'quy khô',
    )
    const { traLoi, lk } = await hoi<Answer>(question)
    expect(['Quenby', 'Veloa'].filter((name) => traLoi.includes(`| ${name} |`))).toEqual(teams)
    expect(lk[0]?.url).toBe('app-sanluong?tab=baocao&tu=2026-11-03&den=2026-11-03')
  }
  vi.useRealTimers()
})

test('of an answer that the model broke off, its words stay, and its brackets are nobody’s to read', async () => {
  await withBackend(company, { as: leader })
  let says = ''
  const stop = scriptAnswers('hoiai', () => says)
  const asked = () => hoi<Answer>({ cauHoi: 'Cách ghi sổ kho?', app: 'index' })
  says = '```json\n{"traLoi": "Ghi theo ngày."}\n```'
  expect((await asked()).traLoi).toBe('Ghi theo ngày.')
  says = '{"traLoi": "Ghi \\"nhập\\" trước.\nRồi ghi xu\\u1ea'
  expect((await asked()).traLoi).toBe('Ghi "nhập" trước.\nRồi ghi xu…\n\nCâu trả lời bị cắt giữa chừng.')
  says = '{"congCu": "san_luong", "thamSo": {"tu": "2026-'
  expect(await refused(asked())).toBe('unavailable')
  stop()
})

test('questions belong to whoever asked them', async () => {
  const other = {
    uid: 'other',
    ten: 'Khác',
    chucVu: '',
    app: '',
    at: new Date(),
    ngay: today(),
    hoi: 'Bí mật',
    traLoi: 'x',
  }
  const backend = await withBackend(
    { ...company, 'hoiAINhatKy/other': { ...other, congCu: [], vnd: 0, ms: 1 } },
    { as: leader },
  )
  const { id, conLai } = await hoi<Answer>({ cauHoi: 'Giá cà phê?', app: 'index' })
  expect(conLai).toBe(49)
  expect(await refused(hoi({ danhGia: { id: 'other', tot: false, ghiChu: '' } }))).toBe('not-found')
  await hoi({ danhGia: { id, tot: false, ghiChu: 'thiếu giá' } })
  expect(backend.documents.get(`hoiAINhatKy/${id}`)).toMatchObject({
    danhGia: 'chua_dung',
    can: 'thiếu giá',
    tuDo: false,
  })
  expect(await hoi({ xoaLichSu: true })).toEqual({ daXoa: 1 })
  expect(backend.documents.get(`hoiAINhatKy/${id}`)).toMatchObject({ hoi: '', traLoi: '', uid: 'leader' })
  expect(backend.documents.get('hoiAINhatKy/other')).toMatchObject({ hoi: 'Bí mật' })
  expect((await hoi<Answer>({ cauHoi: 'Sản lượng?', app: '' })).conLai).toBe(48) // erased ones count
  expect(await refused(callFunction('hoiAINhatKy'))).toBe('permission-denied')
})

test('the administrator reads the log and chooses the positions', async () => {
  const backend = await withBackend(company)
  await hoi({ cauHoi: 'Giá cà phê?', app: 'index' })
  const log = await callFunction<AssistantLog>('hoiAINhatKy')
  expect([log.thang.cau, log.homNay[0]?.cau, log.chuaTraLoi.chuaXuLy]).toEqual([1, 1, 1])
  await callFunction('hoiAINhatKy', { danhDau: log.chuaTraLoi.ds[0]!.id, daXuLy: true, ghiChu: 'đã nối' })
  expect((await callFunction<AssistantLog>('hoiAINhatKy')).chuaTraLoi).toMatchObject({ chuaXuLy: 0, tong: 1 })

  const levels = async () =>
    (await callFunction<RightsTable>('hoiAINhatKy', { cauHinh: 'xem' })).ds.map(({ id, hang }) => `${id}:${hang}`)
  expect(await levels()).toEqual(['gd:congty', 'dt:donvi', 'nv:'])
  const chucVu = { nv: 'donvi', dt: '', gd: 'all', stranger: 'congty' }
  expect(await callFunction('hoiAINhatKy', { cauHinh: 'luu', chucVu })).toEqual({ soDuocDung: 1 })
  expect(await levels()).toEqual(['gd:', 'dt:', 'nv:donvi'])
  // Another administrator still has the table from before.
  const old = { nv: '', dt: '', gd: '' }
  await callFunction('hoiAINhatKy', { cauHinh: 'luu', chucVu: { ...old, gd: 'congty' }, truoc: old })
  expect(await levels()).toEqual(['gd:congty', 'dt:', 'nv:donvi'])
  expect(backend.documents.get('hoiAICauHinh/quyen')).toMatchObject({ capNhatBoi: 'tester' })
})

test('work items go to their unit, and open again when the data is still wrong', async () => {
  const backend = await withBackend(company, { as: leader })
  const scan = (...units: string[]) =>
    storeFindings(
      backend,
      ['tsc_sai'],
      units.map((unit) => ({ kind: 'tsc_sai', unit, unitName: unit, title: 'TSC sai', lines: ['a', 'b'] })),
    )
  scan('V', 'Q')
  const list = async () => (await hoi<WorkList>({ viec: { lenh: 'ds' } })).ds
  expect((await list()).map(({ id, suaDuoc }) => [id, suaDuoc])).toEqual([['tsc_sai|V', true]])
  expect(await refused(hoi({ viec: { lenh: 'xong', id: 'tsc_sai|Q' } }))).toBe('not-found')
  await hoi({ viec: { lenh: 'xong', id: 'tsc_sai|V' } })
  expect((await list())[0]).toMatchObject({ trangThai: 'bao', suaDuoc: false, xuLy: { boi: 'Đội trưởng' } })
  scan('V')
  expect((await list())[0]).toMatchObject({ trangThai: 'mo', moLai: 1, so: 2 })
  scan('V')
  expect((await list())[0]).toMatchObject({ moLai: 1 })
  scan()
  expect(backend.documents.list<StoredWork>('hoiAIViec')).toEqual([])

  // A team corrects each day on the next one: no morning tells its leaders that it has left the work lying.
  const wrongOn = (since: string, until = since) =>
    storeFindings(backend, ['tsc_sai'], [{ kind: 'tsc_sai', unit: 'V', unitName: 'V', title: '', lines: ['a'], since, until }]) // prettier-ignore
  wrongOn('2026-12-30', '2026-12-31')
  await hoi({ viec: { lenh: 'xong', id: 'tsc_sai|V' } })
  wrongOn('2026-12-31')
  expect((await list())[0]).toMatchObject({ trangThai: 'mo', moLai: 1 })
  wrongOn('2027-01-01')
  expect((await list())[0]).not.toHaveProperty('moLai')
})

test('an older entry that lacks something stops nobody', async () => {
  await withBackend({
    ...company,
    'hoiAINhatKy/old': { uid: 'tester', ngay: today(), lyDo: 'Không có công cụ phù hợp', hoi: 'Giá?' },
    'hoiAIViec/tsc_sai|V': { maDonVi: 'V' },
  })
  expect((await callFunction<AssistantLog>('hoiAINhatKy')).chuaTraLoi.ds).toMatchObject([{ hoi: 'Giá?', ten: '' }])
  expect((await hoi<WorkList>({ viec: { lenh: 'ds' } })).ds).toMatchObject([
    { trangThai: 'mo', soNgay: 0, chiTiet: [] },
  ])
  expect(await hoi({ xoaLichSu: true })).toEqual({ daXoa: 1 })
})

test('over all factories latex does not add up with dry rubber', async () => {
  const lot = (factory: string, product: string, totalWeight: number) => ({
    factory,
    product,
    totalWeight,
    productionDate: today(),
  })
  await withBackend({
    ...company,
    'eudrFinishedLots/a': lot('A1', 'SVR10', 5000),
    'eudrFinishedLots/b': lot('A2', 'LatexHA', 20_000),
  })
  const { traLoi } = await hoi<Answer>({ cauHoi: 'Lô thành phẩm hôm nay?', app: 'index' })
  expect(traLoi).toContain('nặng **5.000 kg** mủ khô và **20.000 kg** latex.')
})

test('nobody hears of what his pages would refuse', async () => {
  const item = (maDonVi: string) => ({
    maDonVi,
    donVi: maDonVi,
    trangThai: 'mo',
    moTu: '2026-11-01',
    so: 1,
    chiTiet: [],
  })
  const records = {
    ...company,
    'hoiAIViec/tsc_sai|V': item('V'),
    'hoiAIViec/lo_chua_nhap|A3': item('A3'),
    'appPermissions/sanxuat_department_access': { departments: ['nm'] },
  }
  const cases = [
    ['an office', { ...leader, department: 'vp' }, []],
    ['the board, not for the factories', { ...leader, position: 'gd', department: 'vp' }, ['V']],
    ['an administrator', { uid: 'boss' }, ['V', 'A3']],
  ] as const
  for (const [who, as, units] of cases) {
    await withBackend(records, { as })
    const { ds } = await hoi<WorkList>({ viec: { lenh: 'ds' } })
    expect([who, new Set(ds.map(({ donVi }) => donVi))]).toEqual([who, new Set(units)])
    const list = { congCu: 'lo_thanh_pham', ten: '', thamSo: {}, bang: '' }
    expect([who, await refused(hoi({ xuatDanhSach: list }))]).toEqual([
      who,
      as.uid === 'boss' ? 'done' : 'permission-denied',
    ])
    for (const cauHoi of [
      'Tháng 12 đội tôi còn việc nông vụ nào quá hạn?',
      'Đội tôi hôm nay còn bao nhiêu phần cạo trống?',
      'Lương của nhân viên tháng này?',
      'Giá mua mủ của các đối tác?',
      'Đội Veloa có bao nhiêu công nhân?',
      'Xe 10A hôm qua chở bao nhiêu mủ?',
      'Sản lượng ngày 31/02/2026?',
      'Dấu chân carbon năm 2025?',
      'Kế hoạch sản lượng tháng 1?',
      'Điện của nhà máy A1 tháng trước?',
      'Hôm nay bao nhiêu người điểm danh?',
      'Ai trực ca đêm nay ở nhà máy A1?',
      'Lương ca trực của bảo vệ?',
      'Điện thoại của nhân viên phòng Kỹ thuật?',
      'Nhiên liệu của anh Nam còn bao nhiêu lít?',
      'Sản lượng của Trần Thị Bình tháng này?',
      'Phân tích giúp việc cần xử lý: "Lô thiếu diện tích" — Đội Veloa (3, phát hiện 01/12).',
    ])
      expect((await hoi<Answer>({ cauHoi, app: 'index' })).traLoi).toContain('Tôi chưa trả lời được câu này')
    expect((await hoi<Answer>({ cauHoi: 'Ca trực bảo vệ hôm qua?', app: 'index' })).traLoi).toContain('0 bảo vệ có ca')
  }
})

test.each([
  ['Tình hình sản xuất hôm qua có gì đáng chú ý?', 'Sản lượng vườn'],
  ['san luong doi Veloa tu dau thang 11', 'Sản lượng vườn'],
  ['Hôm kia đội tôi được mấy tấn mủ?', 'Sản lượng vườn'],
  ['Tháng này các nhà máy ra bao nhiêu lô thành phẩm?', 'Nhà máy'],
  ['Lô thành phẩm gần đây của nhà máy A1', 'Nhà máy'],
  ['Lô thành phẩm gần đây của nhà máy Ly Tâm', 'Nhà máy'],
  ['Kết quả kiểm nghiệm tháng này theo hạng?', 'Kiểm nghiệm'],
  ['Công ty có bao nhiêu người, theo đơn vị?', 'Nhân sự'],
  ['cong ty co bao nhieu nguoi theo don vi', 'Nhân sự'],
  ['Ví nhiên liệu của tôi còn bao nhiêu lít?', 'Nhiên liệu'],
])('"%s" is answered from %s', async (cauHoi, app) => {
  await withBackend(company)
  expect((await hoi<Answer>({ cauHoi, app: 'index' })).lk.map(({ ten }) => ten)).toEqual([app])
})

test('whoever has no unit stands in the table of people too', async () => {
  await withBackend({
    ...company,
    'categoryPersonnel/x': { hoTen: 'Lê An' },
    'categoryPersonnel/y': { department: 'doi-v' },
  })
  const { traLoi } = await hoi<Answer>({ cauHoi: 'Công ty có bao nhiêu người, theo đơn vị?', app: 'index' })
  expect(traLoi).toMatch(/\*\*3 người\*\*[^]*Veloa \| 1 [^]*Chưa có đơn vị \| 2 /)
})

test.each([
  ['hôm qua', '2027-01-01', '2027-01-01'],
  ['7 ngày qua', '2026-12-26', '2027-01-01'],
  ['tháng trước', '2026-12-01', '2026-12-31'],
  ['tháng 11', '2026-11-01', '2026-11-30'],
  ['từ 30/12 đến 1/1', '2026-12-30', '2027-01-01'],
  ['từ 30/12 đến 3/1', '2026-12-30', '2027-01-03'],
  ['ngày 31/02', undefined, undefined],
  ['năm nay', '2027-01-01', '2027-01-02'],
  ['năm ngoái', '2026-01-01', '2026-12-31'],
  ['tháng 11 năm 2025', '2025-11-01', '2025-11-30'],
  ['quý 4', '2026-10-01', '2026-12-31'],
  ['quý trước', '2026-10-01', '2026-12-31'],
  ['quý III/2026', '2026-07-01', '2026-09-30'],
  ['12/2026', '2026-12-01', '2026-12-31'],
  ['từ 1/12', '2026-12-01', '2027-01-02'],
  ['thứ tư ngày 30/12', '2026-12-30', '2026-12-30'],
  ['từ đầu quý đến nay', '2027-01-01', '2027-01-02'],
  ['ngày 30 tháng 12', '2026-12-30', '2026-12-30'], // as speech is written
  ['từ ngày mùng một đến ngày 7 tháng mười hai', '2026-12-01', '2026-12-07'],
  ['ngày 31 tháng 2', undefined, undefined],
  ['ngày 30', '2026-12-30', '2026-12-30'],
  ['1-7/12', '2026-12-01', '2026-12-07'],
  ['từ 30/12 đến nay', '2026-12-30', '2027-01-02'],
  ['từ tháng 11 đến tháng 1', '2026-11-01', '2027-01-02'],
  ['từ đầu năm', '2027-01-01', '2027-01-02'],
  ['hai tuần qua', '2026-12-19', '2027-01-01'],
  ['năm vừa rồi', '2026-01-01', '2026-12-31'],
  ['ba năm qua', undefined, undefined],
  ['tháng này năm ngoái', '2026-01-01', '2026-01-31'],
  ['quý này năm ngoái', '2026-01-01', '2026-03-31'],
  ['sáu tháng cuối năm', '2026-07-01', '2026-12-31'],
  ['6 tháng đầu năm ngoái', '2026-01-01', '2026-06-30'],
])('"%s" on the second of January', (question, tu, den) => {
  expect(periodIn(question, '2027-01-02')).toEqual(tu && { tu, den })
})
