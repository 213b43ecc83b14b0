/*
 * Runs the dossier drawer in a document: tests register small tabs, open lots and read the text of
 * the drawer's body, strip and chips. Lots A1 and B1 come from the context given to `init`; what
 * is read from the server comes from `withBackend`. The drawer's state and its registered tabs
 * belong to the module, so a tab added by one test is still there in the next, and the drawer is
 * closed after each. Whatever arrives late is waited for with `tick` or `vi.waitFor`.
 */
import { html } from 'lit-html'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { openDialog } from '#components/dialog'
import { drawNow } from '#components/screens'
import { SanluongDossier } from './dossier'
import { openLoDossier } from './dossier-opening'
import { render } from './visits/visits-tab'
import { addDays, showDay, today } from '#utils/dates'

/**
 * Bubbles because the drawer listens on the window, and can be cancelled so that something above
 * the drawer may claim the key first.
 */
const press = (key: string) =>
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
/**
 * Draws at once before it reads, as the text could otherwise be that of the previous drawing.
 */
const bodyText = () => {
  drawNow()
  return document.getElementById('sldBody')!.textContent!.trim()
}
/**
 * A timer runs after the promise callbacks that are waiting, so an answer has been stored and its
 * redraw asked for by then.
 */
const tick = () => new Promise((done) => setTimeout(done))
beforeEach(() => document.body.replaceChildren()) // dialogs that others left open
afterEach(() => SanluongDossier.close())

// Only these two answers are replaced; the rest of the garden page's context stays in force.
SanluongDossier.init({
  getLos: () => ['A1', 'B1'].map((id) => ({ id, idvc_danhmuc_lo: id })),
  yieldOf: () => ({}),
})

test('what a tab read for one lot never shows in the dossier of another', async () => {
  // Keeps the resolver of each lot, so that the test decides in which order the answers come: B1
  // first, then A1, which is no longer shown.
  const answers: Record<string, (text: string) => void> = {}
  const render = (lot: { code: string }) => new Promise((done) => (answers[lot.code] = done))
  SanluongDossier.register({ id: 'slow', icon: '', label: 'Slow', render })
  SanluongDossier.open('A1', 'slow')
  SanluongDossier.open('B1', 'slow')
  expect(bodyText()).toContain('Đang tải…')
  answers.B1!('visits of B1')
  await tick()
  answers.A1!('visits of A1')
  await tick()
  expect(bodyText()).toBe('visits of B1')
  SanluongDossier.refresh() // what was there stays until the new has come
  // The second `render` for B1 is still unanswered, so the body takes over the content drawn
  // before for the same lot and tab.
  expect(bodyText()).toBe('visits of B1')
})

test('a hidden tab is not drawn, a broken one does not harm the others', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const fail = () => {
    throw new Error('no such right')
  }
  // A tab whose `an` throws stays out of the strip, and asking for it by name draws no content
  // either.
  SanluongDossier.register({ id: 'secret', icon: '', label: 'Secret', an: fail, render: () => 'secret' })
  SanluongDossier.register({ id: 'broken', icon: '', label: 'Broken', render: fail })
  SanluongDossier.open('A1', 'secret')
  expect(bodyText()).toBe('Chưa có nội dung.')
  expect(document.getElementById('sldTabs')!.textContent).not.toContain('Secret')
  SanluongDossier.openTab('broken')
  expect(bodyText()).toContain('Lỗi hiển thị tab này: no such right')
  // Without an id the first visible tab is shown; the lot stays the same.
  SanluongDossier.openTab()
  expect(SanluongDossier.record()!.code).toBe('A1')
  // Replaces the tab by its id, so that the throwing `an` is not left to the tests that follow.
  SanluongDossier.register({ id: 'secret', icon: '', label: 'Secret', an: () => true, render: fail })
  vi.restoreAllMocks()
})

test('buttons of a tab run its actions; Esc belongs to an open dialog first', async () => {
  const pressed = vi.fn()
  const render = () => html`<button data-act="mine" data-arg="7"><b>go</b></button>`
  SanluongDossier.register({ id: 'own', icon: '', label: 'Own', render, actions: { mine: pressed } })
  SanluongDossier.open('B1', 'own')
  // The click lands on the `<b>`, so the drawer has to climb to the button that carries
  // `data-act`.
  document.querySelector<HTMLElement>('#sldBody b')!.click()
  expect(pressed).toHaveBeenCalledWith(expect.objectContaining({ code: 'B1' }), SanluongDossier.ctx(), '7')

  openDialog({ title: 'Above', body: () => '' })
  press('Escape')
  // While the dialog is still in the document the drawer ignores Escape, so the second press must
  // wait until it has gone.
  await vi.waitFor(() => expect(document.querySelector('#dialogs .modal')).toBeNull())
  expect(SanluongDossier.isOpen()).toBe(true)
  press('Escape')
  expect(SanluongDossier.isOpen()).toBe(false)
})

test('a felled lot that has left the catalog keeps its team and year', async () => {
  const lo = { idvc_danhmuc_lo: 'VA1.11998', idphongban: 'DV.VA', namTrong: 1998, dienTich: 12 }
  await withBackend({ 'cansanluong_lo_cu/VA1.11998': { noi: [], lo } })
  // The catalog has only A1 and B1, so the drawer opens without a record first and is refreshed
  // once the former lot has been read.
  openLoDossier('VA1.11998')
  await vi.waitFor(() => {
    drawNow()
    expect(document.getElementById('sldChips')!.textContent).toMatch(/DV\.VA.*12,00 ha.*1998/s)
  })
})

test('who had a lot until lately still writes down a visit of before', async () => {
  // One day lies within the time in which a former team may still write, the other beyond it.
  const [lately, longAgo] = [addDays(today(), -3), addDays(today(), -40)]
  const had = (den: string) => ({ noi: [{ idphongban: 'V', idbophan: '', den }] })
  await withBackend(
    { 'cansanluong_lo_cu/A1': had(lately), 'cansanluong_lo_cu/B1': had(longAgo) },
    { as: { uid: 'an', role: 'user' } },
  )
  // A1 and B1 name no team in the catalog, so the right can only come from the former place, team
  // V.
  const canEditLo = ({ doiId }: { doiId: string }) => doiId === 'V'
  SanluongDossier.register({ id: 'visits', icon: '', label: 'Visits', render: (lot) => render(lot, { canEditLo }) })
  SanluongDossier.open('B1', 'visits')
  await vi.waitFor(() => expect(bodyText()).toContain('chỉ xem được'))
  SanluongDossier.open('A1', 'visits')
  await vi.waitFor(() => expect(bodyText()).toContain(showDay(lately)))
  document.querySelector<HTMLElement>('#sldBody .btn-primary')!.click()
  drawNow()
  const day = document.querySelector<HTMLInputElement>('#gs_ngay')!
  // The form starts on the last day the team had the lot and takes no later one.
  expect([day.value, day.max]).toEqual([lately, lately])
})
