// Takes an import of tapping panels back.
import { ask, askReason, showAlert } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { withProgress } from '#components/page/progress'
import type { PanelImport } from '#records/audit-log'
import { loadPc } from '#sanluong/catalogs'
import { pastImports, planUndo, runUndo, type PastImport } from './panel-import'
import { showDayTime } from '#utils/dates'
import { publish } from '#utils/modules'
import { firstCodes } from './panel-import-dialog'
import { refreshAssignNote } from './panel-ledger'

/**
 * Asked in both functions below, because each is published and can be called without the other.
 */
const refused = () => !me.may('garden.manage')

/** A whole company has dozens of reception points. */
function shortly(toNames: string) {
  // Up to four names are shown in full; five become the first three and the count 5. Relies on the
  // separator with which the import joined them.
  const names = toNames.split(', ')
  return names.length > 4 ? `${names.slice(0, 3).join(', ')}… (${names.length} điểm tiếp nhận)` : toNames
}

/**
 * Used directly as a map callback, so place counts from 0 and the list from 1. Kinds missing from
 * the summary count as 0, and an import that broke off shows that instead of numbers it may not
 * have reached.
 */
function told({ importAt, toNames, fileName, loi, summary, undone }: PastImport, place: number) {
  const { moi = 0, doicn = 0, chuyento = 0, ngung = 0 } = summary
  const outcome = loi
    ? 'LỖI GIỮA CHỪNG'
    : `mới ${moi}, đổi CN ${doicn}, chuyển điểm tiếp nhận ${chuyento}, ngừng ${ngung}`
  const name = `${place + 1}. ${showDayTime(importAt)} · ${shortly(toNames)} · ${fileName} · ${outcome}`
  return undone ? `${name} · ĐÃ HOÀN TÁC` : name
}

/**
 * Reads the import log, lets the person pick an entry by its number and hands that entry to
 * undoPcImport, which asks again with the exact counts.
 */
export async function openPcImpUndo() {
  if (refused()) return showAlert('Chỉ admin tổng được hoàn tác.')
  let imports: PastImport[]
  try {
    imports = await pastImports()
  } catch (error) {
    console.error(error)
    return showAlert(`Không đọc được nhật ký nhập: ${reasonOf(error)}`)
  }
  if (!imports.length) return showAlert('Chưa có lần nhập nào theo cách mới (theo kỳ hiệu lực).')
  const typed = await askReason('↩ Hoàn tác nhập phần cạo', {
    text: `Các lần nhập gần đây:\n\n${imports.map(told).join('\n')}`,
    label: 'Gõ SỐ THỨ TỰ lần cần hoàn tác:',
    value: '1',
    yes: 'Xem lần nhập này',
    optional: true,
  })
  // Null means the question was cancelled. An empty answer goes on and ends as an invalid number.
  if (typed === null) return
  // "1" gives index 0. Empty text gives -1, and letters give NaN; both find no entry and are
  // refused below.
  const chosen = imports[Number(typed) - 1]
  if (!chosen) return showAlert('Số thứ tự không hợp lệ.')
  const again = 'Lần nhập này ĐÃ hoàn tác rồi. Chạy lại vẫn an toàn (chỉ dọn phần còn sót). Tiếp tục?'
  if (chosen.undone && !(await ask({ title: 'Đã hoàn tác', text: again, yes: 'Chạy lại' }))) return
  await undoPcImport(chosen)
}

async function undoPcImport(detail: PanelImport) {
  const { importId, toNames } = detail
  if (!importId || refused()) return
  try {
    // Planning comes before the question so that the person sees what would be deleted, restored
    // or skipped. The same plan is then passed to runUndo.
    const undo = await withProgress('Đang tìm các phần cạo của lần nhập…', () => planUndo(detail))
    const { steps, counts, skip } = undo
    // With nothing left to restore, the question is still asked, because runUndo also clears the
    // assignment ledger.
    const text =
      steps.length || skip.length
        ? [
            `Hoàn tác lần nhập ${importId} (${shortly(toNames)}):`,
            '',
            `• Xoá ${counts.created} kỳ do lần nhập tạo`,
            `• Khôi phục ${counts.edited} bản bị sửa tại chỗ`,
            `• Mở lại ${counts.closed} kỳ bị đóng`,
            `• Lấy ${counts.archived} bản ra khỏi Thùng rác`,
            ...(skip.length
              ? ['', `⚠ ${skip.length} bản đã bị sửa SAU lần nhập → giữ nguyên, cần xem tay: ${firstCodes(skip)}`]
              : []),
            '',
            'Tiếp tục?',
          ].join('\n')
        : 'Không còn bản ghi phần cạo nào của lần nhập này (có thể đã hoàn tác). Vẫn dọn sổ phân công?'
    if (!(await ask({ title: '↩ Hoàn tác nhập phần cạo', text, yes: 'Hoàn tác' }))) return
    const done = await withProgress('Đang hoàn tác…', async (progress) => {
      // Once at reaches total the records are done and the ledger is next, hence the other
      // wording.
      const result = await runUndo(detail, undo, (at, total) =>
        at < total ? progress.say('Đang hoàn tác…', at, total) : progress.say('Đang dọn sổ phân công…'),
      )
      progress.say('Đang tải lại danh mục…')
      await loadPc()
      void refreshAssignNote()
      return result
    })
    const { removed, reopened } = done.ledger
    await showAlert(
      [
        `↩ Đã hoàn tác lần nhập ${importId}.`,
        `• ${done.ops} bản ghi phần cạo đưa về như trước`,
        `• Sổ phân công: xoá ${removed} dòng, mở lại ${reopened} dòng`,
        ...(done.skip.length ? [`⚠ ${done.skip.length} bản giữ nguyên vì đã bị sửa sau lần nhập.`] : []),
      ].join('\n'),
    )
  } catch (error) {
    console.error(error)
    // Some records may already have been put back before the error, so the list is reloaded here
    // as well.
    await loadPc()
    await showAlert(`Lỗi hoàn tác: ${reasonOf(error)}\nChạy lại hoàn tác vẫn an toàn.`)
  }
}

publish({ openPcImpUndo, undoPcImport })
