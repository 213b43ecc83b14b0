// Where the lot catalog and the garden map disagree: planting years, reception points; and points taken from the map.
import { ask, showAlert } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { EudrPlots } from '#eudr/plots/plots'
import { mergeLotEntries, type LotEntry } from '#sanluong/lots/core/lot-entries'
import { plantingYearOf, lotKeyOf } from '#sanluong/core/lot-key'
import { pointIdByMapName, doiName, receptionPointOf, toName } from '#sanluong/core/names'
import { loadLo, loadMaster, readNow } from '#sanluong/catalogs'
import { LOS, unreadCatalogs } from '#sanluong/page'
import { movePanelsWithLots } from '#sanluong/panels/panel-life-cycle'
import { guardEdit } from '#sanluong/rights'
import { COL } from '#records/garden'
import type { Plot } from '#records/plots'
import { inTransactions } from '#utils/documents/batches'
import { db, doc } from '#utils/db'
import { saveSheet } from '#utils/papers/excel'
import { byText, compareText } from '#utils/text'
import { reloadLots, changeStamp } from './lot-store'

const lines = (...all: (string | false)[]) => all.filter((line) => line !== false).join('\n')

/** False, after a message, while a list is missing: everything would look as if it were not there. */
export async function knowsCatalogs() {
  if (!(['doi', 'to', 'lo'] as const).some((one) => unreadCatalogs.has(one))) return true
  await showAlert('Chưa tải được đủ danh mục vườn cây. Bấm “↻ Thử lại” ở đầu trang rồi làm lại.')
  return false
}

async function withMap(run: (plots: readonly Plot[]) => unknown) {
  if (!(await knowsCatalogs())) return
  const plots = await EudrPlots.ensureLoaded().catch(() => [])
  if (!plots.length) return showAlert('Bản đồ chưa nạp xong — mở tab Bản đồ một lần rồi thử lại.')
  await run(plots)
}

const teamOf = (team?: string) => doiName(team) || team || ''
const fromMap = (lot: LotEntry) => (lot.editId ? 'danh mục+bản đồ' : 'chỉ bản đồ')

export const auditLoYear = () =>
  withMap(async (plots) => {
    const wrong = mergeLotEntries(LOS, plots)
      .map((lot) => ({ lot, year: plantingYearOf(lot.code) }))
      .filter(({ lot, year }) => year && /^\d{4}$/.test(lot.namTrong) && year !== lot.namTrong)
      .sort(byText(({ lot }) => lot.code))
    if (!wrong.length) return showAlert('🎉 Không có lô nào lệch năm (mã ≠ năm trồng).')
    const head = ['Mã lô', 'Năm trong mã', 'Năm trồng hiển thị', 'Tên lô', 'Đội', 'Nguồn']
    const rows = wrong.map(({ lot, year }) => [
      lot.code,
      year,
      lot.namTrong,
      lot.ten_lo,
      doiName(lot.doiId),
      fromMap(lot),
    ])
    await saveSheet([head, ...rows], 'LechNam', 'Lo_LechNamTrong.xlsx')
    const examples = wrong.slice(0, 5).map(({ lot, year }) => `${lot.code} (mã ${year} ≠ ${lot.namTrong})`)
    await showAlert(
      lines(
        `Có ${wrong.length} lô LỆCH NĂM (năm trong mã ≠ năm trồng hiển thị).`,
        'Đã xuất Excel: Lo_LechNamTrong.xlsx',
        '',
        `Ví dụ: ${examples.join(' · ')}`,
        '',
        'Đa số do khớp nhầm tên lô tái canh (1 tên lô có nhiều năm).',
      ),
    )
  })

/** The first piece of each lot, by lot key. */
function pieces(plots: readonly Plot[]) {
  const first = new Map<string, Plot>()
  for (const plot of plots) {
    const key = lotKeyOf(plot.loCode || plot.code)
    if (!first.has(key)) first.set(key, plot)
  }
  return (code: string) => first.get(lotKeyOf(code))
}

const ASSIGNABLE = 'Gán được từ bản đồ'

/** Why a lot has no good reception point, and what can be done about it; undefined: it has one. */
function pointIssue(lot: LotEntry, onMap: string) {
  const known = receptionPointOf(lot.toId)
  const isElsewhere = !!known?.idphongban && !!lot.doiId && known.idphongban !== lot.doiId
  if (isElsewhere) return { issue: 'Điểm tiếp nhận thuộc đội khác', group: 'Điểm tiếp nhận sai (của đội khác)' }
  if (known) return undefined
  if (lot.toId) return { issue: 'Điểm tiếp nhận không tồn tại', group: 'Điểm tiếp nhận sai (không tồn tại)' }
  const issue = 'Chưa gán điểm tiếp nhận'
  if (pointIdByMapName(onMap, lot.doiId)) return { issue, group: ASSIGNABLE }
  const auxiliary = /[a-z]{2}$/i.test(lot.code) || !(lot.dienTich! > 0)
  return { issue, group: auxiliary ? 'Lô phụ / chưa phân (HK·SOI·0 dt)' : 'Bản đồ không có điểm tiếp nhận' }
}

export const auditLoTo = () =>
  withMap(async (plots) => {
    const lots = mergeLotEntries(LOS, plots).filter((lot) => lot.editId)
    if (!lots.length)
      return showAlert('Danh mục lô (cansanluong_lo) đang rỗng — chưa có lô để kiểm tra. Import lô trước.')
    const pieceOf = pieces(plots)
    const wrong = lots
      .flatMap((lot) => {
        const to = pieceOf(lot.code)?.to ?? ''
        const found = pointIssue(lot, to)
        return found ? [{ lot, to, team: teamOf(lot.doiId), ...found }] : []
      })
      .sort(
        (a, b) => compareText(a.group, b.group) || compareText(a.team, b.team) || compareText(a.lot.code, b.lot.code),
      )
    if (!wrong.length) return showAlert(`🎉 Toàn bộ ${lots.length} lô trong danh mục đều có ĐIỂM TIẾP NHẬN hợp lệ.`)
    const head = [
      'Mã lô',
      'Tên lô',
      'Đội',
      'Điểm tiếp nhận (bản đồ)',
      'Phân loại',
      'Điểm tiếp nhận hiện tại (id)',
      'Tên điểm tiếp nhận',
      'Vấn đề',
    ]
    const rows = wrong.map(({ lot, to, team, group, issue }) => {
      return [lot.code, lot.ten_lo, team, to, group, lot.toId, toName(lot.toId), issue]
    })
    await saveSheet([head, ...rows], 'LoThieuSaiTo', 'Lo_thieu_sai_to.xlsx')
    const counts = new Map<string, number>()
    for (const { group } of wrong) counts.set(group, (counts.get(group) ?? 0) + 1)
    const assignable = counts.get(ASSIGNABLE)
    await showAlert(
      lines(
        `Có ${wrong.length}/${lots.length} lô thiếu/sai điểm tiếp nhận — phân loại:`,
        ...[...counts].map(([group, count]) => `• ${group}: ${count}`),
        !!assignable && `\n👉 Bấm 🧩 Gán điểm tiếp nhận từ bản đồ để điền ${assignable} lô "gán được từ bản đồ".`,
        '',
        'Đã xuất Excel (cột "Phân loại" + "Điểm tiếp nhận bản đồ"): Lo_thieu_sai_to.xlsx',
      ),
    )
  })

/** Fills empty reception points with those that the map names. */
export async function assignToFromMap() {
  if (!guardEdit()) return
  await readNow(loadLo) // somebody else may have filled them
  await withMap(async (plots) => {
    const pieceOf = pieces(plots)
    const unmatched: string[] = []
    let unnamed = 0
    const changes = LOS.filter((lot) => !lot.idbophan).flatMap((lot) => {
      const { id, idvc_danhmuc_lo: code, idphongban: team = '' } = lot
      const name = pieceOf(code)?.to.trim() ?? ''
      const point = pointIdByMapName(name, team)
      if (point) return [{ id, code, name, point, team: teamOf(team) }]
      if (!team) unmatched.push(`${code} (lô chưa có đội)`)
      else if (!name) unnamed++
      else unmatched.push(`${code} (điểm tiếp nhận "${name}" không khớp đội)`)
      return []
    })
    if (!changes.length)
      return showAlert(
        lines(
          'Không gán được điểm tiếp nhận cho lô nào.',
          `• Lô trống điểm tiếp nhận nhưng bản đồ KHÔNG có điểm tiếp nhận: ${unnamed}`,
          `• Lô không khớp được điểm tiếp nhận/đội: ${unmatched.length}`,
          ...unmatched.slice(0, 8),
        ),
      )
    changes.sort((a, b) => compareText(a.team, b.team) || compareText(a.code, b.code))
    const sure = await ask({
      title: 'Gán điểm tiếp nhận từ bản đồ',
      text: lines(
        `Gán ĐIỂM TIẾP NHẬN từ bản đồ cho ${changes.length} lô đang trống điểm tiếp nhận?`,
        '',
        ...changes.slice(0, 12).map(({ code, point, name }) => `• ${code} → ${toName(point)} (bản đồ: "${name}")`),
        changes.length > 12 && `… và ${changes.length - 12} lô nữa`,
        '',
        `(${unnamed} lô bản đồ không có điểm tiếp nhận · ${unmatched.length} lô không khớp → bỏ qua.)`,
        'Ghi vào danh mục (cansanluong_lo.idbophan). Tiếp tục?',
      ),
      yes: 'Gán điểm tiếp nhận',
    })
    if (!sure) return
    await readNow(loadLo) // the question may have stood there for long
    const vacant = new Set(LOS.flatMap((lot) => (lot.idbophan ? [] : lot.id)))
    const written = changes.filter(({ id }) => vacant.has(id))
    try {
      const signed = { ...changeStamp(), source: 'gan-to-tu-ban-do' }
      await inTransactions(db, written, (batch, { id, point }) =>
        batch.update(doc(db, COL.lo, id), { idbophan: point, ...signed }),
      )
    } catch (error) {
      return showAlert(`Lỗi gán điểm tiếp nhận: ${reasonOf(error)}`)
    } finally {
      await reloadLots()
    }
    await loadMaster()
    await showAlert(
      lines(
        `✅ Đã gán điểm tiếp nhận cho ${written.length} lô (suy từ bản đồ).`,
        `Còn ${unnamed} lô bản đồ không có điểm tiếp nhận + ${unmatched.length} lô không khớp — cần sửa tay.`,
      ),
    )
    await movePanelsWithLots(written.map(({ code }) => code))
  })
}
