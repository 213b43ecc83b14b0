/*
 * Follows quotations from files to a package: the AI's answer is split, goods and columns are
 * proposed, and the accepted choices are written into a package whose prices, suppliers and
 * findings are then compared. Further tests take single steps alone: rates from tax lines, sum
 * checks, row matching, batching and wordings. Several tests keep one package through several
 * applications, so what an earlier step left there is the starting point of the next, and the
 * order of calls inside a test matters. The first test also draws real PDF files and asks the AI
 * through the test backend.
 */
import { expect, test } from 'vitest'
import { quotationPdf } from '#backend/hosomuasam/seed/quotation-papers'
import { withBackend } from '#backend/testing'
import { askAi, fileForAi, jsonOf } from '#utils/server/ai-gateway'
import { QUOTATION_PROMPT } from './ai-instructions'
import { kiemTra } from './checks'
import { contractorFromQuotation } from './contractors'
import { goiMoi } from './package'
import { tinhDuToan } from './prices'
import {
  applyQuotations,
  batchFiles,
  deXuat,
  isNamedLikeInvoice,
  isCountedOtherwise,
  MB,
  tachBaoGia,
  filesOfQuotation,
} from './quotation-reading'
import { chuanHoaBaoGia, ghepDong, kiemBaoGia, suyVatTheoNhom } from './quotations'
import { chuanHoaLoiVan, thongTinChoAI } from './reason-wording'
import { chuanHoaYcKt, kiemYcKyThuat } from './requirement-wording'

/**
 * Input for one drawn quotation. `vat` is only that of the installation row, the printer stays at
 * 8, so each quotation carries two rates. The number is made from the price, which keeps the
 * firms' numbers apart.
 */
const firm = (ten: string, price: number, vat = 10) => ({
  ten,
  so: `BG-${price}`,
  ngay: '05/10/2026',
  dc: 'Số 3, Tây Ninh',
  mst: '3900000100',
  dt: '0000 000 200',
  dd: 'Mai Văn Sáng',
  tk: '0000 0201',
  nh: 'Ngân hàng Mẫu',
  hang: [
    { ten: 'Máy in laser khổ A4, in hai mặt', dvt: 'cái', sl: 4, dg: price, vat: 8 },
    { ten: 'Công lắp đặt', dvt: 'gói', sl: 1, dg: 500_000, vat },
  ],
})

test('three quotations as PDF files give a package its goods, prices, rates and suppliers', async () => {
  await withBackend()
  // All firms of one call land in one file, which is how a file with two quotations comes about.
  const pdf = async (...firms: ReturnType<typeof firm>[]) =>
    new Blob([(await quotationPdf(firms)) as Uint8Array<ArrayBuffer>], { type: 'application/pdf' })
  // Two files but three quotations: the second file must be split by what is read in it, not by
  // the count of files.
  const files = [
    await pdf(firm('Công ty TNHH An Phát', 5_000_000)),
    await pdf(firm('Công ty CP Bình Minh', 5_200_000), firm('Công ty TNHH Cường', 5_100_000)),
  ]
  const answer = await askAi({
    app: 'hosomuasam',
    system: QUOTATION_PROMPT,
    files: await Promise.all(files.map(fileForAi)),
  })
  const read = tachBaoGia(jsonOf(answer)).map((one) => ({ ...one, tep: filesOfQuotation(one, [0, 1]) }))
  for (const one of read) expect(kiemBaoGia(one)).toMatchObject({ vat: [8, 10], canhBao: [] })

  const pack = goiMoi(undefined, 'u', '2026-10-01')
  const { targets, choices } = deXuat(pack, read)
  // Six prices are three firms times two rows. Only two items are new, because the rows of the
  // first quotation become items and the rows of the other two are matched with them.
  expect(applyQuotations(pack, targets, choices)).toMatchObject({
    pricesWritten: 6,
    itemsAdded: 2,
    otherVat: 0,
    columns: ['0', '1', '2'],
  })
  expect(pack.items).toMatchObject([
    { ten: 'Máy in laser khổ A4, in hai mặt', dvt: 'cái', sl: 4, vat: 8, g: [5_000_000, 5_200_000, 5_100_000] },
    { ten: 'Công lắp đặt', vat: 10, g: [500_000, 500_000, 500_000] },
  ])
  // 5,100,000 is both the mean and the middle one of the three printer prices; times 4 that is
  // 20,400,000, taxed at 8%. The installation costs 500,000 with every firm, 550,000 with its 10%.
  expect(tinhDuToan(pack.items, 8).tc).toBe(20_400_000 * 1.08 + 550_000)
  // The printed date has the day first, so 05/10/2026 is the 5th of October, and the account
  // number loses its space.
  expect(pack.bao_gia).toMatchObject([
    { ten: 'CÔNG TY TNHH AN PHÁT', ngay: '2026-10-05', ncc: { mst: '3900000100', dd: 'Mai Văn Sáng', tk: '00000201' } },
    { ten: 'CÔNG TY CP BÌNH MINH' },
    { ten: 'CÔNG TY TNHH CƯỜNG' },
  ])
  // Read once more, each goes to its own column.
  expect(deXuat(pack, [...read].reverse()).choices.map(({ column }) => column)).toEqual(['2', '1', '0'])
})

test('a price in dollars is none in dong', () => {
  // Both quotations share these rows, so the currency is the only thing that can make their
  // results differ.
  const items = [{ ten: 'Máy photocopy', dvt: 'cái', sl: 1, don_gia: 2450, vat_pct: 8 }]
  const read = tachBaoGia({ bao_gia: [{ don_vi: 'Hưng Vạn', tien_te: 'USD', items }, { don_vi: 'An Phát', tien_te: 'VNĐ', items }] }) // prettier-ignore
  expect(read.map((one) => kiemBaoGia(one).canhBao.join())).toEqual([expect.stringContaining('USD'), ''])
  const pack = goiMoi(undefined, 'u', '2026-10-01')
  const { targets, choices } = deXuat(pack, read)
  // Quotations are counted from 1 here: the dollar one is the first. It still proposes the item
  // and takes column 0, only its cell stays empty.
  expect(applyQuotations(pack, targets, choices)).toMatchObject({ pricesWritten: 1, inForeignCurrency: [1] })
  expect(pack.items).toMatchObject([{ ten: 'Máy photocopy', g: ['', 2450, ''] }])
  // The name in the column's head is what lets the second application below recognise the firm and
  // keep the price converted by hand.
  expect(pack.bao_gia[0]!.ten).toBe('Hưng Vạn')
  pack.items[0]!.g[0] = 62_000_000 // converted by hand
  // Both firms find their own columns again by name. The dollar quotation still yields no price,
  // but as its firm already stands in column 0, the cell keeps 62,000,000 instead of being
  // emptied.
  const again = deXuat(pack, read)
  applyQuotations(pack, again.targets, again.choices)
  expect(pack.items[0]!.g).toEqual([62_000_000, 2450, ''])
})

test('another firm in the place of one that withdrew gets neither its prices nor its account', () => {
  const pack = goiMoi(undefined, 'u', '2026-10-01')
  const goods = (...all: string[]) => all.map((ten) => ({ ten, dvt: 'cái', sl: 1, don_gia: 100, vat_pct: 8 }))
  // The fixed '0' puts each quotation into the first column whatever its firm is called, which is
  // how one firm comes to replace another.
  const take = (don_vi: string, so_tai_khoan: string, items: object[]) => {
    const { targets, choices } = deXuat(pack, tachBaoGia({ don_vi, so_tai_khoan, items }), '0')
    applyQuotations(pack, targets, choices)
  }
  take('CÔNG TY TNHH HÒA PHÚ', '111', goods('Băng tải', 'Công lắp đặt'))
  // Contractor and column 0 are now the same firm, and the contract price of the first item equals
  // the quoted 100. Both are needed for the next quotation to move that contract price along.
  Object.assign(pack.ncc, { ten: 'CÔNG TY TNHH HÒA PHÚ' })
  Object.assign(pack.items[0]!, { dg: 100 })
  // The short name counts as the same firm, so the column is not cleared: the belt conveyor goes
  // to 90 and the installation, absent this time, keeps its 100.
  take('Hòa Phú', '111', [{ ...goods('Băng tải')[0], don_gia: 90 }])
  expect(pack.items.map(({ g, dg }) => [g[0], dg]), 'corrected by the contractor himself').toEqual([[90, 90], [100, '']]) // prettier-ignore
  take('Công ty TNHH Hòa Phát', '222', goods('Băng tải'))
  // A different firm clears the column first, so the installation it does not offer ends up empty.
  // The contract price stays 90, since the contractor is still the former firm.
  expect(pack.items.map(({ g, dg }) => [g[0], dg])).toEqual([[100, 90], ['', '']]) // prettier-ignore

  const account = () => contractorFromQuotation(pack.bao_gia[0]!, []).ncc.tk
  expect(account()).toBe('222')
  // Only the name in the head changes; the details below it still carry the name they were read
  // with, and the account is no longer given out.
  pack.bao_gia[0]!.ten = 'Công ty TNHH Hòa Bình'
  expect(account()).toBe('')
})

test('a price per metre is none of the whole lot', () => {
  const pack = goiMoi(undefined, 'u', '2026-10-01')
  pack.items = [{ ten: 'Sơn tường kho', dvt: 'lô', sl: 1, g: [], dg: '' }]
  const items = [{ ten: 'Sơn tường kho', dvt: 'm²', sl: 60, don_gia: 1_000_000, vat_pct: 8 }]
  const read = tachBaoGia({ bao_gia: [{ don_vi: 'An Phát', items }] })
  const { targets, choices } = deXuat(pack, read)
  expect(isCountedOtherwise(pack.items[0]!, read[0]!.items[0]!)).toBe(true)
  // Units are compared after normalising, so M2 equals m², and a quantity typed as text equals the
  // number.
  expect(isCountedOtherwise({ dvt: 'M2', sl: '60' }, read[0]!.items[0]!)).toBe(false)
  // The bare package may raise other findings too; only those about sums by goods rows are looked
  // at.
  const ofSums = () => kiemTra(pack, { id: 'a', packageIndex: [], now: '2026-10-01' }).filter(({ noi }) => noi.includes('cộng theo dòng hàng')) // prettier-ignore
  applyQuotations(pack, targets, choices)
  // The item still counts 1 lot, giving 1 × 1,000,000, while the quotation's own total is 60 ×
  // 1,000,000.
  expect(ofSums()).toMatchObject([{ muc: 'loi', noi: expect.stringContaining('1.000.000 đ, báo giá ghi 60.000.000 đ') }]) // prettier-ignore
  targets[0]!.countedAs = { dvt: 'm²', sl: 60 }
  // The same targets and choices are applied again. The target is the package's item itself, so
  // its unit and quantity are overwritten in place and no second item appears.
  applyQuotations(pack, targets, choices)
  expect([pack.items[0], ofSums()]).toMatchObject([{ dvt: 'm²', sl: 60, g: [1_000_000, '', ''] }, []])
  // Another firm's price of the whole, divided by hand.
  Object.assign(pack.bao_gia![0]!, { tong: 61_000_000 })
  // 61,000,000 / 60 is rounded up to 1,016,667, which times 60 gives 20 dong too much; such a
  // rounding difference must not be reported.
  pack.items[0]!.g = [1_016_667]
  expect(ofSums()).toEqual([])
})

const row = (tt: number, more = {}) => ({ ten: 'x', sl: 1, don_gia: tt, thanh_tien: tt, ...more })

test('rates come from the tax lines only where the rows fit them in one way', () => {
  // Each case: name, row amounts, tax lines as rate and base, expected rates. In the last one 7
  // never adds up to 55 or 57, so every placement fails and the search has to prove it.
  const cases: [string, number[], [number, number | null][], number[] | null][] = [
    ['two ways', [15e6, 5e6, 5e6], [[8, 20e6], [10, 5e6]], null], // prettier-ignore
    ['one way', [15e6, 4e6, 6e6], [[8, 19e6], [10, 6e6]], [8, 8, 10]], // prettier-ignore
    ['3 off with 3 rows', [10, 10, 10], [[8, 27]], [8, 8, 8]],
    ['4 off', [10, 10, 10], [[8, 26]], null],
    ['a base is missing', [10, 10], [[8, 20], [10, null]], null], // prettier-ignore
    ['25 rows', Array.from({ length: 25 }, () => 1), [[8, 25]], null],
    ['24 equal rows, three lines', Array.from({ length: 24 }, () => 7), [[5, 56], [8, 56], [10, 56]], null], // prettier-ignore
    ['24 equal rows that fit nowhere', Array.from({ length: 24 }, () => 7), [[5, 55], [8, 57], [10, 56]], null], // prettier-ignore
  ]
  const started = performance.now()
  for (const [what, amounts, lines, rates] of cases) {
    const { items, vatNhom } = chuanHoaBaoGia({
      items: amounts.map((tt) => row(tt)),
      vat_nhom: lines.map(([pct, co_so]) => ({ pct, co_so, tien: 0 })),
    })
    expect(suyVatTheoNhom(items, vatNhom), what).toEqual(rates)
  }
  // The equal rows have a huge number of placements; without remembered dead ends and the cap on
  // tries the search could run far longer.
  expect(performance.now() - started).toBeLessThan(5000)
})

test('sums that do not match are told; amounts with tax inside are understood', () => {
  const check = (raw: object) => kiemBaoGia(chuanHoaBaoGia(raw as never))
  // 2 × 1,000 is 2,000, and with 8% it is 2,160: the printed amount is understood as taxed and not
  // warned about.
  expect(
    check({ items: [{ ten: 'a', sl: 2, don_gia: '1.000', thanh_tien: 2160, vat_pct: '8%' }], tien_hang: 2000 }),
  ).toEqual({
    vat: [8],
    canhBao: [],
    dat: [
      'Cột thành tiền của báo giá đã cộng thuế (1 dòng) — app lấy đơn giá chưa thuế, khớp.',
      'Cộng tiền hàng khớp: 2.000 đ.',
    ],
  })
  const { canhBao } = check({
    items: [row(1000, { thanh_tien: 1500 })],
    vat_nhom: [{ pct: 8, tien: 99 }],
    tong_cong: 5,
  })
  // The wrong total of 5 is not reported, because a total cannot be recomputed while a row has no
  // rate. No row is at 8%, hence the computed tax of 0.
  expect(canhBao).toEqual([
    'Dòng 1: 1.000 × 1 = 1.000 nhưng báo giá ghi thành tiền 1.500.',
    'Dòng 1 (x): báo giá không ghi rõ thuế suất — nhập tay cột VAT.',
    'VAT 8%: tính ra 0 nhưng báo giá ghi 99.',
  ])
  const names = (...all: string[]) => all.map((ten) => ({ ten, dvt: '', sl: 1 }))
  // With as many rows as goods, the chair takes the one item left over although the names have
  // nothing in common. With three goods it stays unmatched.
  expect(ghepDong(names('Máy in', 'Mực in'), names('Mực in laser', 'Ghế'))).toEqual([1, 0])
  expect(ghepDong(names('Máy in', 'Mực in', 'Bàn'), names('Mực in laser', 'Ghế'))).toEqual([1, -1])
})

test('prices are taken without tax; rates that a package has are kept, and one column is filled once', () => {
  const pack = goiMoi(undefined, 'u', '2026-10-01')
  pack.items = [{ ten: 'Máy in', dvt: 'cái', sl: 1, g: ['', '', ''], dg: '', vat: 10 }]
  // Prices have the tax inside: 1,080,000 at 8% is 1,000,000 without it.
  const quotation = (don_gia: number | null, vat_pct: number | null) =>
    tachBaoGia({ don_vi: 'Công ty An', gia_gom_vat: true, items: [{ ten: 'Máy in', sl: 1, don_gia, vat_pct }] })[0]!
  const take = (column: string, ...read: ReturnType<typeof quotation>[]) => {
    const { targets, choices } = deXuat(pack, read)
    return applyQuotations(pack, targets, choices.map((one) => ({ ...one, column }))) // prettier-ignore
  }
  // The item keeps its 10% although 8% was read, which counts as another rate. The second
  // quotation finds column 0 taken and its 5 is never written.
  expect(take('0', quotation(1_080_000, 8), quotation(5, 8))).toMatchObject({
    pricesWritten: 1,
    otherVat: 1,
    columnTaken: [2],
  })
  expect(take('1', quotation(1_080_000, null))).toMatchObject({ pricesWritten: 0, missingVat: 1 })
  expect(take('nt', quotation(1_080_000, 8)).pricesWritten).toBe(1)
  expect(pack.items).toMatchObject([{ g: [1_000_000, '', ''], dg: 1_000_000, vat: 10 }])
  expect(pack.ncc).toMatchObject({ ten: 'CÔNG TY AN', ten_thuong: 'Công ty An' })
  pack.ncc.tk = '123'
  expect(take('nt', { ...quotation(1_080_000, 8), donVi: 'Công ty Bình' })).toMatchObject({
    otherSeller: 'Công ty Bình',
  })
  // The contractor keeps name and account while the contract prices are now another firm's, so the
  // filled account is named as one to check.
  expect(pack.ncc_can_kiem, 'another firm’s prices beside this account').toEqual(['tk'])
  // The same firm without a readable price empties its cell; the earlier 1,000,000 must not pass
  // for part of this quotation.
  take('0', quotation(null, 8))
  expect(pack.items[0]!.g[0]).toBe('')
  const [discounted] = tachBaoGia({
    items: [
      { ten: 'Máy in', sl: 1, don_gia: 950_000, vat_pct: 8 },
      { ten: 'Chiết khấu', sl: 1, don_gia: -50_000, vat_pct: 8 },
    ],
  })
  expect(take('2', discounted!), 'a discount is no goods').toMatchObject({ pricesWritten: 1, itemsAdded: 0 })
  expect(kiemBaoGia(discounted!).canhBao[0]).toContain('khoản giảm 50.000 đ')
})

test('files go to the AI in parts that it takes; invoices are noticed by their names', () => {
  const sizes = (count: number, size: number) => Array.from({ length: count }, () => ({ size: size * MB }))
  // Six files of 3 MB would just fit into 18 MB, but four are the most per request. Of the 5 MB
  // files a fourth would make 20 MB.
  expect(batchFiles(sizes(6, 3)).map(({ length }) => length)).toEqual([4, 2])
  expect(batchFiles(sizes(5, 5)).map(({ length }) => length)).toEqual([3, 2])
  const names = ['Hoá_đơn 7.pdf', 'Biên lai.pdf', 'INVOICE-1.pdf', 'bao gia.pdf']
  expect(names.map(isNamedLikeInvoice)).toEqual([true, true, true, false])
})

test('wordings of the AI are brought into form; what the person never gave is told', () => {
  const pack = { ...goiMoi(undefined, 'u', '2026-10-01'), ten_goi: 'cải tạo phòng thử nghiệm', mo_ta: 'đạt 17025' }
  const worded = chuanHoaLoiVan(
    {
      ly_do: 'Nhằm đạt ISO/IEC 17025 trong năm 2026,  Phòng đề xuất như sau.',
      muc_dich: 'Đạt chuẩn.',
      tom_tat: 'Ốp tường',
    },
    pack,
    {},
  )
  // 17025 stands in the package's description and passes; 2026 was not typed there, so it is told.
  expect(worded).toEqual({
    ly_do: 'Nhằm đạt ISO/IEC 17025 trong năm 2026, Phòng đề xuất như sau:',
    muc_dich: 'Đạt chuẩn',
    tom_tat: 'ốp tường',
    canhBao: ['Lời văn có số "2026" không có trong dữ liệu bạn nhập — kiểm lại trước khi in.'],
  })
  expect(chuanHoaLoiVan({ ly_do: 'Cần sửa.' }, pack, {}).ly_do).toBe('Cần sửa với các nội dung cụ thể như sau:')
  expect(thongTinChoAI(pack, pack.pb, { banCu: 'Cũ', yeuCau: ' ' })).not.toContain('HIỆN TẠI')

  // The text '3' counts as a number, 9 lies beyond the three rows and is dropped, and B lands in
  // the second slot, which is also its place in the list.
  const answer = { yc: [{ stt: '3', yc: '•  Loại A' }, { stt: 1.5, yc: '- B' }, { stt: 9, yc: 'C' }, { yc: '' }] } // prettier-ignore
  expect(chuanHoaYcKt(answer, 3)).toEqual(['', '- B', '- Loại A'])

  const item = (ten: string, yc = '') => ({ ten, dvt: 'cái', sl: 1, g: [1, 2, 3], dg: '', yc })
  pack.items = [item('a', '- có'), item(''), item('b')]
  pack.bao_gia = [{ ten: 'A' }, { ten: 'B' }, { ten: 'C' }]
  // The item without a name is not counted, so "b", third in the list, is told as row 2.
  expect(kiemYcKyThuat(pack)[0]!.noi).toContain('đang trống ở dòng 2 — không báo giá nào')
})
