import { html } from 'lit-html'
import { expect, test, vi } from 'vitest'
import { reasonOf } from '#utils/reason'
import { ask, openDialog } from './dialog'
import { today } from '#utils/dates'
import { answerSource } from '#utils/network'
import { changed } from '#utils/news'
import { forget, unsearched } from './page/drawing'
import { drawNow, failure, redraw, show, typed } from './screens'
import { openTab } from './page/tab-files'
import { unlessTyped } from './fields/unless-typed'
import { choices } from './choices'

const field = <T extends Element = HTMLInputElement>(selector: string) => document.querySelector<T>(selector)!

test('a failing view does not stop the others, a hidden one waits, a view may bring the element of another', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  document.body.innerHTML = '<div id="bad"></div><div id="good">Đang tải…</div><div id="tab" hidden></div>'
  let count = 1
  const hidden = vi.fn(() => count)
  show('bad', () => {
    throw new Error('broken')
  })
  show('inner', () => `inner ${count}`)
  show('good', () => html`<b>${count}</b><i id="inner"></i>`)
  show('tab', hidden)
  count = 2
  drawNow()
  expect(field('#good').textContent).toBe('2inner 2')
  expect(hidden).not.toHaveBeenCalled()
  field('#tab').hidden = false
  drawNow()
  expect(field('#tab').textContent).toBe('2')
  for (const id of ['bad', 'inner', 'good', 'tab']) forget(id)
})

test('a page that stays open over midnight shows the new day', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-12-31T23:50+07:00') })
  document.body.innerHTML = '<div id="day"></div>'
  show('day', today)
  vi.setSystemTime(new Date('2027-01-01T00:05+07:00'))
  changed('day')
  await expect.poll(() => field('#day').textContent).toBe('2027-01-01')
  forget('day')
  vi.useRealTimers()
})

test('the list follows a letter of the search by itself, and at once for who presses Enter; what stands beside it, other changes', async () => {
  document.body.innerHTML = '<div id="list"></div>'
  let kilos = 1
  const beside = unsearched(() => html`<i>${kilos}</i>`)
  show('list', () => html`<input type="search" id="find" @input=${redraw} /><b>${typed('find')}</b>${beside}`)
  const found = () => field('b').textContent
  const type = (text: string) => {
    field('#find').value = text
    field('#find').dispatchEvent(new Event('input', { bubbles: true }))
  }
  type('a')
  await expect.poll(found).toBe('a')
  kilos = 2
  type('ab')
  expect(found()).toBe('a')
  field('#find').dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
  expect(found()).toBe('ab')
  expect(field('i').textContent).toBe('1')
  type('abc')
  drawNow()
  expect(field('i').textContent).toBe('2')
  forget('list')
})

test('an open dialog is drawn before the page behind it, which follows when it rests', async () => {
  document.body.innerHTML = '<div id="page"></div><div id="dialogs"></div>'
  let count = 1
  const order: string[] = []
  const view = (name: string) => () => {
    order.push(`${name} ${count}`)
    return count
  }
  show('page', view('page'))
  show('inside', view('inside'))
  count = 2
  const { close } = openDialog({ title: '', body: () => html`<i id="inside"></i>` })
  expect(order).toEqual(['page 1', 'inside 2'])
  count = 3
  redraw()
  await expect.poll(() => field('#page').textContent).toBe('3')
  expect(order.indexOf('inside 3')).toBeLessThan(order.indexOf('page 3'))
  close()
  for (const id of ['page', 'inside']) forget(id)
})

test('what could not be read, and is in front, is read again when the network is back', () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  document.body.innerHTML = '<div id="front"></div><div id="behind"></div>'
  const again = vi.fn()
  for (const id of ['front', 'behind']) show(id, () => failure('Không tải được: Máy chủ bận..', '', () => again(id)))
  expect(field('#front strong').textContent).toBe('✕ Không tải được: Máy chủ bận.')
  field('#behind').hidden = true
  dispatchEvent(new Event('online'))
  vi.advanceTimersByTime(2000)
  expect(again.mock.calls).toEqual([['front']])
  for (const id of ['front', 'behind']) forget(id)
  vi.useRealTimers()
})

test('a tab that the device has answered opens anew when the network is back, unless somebody is at work in it', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  document.body.innerHTML = '<main id="tab"></main>'
  const open = vi.fn()
  await openTab(async () => ({ open, view: () => html`<input />` }), 'tab')
  drawNow()
  field('input').focus()
  answerSource.fromDevice = true
  dispatchEvent(new Event('online'))
  vi.advanceTimersByTime(2000)
  await Promise.resolve()
  expect(open).toHaveBeenCalledTimes(1)
  field('input').blur()
  vi.advanceTimersByTime(20_000)
  await Promise.resolve()
  expect(open).toHaveBeenCalledTimes(2)
  forget('tab')
  vi.useRealTimers()
})

test('a tab whose day people still work on after midnight is only read anew when the network is back', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  document.body.innerHTML = '<main id="night"></main>'
  const [open, reread] = [vi.fn(), vi.fn()]
  await openTab(async () => ({ open, reread, view: () => html`` }), 'night')
  answerSource.fromDevice = true
  dispatchEvent(new Event('online'))
  vi.advanceTimersByTime(20_000)
  await Promise.resolve()
  expect([open.mock.calls.length, reread.mock.calls.length]).toEqual([1, 1])
  forget('night')
  vi.useRealTimers()
})

test('a field follows the store, but keeps what somebody typed until the store has it', async () => {
  document.body.innerHTML = '<div id="form"></div>'
  const stored = { note: 'a', team: 'T2', teams: ['T1', 'T2'] }
  show(
    'form',
    () =>
      html`<input .value=${unlessTyped(stored.note)} />
        <select .value=${unlessTyped(stored.team)}>
          ${choices(stored.teams)}
        </select>`,
  )
  await Promise.resolve()
  const [input, select] = [field('input'), field('select')]
  expect([input.value, select.value]).toEqual(['a', 'T2'])
  const shows = async (note: string, typed?: string) => {
    if (typed) input.value = typed
    stored.note = note
    drawNow()
    await Promise.resolve()
    return input.value
  }
  expect(await shows('b')).toBe('b')
  expect(await shows('b', 'typed')).toBe('typed')
  expect(await shows('c')).toBe('typed') // somebody else saved c meanwhile
  expect(await shows('typed')).toBe('typed')
  expect(await shows('b')).toBe('b') // the same text as once before
  input.focus()
  input.setSelectionRange(1, 1)
  expect(await shows('d')).toBe('b') // nothing changes where somebody corrects
  input.blur()
  await expect.poll(() => input.value).toBe('d')
  input.focus()
  input.select() // as the Tab key does: the next letter replaces all
  expect([await shows('long'), input.selectionStart, input.selectionEnd]).toEqual(['long', 0, 4])
  stored.teams = ['T0', 'T1', 'T2']
  await shows('b')
  expect(select.value).toBe('T2')
  forget('form')
})

test('what is stored and no longer offered stays an option, but not while the list is on its way', async () => {
  document.body.innerHTML = '<div id="form"></div>'
  const page = { team: 'closed', teams: [] as string[] }
  show(
    'form',
    () =>
      html`<select>
        ${choices(page.teams, page.team, 'Tất cả')}
      </select>`,
  )
  await Promise.resolve()
  const offered = () => Array.from(field<HTMLSelectElement>('select').options, ({ value }) => value)
  expect(offered()).toEqual([''])
  page.teams = ['T1', 'T2']
  drawNow()
  expect(offered()).toEqual(['', 'T1', 'T2', 'closed'])
  page.team = 'T2'
  drawNow()
  expect(offered()).toEqual(['', 'T1', 'T2'])
  forget('form')
})

test('a dialog asks before typed text is lost, keeps it when saving fails, and gives the focus back', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  forget('page') // an application that an earlier file has started would draw itself
  document.body.innerHTML = '<div id="page"><button>Sửa</button></div>'
  const [page, opener] = [field('#page'), field('button')]
  opener.focus()
  const isPassedOver = (one: Element) => one.getAttribute('aria-hidden') === 'true'
  let refuse = true
  const run = () => {
    if (refuse) throw new Error('Số phiếu đã có')
  }
  const dialog = openDialog({ title: 'Sửa', body: () => html`<input id="code" />`, save: { label: 'Lưu', run } })
  expect(isPassedOver(page)).toBe(true)
  expect(document.activeElement?.id).toBe('code')
  field('.modal-backdrop').focus() // Shift+Tab
  expect(document.activeElement?.textContent).toContain('Lưu')
  opener.focus()
  expect(document.activeElement?.textContent).toContain('Lưu')
  field('#code').value = 'X1'
  field('#code').dispatchEvent(new Event('input', { bubbles: true }))

  const escape = () => document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', cancelable: true }))
  escape()
  expect(field('[role=alertdialog]').textContent).toContain('Bỏ những gì vừa nhập?')
  expect(isPassedOver(dialog.element)).toBe(true)
  escape() // the safe answer
  await new Promise((done) => setTimeout(done))
  expect(field('#code').value).toBe('X1')

  await dialog.save()
  drawNow()
  expect(dialog.element.textContent).toContain('Số phiếu đã có')
  expect(field('#code').value).toBe('X1')
  refuse = false
  await dialog.save()
  expect(field('#code')).toBeNull()
  expect(isPassedOver(page)).toBe(false)
  expect(document.activeElement).toBe(opener)
})

test('a dialog that is saving takes nothing more, which would be lost when it closes', async () => {
  let answer = (_stored: boolean) => {}
  const run = () => new Promise<boolean>((done) => (answer = done))
  const body = () => html`<input id="code" /><input id="whole" type="checkbox" />`
  const dialog = openDialog({ title: 'Sửa', body, save: { label: 'Lưu', run } })
  const takes = () => {
    const before = field('#whole').checked
    field('#whole').click()
    const typing = new InputEvent('beforeinput', { bubbles: true, cancelable: true })
    return [field('#code').dispatchEvent(typing), field('#whole').checked !== before]
  }
  const saving = dialog.save()
  expect(takes()).toEqual([false, false])
  answer(false)
  await saving
  expect(takes()).toEqual([true, true])
  dialog.close()
})

test('a question is answered with yes only by its button', async () => {
  const answers = [ask({ title: 'Xóa?', yes: 'Xóa phiếu', no: 'Giữ lại', danger: true })]
  expect(document.activeElement?.textContent).toBe('Giữ lại')
  field('.btn-danger').click()
  answers.push(ask({ title: 'Xóa?' }))
  field('.btn-outline-secondary').click()
  expect(await Promise.all(answers)).toEqual([true, false])
})

test('a form that came late and was asked for twice stands once; one that is in use stays below the next', () => {
  const form = () => openDialog({ title: 'Thêm phiếu', body: () => html`<input />` })
  const open = () => document.querySelectorAll('.modal').length
  form()
  const second = form()
  expect(open()).toBe(1)
  second.element.querySelector('input')!.click()
  const third = form()
  expect(open()).toBe(2)
  third.close()
  second.close()
  expect(open()).toBe(0)
})

test.each([
  [new DOMException('The requested file could not be read', 'NotReadableError'), 'Hãy chọn lại tệp'],
  [new DOMException('signal is aborted without reason', 'AbortError'), 'Máy chủ không trả lời'],
  [Object.assign(new Error('x'), { cause: { code: 'permission-denied' } }), 'không có quyền'],
  [Object.assign(new Error('Đợt này đã khóa.'), { code: 'permission-denied' }), 'Đợt này đã khóa.'],
  [new Error('Người khác vừa ký.', { cause: { code: 'storage/unauthorized' } }), 'Người khác vừa ký.'],
  [new Error('This account has asked for too much at once'), 'quá nhiều dữ liệu'],
])('%s is told in words', (error, said) => expect(reasonOf(error)).toContain(said))
