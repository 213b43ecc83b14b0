import { html } from 'lit-html'
import { expect, test, vi } from 'vitest'
import { DataTable } from './data-table'
import { forget } from '#components/page/drawing'
import { drawNow } from '#components/screens'

const texts = (selector: string) => [...document.querySelectorAll(selector)].map((one) => one.textContent!.trim())
const click = (selector: string, at = 0) => {
  document.querySelectorAll<HTMLElement>(selector)[at]!.click()
  drawNow()
}

test('shows, orders, turns pages, acts on the right row and exports what is left', async () => {
  document.body.innerHTML = '<div id="list"></div>'
  const [onRowClick, edit, remove, toExcel] = [vi.fn(), vi.fn(), vi.fn(), vi.fn()]
  vi.stubGlobal('ExportService', { toExcel })
  const rows = Array.from({ length: 30 }, (_, at) => ({
    id: `P${at}`,
    kg: at * 1000.5,
    note: '<b>x</b>',
    done: at % 2,
  }))
  const table = DataTable.create<(typeof rows)[number]>('list', {
    columns: [
      { key: 'id', header: 'Phiếu', format: (id: string) => html`<a href="#">${id}</a>` },
      { key: 'kg', header: 'kg', type: 'number', sortable: true },
      { key: 'note', header: 'Ghi chú' },
      {
        key: '_actions',
        type: 'actions',
        actions: [
          { icon: 'Sửa', onClick: edit, visible: ({ done }) => !done },
          { icon: 'Xóa', onClick: remove },
        ],
      },
    ],
    pageSize: 10,
    showExport: true,
    onRowClick,
  })
  table.setData(rows)
  drawNow()
  expect(texts('tbody tr:nth-child(2) td')).toEqual(['P1', '1.000,5', '<b>x</b>', 'Xóa'])
  click('.k-sort')
  click('.k-sort')
  click('.dt-next-btn')
  expect(texts('.dt-page-info')).toEqual(['Hiển thị 11-20 / 30'])
  click('tbody tr:first-child .action-btn')
  expect(remove).toHaveBeenCalledWith(rows[19])
  expect(onRowClick).not.toHaveBeenCalled()
  click('tbody td:nth-child(2)')
  expect(onRowClick).toHaveBeenCalledWith(rows[19])

  const search = document.querySelector<HTMLInputElement>('.dt-search-input')!
  search.value = 'p2'
  search.dispatchEvent(new Event('input'))
  await vi.waitFor(() => expect(table.filtered).toHaveLength(11))
  click('.dt-export-btn')
  const { data, columns } = toExcel.mock.lastCall![0]
  expect([data.length, data[0].id, columns.length, columns[0].format('P29', data[0])]).toEqual([11, 'P29', 3, 'P29'])
  forget('list')
})

test('a failed read keeps the old rows and offers to try again; a late answer is dropped', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  document.body.innerHTML = '<div id="list"></div>'
  const table = DataTable.create<{ id: string }>('list', { columns: [{ key: 'id' }] })
  let answerLate: (rows: { id: string }[]) => void
  const late = table.load(() => new Promise((done) => (answerLate = done)))
  await table.load(async () => [{ id: 'new' }])
  answerLate!([{ id: 'late' }])
  await late
  let offline = true
  await table.load(async () => {
    if (offline) throw new Error('offline')
    return [{ id: 'newer' }]
  })
  drawNow()
  expect([texts('tbody td'), texts('[role=alert] button')]).toEqual([['new'], ['↻ Thử lại']])
  offline = false
  click('[role=alert] button')
  await vi.waitFor(() => expect(table.filtered).toEqual([{ id: 'newer' }]))
  drawNow()
  expect(texts('[role=alert]')).toEqual([])
  forget('list')
})
