import { expect, test, vi } from 'vitest'
import { drawNow, show } from '#components/screens'
import { personFinder } from './person-finder'
import type { Colleague } from './people'

test('finds by name, number or department, shows forty, and keys choose', () => {
  const people: Colleague[] = []
  const chon = vi.fn((person: Colleague, input: HTMLInputElement) => (input.value = person.hoTen))
  document.body.innerHTML = '<div id="box"></div>'
  show('box', () => personFinder({ id: 'ai', nguon: () => people, chon, ghiChu: () => 'chưa có ví' }))
  const input = document.querySelector<HTMLInputElement>('#ai')!
  const rows = () =>
    [...document.querySelectorAll('[role=option]')].map((row) => row.textContent!.replace(/\s+/g, ' ').trim())
  const type = (text: string) => {
    input.value = text
    input.dispatchEvent(new Event('input', { bubbles: true }))
    drawNow()
  }
  const press = (key: string) => {
    input.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
    drawNow()
  }
  type('')
  expect(document.body.textContent).toContain('Đang tải danh sách nhân sự…')
  for (let at = 0; at < 300; at++)
    people.push({ id: `${at}`, hoTen: `Người ${at}`, maNV: `NV${at}`, phong: at % 2 ? 'Đội xe' : '' })
  type('')
  expect(rows().length).toBe(40)
  type('doi xe')
  expect(rows()[0]).toBe('chưa có ví Người 1 NV1 · Đội xe')
  press('ArrowUp')
  press('ArrowDown')
  press('Enter')
  expect([chon.mock.lastCall?.[0].id, input.value, rows()]).toEqual(['3', 'Người 3', []])
  type('không ai')
  expect(document.body.textContent).toContain('Không tìm thấy người phù hợp')
  press('Escape')
  expect(document.querySelector('[role=listbox]')).toBe(null)
})
