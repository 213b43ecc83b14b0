// For tests of the books: an administrator at the workbook of a day, and hands that fill in its dialogs.
import { expect, vi } from 'vitest'
import { drawNow } from '#components/screens'
import '#sanxuat/perm'
import { publish } from '#utils/modules'
import { listenToLots, listenToDay, listenToSlips, TabLyTam } from './workbook'

/** Opens the day, after `withBackend`. */
export async function openDay(day: string) {
  leaveDay()
  publish({ currentUser: { id: 'tester', uid: 'tester', role: 'admin', name: 'tester' } })
  TabLyTam._ngay = day
  listenToDay(day)
  listenToLots()
  listenToSlips()
  await vi.waitFor(() => expect(TabLyTam._docOk).toBe(true))
}

export function leaveDay() {
  TabLyTam._unDay?.stop()
  TabLyTam._unLo?.()
  TabLyTam._unXuat?.()
  Object.assign(TabLyTam, { _unDay: null, _unLo: null, _unXuat: null, _lots: [], _xuat: [] })
}

export function fillIn(values: Record<string, string>) {
  drawNow()
  drawNow() // figures that follow the cells
  for (const [id, value] of Object.entries(values)) {
    const cell = document.getElementById(id) as HTMLInputElement
    cell.value = value
    for (const type of ['input', 'change']) cell.dispatchEvent(new Event(type, { bubbles: true }))
    drawNow()
  }
}

/** Presses the last button with this text, once it is there: while a dialog saves, it reads otherwise. */
export const press = (text: string) =>
  vi.waitFor(() => {
    drawNow()
    const button = [...document.querySelectorAll('button')].filter((one) => one.textContent!.trim() === text).at(-1)
    if (!button) throw new Error(`There is no button '${text}'`)
    button.click()
  })

/** What the page says in its messages. */
export const said = () => [...document.querySelectorAll('.k-problem, .toast')].map((one) => one.textContent).join()
