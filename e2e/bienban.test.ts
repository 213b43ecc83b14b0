import { expect, test } from 'vitest'
import type { SupervisionMinutes } from '#records/supervision-minutes'
import { today } from '#utils/dates'
import { isTextKept, useSuite } from './journey'

const suite = useSuite()

test('several people write the minutes at once, and sign a PDF that holds what each of them has saved', async () => {
  const { documents } = suite.backend
  documents.set('appConfig/kySoThu', { seconds: 1 })
  const leader = await suite.open('/app-giamsatmu?tab=bb', { as: 'admin' })
  await leader.selectOption('#bbToGS', 'tgs4')
  await leader.selectOption('#bbDoi', { label: 'Đội sản xuất Veloa' })
  await leader.selectOption('#bbDiem', { index: 1 })
  await leader.getByText('👥 Lập tổ giám sát').click()
  await leader.check('#bbDsTV [data-uid=doitruong] input') // signs for his team
  await leader.check('#bbDsTV [data-uid=kiemnghiem] input')
  await leader.getByText('Xong').click()
  await leader.fill('#bb_m1_gioCao', '230')
  await leader.locator('#bbKhoi_m1').getByText('💾 Lưu mục').click()
  await leader.getByText('Đã lưu 1. Giờ giấc').waitFor()
  await leader.locator('#bbKhoi_m4').getByText('👤 Giao').click()
  await leader.selectOption('#bbGiaoCho', 'kiemnghiem')
  await leader.getByText('Xong').click()
  const { id } = documents.list('giamsatBienBan', { where: [['toGiamSatId', '==', 'tgs4']] })[0]!
  const stored = () => documents.get<SupervisionMinutes & Record<string, object>>(`giamsatBienBan/${id}`)!
  await expect.poll(() => stored().phanCong).toEqual({ m4: 'kiemnghiem' })

  // A member enters the block that was given to him, the production side comments on another one.
  const link = `/app-giamsatmu?bb=${encodeURIComponent(id)}`
  const member = await suite.open(link, { as: 'kiemnghiem', phone: true })
  const team = await suite.open(link, { as: 'doitruong' })
  await member.fill('#bb_m4_nhanXet', 'Cạo đúng kỹ thuật')
  expect(await member.isDisabled('#bb_m1_gioCao')).toBe(true)
  await team.fill('#bb_m1_yKienDSX', 'Đội thống nhất')
  await member.locator('#bbKhoi_m4').getByText('💾 Lưu mục').click()
  await team.locator('#bbKhoi_m1').getByText('💾 Lưu mục').click()
  await expect
    .poll(stored)
    .toMatchObject({ m1: { gioCao: '02:30', yKienDSX: 'Đội thống nhất' }, m4: { nhanXet: 'Cạo đúng kỹ thuật' } })

  // The leader's page is older than that, and has something that is not saved yet.
  await leader.fill('#bb_m12_ketLuan', 'Điểm tiếp nhận làm tốt')
  await leader.evaluate(() => {
    const pictures: string[] = Object.assign(window, { pictures: [] }).pictures
    const sheet = document.getElementById('bbSheet')!
    new MutationObserver(() => sheet.matches('.dang-xuat-pdf') && pictures.push(sheet.innerText)).observe(sheet, {
      attributeFilter: ['class'],
    })
  })
  const pictures = () => leader.evaluate(() => (window as unknown as { pictures: string[] }).pictures)
  await leader.getByText('✅ Xác nhận biên bản').click()
  await leader.getByText('Lưu rồi tiếp tục').click()
  await leader.getByText('Vẫn xác nhận', { exact: true }).click()
  await leader.getByText(/Có người vừa lưu mục 1\..*, 4\./).waitFor() // the comment, too
  await leader.getByText('Xác nhận biên bản', { exact: true }).last().click()
  // While the picture is taken, the member saves once more.
  await expect.poll(async () => (await pictures()).length).toBe(1)
  await member.fill('#bb_m4_soCay', '120')
  await member.locator('#bbKhoi_m4').getByText('💾 Lưu mục').click()
  await expect.poll(() => stored().trangThai, { timeout: 60_000 }).toBe('choKy')
  const sheet = (await pictures()).at(-1)!
  const { m4, pdfVersion } = stored()
  expect(pdfVersion).toBe(1)
  for (const text of ['02:30', 'Đội thống nhất', 'Cạo đúng kỹ thuật', 'Điểm tiếp nhận làm tốt'])
    expect(sheet).toContain(text)
  expect(sheet.includes('120')).toBe((m4 as { soCay?: string }).soCay === '120') // saved in time, or refused

  for (const [page, version] of [
    [leader, 2],
    [member, 3],
    [team, 4],
  ] as const) {
    if (page !== leader) await page.reload()
    await page.getByText('✍ Ký số DORVAN').click()
    await page.getByText(`đã ghi chữ ký của bạn (bản ${version})`).waitFor()
  }
  expect(stored()).toMatchObject({ trangThai: 'hoanThanh', pdfVersion: 4 })
  expect(Object.values(stored().chuKy).map(({ cach }) => cach)).toEqual(['pki', 'pki', 'pki'])
  await team.getByText('🔒 Hoàn thành').waitFor()
  await expect.poll(() => team.locator('#bbNhacKy').getByText(stored().maBienBan).count()).toBe(0)
})

test('a morning without a network: the minutes open, keep what is typed over a reload, and join what a colleague wrote', async () => {
  const { documents } = suite.backend
  const minutes = () =>
    documents.list<Record<string, any>>('giamsatBienBan', {
      where: [
        ['toGiamSatId', '==', 'tgs3'],
        ['ngay', '==', today()],
      ],
    })
  const page = await suite.open('/', { as: 'kiemnghiem', phone: true })
  const choose = async (on = page) => {
    await on.selectOption('#bbToGS', 'tgs3')
    await on.selectOption('#bbDoi', { label: 'Đội sản xuất Veloa' })
    await on.selectOption('#bbDiem', { index: 1 })
  }
  await page.evaluate(() => navigator.serviceWorker.ready.then(() => {}))
  await page.goto('/app-giamsatmu')
  await page.getByText('Theo đội (lũy kế kỳ)').waitFor()
  await page.waitForTimeout(6000) // files and lists of the field tabs come when the page is idle
  await page.context().setOffline(true)
  await page.goto('/app-giamsatmu?tab=bb')
  await choose()
  await page.fill('#bb_m1_gioCao', '245')
  await page.fill('#bb_m1_nhanXet', 'Điểm mở cửa muộn')
  await isTextKept(page, 'Điểm mở cửa muộn')
  await page.reload()
  await expect.poll(() => page.inputValue('#bb_m1_nhanXet')).toBe('Điểm mở cửa muộn')
  await page.getByText('💾 Lưu tất cả').click()
  await page.getByText(/1 mục chờ gửi/).waitFor()
  await page.fill('#bb_m3_coMat', '24')
  await page.getByText('💾 Lưu tất cả').click()
  await page.waitForTimeout(1000)
  await page.getByText(/1 mục chờ gửi/).waitFor()

  // Meanwhile a colleague with a line begins the same minutes.
  const leader = await suite.open('/app-giamsatmu?tab=bb', { as: 'admin' })
  await choose(leader)
  await leader.fill('#bb_m1_gioCao', '230')
  await leader.fill('#bb_m1_nhanXet', 'Đủ người')
  await leader.locator('#bbKhoi_m1').getByText('💾 Lưu mục').click()
  await leader.getByText('Đã lưu 1. Giờ giấc').waitFor()

  await page.context().setOffline(false)
  const refused = page.locator('#bbChuaVao')
  await refused.getByText(/Điểm mở cửa muộn/).waitFor()
  const [{ id, data }] = minutes() as [ReturnType<typeof minutes>[0]]
  documents.set(
    `giamsatBienBan/${id}`,
    {
      thanhVien: [...data.thanhVien, { uid: 'kiemnghiem', ten: 'K', vai: 'tv' }],
      thanhVienUids: [...data.thanhVienUids, 'kiemnghiem'],
      phanCong: { m1: 'kiemnghiem', m3: 'kiemnghiem' },
    },
    { merge: true },
  )
  await refused.getByText('↻ Gửi lại').click()
  await expect.poll(() => refused.count()).toBe(0)
  expect(minutes()).toHaveLength(1)
  const { m1, m3 } = minutes()[0]!.data
  expect(m1.nhanXet).toContain('Đủ người\nĐiểm mở cửa muộn')
  expect([m1.gioCao, m1.nhanXet].join()).toMatch(/02:30.*02:45|02:45.*02:30/s)
  expect(m3.coMat).toBe('24')
})
