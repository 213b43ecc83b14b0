// Repairs of the accepted harvest, for garden administrators: records that came twice, and days fetched anew from the
// weighbridge system.
import { html } from 'lit-html'
import { openDialog, showAlert, showConfirm } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import { duplicateRecords, cutByMonth } from '#sanluong/yield/core/harvest-repair'
import { importHarvest } from '#sanluong/yield/yield-server'
import { inBatches } from '#utils/documents/batches'
import { isDay, today } from '#utils/dates'
import { collection, db, doc, getDocsFromServer, query, where } from '#utils/db'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import { bcDefaultMonth, loadBaocao, reportTab } from './report-state'

function say(note: string) {
  // The note is kept in the shared tab state, so it shows only after a redraw.
  reportTab.note = note
  redraw()
}

/** Other tabs keep figures of these days, too. */
function readAnew() {
  // The news goes out before the reading, and `true` makes the server add up again instead of
  // answering with sums from before the repair.
  changed('yield')
  return loadBaocao(true)
}

export async function bcDedupHarvest() {
  if (!me.may('garden.manage')) return showAlert('Chỉ admin/quản lý.')
  bcDefaultMonth()
  // The whole year of the month control is scanned, also when the report shows a range of days.
  const year = reportTab.month.slice(0, 4)
  const question = `Quét & xóa bản ghi KHAI THÁC (WEX) bị TRÙNG trong năm ${year}?
Giữ 1 bản mỗi chứng từ/ngày/đội. KHÔNG đụng Thu mua (WEX_PURCHASE) và Nhập tay (Excel).
KHÔNG hoàn tác.`
  if (!(await showConfirm(question))) return
  say('Đang quét bản ghi trùng…')
  let deleting = false
  try {
    const months = Array.from({ length: 12 }, (_, at) => `${year}-${String(at + 1).padStart(2, '0')}`)
    // An `in` filter takes a limited number of values, so the twelve months are split into ten and
    // two. No month is in both parts, so no record arrives twice and passes for its own duplicate.
    // Reading from the server keeps cached records out of the decision.
    const answers = await Promise.all(
      [months.slice(0, 10), months.slice(10)].map((part) =>
        getDocsFromServer(query(collection(db, HARVEST), where('month', 'in', part))),
      ),
    )
    const records = answers.flatMap(({ docs }) =>
      docs.map((one) => ({ id: one.id, data: one.data() as HarvestRecord })),
    )
    const { scanned, again } = duplicateRecords(records)
    say('')
    if (!again.length) return await showAlert(`Không có bản ghi trùng (đã quét ${scanned} bản ghi WEX năm ${year}).`)
    if (!(await showConfirm(`Tìm thấy ${again.length} bản ghi TRÙNG (trong ${scanned} bản ghi WEX). Xóa hết?`))) return
    // Set before the first batch: if a later one fails, earlier ones may already have deleted
    // records, and the figures must still be read again. Leaving before this point changes nothing
    // and skips that reading.
    deleting = true
    await inBatches(db, again, (batch, { id }) => batch.delete(doc(db, HARVEST, id)))
    await showAlert(`✅ Đã xóa ${again.length} bản ghi trùng. Số liệu sẽ cập nhật.`)
  } catch (error) {
    say('')
    await showAlert(`Lỗi dọn trùng: ${reasonOf(error)}`)
  }
  if (deleting) await readAnew()
}

// ---- days fetched anew

/** Asks for the first and the last day; nothing when the person leaves. */
function askDays(from: string, to: string) {
  // The promise is settled only when the dialog closes, by saving or by leaving. `sure` tells the
  // two apart, and is set only after both checks have passed.
  return new Promise<{ from: string; to: string } | undefined>((answer) => {
    const days = { from, to }
    let sure = false
    const field = (key: 'from' | 'to', label: string) =>
      html`<label class="form-label d-block"
        >${label}
        <input
          class="form-control mt-1"
          name=${key}
          .defaultValue=${days[key]}
          @input=${({ target }: Event) => (days[key] = (target as HTMLInputElement).value.trim())}
      /></label>`
    openDialog({
      title: 'Đồng bộ lại từ WEX',
      guard: false,
      body: () => html`${field('from', 'Đồng bộ lại TỪ ngày (YYYY-MM-DD):')} ${field('to', 'ĐẾN ngày (YYYY-MM-DD):')}`,
      save: {
        label: 'Tiếp tục',
        run() {
          if (!isDay(days.from) || !isDay(days.to)) throw new Error('Ngày không hợp lệ (định dạng YYYY-MM-DD).')
          // Days written YYYY-MM-DD compare correctly as text. The same day twice is allowed and
          // means one day.
          if (days.to < days.from) throw new Error('ĐẾN phải ≥ TỪ.')
          sure = true
        },
      },
      closed: () => answer(sure ? days : undefined),
    })
  })
}

export async function bcResyncRange() {
  if (!me.may('garden.manage')) return showAlert('Chỉ admin/quản lý.')
  bcDefaultMonth()
  // In month mode the proposal runs from the first of the chosen month to today, not to the
  // month's end: with 2026-03 chosen on 2026-10-10 it is 2026-03-01 to 2026-10-10.
  const range = reportTab.mode === 'range' ? reportTab : { from: '', to: '' }
  const days = await askDays(range.from || `${reportTab.month}-01`, range.to || today())
  if (!days) return
  const { from, to } = days
  const question = `Đồng bộ lại (clear + tải mới từ WEX) từ ${from} đến ${to}?

Khai thác + thu mua các ngày này sẽ khớp HIỆN TRẠNG WEX (gồm cả phiếu đã xóa/sửa). Chia theo tháng — có thể vài phút. Không đụng dữ liệu nhập tay (Excel).`
  if (!(await showConfirm(question))) return

  const pieces = cutByMonth(from, to)
  const sums = { harvest: 0, purchases: 0, kept: 0 }
  let done = 0
  try {
    // One piece after another; the first failure ends the loop and leaves the later pieces
    // unfetched.
    for (const piece of pieces) {
      say(`⏳ Đồng bộ ${piece.from} → ${piece.to} (${done + 1}/${pieces.length})…`)
      // A call that rejects is turned into the same shape as a refused one, so both reach the one
      // throw below, which names the piece's first day.
      const answer = await importHarvest({
        dvcs: 'ALL',
        ngay1: piece.from,
        ngay2: piece.to,
        clearExisting: true,
      }).catch((error: unknown) => ({ success: false as const, message: reasonOf(error) }))
      if (!answer.success) throw new Error(`${answer.message || 'lỗi'} (đợt ${piece.from})`)
      sums.harvest += answer.harvestImported
      sums.purchases += answer.purchaseImported
      sums.kept += answer.daysKept ?? 0
      // Raised only after a piece has succeeded, hence the `done + 1` in the progress note.
      done++
    }
    const counts = `${sums.harvest} khai thác + ${sums.purchases} thu mua`
    say(`✅ Đồng bộ lại xong ${from} → ${to} (${pieces.length} đợt, ${counts}).`)
    const end = sums.kept
      ? `Giữ nguyên ${sums.kept} ngày mà WEX không còn phiếu nào.`
      : 'Số liệu đã khớp hiện trạng WEX.'
    await showAlert(`✅ Đồng bộ lại xong ${from} → ${to}.\n${counts}.\n${end}`)
  } catch (error) {
    say('')
    await showAlert(`Lỗi đồng bộ: ${reasonOf(error)}`)
  }
  // Also after an error: if the third of four pieces fails, two have already changed the records.
  // If the first fails, `done` is 0 and nothing is read again.
  if (done) await readAnew()
}

publish({ bcDedupHarvest, bcResyncRange })
