// What people wrote down about the lots: two inventories, visits with photos, some documents.
import type { Backend } from '#backend/services'
import { LOT_CONDITIONS, type LotCondition } from '#records/lot-conditions'
import { LOT_DOCUMENTS, type LotDocument } from '#records/lot-documents'
import { type LotVisit, GARDEN_VISITS } from '#records/lot-visits'
import type { Lot } from '#records/lots'
import { conditionId, lotKeyOf } from '#sanluong/core/lot-key'
import { addDays, today } from '#utils/dates'
import { dice } from '#backend/seed/dice'
import { makeGardens, unitId, wholeCompany } from './garden'
import type { SampleRecords } from '#backend/seed/index'
import { attachPaper } from '#backend/seed/papers'

/**
 * Holds the tree counts of one lot on their way from treesOf to condition, which writes them as an
 * inventory. The sample function makes two inventories for each lot, then visits and documents for
 * the lots of one team, and returns them all in one map of path to record. The counts draw on a
 * single seeded dice, lot after lot, so another draw or another order of lots changes the numbers
 * of the lots that follow.
 */
interface Trees {
  tapped: number
  /** Not yet tapped, group 1, group 2. */
  rest: readonly [number, number, number]
}

function treesOf({ slcc, dienTich }: Lot, chance: () => number): Trees {
  // A lot without tapped trees counts as wholly untapped at 500 trees a hectare: 2.5 ha gives
  // 1,250. It draws nothing from the dice.
  if (!slcc) return { tapped: 0, rest: [Math.round(Number(dienTich) * 500), 0, 0] }
  // The share is an upper bound that the draw scales down: 1,000 trees at 0.02 with a draw of 0.5
  // give 10.
  const some = (share: number) => Math.round(slcc * share * chance())
  return { tapped: slcc, rest: [some(0.02), some(0.03), some(0.02)] }
}

/** An inventory as its workbook wrote it. */
function condition(lot: Lot, asOf: string, { tapped, rest }: Trees): LotCondition {
  // The order is fixed by Trees.rest. caykk below adds these three to the tapped trees, so the
  // total always agrees with its parts.
  const [slchuac, slk1, slk2] = rest
  return {
    loCode: lot.idvc_danhmuc_lo,
    loKey: lotKeyOf(lot.idvc_danhmuc_lo),
    asOf,
    nam: Number(asOf.slice(0, 4)),
    slcc: tapped,
    slchuac,
    slk1,
    slk2,
    caykk: tapped + slchuac + slk1 + slk2,
    dienTich: lot.dienTich ?? 0,
    kcTrong: lot.kcTrong,
    hangDat: lot.hangDat,
    namCao: lot.namCaoThucTe ?? null,
    loaiVuon: lot.loaiVuon,
    cheDoCao: lot.cheDoCao,
    nhomVuon: lot.nhomVuon,
    ghiChu: '',
    nguon: 'kkvc',
    updatedAt: `${asOf}T03:00:00.000Z`,
    updatedBy: 'admin',
    updatedByName: 'Lê Minh Quản',
  }
}

const found: [topics: string[], result: string, text: string, todo: string][] = [
  [['kythuatcao', 'thietbi'], 'dat', 'Miệng cạo đúng độ sâu, máng chén đủ, vệ sinh chén tốt.', ''],
  [
    ['kythuatcao'],
    'nhacnho',
    '3 phần cạo hao dăm trên 1,5 mm mỗi nhát.',
    'Kèm lại tay nghề cho 2 công nhân trong tuần.',
  ],
  [['vesinh'], 'nhacnho', 'Cỏ dại cao ở 4 hàng cuối lô, khó đi trút mủ.', 'Phát cỏ trước phiên cạo sau.'],
  [['sauben'], 'dat', 'Có vài cây nấm hồng, đã bôi thuốc, không lan.', 'Kiểm tra lại sau 2 tuần.'],
  [
    ['kythuatcao', 'antoan'],
    'viham',
    'Cạo phạm gỗ 5 cây; công nhân không mang ủng.',
    'Lập biên bản, trừ điểm kỹ thuật tháng này.',
  ],
  [['phanbon'], 'dat', 'Phân bón đều quanh tán, đã lấp đất.', ''],
]

export async function sample(backend: Backend): Promise<SampleRecords> {
  const day = today()
  const year = Number(day.slice(0, 4))
  const chance = dice(22)
  const { lots } = makeGardens(wholeCompany, day)
  const records: SampleRecords = {}
  const write = (lot: Lot, asOf: string, trees: Trees) => {
    // The date is part of the id, which keeps the two inventories of one lot from overwriting each
    // other.
    records[`${LOT_CONDITIONS}/${conditionId(lot.idvc_danhmuc_lo, asOf)}`] = condition(lot, asOf, trees)
  }
  for (const lot of lots) {
    const now = treesOf(lot, chance)
    // About four lots in ten lost up to 25 tapped trees during the year. An untapped lot stops at
    // the first test and draws no number.
    const felled = now.tapped && chance() < 0.4 ? Math.round(chance() * 25) : 0
    // The older inventory is derived from the newer one by adding the felled trees back: 1,000 now
    // and 12 felled make 1,012 a year before. The other groups stay the same.
    write(lot, `${year - 1}-01-01`, { ...now, tapped: now.tapped + felled })
    write(lot, `${year}-01-01`, now)
  }

  const own = lots.filter(({ idphongban }) => idphongban === unitId('VA'))
  for (let row = 0; row < 36; row++) {
    // Two visits in a row go to the same lot, so rows 0 and 1 share the first one. The team must
    // have lots, because a remainder by zero gives no index.
    const lot = own[Math.floor(row / 2) % own.length]!
    const [topics, ketLuan, noiDung, deXuat] = found[row % found.length]!
    // Visits go back in steps of three days, from 2 days ago for row 0 to 107 days ago for row 35.
    const ngay = addDays(day, -2 - row * 3)
    const createdAt = `${ngay}T02:30:00.000Z`
    records[`${GARDEN_VISITS}/mau-${row + 1}`] = {
      loCode: lot.idvc_danhmuc_lo,
      loKey: lotKeyOf(lot.idvc_danhmuc_lo),
      ngay,
      topics,
      ketLuan,
      noiDung,
      deXuat,
      gps: { lat: Number(lot.viDo), lng: Number(lot.kinhDo), acc: 6 },
      photos: [],
      createdAt,
      createdBy: row % 3 ? 'doitruong' : 'admin',
      createdByName: row % 3 ? 'Phạm Văn Đội' : 'Lê Minh Quản',
      updatedAt: createdAt,
      source: 'app-sanluong',
    } satisfies LotVisit
  }

  for (const [row, lot] of own.slice(0, 8).entries()) {
    const code = lot.idvc_danhmuc_lo
    const kinds = [
      ['bienban', 'Biên bản nghiệm thu mở cạo', `${lot.namCaoThucTe ?? year}-04-02`],
      ['banve', 'Sơ đồ lô', `${year - 1}-02-10`],
    ] as const
    // Odd rows skip the first kind and keep only the drawing, so eight lots give twelve papers.
    // The kind is in the record's id, as one lot may have both.
    for (const [loai, title, written] of row % 2 ? kinds.slice(1) : kinds) {
      const paper = await attachPaper(backend, `sanluong/tailieu/${code}`, written, [title, `Lô ${code}`, written])
      records[`${LOT_DOCUMENTS}/mau-${row + 1}-${loai}`] = {
        ...paper,
        loCode: code,
        loKey: lotKeyOf(code),
        loai,
        createdBy: 'admin',
        nguoi: 'Lê Minh Quản',
      } satisfies LotDocument
    }
  }
  return records
}
