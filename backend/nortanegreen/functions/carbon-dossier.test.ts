import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { docxText } from '#iso/core/docx-text'
import type { ExportAnswer, ExportRequest } from '#nortanegreen/api/contract'
import { companyDocuments } from '#nortanegreen/company-data'
import { readSheets } from '#utils/papers/excel'
import { callFunction } from '#utils/server/functions'

const PERIOD = 'cfpDuAn/2025'
const person = (roles: string[]) => ({ uid: 'an', role: 'user' as const, appRolesCache: { nortanegreen: { roles } } })
const ask = (request: Partial<ExportRequest>) =>
  callFunction<ExportAnswer>(
    'cfpXuatHoSo',
    { du_an_id: '2025', ma_san_pham: null, tuy_chon: {}, ...request },
    'asia-southeast1',
  )

test('who may only look gets a dossier that opens and holds the figures; after a day its files are gone', async () => {
  const documents = companyDocuments() as Record<string, object>
  const odd = '<w:p>**A** & B\u0007'
  documents[`${PERIOD}/san_pham/1`] = { ...documents[`${PERIOD}/san_pham/1`], ten: odd }
  documents[`${PERIOD}/ra_soat/1`] = { loai: 'THEO_DOI', tieu_de: 'Đo lại hơi', ma_san_pham: null, tinh_trang: 'MO' }
  documents[`${PERIOD}/he_so_dan_xuat/1`] = {
    ef_code: 'EF-X',
    phuong_phap: 'TRONG_SO',
    thanh_phan_json: JSON.stringify([
      { ten: 'a', gia_tri: 3, trong_so: 1 },
      { ten: 'b', gia_tri: 6, trong_so: 2 },
    ]),
  }
  const change = {
    bang: 'dong_lci',
    ban_ghi_id: '180',
    hanh_dong: 'SUA',
    truoc: '{"so_luong":1}',
    sau: '{"so_luong":2}',
  }
  documents[`${PERIOD}/nhat_ky/1-a`] = { ...change, luc: '2026-01-02 03:04:05' }
  const { files, url, runJob } = await withBackend(documents, { as: person(['XEM']) })
  const get = async ({ lien_ket }: ExportAnswer['tep'][number]) =>
    new Uint8Array(await (await fetch(new URL(lien_ket, url))).arrayBuffer())

  const [workbook] = (await ask({ dinh_dang: 'workbook' })).tep
  const sheets = await readSheets(await get(workbook!))
  const rows = (number: string) => sheets.find(({ name }) => name.startsWith(number))!.rows.slice(4)
  expect(sheets).toHaveLength(22)
  expect(rows('11')).toHaveLength(1292)
  expect(rows('09')).toHaveLength(371)
  // Every kilogram of the audit trail is in the products' totals.
  const sum = (all: unknown[][], column: number) => all.reduce((total, row) => total + Number(row[column]), 0)
  const counted = rows('11').filter((row) => row[14] === 'Có')
  expect(sum(rows('02'), 6)).toBeCloseTo(sum(counted, 13), 3)
  expect(rows('18').map((row) => row[3])).toEqual([5, 5])
  expect(rows('20')[0]).toContain('Đo lại hơi')

  const reports = (await ask({ dinh_dang: 'bao_cao', tuy_chon: { nguoi_lap: 'Lê An' } })).tep
  expect(reports).toHaveLength(7)
  const [only] = (await ask({ dinh_dang: 'bao_cao', ma_san_pham: 'SVR3L', tuy_chon: { nguoi_lap: 'Lê An' } })).tep
  const text = docxText(await get(only!))
  const cfp = (rows('02').find((row) => row[0] === 'SVR3L')![4] as number).toFixed(4).replace('.', ',')
  for (const part of [`${cfp} kgCO₂e/kg`, '<w:p>', 'Lê An']) expect(text).toContain(part)
  await expect(ask({ dinh_dang: 'bao_cao', ma_san_pham: 'X' })).rejects.toThrow('Không tìm thấy sản phẩm X')
  const [log] = (await ask({ dinh_dang: 'nhat_ky' })).tep
  const [entry] = (await readSheets(await get(log!)))[0]!.rows.slice(4)
  expect(entry).toEqual(expect.arrayContaining(['Dòng LCI', 'Dầu nhớt · Nhà máy Ly Tâm Veloa (180)', 'so_luong: 2']))

  expect(files.list('cfpXuat')).toHaveLength(10)
  await runJob('carbon-exports')
  expect(files.list('cfpXuat')).toHaveLength(10)
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 86_400_001)
  await runJob('carbon-exports')
  vi.restoreAllMocks()
  expect(files.list('cfpXuat')).toHaveLength(0)
})

test('a closed account exports nothing', async () => {
  const closed = { roles: ['NHAP_LIEU'], customPermissions: { granted: [], denied: ['*'] } }
  await withBackend(companyDocuments() as Record<string, object>, {
    as: { uid: 'an', role: 'user', appRolesCache: { nortanegreen: closed } },
  })
  await expect(ask({ dinh_dang: 'workbook' })).rejects.toThrow('không có quyền xuất')
})
