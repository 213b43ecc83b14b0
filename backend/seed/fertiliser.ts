// The sample company's fertiliser programme of this year: doses, a plan for each lot, teams at different steps of the
// approval, and the first applications in the field.
import {
  type ApprovalState,
  type DiaryRow,
  FERTILISER_APPROVALS,
  FERTILISER_CONFIG,
  FERTILISER_DIARY,
  FERTILISER_HISTORY,
  FERTILISER_PLANS,
  FERTILISER_RECEIPTS,
  type GardenClass,
  type LotPlan,
  type YearConfig,
} from '#records/fertiliser'
import { type TeamPrefix, teams } from '#records/teams'
import { _loKeyOf } from '#sanluong/core/lot-key'
import { canDoi, plus, thamKhao } from '#sanluong/fertiliser/calculations'
import { emptyConfig } from '#sanluong/fertiliser/config'
import { addDays, today } from '#utils/dates'
import { dice } from './dice'
import { makeGardens, unitId, wholeCompany } from './garden'
import type { SampleRecords } from './index'

/**
 * Builds the year's fertiliser records as one map from document path to data: configuration, a
 * plan for each usable lot, some diary rows, then receipts, approvals and history by team. The
 * table here steers the team records: `duyet` teams get applications, receipts and an approved
 * record, `cho` teams only a sent one, `lap` teams none of these. The configuration enters the map
 * unfinished, and the team loop fills in its allocations once all plans exist, because `canDoi`
 * works from them. All draws share one `dice` sequence, so their order matters.
 */
const states: Record<TeamPrefix, ApprovalState> = {
  VA: 'duyet',
  SV: 'duyet',
  UB: 'cho',
  TR: 'cho',
  JV: 'lap',
  QB: 'lap',
}
const codes = Object.keys(teams) as TeamPrefix[]

function config(nam: number, at: string): YearConfig {
  // The index is the age in years, and the doses and `duToanHa` grow with it. For 2025, index 3 is
  // '2022': a first round of [45, 90, 30, 0], a second of [45, 80, 30, 0] and 3,300,000. The seven
  // ages are those that the `< 7` test in `sample` counts as young.
  const young = [0, 1, 2, 3, 4, 5, 6].map((age) => String(nam - age))
  return {
    ...emptyConfig(nam),
    dinhLuong: [
      { vc: 'KD', cocau: 'VC', namTrong: '', l1: [70, 130, 70, 0], l2: [60, 120, 60, 0] },
      { vc: 'KD', cocau: 'VC+HCVS', namTrong: '', l1: [60, 110, 60, 300], l2: [50, 90, 50, 0] },
      ...young.map((namTrong, age) => ({
        vc: 'KTCB' as const,
        namTrong,
        cocau: '',
        l1: [30 + 5 * age, 60 + 10 * age, 15 + 5 * age, 0],
        l2: [30 + 5 * age, 50 + 10 * age, 15 + 5 * age, 0],
      })),
    ],
    duyet: Object.fromEntries(codes.map((team) => [team, { KD: 85, KTCB: 100 }])),
    duToanHa: Object.fromEntries(young.map((year, age) => [year, 2_400_000 + 300_000 * age])),
    dieuChuyenDT: [{ tu: 'QB', den: 'VA', nhom: 'KD', ha: 12.5, ghiChu: 'Vườn thanh lý sớm' }],
    updatedAt: at,
    updatedBy: 'admin',
    updatedByName: 'Quản trị hệ thống',
  }
}

/** Below the 85 % of the configuration: one team has handed some of its area to another. */
const MOST = 0.82

export function sample(): SampleRecords {
  const day = today()
  const nam = Number(day.slice(0, 4))
  const at = `${nam}-01-12T02:00:00.000Z`
  const random = dice(23)
  const cfg = config(nam, at)
  // Held by reference: what the team loop later writes to `cfg` is in this record too. A copy
  // taken here would lack the allocations.
  const records: SampleRecords = { [`${FERTILISER_CONFIG}/${nam}`]: cfg }
  const plans: LotPlan[] = []
  /** Hectares of tapped gardens by team: no team chooses more than the company lets it. */
  const tapped = new Map(codes.map((code) => [code, { all: 0, chosen: 0 }]))
  for (const [at_, lot] of makeGardens(wholeCompany, day).lots.entries()) {
    const doi = codes.find((code) => unitId(code) === lot.idphongban)
    if (!doi || !lot.idvc_danhmuc_lo) continue
    const loKey = _loKeyOf(lot.idvc_danhmuc_lo)
    const planted = Number(lot.namTrong) || 0
    // In 2025 a lot planted in 2019 is KTCB and one of 2018 is KD. A missing year counts as 0, so
    // such a lot is KD unless `loaiVuon` says KTCB.
    const vc: GardenClass = lot.loaiVuon === 'KTCB' || nam - planted < 7 ? 'KTCB' : 'KD'
    const area = Number(lot.dienTich) || 0
    const sums = tapped.get(doi)!
    if (vc === 'KD') sums.all += area
    // The lot's own area is already in `all`, so the limit applies to the lots met so far. With
    // lots of 10 ha the first is over (10 > 8.2) and rests, while the second fits (10 < 16.4).
    const isOver = vc === 'KD' && sums.chosen + area > MOST * sums.all
    // The draw stands first so that each lot uses one here, whether or not it is over the limit.
    const rest = random() < 0.12 || isOver || lot.loaiVuon === 'TL'
    if (vc === 'KD' && !rest) sums.chosen += area
    const id = `${nam}__${loKey}`
    const place = { loCode: lot.idvc_danhmuc_lo, loKey, doi, idphongban: lot.idphongban, idbophan: lot.idbophan }
    const plan: LotPlan = {
      id,
      nam,
      ...place,
      tenLo: lot.ten_lo,
      vc,
      namTrong: String(planted || ''),
      cocau: rest ? '' : vc === 'KD' ? (random() < 0.3 ? 'VC+HCVS' : 'VC') : 'KTCB',
      pp: random() < 0.25 ? 'Cơ giới' : 'Thủ công',
      tkHang: 'Hàng đơn',
      dt: area,
      dtGiam: 0,
      createdAt: at,
      updatedAt: at,
      updatedBy: 'admin',
      source: 'app-sanluong',
    }
    plans.push(plan)
    // The id is in the path, so the stored document goes without it.
    const { id: _id, ...stored } = plan
    records[`${FERTILISER_PLANS}/${id}`] = stored
    if (states[doi] !== 'duyet' || rest || random() > 0.6) continue
    const bao = thamKhao(cfg, plan).l1.map((kg) => kg / 50)
    if (!bao.some(Boolean)) continue
    const row: Omit<DiaryRow, 'id'> = {
      nam,
      ...place,
      ngay: addDays(`${nam}-05-20`, Math.floor(random() * 24)),
      lan: 1,
      bao,
      dtBon: plan.dt,
      vc,
      pp: plan.pp,
      photos: [],
      gps: null,
      gpsKQ: '',
      gpsCachM: null,
      createdAt: `${nam}-05-28T03:00:00.000Z`,
      createdBy: 'doitruong',
      createdByName: 'Đội trưởng',
      source: 'app-sanluong',
    }
    // Dates run from 20 May to 12 June, and ISO dates compare correctly as text. A row still in
    // the future is dropped only after its draws, so it uses up as many as a kept one.
    if (row.ngay <= day) records[`${FERTILISER_DIARY}/bon-${at_}`] = row
  }
  for (const doi of codes) {
    // Needs the finished `plans`. The first row is taken as work by hand, the second as work by
    // machine; a missing row becomes an empty list.
    const [thucong = [], cogioi = []] = canDoi(cfg, plans, doi).map((row) => row.doi)
    cfg.phanBoMua[doi] = plus(thucong, cogioi)
    // One team still has to bring its lots in line with what the company gives.
    cfg.phanBo[doi] = { thucong: doi === 'TR' ? plus(thucong, [500, 0, -250, 0]) : thucong, cogioi }
  }
  for (const doi of codes.filter((one) => states[one] === 'duyet'))
    records[`${FERTILISER_RECEIPTS}/nhan-${doi}`] = {
      nam,
      loai: 'nhap',
      doi,
      idphongban: unitId(doi),
      tuDoi: '',
      ngay: `${nam}-05-12`,
      kg: [60_000, 110_000, 60_000, 70_000],
      soPhieu: `PX-${doi}-05`,
      nguon: 'Kho vật tư công ty',
      ghiChu: '',
      createdAt: `${nam}-05-12T03:00:00.000Z`,
      createdBy: 'doitruong',
      createdByName: 'Đội trưởng',
      source: 'app-sanluong',
    }
  for (const doi of codes) {
    const trangThai = states[doi]
    // A team still at `lap` has sent nothing, so it gets neither an approval record nor history.
    if (trangThai === 'lap') continue
    const approved = trangThai === 'duyet'
    records[`${FERTILISER_APPROVALS}/${nam}__${doi}`] = {
      nam,
      doi,
      idphongban: unitId(doi),
      trangThai,
      daDuyet: approved,
      deXuat: 'Bón theo định lượng công ty',
      guiAt: `${nam}-02-10T02:00:00.000Z`,
      guiBy: 'doitruong',
      guiByName: 'Đội trưởng',
      ...(approved && { duyetAt: `${nam}-02-20T02:00:00.000Z`, duyetBy: 'admin', duyetByName: 'Quản trị hệ thống' }),
      updatedAt: `${nam}-02-20T02:00:00.000Z`,
      updatedBy: 'admin',
    }
    const entry = { nam, loai: 'tt', doi }
    records[`${FERTILISER_HISTORY}/${nam}-gui-${doi}`] = {
      ...entry,
      at: `${nam}-02-10T02:00:00.000Z`,
      by: 'doitruong',
      byName: 'Đội trưởng',
      hanhDong: 'Gửi duyệt kế hoạch',
    }
    if (approved)
      records[`${FERTILISER_HISTORY}/${nam}-duyet-${doi}`] = {
        ...entry,
        at: `${nam}-02-20T02:00:00.000Z`,
        by: 'admin',
        byName: 'Quản trị hệ thống',
        hanhDong: 'Duyệt & khoá kế hoạch',
      }
  }
  return records
}
