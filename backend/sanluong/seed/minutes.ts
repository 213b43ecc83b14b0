// What the supervision party wrote down about the teams' work on their lots.
import type { Backend } from '#backend/services'
import { type DiaryRow, FERTILISER_DIARY } from '#records/fertiliser'
import type { FertiliserMinutes, WorkKind, WorkMinutes, WorkValues } from '#records/field-minutes'
import { COL } from '#records/garden'
import { GARDEN_VISITS } from '#records/lot-visits'
import type { Lot } from '#records/lots'
import type { Unit } from '#records/units'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { minutesSummary } from '#sanluong/minutes/core/fertiliser-form'
import { doiChieu } from '#sanluong/minutes/core/reconciliation'
import { kindOfWork, moTa } from '#sanluong/minutes/core/work-kinds'
import { addDays, today } from '#utils/dates'
import { round } from '#utils/numbers'
import { dice } from '#backend/seed/dice'
import { unitId } from './garden'
import { accounts, type SampleRecords } from '#backend/seed/index'

/**
 * Writes the minutes of the supervision party in two parts: farm work by kind, month and team, and
 * fertiliser checks drawn from the diary. Lots, teams and the diary are read from the stored
 * documents, so these must be there before sample runs. One dice serves both parts, farm work
 * first, so a change in the number of draws there also shifts the fertiliser results. Both parts
 * write to the same collection and stay apart by the prefix of their ids.
 */
const party = 'Phạm Văn Đội, Lê Thị Kiểm'

/** What is done in which months, and what the party finds on a lot of so many hectares. */
const works: readonly [WorkKind, months: readonly number[], (ha: number, trees: number) => WorkValues][] = [
  [
    'benh',
    [1, 2, 3],
    (area, trees) => {
      // The three grades are rounded one by one and the total is added up from them, so the sum
      // always fits: 1,000 trees give 60, 30 and 10, and cayBenh is 100.
      const [cap1, cap2, cap3] = [0.06, 0.03, 0.01].map((share) => Math.round(trees * share)) as [
        number,
        number,
        number,
      ]
      const spray = {
        benh: 'Phấn trắng',
        lan: 1,
        dt: area,
        cong: round(area * 0.4, 1),
        thuoc: round(area * 1.2, 1),
        ptNT: 96,
      }
      return { ...spray, cayBenh: cap1 + cap2 + cap3, cap1, cap2, cap3 }
    },
  ],
  ['ganmcm', [4, 5], (_, trees) => ({ ngua: trees, giaCo: Math.round(trees / 20), maiChe: trees })],
  ['mcm', [6, 8, 10], () => ({ cayKT: 60, cayDat: 55 })],
  ['kkmo', [3, 10], (_, trees) => ({ cayVanh: Math.round(trees * 0.62), tongCay: trees })],
  ['co', [5, 6, 9, 10, 11, 12], (dt) => ({ hinhThuc: 'Phát dọn cỏ giữa hàng', dt, cong: round(dt * 1.5, 1) })],
  ['tia', [7, 8, 12], (dt) => ({ hinhThuc: 'Tỉa chồi', dt, cong: round(dt * 0.8, 1) })],
  ['chay', [1, 12], (area) => ({ hangMuc: 'Đường băng cản lửa', dai: Math.round(area * 120) })],
  ['gaydo', [7, 9, 12], () => ({ soCay: 4 })],
]

/**
 * Goes through kinds of work, their months up to the present one, and teams, with up to two
 * minutes for each combination. The figures come from the function beside each kind in works, fed
 * with the area and trees of a drawn lot.
 */
function farmWork({ documents }: Backend, chance: () => number) {
  const records: SampleRecords = {}
  const [year, now] = today().split('-').map(Number) as [number, number]
  const lots = documents.list<Lot>(COL.lo).map(({ data }) => data)
  const teams = new Map(documents.list<Unit>(COL.doi).map(({ data }) => [data.idphongban, data.ten_doi ?? '']))
  for (const [loaiNV, months, found] of works)
    for (const month of months.filter((one) => one <= now))
      for (const [team, doi] of teams) {
        const own = lots.filter(({ idphongban }) => idphongban === team)
        // A team without lots gets no minutes; the test also keeps the draw below from picking out
        // of an empty list.
        for (let row = 0; row < 2 && own.length; row++) {
          const lot = own[Math.floor(chance() * own.length)]!
          // The day falls between 3 and 22, so it exists in every month. Padding to two digits
          // matters, as days are compared as text.
          const day = `${year}-${String(month).padStart(2, '0')}-${String(3 + Math.floor(chance() * 20)).padStart(2, '0')}`
          // The month filter lets the present month through, so a drawn day may still lie ahead.
          // Such a row has used two draws but not the third one for ketLuan, so the date of the
          // run affects later results.
          if (day > today()) continue
          const dtLo = Number(lot.dienTich) || 0
          // Where the lot has no tapped trees, 450 a hectare stand in: 2 ha count as 900.
          const so = found(dtLo, lot.slcc || Math.round(dtLo * 450))
          const uid = row && team !== unitId('VA') ? 'doitruong' : 'admin'
          const createdAt = `${day}T02:40:00.000Z`
          const minutes: Omit<WorkMinutes, 'id'> = {
            loai: 'nongvu',
            loaiNV,
            topics: [kindOfWork(loaiNV).topic],
            nam: year,
            thang: day.slice(0, 7),
            ngay: day,
            loCode: lot.idvc_danhmuc_lo,
            loKey: lotKeyOf(lot.idvc_danhmuc_lo),
            idphongban: team ?? '',
            idbophan: lot.idbophan ?? '',
            doi,
            tenLo: lot.ten_lo ?? '',
            namTrong: String(lot.namTrong ?? ''),
            giong: lot.giong ?? '',
            dtLo,
            loaiVuon: lot.loaiVuon ?? '',
            so,
            thanhVien: party,
            ketLuan: chance() < 0.85 ? 'dat' : 'nhacnho',
            noiDung: moTa(loaiNV, so),
            ghiChu: '',
            deXuat: '',
            gps: null,
            photos: [],
            source: 'giamsat-nongvu',
            createdAt,
            createdBy: uid,
            createdByName: accounts[uid]?.hoTen ?? '',
            updatedAt: createdAt,
          }
          // Kind, month, team and row together make the id unique, and the same work done in two
          // months stays two records.
          records[`${GARDEN_VISITS}/nv-mau-${loaiNV}-${month}-${team}-${row}`] = minutes
        }
      }
  return records
}

export function sample(backend: Backend): SampleRecords {
  const { documents } = backend
  const chance = dice(2314)
  const records = farmWork(backend, chance)
  const diary = documents.list<DiaryRow>(FERTILISER_DIARY).map(({ data }) => data)
  // Takes every sixth diary row, places 0, 6, 12 and so on, and numbers them anew as 0, 1, 2. The
  // full diary is still what doiChieu compares against.
  for (const [at, row] of diary.filter((_, place) => place % 6 === 0).entries()) {
    // One draw decides both deviations: below 0.15 a bag is missing, above 0.9 the date is a day
    // late, and in between the minutes repeat the diary. The two never meet in one record.
    const luck = chance()
    // Only the first kind of fertiliser loses a bag, and never below zero: [4, 2] becomes [3, 2].
    // Otherwise the diary's own array is passed on, not a copy.
    const bao = luck < 0.15 ? row.bao.map((count, kind) => (kind ? count : Math.max(0, count - 1))) : row.bao
    const ngay = luck > 0.9 ? addDays(row.ngay, 1) : row.ngay
    // A row of today moved one day on would lie in the future, so it is left out and its number
    // stays unused.
    if (ngay > today()) continue
    const uid = at % 2 && row.doi !== 'VA' ? 'doitruong' : 'admin'
    const createdAt = `${ngay}T03:20:00.000Z`
    const { nam, loCode, loKey, idphongban = '', idbophan = '', doi, lan, dtBon, pp = '' } = row
    // Compares the arrays by identity, not by content. Copying row.bao above would put the note,
    // and with it the reminder, on every record.
    const note = bao === row.bao ? '' : 'Còn 1 bao chưa rải hết, đội bón bù cuối ngày.'
    const minutes: Omit<FertiliserMinutes, 'id'> = {
      loai: 'bonphan',
      topics: ['phanbon'],
      nam,
      ngay,
      loCode,
      loKey,
      idphongban,
      idbophan,
      doi,
      lan,
      bao,
      dtBon,
      pp,
      cocau: 'VC',
      thanhVien: party,
      ketLuan: note ? 'nhacnho' : 'dat',
      noiDung: minutesSummary(lan, bao, note),
      ghiChu: note,
      deXuat: '',
      doiChieu: doiChieu({ loKey, lan, ngay, bao }, diary).kq,
      gps: null,
      photos: [],
      source: 'giamsat-bonphan',
      createdAt,
      createdBy: uid,
      createdByName: accounts[uid]?.hoTen ?? '',
      updatedAt: createdAt,
    }
    records[`${GARDEN_VISITS}/bp-mau-${at}`] = minutes
  }
  return records
}
