// Lots of the catalog that join the year's plan, with what was chosen for them last year.
import { showAlert, showConfirm } from '#components/dialog'
import { redraw } from '#components/screens'
import { FERTILISER_PLANS, type LotPlan } from '#records/fertiliser'
import type { Lot } from '#records/lots'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { plantingYear } from '#sanluong/lots/core/lot-entries'
import { currentLotKey } from '#sanluong/lots/lot-codes'
import { LOS } from '#sanluong/page'
import { collection, db, getDocsFromServer, query, where, writeBatch } from '#utils/db'
import { me } from '#utils/me'
import { notify } from '#utils/notify'
import { round } from '#utils/numbers'
import { reasonOf } from '#utils/reason'
import { classInCatalog, companyStructure, catalogExcess, fertiliserPlanId } from './calculations'
import {
  isWriteBlocked,
  createMissing,
  isTeamLocked,
  addHistory,
  teamCodeOf,
  mayWriteLot,
  mayWriteSomeLot,
  SanluongBonPhan,
  screenState,
  stamp,
  undisturbed,
  programme,
} from './programme'

const lotCodeOf = ({ idvc_danhmuc_lo, id }: Lot & { id: string }) => String(idvc_danhmuc_lo || id)

/** The plan of the shown year for a lot, from its last one. */
export function newPlanFor(lot: Lot & { id: string }, last: LotPlan | undefined): LotPlan {
  const loCode = lotCodeOf(lot)
  const loKey = lotKeyOf(loCode)
  const own = classInCatalog(lot)
  // A garden that was opened for tapping since is no longer what last year's plan says.
  const isStill = !!last?.vc && !catalogExcess({ dt: 0, vc: last.vc }, lot)
  const { updatedAt, updatedBy } = stamp()
  return {
    id: fertiliserPlanId(programme.nam, loKey),
    nam: programme.nam,
    loCode,
    loKey,
    tenLo: lot.ten_lo ?? '',
    doi: teamCodeOf(lot.idphongban),
    idphongban: lot.idphongban ?? '',
    idbophan: lot.idbophan ?? '',
    namTrong: plantingYear(lot),
    dt: round(Number(lot.dienTich) || 0, 4),
    dtGiam: 0,
    vc: isStill ? last.vc : own,
    bienThe: last?.bienThe ?? '',
    cocau: last?.cocau ?? '',
    cocauKH: isStill ? companyStructure(last) : '', // a young garden's would stay in the company's plan, whatever the team chooses
    pp: last?.pp ?? '',
    tkHang: last?.tkHang ?? '', // rows do not move
    ghiChu: '',
    cd1: [0, 0, 0, 0],
    cd2: [0, 0, 0, 0],
    createdAt: updatedAt,
    createdBy: updatedBy,
    updatedAt,
    updatedBy,
    source: 'app-sanluong',
  }
}

/** Lots of the catalog that the year's plan lacks, with last year's choices. */
export async function taoTuDanhMuc() {
  if (isWriteBlocked() || !mayWriteSomeLot()) return
  const { nam } = programme
  const ofTeam = screenState.doi ? ` của đội ${screenState.doi}` : ''
  const known = new Set(programme.plans.map(({ loKey }) => currentLotKey(loKey)))
  const lots = new Map(
    LOS.filter((lot) => {
      const team = teamCodeOf(lot.idphongban)
      return (
        team &&
        (!screenState.doi || team === screenState.doi) &&
        mayWriteLot({ doi: team, idphongban: lot.idphongban, idbophan: lot.idbophan }) &&
        (me.may('garden.manage') || !isTeamLocked(team))
      )
    })
      .map((lot) => [lotKeyOf(lotCodeOf(lot)), lot] as const)
      .filter(([key]) => key && !known.has(key)),
  )
  if (!lots.size && !me.may('garden.manage') && isTeamLocked(screenState.doi))
    return showAlert(`Kế hoạch${ofTeam} đã gửi duyệt nên đang khóa. Rút lại hoặc xin điều chỉnh rồi thêm lô.`)
  if (!lots.size)
    return showAlert(`Mọi lô trong danh mục${ofTeam} (thuộc phạm vi của bạn) đã có trong kế hoạch ${nam}.`)
  const question = `Thêm ${lots.size} lô${ofTeam} vào kế hoạch bón phân ${nam}?

Lô có kế hoạch năm ${nam - 1} sẽ chép cơ cấu, PP bón, nhóm vườn; lô còn lại để trống cơ cấu (= không bón) cho đội chọn.`
  if (!(await showConfirm(question))) return
  const plansOf = async (one: number) => {
    const { docs } = await getDocsFromServer(query(collection(db, FERTILISER_PLANS), where('nam', '==', one)))
    return new Map(
      docs.map((found) => {
        const plan = found.data() as LotPlan
        return [currentLotKey(plan.loKey || lotKeyOf(plan.loCode)), plan] as const
      }),
    )
  }
  let last: Map<string, LotPlan>
  try {
    // Lots would join without last year's choices, and nothing would bring these back.
    last = await undisturbed(() => plansOf(nam - 1))
  } catch (error) {
    return showAlert(`Không đọc được kế hoạch năm ${nam - 1} (${reasonOf(error)}) — chưa thêm gì.`)
  }
  try {
    for (const key of (await undisturbed(() => plansOf(nam))).keys()) lots.delete(key)
  } catch (error) {
    return showAlert(`Không kiểm được kế hoạch hiện có trên máy chủ (${reasonOf(error)}) — chưa thêm gì.`)
  }
  const taken = 'Các lô này đã có kế hoạch trên máy chủ (vừa được thêm). Bấm ↻ để tải lại.'
  if (!lots.size) return showAlert(taken)
  try {
    const plans = await undisturbed(async () => {
      const added = await createMissing(
        FERTILISER_PLANS,
        [...lots].map(([key, lot]) => newPlanFor(lot, last.get(key))),
      )
      const batch = writeBatch(db)
      for (const doi of new Set(added.map((plan) => plan.doi))) {
        const count = added.filter((plan) => plan.doi === doi).length
        addHistory(batch, { loai: 'kh', hanhDong: `Thêm ${count} lô từ danh mục vào kế hoạch`, doi })
      }
      if (added.length) await batch.commit()
      return added
    })
    if (!plans.length) return await showAlert(taken)
    programme.plans.push(...plans)
    redraw()
    notify(
      `✅ Đã thêm ${plans.length} lô vào kế hoạch ${nam}. Bấm ✎ ở từng lô để chọn cơ cấu, PP bón và cân đối.`,
      'success',
    )
  } catch (error) {
    await showAlert(`Lỗi: ${reasonOf(error)}`)
  }
}

Object.assign(SanluongBonPhan, { taoTuDanhMuc })
