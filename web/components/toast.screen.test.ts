import { expect, test } from 'vitest'
import './toast'

test('a button whose form does not come says so', () => {
  const failed = (message: string) =>
    dispatchEvent(Object.assign(new Event('unhandledrejection'), { reason: new TypeError(message) }))
  failed('x is undefined')
  expect(document.querySelector('.toast')).toBeNull()
  failed('Failed to fetch dynamically imported module: http://localhost/assets/entry-form-1a2b.js')
  expect(document.querySelector('.toast')?.textContent).toContain('hãy tải lại trang')
})
