import { expect, test } from 'vitest'
import type { SupervisionMinutes } from '#records/supervision-minutes'
import { useSuite } from './journey'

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
