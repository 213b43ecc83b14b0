/*
 * Drives messages as a visitor would, by presses, dialogs and passing time, and reads the outcome
 * from the document. The tests share the state of `toast.ts`: its messages, its queue and the
 * latest press. Taking `#toasts` out of the document gives a fresh start, because the next message
 * finds its box gone and drops the old list and queue.
 */
import { expect, test, vi } from 'vitest'
import { html, render } from 'lit-html'
import { openDialog } from './dialog'
import { forgetMessages, showToast, Toast } from './toast'

const texts = () => [...document.querySelectorAll('#toasts .toast')].map((toast) => toast.textContent.trim())
const close = (element?: HTMLElement) => element?.querySelector<HTMLElement>('.btn-close')?.click()

test('a button whose form does not come says so', () => {
  const failed = (message: string) =>
    dispatchEvent(Object.assign(new Event('unhandledrejection'), { reason: new TypeError(message) }))
  document.getElementById('toasts')?.remove() // of an earlier file
  failed('x is undefined')
  expect(texts()).toEqual([])
  failed('Failed to fetch dynamically imported module: http://localhost/assets/entry-form-1a2b.js')
  expect(texts()[0]).toMatch(/hãy tải lại trang\.$/)
})

test('an error stays until its button is pressed again, or another form or tab opens', async () => {
  // Must stand in the document: `toast.ts` learns of presses from a click listener on the window,
  // which no click in a detached element reaches.
  const box = document.body.appendChild(document.createElement('div'))
  const says: [string, 'error' | 'success' | 'info'][] = [
    ['Lỗi lưu A', 'error'],
    ['Đã lưu A', 'success'],
    ['Lỗi lưu B', 'error'],
    ['Lỗi mở trang', 'error'],
    ['Đang mở', 'info'],
  ]
  render(
    ['Lưu A', 'Lưu B'].map((label) => html`<button @click=${() => showToast(...says.shift()!)}>${label}</button>`),
    box,
  )
  const [a, b] = box.querySelectorAll('button')
  const shown = (text: string) => texts().some((one) => one.includes(text))
  a!.click()
  expect(shown('Lỗi lưu A')).toBe(true)
  a!.click()
  expect([shown('Lỗi lưu A'), shown('Đã lưu A')]).toEqual([false, true])
  b!.click()
  a!.click() // leads to another tab, and complains itself
  // Lasting messages go whose press count is below the latest. With this test's presses counted 1
  // to 4, the complaint of B has 3 and goes; the one just made has 4 and stays.
  forgetMessages()
  expect([shown('Lỗi lưu B'), shown('Lỗi mở trang')]).toEqual([false, true])
  b!.click()
  openDialog({ title: 'Hồ 2', body: () => html`` }).close()
  expect(shown('Lỗi mở trang')).toBe(false)
})

test('what a dialog’s save complains of stands beside its button', async () => {
  const dialog = openDialog({
    title: 'Phiếu',
    body: () => html`<input />`,
    save: { label: 'Lưu', run: () => (showToast('Lỗi lưu: Missing or insufficient permissions: a/b', 'error'), false) },
  })
  await dialog.save()
  // An error without time, title or button is offered to `complaintPlaces` before it becomes a
  // toast; `said` puts the ✕ in front.
  expect(dialog.problem).toBe('✕ Lỗi lưu: Bạn không có quyền làm việc này.')
  expect(texts().join()).not.toContain('Lỗi lưu:')
  dialog.close()
})

test('a message over a dialog has room of its own, which stays until the dialog is closed', async () => {
  document.getElementById('toasts')?.remove()
  const height = vi.spyOn(HTMLElement.prototype, 'offsetHeight', 'get').mockReturnValue(50)
  const room = () => document.documentElement.style.getPropertyValue('--k-said')
  const dialog = openDialog({ title: 'Đối chiếu bản ký', body: () => html`` })
  showToast('Đã lưu', 'success', 1)
  expect(room()).toBe('50px')
  await vi.waitFor(() => expect(texts()).toEqual([]))
  expect(room()).toBe('50px')
  dialog.close()
  // `offsetHeight` still answers 50 here; the 0 comes from `passed`, which is reset once no
  // `.modal` stands in `#dialogs`.
  await vi.waitFor(() => expect(room()).toBe('0px'))
  height.mockRestore()
})

test('a few messages are shown, others wait for their turn', async () => {
  document.getElementById('toasts')?.remove()
  const onClick = vi.fn()
  const first = Toast.show('<b>1</b>', 'info', { duration: 0, onClick })
  for (const n of [2, 3, 4]) Toast.show(n, 'info', { duration: 0 })
  expect(Toast.error('5')).toBeUndefined()
  expect(Toast.error('6')).toBeUndefined()
  expect(texts()).toHaveLength(4)
  expect(first?.textContent).toContain('<b>1</b>')

  first?.dispatchEvent(new Event('pointerleave')) // must not start a timer: the message stays until it is closed
  first?.click()
  // The close button keeps its click from reaching the message, so `onClick` does not run again;
  // the second close finds the message already leaving.
  close(first)
  close(first)
  expect(onClick).toHaveBeenCalledOnce()
  await vi.waitFor(() => expect(texts().at(-1)).toContain('5'))
  await new Promise((done) => setTimeout(done, 350))
  expect(texts()).toHaveLength(4)
})

test('on a phone a warning under another one still has its time to be read', () => {
  document.getElementById('toasts')?.remove()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const phone = vi.spyOn(globalThis, 'matchMedia').mockReturnValue({ matches: true } as MediaQueryList)
  showToast('Quyền ở trang Phân quyền', 'warning')
  showToast('Tổ chưa có tổ trưởng', 'warning')
  // The second warning stops the first one's timer, leaves at 8000 ms and is gone at 8300. Only
  // then do the first one's 8000 ms begin again: it is gone at 16600, within the next 9000.
  vi.advanceTimersByTime(9000)
  expect(texts()).toEqual([expect.stringContaining('Quyền ở trang')])
  vi.advanceTimersByTime(9000)
  expect(texts()).toEqual([])
  expect(Toast.success('Đã đăng nhập')?.parentElement?.className).toContain('k-above')
  phone.mockRestore()
  vi.useRealTimers()
})
