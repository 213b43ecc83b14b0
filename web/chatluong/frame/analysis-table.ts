// Tables as text: the checks of a lot against its grade, and the head of a table on the page for a PDF.
import { escapeHtml } from '#utils/html'
import { publish } from '#utils/modules'
import type { Check } from '#chatluong/verdicts/core/evaluate'

/**
 * Looked up by the status of a check. A status without an entry here, RH among them, gets the
 * cross.
 */
const marks: Record<string, string> = {
  A: '<span class="text-success">✅</span>',
  B: '<span class="text-warning">⚠️</span>',
  no_data: '<span class="text-secondary">➖</span>',
}
const bad = '<span class="text-danger">❌</span>'

/**
 * An empty or absent list gives a short note instead of a table. Checks marked skip are dropped
 * after that test, so a list of nothing else still gives a table with its head and no rows.
 */
function analysisTable(items: readonly Check[] = []) {
  if (!items.length) return '<small class="text-secondary">Không có dữ liệu</small>'
  const rows = items
    .filter(({ status }) => status !== 'skip')
    .map(({ name, display, limit, status }) => {
      // The name is escaped in both cases because the row is joined as plain text; the cell below
      // can then take the title as it is, bold tag included.
      const [look, title] =
        status === 'RH' ? [' class="table-danger"', `<b>${escapeHtml(name)}</b>`] : ['', escapeHtml(name)]
      return `<tr${look}><td>${title}</td><td>${escapeHtml(display)}</td><td>${escapeHtml(limit)}</td><td>${marks[status] ?? bad}</td></tr>`
    })
  return `<table class="table table-sm m-0"><thead><tr><th>Chỉ tiêu</th><th>Giá trị</th><th>Giới hạn</th><th>KQ</th></tr></thead><tbody>${rows.join('')}</tbody></table>`
}

/** Spans of 1 are left out. */
export const pdfTableHead = (head: HTMLTableSectionElement | null | undefined) =>
  [...(head?.rows ?? [])].map((row) =>
    [...row.cells].map(({ textContent, colSpan, rowSpan }) => ({
      content: (textContent ?? '').trim(),
      ...(colSpan > 1 && { colSpan }),
      ...(rowSpan > 1 && { rowSpan }),
    })),
  )

publish({ _renderAnalysisTable: analysisTable, _htmlTheadToAutoTableHead: pdfTableHead })
