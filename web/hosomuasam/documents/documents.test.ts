/*
 * Checks the Word templates against the data that packages give them. The practice helper builds a
 * filled package, duLieuVanBan turns it into values, and chuVanBan gives the text of the filled
 * template. Tag names are also compared with the data in both directions, from the template's raw
 * XML. Damaged copies made in memory show that faults are reported by name.
 */
import PizZip from 'pizzip'
import { expect, test } from 'vitest'
import { duLieuVanBan } from '#hosomuasam/core/document-data'
import { boVanBan, TENDER_DOCUMENTS, APPOINTMENT_DOCUMENTS } from '#hosomuasam/core/document-sets'
import { goiMoi } from '#hosomuasam/core/package'
import { duLieuTapDuot, practiceDeadline } from '#hosomuasam/core/practice'
import { templateFile, templateKeys } from '#hosomuasam/templates/index'
import type { ProcurementPackage } from '#records/procurement'
import { chuVanBan, dienKhuon, unknownTags } from './fill'

const day = '2026-10-20'
/**
 * Later spreads win, and only whole top-level fields: `more` replaces pb or tm entirely, which is
 * why the first test spreads fresh.pb. The tm block comes from the fresh package with the deadline
 * added.
 */
const practice = (more: Partial<ProcurementPackage> = {}): ProcurementPackage => {
  const fresh = goiMoi(undefined, 'u', day)
  return { ...fresh, ...duLieuTapDuot(day), tm: { ...fresh.tm, han: practiceDeadline(day) }, ...more }
}
const allWords = (key: string) => new PizZip(templateFile(key)).file('word/document.xml')!.asText()

test('every template fills with the practice package, whatever its procedure and its signers', () => {
  // Compared as sets, since documents may share a template. A template that no document uses fails
  // here, as does a document whose template is absent.
  expect(new Set(templateKeys)).toEqual(
    new Set([...TENDER_DOCUMENTS, ...APPOINTMENT_DOCUMENTS].map(({ template }) => template)),
  )
  const fresh = practice()
  const pb = { ...fresh.pb, ma: 'TCKT', ten: 'Kế toán', tp: { ten: 'Người Khác', xh: 'Bà' } }
  const unit = { ten: 'Tạ Văn Nghĩa', xh: 'Ông', cv: 'Quản đốc', dv: 'Nhà máy A' }
  const packages = [
    fresh,
    practice({ hinh_thuc: 'chi_dinh', kh_loai: 'phat_sinh', pb, sd_ds: [unit] }),
    practice({ hinh_thuc: 'chi_dinh', items: [] }),
    practice({ hinh_thuc: 'duoi_50' }),
  ]
  for (const pack of packages)
    for (const { template } of boVanBan(pack)) {
      const text = chuVanBan(templateFile(template), duLieuVanBan(pack))
      // Catches tags left standing, missing values, objects printed as text and leftover ** or ~~
      // marks. The second argument names the template that failed.
      expect(text, template).not.toMatch(/\[\[|\]\]|undefined|\[object|\*\*|~~/)
      // Must hold for the package with no items too, so the word cannot come from goods lines
      // alone.
      expect(text, template).toMatch(/camera/i)
    }
})

test('templates name only values that there are, and print all that signed copies are compared by', () => {
  const data = duLieuVanBan(practice({ hinh_thuc: 'chi_dinh' })) as unknown as Record<string, unknown>
  // Tags inside a loop name fields of its rows. An empty list would add no names, so the practice
  // package has to fill the lists.
  const inLists = Object.values(data).flatMap((value) =>
    Array.isArray(value) ? value.flatMap((row) => Object.keys(row as object)) : [],
  )
  // Gives ky1, c1_dv, c1_cv, c1_ten and so on up to c4_ten.
  const boxes = ['ky1', 'ky2', 'ky3', 'ky4'].flatMap((mark, at) => [
    mark,
    ...['dv', 'cv', 'ten'].map((part) => `c${at + 1}_${part}`),
  ])
  const known = new Set([...Object.keys(data), ...inLists, ...boxes, 'dv', 'cau'])
  // Takes plain, opening and closing tags alike, by name. \w matches no accented letters, so a tag
  // such as [[đvt]] is left to unknownTags in the last test.
  const used = new Set(
    templateKeys.flatMap((key) => [...allWords(key).matchAll(/\[\[[#/^]?(\w+)\]\]/g)].map(([, name]) => name!)),
  )
  expect([...used].filter((name) => !known.has(name))).toEqual([])
  const needed =
    'Ten_goi dn_lydo dn_ngay ttdt_ngay qddt_ngay ttkq_ngay qdkq_ngay hd_ngay pl_dd tu_dd hd_dd hd_mm hd_yyyy pb_ma pb_ten pb_tp ' +
    'co_pb tgd hdkt1_ten hdkt2_ten hdkt3_ten hdkt4_ten ky_tt ky_hang ncc_ten ncc_ten_thuong dt_tc hd_gia nt_noidung nt_can_cu ' +
    'items yc kh_trong kh_ps ps_lydo kh_ms_so kh_ms_ngay kh_ms_nam so_bg bg_ds muc_dich Dt_chu ht_giai_trinh kl_tom_tat ' +
    'kl_ht kl_pt kl_tg_tc kl_bat_dau kl_tg_goi kl_tuy_chon khvt_cot khvt_cot_tp pb_cot pb_cot_tp'
  expect(needed.split(' ').filter((name) => !used.has(name))).toEqual([])
})

test("a signed copy's wording is printed from then on", () => {
  const data = duLieuVanBan(practice({ thay_chu: [{ cu: 'GIẤY ĐỀ NGHỊ', moi: 'PHIẾU ĐỀ XUẤT', khuon: '', luc: '' }] }))
  // The line breaks on both sides require the new wording to be a whole line.
  expect(chuVanBan(templateFile('01-giay-de-nghi'), data)).toContain('\nPHIẾU ĐỀ XUẤT\n')
})

test('a template with a broken tag says which one', () => {
  const zip = new PizZip(templateFile('01-giay-de-nghi'))
  const body = zip.file('word/document.xml')!.asText()
  zip.file('word/document.xml', body.replace('[[/items]]', '[[/item]]').replace('[[dn_lydo]]', '[[dn_lydo'))
  const broken = zip.generate({ type: 'uint8array' })
  expect(() => dienKhuon(broken, duLieuVanBan(practice()))).toThrow(/hỏng: .*dn_lydo/)
  // Starts again from the untouched body, so the faults written above are gone and only the two
  // misspelt names remain.
  zip.file('word/document.xml', body.replace('[[dia_diem]]', '[[dia_diêm]]').replace('[[dvt]]', '[[đvt]]'))
  expect(unknownTags(zip.generate({ type: 'uint8array' }), duLieuVanBan(practice()))).toEqual(['đvt', 'dia_diêm'])
  for (const key of templateKeys) expect(unknownTags(templateFile(key), duLieuVanBan(practice())), key).toEqual([])
})
