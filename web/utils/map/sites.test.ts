import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { db, disableNetwork, enableNetwork } from '#utils/db'
import { docToaDo, readSites, listMay } from './sites'

test('typed places: what is read, and what is said of the rest', () => {
  const here = { lat: 11.2105, lng: 106.779 }
  for (const text of [
    '11.2105, 106.7790',
    '106.7790, 11.2105', // the wrong way round
    '11,2105; 106,7790',
    `11°12'37.8"N 106°46'44.4"E`,
    `"11°12'37.8""N, 106°46'44.4""E"`, // copied from a spreadsheet
    `11°12'37.8''n 106°46'44.4''e`,
    'https://www.google.com/maps/place/X/@11.5,106.5,17z/data=!3m1!4b1!4m5!3d11.2105!4d106.779',
    'https://maps.google.com/?Q=11.2105%2C+106.779',
  ])
    expect([text, docToaDo(text)]).toEqual([text, here])
  expect(docToaDo(' ')).toBeNull()
  expect(docToaDo('48.85, 2.35')).toEqual({ loi: 'Toạ độ 48.85, 2.35 nằm ngoài vùng VN/Lào/Campuchia' })
  expect(docToaDo(`11°12'37.8" 106°46'44.4"`)).toEqual({ loi: 'Không đọc được toạ độ' })
  expect(docToaDo('https://maps.app.goo.gl/abc')?.loi).toMatch(/^Link rút gọn không đọc được/)
})

test('sites in their order; without a network the device keeps what it knew', async () => {
  const kept = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => kept.set(key, value),
  })
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const at = { lat: 11.2, lng: 106.8 }
  const { documents } = await withBackend({
    'app_settings/truSoCongTy': { ten: 'Trụ sở Công ty', ...at },
    'categoryFactories/A1': { name: 'Nhà máy Veloa', truSo: at },
    'categoryFactories/A2': { name: 'Nhà máy Ly Tâm', truSo: { lat: 48, lng: 2 } },
    'categoryFactories/A9': { name: 'Đã bỏ', deleted: true, truSo: at },
    'categoryDepartments/va': { tenDonVi: 'Đội sản xuất Veloa', truSo: at },
    'categoryDepartments/xe': { name: 'Đội xe', truSo: { lat: '11.3', lng: '106.9' } },
    'categoryDepartments/kt': { name: 'Phòng Kỹ thuật' },
  })
  await CatalogCache.forget('categoryDepartments') // what an earlier test file read
  const kinds = async () => (await readSites(db)).map(({ id, loai, ten, lat }) => [id, loai, ten, lat])
  const all = [
    ['congty', 'congty', 'Trụ sở Công ty', 11.2],
    ['nm:A1', 'nhamay', 'Nhà máy Veloa', 11.2],
    ['dv:va', 'doi', 'Đội sản xuất Veloa', 11.2],
    ['dv:xe', 'donvi', 'Đội xe', 11.3],
  ]
  expect(await kinds()).toEqual(all)
  await disableNetwork(db)
  try {
    expect(await kinds()).toEqual(all)
  } finally {
    await enableNetwork(db)
  }
  documents.delete('app_settings/truSoCongTy')
  expect(await kinds()).toEqual(all.slice(1))
  expect(listMay()).toHaveLength(3)
})
