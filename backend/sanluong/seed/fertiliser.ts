// The sample company's fertiliser programme of this year: doses, a plan for each lot, teams at different steps of the
// approval, and the first applications in the field.
import { sampleTeams } from '#backend/seed/organisation'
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
import type { TeamPrefix } from '#records/teams'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { canDoi, addAmounts, thamKhao } from '#sanluong/fertiliser/calculations'
import { emptyConfig } from '#sanluong/fertiliser/config'
import { addDays, today } from '#utils/dates'
import { dice } from '#backend/seed/dice'
import { makeGardens, unitId, wholeCompany } from './garden'
import type { SampleRecords } from '#backend/seed/index'

/**
 * The state decides how much a team gets below. With 'duyet' it has applications, receipts, an
 * approval and two lines of history; with 'cho' an approval document that was sent but not
 * approved, and one line of history; with 'lap' neither.
 */
const states: Record<TeamPrefix, ApprovalState> = {
  VA: 'duyet',
  SV: 'duyet',
  UB: 'cho',
  TR: 'cho',
  JV: 'lap',
  QB: 'lap',
}
const codes = sampleTeams

function config(inYear: number, at: string): YearConfig {
  // Planting years as text, newest first: for 2026 they run from '2026' to '2020'. The index is
  // the age and raises the doses, so age 2 gets 40, 80, 25 and 0 in l1. These seven ages match the
  // limit of seven years by which a lot is classed in sample.
  const young = [0, 1, 2, 3, 4, 5, 6].map((age) => String(inYear - age))
  return {
    ...emptyConfig(inYear),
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
const MAX_SHARE = 0.82

export function sample(): SampleRecords {
  const day = today()
  const year = Number(day.slice(0, 4))
  const at = `${year}-01-12T02:00:00.000Z`
  const random = dice(23)
  const cfg = config(year, at)
  // The records hold this very object, not a copy, so what is put into cfg after the lots are done
  // still reaches the stored configuration.
  const records: SampleRecords = { [`${FERTILISER_CONFIG}/${year}`]: cfg }
  const plans: LotPlan[] = []
  /** Hectares of tapped gardens by team: no team chooses more than the company lets it. */
  const tapped = new Map(codes.map((code) => [code, { all: 0, chosen: 0 }]))
  for (const [at_, lot] of makeGardens(wholeCompany, day).lots.entries()) {
    const team = codes.find((code) => unitId(code) === lot.idphongban)
    if (!team || !lot.idvc_danhmuc_lo) continue
    const loKey = lotKeyOf(lot.idvc_danhmuc_lo)
    const planted = Number(lot.namTrong) || 0
    // In 2026 a lot planted in 2020 is six years old and still KTCB, one of 2019 is KD. Without a
    // planting year the age comes out huge, so only loaiVuon can make such a lot KTCB.
    const vc: GardenClass = lot.loaiVuon === 'KTCB' || year - planted < 7 ? 'KTCB' : 'KD'
    const area = Number(lot.dienTich) || 0
    const sums = tapped.get(team)!
    // The area is added before the test and also for lots that then rest, so the share is measured
    // against all the tapped hectares met so far.
    if (vc === 'KD') sums.all += area
    // With lots of 10 ha each the first rests, since 10 is more than 8.2. The second is chosen, 10
    // against 16.4, and so on to the fifth, 40 against 41; the sixth rests again, as 50 would pass
    // 49.2.
    const isOver = vc === 'KD' && sums.chosen + area > MAX_SHARE * sums.all
    // The draw stands first so that it is made for each lot, whatever the other two conditions
    // say; behind them it would be skipped at times and shift the draws that follow.
    const rest = random() < 0.12 || isOver || lot.loaiVuon === 'TL'
    if (vc === 'KD' && !rest) sums.chosen += area
    const id = `${year}__${loKey}`
    const place = { loCode: lot.idvc_danhmuc_lo, loKey, doi: team, idphongban: lot.idphongban, idbophan: lot.idbophan }
    const plan: LotPlan = {
      id,
      nam: year,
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
    // The list keeps the plan with its id for canDoi, while the stored document leaves it out, as
    // its path already carries it.
    plans.push(plan)
    const { id: _id, ...stored } = plan
    records[`${FERTILISER_PLANS}/${id}`] = stored
    // Only lots of approved teams that do not rest make this draw, and about six in ten of them go
    // on to an application.
    if (states[team] !== 'duyet' || rest || random() > 0.6) continue
    // The kilograms of the first round become units of 50: 300 kg gives 6.
    const bao = thamKhao(cfg, plan).l1.map((kg) => kg / 50)
    // When all the amounts are zero there is nothing to apply, so no row is written.
    if (!bao.some(Boolean)) continue
    const row: Omit<DiaryRow, 'id'> = {
      nam: year,
      ...place,
      ngay: addDays(`${year}-05-20`, Math.floor(random() * 24)),
      lan: 1,
      bao,
      dtBon: plan.dt,
      vc,
      pp: plan.pp,
      photos: [],
      gps: null,
      gpsKQ: '',
      gpsCachM: null,
      createdAt: `${year}-05-28T03:00:00.000Z`,
      createdBy: 'doitruong',
      createdByName: 'Đội trưởng',
      source: 'app-sanluong',
    }
    // Days run from 20 May to 12 June, and those still ahead of today are left out. Dates written
    // year first compare correctly as text. The draws above are made either way, so the other rows
    // do not depend on today.
    if (row.ngay <= day) records[`${FERTILISER_DIARY}/bon-${at_}`] = row
  }
  // This has to wait for the loop over the lots, because canDoi works on the plans of the whole
  // company.
  for (const team of codes) {
    // The two empty lists stand in when canDoi gives fewer than two rows.
    const [thucong = [], cogioi = []] = canDoi(cfg, plans, team).map((row) => row.doi)
    cfg.phanBoMua[team] = addAmounts(thucong, cogioi)
    // One team still has to bring its lots in line with what the company gives.
    cfg.phanBo[team] = { thucong: team === 'TR' ? addAmounts(thucong, [500, 0, -250, 0]) : thucong, cogioi }
  }
  // Before 12 May of the year nothing has been received yet, so a sample made in spring has no
  // receipts.
  for (const team of codes.filter((one) => states[one] === 'duyet' && day >= `${year}-05-12`))
    records[`${FERTILISER_RECEIPTS}/nhan-${team}`] = {
      nam: year,
      loai: 'nhap',
      doi: team,
      idphongban: unitId(team),
      tuDoi: '',
      ngay: `${year}-05-12`,
      kg: [60_000, 110_000, 60_000, 70_000],
      soPhieu: `PX-${team}-05`,
      nguon: 'Kho vật tư công ty',
      ghiChu: '',
      createdAt: `${year}-05-12T03:00:00.000Z`,
      createdBy: 'doitruong',
      createdByName: 'Đội trưởng',
      source: 'app-sanluong',
    }
  for (const team of codes) {
    const status = states[team]
    // A team still at 'lap' has sent nothing, so it gets neither an approval document nor history.
    if (status === 'lap') continue
    const approved = status === 'duyet'
    records[`${FERTILISER_APPROVALS}/${year}__${team}`] = {
      nam: year,
      doi: team,
      idphongban: unitId(team),
      trangThai: status,
      daDuyet: approved,
      deXuat: 'Bón theo định lượng công ty',
      guiAt: `${year}-02-10T02:00:00.000Z`,
      guiBy: 'doitruong',
      guiByName: 'Đội trưởng',
      ...(approved && { duyetAt: `${year}-02-20T02:00:00.000Z`, duyetBy: 'admin', duyetByName: 'Quản trị hệ thống' }),
      updatedAt: `${year}-02-20T02:00:00.000Z`,
      updatedBy: 'admin',
    }
    const entry = { nam: year, loai: 'tt', doi: team }
    records[`${FERTILISER_HISTORY}/${year}-gui-${team}`] = {
      ...entry,
      at: `${year}-02-10T02:00:00.000Z`,
      by: 'doitruong',
      byName: 'Đội trưởng',
      hanhDong: 'Gửi duyệt kế hoạch',
    }
    // Approval adds a second line of history beside the sending, under a path of its own.
    if (approved)
      records[`${FERTILISER_HISTORY}/${year}-duyet-${team}`] = {
        ...entry,
        at: `${year}-02-20T02:00:00.000Z`,
        by: 'admin',
        byName: 'Quản trị hệ thống',
        hanhDong: 'Duyệt & khoá kế hoạch',
      }
  }
  return records
}
