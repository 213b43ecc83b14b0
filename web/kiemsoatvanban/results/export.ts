// The results on paper and as a workbook.
import { drawNow } from '#components/screens'
import { showToast } from '#components/toast'
import { page } from '#kiemsoatvanban/page'
import { showDayTime, thisMoment, today } from '#utils/dates'
import { sheetsOf } from './core/workbook'

/**
 * Filled only while printing. Importers see the current value through the live binding, so they
 * must read it when they draw.
 */
export let printedAt = ''

export function exportPDF() {
  if (!page.currentAnalysis) return showToast('Chưa có kết quả', 'warning')
  printedAt = showDayTime(thisMoment())
  // The browser prints the page as it stands, so the time has to be drawn before print() is
  // called.
  drawNow()
  window.print()
  printedAt = ''
  drawNow()
}

export async function exportExcel() {
  // An empty list of findings passes and still gives a workbook.
  if (!page.currentAnalysis?.items) return showToast('Chưa có kết quả', 'warning')
  const { saveSheets } = await import('#utils/papers/excel')
  await saveSheets(sheetsOf(page.currentAnalysis), `PhanTich_TuanThu_${today()}.xlsx`)
  showToast('Đã xuất file Excel', 'success')
}
