import { expect, onTestFinished, test, vi } from 'vitest'
import { openMenu } from './menu'

test('a long menu from the middle of a phone’s screen ends above its lower edge, and scrolls without closing', () => {
  const button = document.body.appendChild(document.createElement('button'))
  onTestFinished(() => button.remove())
  onTestFinished(() => void vi.restoreAllMocks())
  const middle = innerHeight / 2
  vi.spyOn(button, 'getBoundingClientRect').mockReturnValue(new DOMRect(0, middle, 40, 40))
  vi.spyOn(HTMLElement.prototype, 'offsetHeight', 'get').mockReturnValue(middle + 100)
  openMenu({ currentTarget: button }, [{ label: 'Quyền của tôi', run() {} }])
  const menu = document.querySelector<HTMLElement>('[role=menu]')!
  expect(parseFloat(menu.style.top) + menu.offsetHeight).toBeLessThan(innerHeight)
  menu.dispatchEvent(new Event('scroll'))
  expect(menu.isConnected).toBe(true)
  document.dispatchEvent(new Event('scroll'))
  expect(menu.isConnected).toBe(false)
})
