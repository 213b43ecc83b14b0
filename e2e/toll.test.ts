import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { useSuite } from './journey'

const suite = useSuite()

const tab = (page: Page, name: string) => page.getByRole('button', { name }).click()
const button = (page: Page, name: string) => page.locator('#dialogs').getByRole('button', { name }).click()

async function load(page: Page, vehicle: string, kg: string) {
  await tab(page, 'Xe đầu vào')
  await tab(page, '+ Tạo chuyến xe')
  await page.getByLabel('Điểm tiếp nhận', { exact: true }).selectOption({ label: 'Kho mới' })
  await page.locator('#tollShipVehicle').fill(vehicle)
  await page.getByLabel('KL xuất').fill(kg)
}

test("a partner's rubber goes from its plots to the factory's scales, also when two load the same stock at once", async () => {
  const partner = await suite.open('/app-eudr', { as: 'doitac' })
  const factory = await suite.open('/app-eudr')
  await factory.locator('#eudrModeSelect').selectOption('toll')
  await factory.locator('#eudrPartnerSelect').selectOption('doitac-1')

  // One more garden
  const { geojson } = suite.backend.documents.get<{ geojson: string }>('app_settings/eudrTollGeo_doitac-1')!
  const ring = [0, 1, 2, 0].map((corner) => [107 + corner / 1000, 12 + (corner % 2) / 1000])
  const field = { type: 'Feature', properties: null, geometry: { type: 'Polygon', coordinates: [ring] } }
  const map = { type: 'FeatureCollection', features: [field, ...(JSON.parse(geojson) as object[])] }
  await tab(partner, 'Thiết lập')
  const chooser = partner.waitForEvent('filechooser')
  await tab(partner, 'GeoJSON')
  const file = { name: 'vuon.geojson', mimeType: 'application/geo+json', buffer: Buffer.from(JSON.stringify(map)) }
  await (await chooser).setFiles(file)
  await partner.getByText('Đã nạp 49 lô cho đối tác').waitFor()

  // A reception point where it is tapped, and what was weighed in there
  await tab(partner, 'Nhập liệu GC')
  await tab(partner, '📍 Điểm tiếp nhận')
  await button(partner, '+ Thêm điểm')
  await partner.getByLabel('Tên điểm').fill('Kho mới')
  await button(partner, 'HT-050')
  await button(partner, 'Lưu điểm')
  await partner.getByText('Đã lưu điểm tiếp nhận').waitFor()
  await partner.locator('.modal-footer').getByText('Đóng').click()
  await tab(partner, '+ Thêm phiếu')
  await partner.getByLabel('Điểm tiếp nhận', { exact: true }).selectOption({ label: 'Kho mới' })
  await partner.getByLabel('Khối lượng tươi').fill('1.000')
  await button(partner, 'Lưu phiếu')
  await partner.getByText('Đã lưu phiếu nhập (1 lô nguồn)').waitFor()

  // Both see 1,000 kg
  await tab(factory, 'Nhập liệu GC')
  await factory.getByText('3 điểm').waitFor()
  await load(factory, '2A-1', '800')
  await load(partner, '2A-2', '800')
  await Promise.all([button(factory, 'Lưu chuyến xe'), button(partner, 'Lưu chuyến xe')])
  const late = await Promise.any(
    [factory, partner].map(async (page) => {
      await page.getByText('THIẾU 600 kg so với KL xuất (800 kg)').waitFor()
      return page
    }),
  )
  await button(late, 'Đồng ý')
  await late.getByText('(200 kg · 1 phiếu · 1 lô)').waitFor()

  // Both trucks onto one vehicle, which the factory weighs
  await tab(partner, 'Sang xe tại khẩu')
  await tab(partner, '+ Sang xe tại khẩu')
  await partner.getByLabel('Loại mủ').selectOption('dongchen')
  await partner.getByLabel('Xe 2A-1').check()
  await partner.getByLabel('Xe 2A-2').check()
  await partner.getByLabel('Xe về công ty 1').fill('93H-1')
  await button(partner, 'Lưu sang xe')
  await partner.getByText('Đã lưu sang xe (1 xe về công ty · 1 lô)').waitFor()
  await tab(factory, '✅ Nghiệm thu')
  await factory.getByLabel('kg, xe 93H-1').fill('980')
  await factory.getByLabel('DRC%, xe 93H-1').fill('52,5')
  await factory.getByRole('row', { name: '93H-1' }).getByRole('button').click()
  await factory.getByText('Đã nghiệm thu xe 93H-1').waitFor()
  await tab(partner, '✅ Nghiệm thu')
  await partner.getByRole('row', { name: /93H-1 .*514,50 .*Đã NT/ }).waitFor()
  expect(await partner.getByLabel('kg, xe 93H-1').count()).toBe(0)
})
