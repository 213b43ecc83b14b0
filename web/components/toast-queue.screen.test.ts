import { expect, test, vi } from 'vitest'
import { Toast } from './toast-queue'

const close = (element?: HTMLElement) => element?.querySelector<HTMLElement>('.btn-close')?.click()

test('a few messages are shown, others wait for their turn', async () => {
  const onClick = vi.fn()
  const first = Toast.show('<b>1</b>', 'info', { duration: 0, onClick })
  const box = first!.parentElement! // other messages have a place of their own beside it
  const texts = () => [...box.children].map((toast) => toast.textContent?.trim())
  for (const n of [2, 3, 4]) Toast.show(n, 'info', { duration: 0 })
  expect(Toast.error('5')).toBeUndefined()
  expect(Toast.error('6')).toBeUndefined()
  expect(texts()).toHaveLength(4)
  expect(first?.textContent).toContain('<b>1</b>')

  first?.dispatchEvent(new Event('pointerleave')) // must not start a timer: the message stays until it is closed
  first?.click()
  close(first)
  close(first)
  expect(onClick).toHaveBeenCalledOnce()
  await vi.waitFor(() => expect(texts().at(-1)).toContain('5'))
  await new Promise((done) => setTimeout(done, 350))
  expect(texts()).toHaveLength(4)
})
