// What reception points wrote into the garden diary, and what supervisors found in the field.
import type { Backend } from '#backend/services'
import { VIOLATIONS } from '#giamsatmu/entries/core/kinds'
import { KT_CAY, KT_LOI, NOTICE } from '#giamsatmu/technique/core/scale'
import { scoreSheet } from '#giamsatmu/technique/core/score'
import { STIMULANTS, type StimulantApplication, TAPPING_DIARY, type TappingRegistration } from '#records/field-diary'
import { COL } from '#records/garden'
import type { Lot } from '#records/lots'
import { type InspectionEntry, SUPERVISION_ENTRIES, type ViolationEntry } from '#records/supervision-entries'
import type { ReceptionPoint, Unit } from '#records/units'
import type { Worker } from '#records/workers'
import { addDays, today } from '#utils/dates'
import { round } from '#utils/numbers'
import { dice } from '#backend/seed/dice'
import { accounts, type SampleRecords } from '#backend/seed/index'

const sessions = ['A', 'B', 'C', 'D']
const supervisors = ['doitruong', 'admin']

/**
 * Builds three kinds of records without writing them: a tapping registration per point for each of
 * eight days, stimulant applications for some of these, and sixty findings about workers. Points,
 * lots, workers and teams must be in the documents already; without workers there are no findings.
 */
export function sample({ documents }: Backend): SampleRecords {
  const points = documents.list<ReceptionPoint>(COL.to).map(({ data }) => data)
  const lots = documents.list<Lot>(COL.lo).map(({ data }) => data)
  // Archived workers, those marked la_daidien and those without a point are left out, so each
  // finding has a point to belong to.
  const workers = documents
    .list<Worker>(COL.workers)
    .map(({ data }) => data)
    .filter(({ la_archived, la_daidien, idbophan }) => !la_archived && !la_daidien && idbophan)
  const teamNames = new Map(documents.list<Unit>(COL.doi).map(({ data }) => [data.idphongban, data.ten_doi ?? '']))
  const pointNames = new Map(points.map(({ idbophan, ten_to }) => [idbophan, ten_to ?? '']))
  const chance = dice(25)
  // An empty list gives undefined in spite of the type; the lot of a finding is therefore read
  // with a fallback.
  const one = <Item>(list: readonly Item[]) => list[Math.floor(chance() * list.length)]!
  const records: SampleRecords = {}

  for (let back = 0; back < 8; back++) {
    const ngay = addDays(today(), -back)
    for (const [order, { idbophan, idphongban }] of points.entries()) {
      const own = lots.filter((lot) => lot.idbophan === idbophan).map(({ idvc_danhmuc_lo }) => idvc_danhmuc_lo)
      const updatedAt = `${ngay}T00:10:00.000Z`
      // True when place and day add up to a multiple of nine, such as the third point (order 2)
      // seven days back. The remainders below spread the other exceptions in the same way.
      const afternoon = (order + back) % 9 === 0
      // Day and point make the key, so a point has one registration a day. Lots are taken in turn:
      // one day back, lo_cao gets positions 1, 5, 9 and lo_tap gets 1, 9, so the second list is
      // always part of the first. Every eleventh sum starts at 01:10, every seventh counts as not
      // on time, and afternoon tapping has an empty vanban_duyet at points of even order.
      records[`${TAPPING_DIARY}/${ngay}_${idbophan}`] = {
        ngay,
        idphongban,
        idbophan,
        gio_cao: (order + back) % 11 === 0 ? '01:10' : one(['02:00', '02:30', '03:00']),
        gio_trut: one(['09:30', '10:00', '10:30']),
        gio_boc_tap: '06:00',
        che_do: 'S/2 d4',
        idphiencao: sessions[back % 4]!,
        so_cn: 20 + Math.floor(chance() * 15),
        lo_cao: own.filter((_, at) => at % 4 === back % 4).join(', '),
        lo_tap: own.filter((_, at) => at % 8 === back % 8).join(', '),
        ...(afternoon && { cao_chieu: 1, vanban_duyet: order % 2 ? '112/KT-CS' : '', lo_cao_chieu: own[0] ?? '' }),
        dung_han: (order + back) % 7 ? 1 : 0,
        nguoi_dangky: `Phụ trách ${pointNames.get(idbophan)?.split('_')[0] ?? ''}`.trim(),
        updatedAt,
      } satisfies TappingRegistration
      // A point without lots would divide by zero here; with 1 instead the lookup finds no id, and
      // the next line skips it.
      const lot = lots.find(({ idvc_danhmuc_lo }) => idvc_danhmuc_lo === own[back % (own.length || 1)])
      // The registration above is already recorded; one sum in three goes on to a stimulant
      // application.
      if (!lot?.idvc_danhmuc_lo || (order + back) % 3) continue
      const issued = 20 + Math.floor(chance() * 60)
      const returned = Math.floor(chance() * 5)
      // Issued equals used plus returned, except at every tenth point, where 9 are unaccounted
      // for: of 50 issued with 3 returned, 47 are used, or 38 there. The smallest case, 20 - 4 -
      // 9, still leaves 7.
      records[`${STIMULANTS}/${ngay}_${lot.idvc_danhmuc_lo}`] = {
        ngay,
        idphongban,
        idbophan,
        idvc_danhmuc_lo: lot.idvc_danhmuc_lo,
        loai_thuoc: 'Ethephon',
        nong_do: 2.5,
        lieu_luong: 0.7,
        phuong_phap: one(['Pa', 'La']),
        pct_cay: 100,
        so_cay: lot.slcc ?? 0,
        lan_boi: 1 + (back % 5),
        kl_cap_phat: issued,
        kl_su_dung: order % 10 === 0 ? issued - returned - 9 : issued - returned,
        kl_tra_lai: returned,
        nguoi_boi: 'Tổ bôi thuốc',
        updatedAt,
      } satisfies StimulantApplication
    }
  }

  // Faults marked as computed are not drawn for the trees.
  const ticked = KT_LOI.filter(({ computed }) => !computed)
  for (let number = 0; number < 60 && workers.length; number++) {
    const worker = one(workers)
    const uid = supervisors[number % 2]!
    // Findings lie nine hours apart, so sixty of them reach back 531 hours, about 22 days. The day
    // is taken from this moment too, so that it agrees with createdAtMs.
    const at = Date.now() - number * 9 * 3_600_000
    const { idphongban: doiId = '', idbophan: toId = '' } = worker
    const common = {
      ngay: today(new Date(at)),
      doiId,
      doiTen: teamNames.get(doiId) ?? doiId,
      toId,
      toTen: pointNames.get(toId) ?? '',
      congNhanId: worker.idnhanvien,
      congNhan: worker.ten_nhanvien ?? '',
      lo: one(lots.filter((lot) => lot.idbophan === toId))?.ten_lo ?? '',
      nguoiNhap: accounts[uid]?.hoTen ?? '',
      uid,
      createdAt: new Date(at),
      createdAtMs: at,
    }
    // The number makes the key, so another run yields the same paths instead of further ones.
    const path = `${SUPERVISION_ENTRIES}/mau-${number}`
    if (number % 3 === 0) {
      // Each kind of violation has a 12% chance. The list may stay empty, and then the note does
      // too.
      const viPham = VIOLATIONS.filter(() => chance() < 0.12)
      const ghiChu = viPham.length ? 'Đã nhắc công nhân tại lô.' : ''
      records[path] = { ...common, soCay: 20, ghiChu, viPham } satisfies ViolationEntry
      continue
    }
    // Between 0.02 and 0.16, drawn once per finding, and higher means worse work. Depths then
    // stray from 1.2 by up to 0.19 or 0.47, and each fault has a chance of 1% to 8% per tree. The
    // depths stay above zero, as the write rule demands of a reading.
    const care = 0.02 + 0.14 * chance()
    const cay = Array.from({ length: KT_CAY }, (_, tree) => ({
      stt: tree + 1,
      doSau: [0, 1, 2].map(() => round(1.2 + (chance() - 0.5) * (0.3 + care * 4), 1)),
      haoDamCm: round(9 + 3 * chance(), 1),
      loi: ticked.filter(() => chance() < care / 2).map(({ code }) => code),
    }))
    // Scored from the very trees, mieng and tuoiCao that are stored below: the write rule
    // calculates points, grade and counts again from those and compares. Change one of them here
    // and it must change there as well.
    const { total, grade, counts } = scoreSheet(cay, 'ngua_ns', '3')
    records[path] = {
      ...common,
      loai: 'kiemtra',
      ghiChu: '',
      phanCao: String(1 + (number % 4)),
      mieng: 'ngua_ns',
      tuoiCao: '3',
      nhip: 'd4',
      bangCao: 1 + (number % 3),
      bo2: false,
      soCay: KT_CAY,
      cay,
      diemTru: total,
      xepLoai: grade,
      demLoi: counts,
      vanBan: NOTICE,
    } satisfies InspectionEntry
  }
  return records
}
