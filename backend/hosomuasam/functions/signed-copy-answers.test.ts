/*
 * A package is printed as a signed PDF, its text is read back by printedCopy, and the reading is
 * compared with the package the app holds. The helper readCopy runs this whole path and returns
 * the reading, the differences and the status. Each test starts from pack, and the paper may be
 * printed from a changed package to stand for something signed otherwise.
 */
import { expect, test } from 'vitest'
import { signedPaper } from '#backend/hosomuasam/seed/signed-papers'
import { doiChieuDaKy } from '#hosomuasam/core/collation'
import { duLieuVanBan } from '#hosomuasam/core/document-data'
import { vanBanCuaGoi } from '#hosomuasam/core/document-sets'
import { goiMoi } from '#hosomuasam/core/package'
import { duLieuTapDuot } from '#hosomuasam/core/practice'
import { chuanHoaDaKy, thongTinDaKy } from '#hosomuasam/core/signed-reading'
import { trangThaiBanKy } from '#hosomuasam/core/signed-status'
import { chuVanBan } from '#hosomuasam/documents/fill'
import { templateFile } from '#hosomuasam/templates/index'
import type { ProcurementPackage } from '#records/procurement'
import { pageTexts } from '#utils/papers/pdf-reading'
import { printedCopy } from './signed-copy-answers'

/**
 * The order counts: pack dates each code by its place, from 2026-10-05 for the first to 2026-10-18
 * for nt, so a code put in between moves the days of those after it.
 */
const codes = 'dn tm ttdt qddt yc cg tmtt bbtt ttkq qdkq hd tu pl nt'.split(' ')
/**
 * The fields of `more` come last and replace whole top-level values; a nested object given there
 * is not merged with the one above.
 */
function pack(more: Partial<ProcurementPackage>): ProcurementPackage {
  const { items, tap: _, ...sample } = duLieuTapDuot('2026-10-20')
  return {
    ...goiMoi(undefined, 'u', '2026-10-20'),
    ...sample,
    items: items.map((line) => ({ ...line, dg: line.g[0]! })),
    ngay: Object.fromEntries(codes.map((code, at) => [code, `2026-10-${5 + at < 10 ? '0' : ''}${5 + at}`])),
    so: { ttdt: '31', qddt: '412', ttkq: '35', qdkq: '430', hd: '88', yc: '77', tmtt: '79', pl: '12' },
    pl: { co: true, tg: 30, lydo: 'Mưa kéo dài.' },
    tm: { han: '2026-10-06', han_gio: '16 giờ 00', hieuluc: 15, dt: '0', email: 'a' },
    yc_han: '2026-10-10',
    ncc: { ten: 'CÔNG TY TNHH AN PHÁT', ten_thuong: 'Công ty TNHH An Phát', dc: 'Số 3, đường N1', mst: '3900000100', dd: 'Nguyễn Văn An', dd_xh: 'Ông', cv: 'Giám đốc', dt: '0000 000 201', tk: '0011 0022', nh: 'Ngân hàng Mẫu' }, // prettier-ignore
    sd_ds: [{ ten: 'Tạ Văn Nghĩa', xh: 'Ông', cv: 'Quản đốc', dv: 'Nhà máy Veloa' }],
    kh_ms: { so: '1152', ngay: '2026-01-05', nam: '2026' },
    ...more,
  }
}

/**
 * `pack` is what the app holds and `paper` what was printed and signed; they are the same unless a
 * test passes another. The template must be among the documents of `pack`.
 */
async function readCopy(pack: ProcurementPackage, template: string, paper = pack, unsigned: string[] = []) {
  const printed = vanBanCuaGoi(pack).find((one) => one.template === template)!
  const told = thongTinDaKy(pack, printed, chuVanBan(templateFile(template), duLieuVanBan(pack)))
  const pages = await pageTexts(await signedPaper(paper, template, unsigned))
  const ai = chuanHoaDaKy(printedCopy(pages.join('\n'), told))
  const signed = {
    ...pack,
    da_ky: { [template]: { tep: [{ ten: '', path: 'a', co: 1, kieu: '' }], luc: '', boi: '', ai } },
  }
  return { ai, differences: doiChieuDaKy(pack, printed, ai), status: trangThaiBanKy(signed, printed).ma }
}

test.each(['nho_le', 'chi_dinh'] as const)(
  'every signed document of a %s package is valid as the app printed it',
  async (form) => {
    const purchase = pack({ hinh_thuc: form })
    for (const { template, dayCode } of vanBanCuaGoi(purchase)) {
      if (!dayCode) continue
      const { differences, status, ai } = await readCopy(purchase, template)
      // The template stands in both lists so that a failing comparison tells which document it
      // was.
      expect([template, differences, status, ai.sua_doi]).toEqual([template, [], 'hop_le', []])
    }
  },
)

test('what was signed otherwise is found', async () => {
  const purchase = pack({})
  // The copy must be deep: the changes below reach into nested objects, and a shallow one would
  // change `purchase` too and leave nothing to find.
  const other = structuredClone(purchase)
  Object.assign(other.items[0]!, { sl: 8, dg: 1_800_000 })
  Object.assign(other.hd, { tg: 20 })
  other.nt.ketluan = 'x'
  const { differences, status } = await readCopy(purchase, '12-hop-dong', other)
  // Differences without a path are left out here; the three changed contract fields must come in
  // this order.
  expect(differences.flatMap(({ path, gt }) => (path ? [[path, gt]] : []))).toEqual([
    ['items.0.sl', 8],
    ['items.0.dg', 1_800_000],
    ['hd.tg', 20],
  ])
  expect(status).toBe('lech')
  expect((await readCopy(purchase, '12-hop-dong', purchase, ['Nguyễn Văn An'])).status).toBe('thieu_ky')
  const reworded = {
    ...purchase,
    thay_chu: [{ cu: 'phạt tối đa 8% giá trị', moi: 'phạt không quá 8% giá trị', khuon: '', luc: '' }],
  }
  expect((await readCopy(purchase, '12-hop-dong', reworded)).ai.sua_doi).toMatchObject([{ cu: expect.stringContaining('tối đa') as string, moi: expect.stringContaining('không quá') as string }]) // prettier-ignore
})
