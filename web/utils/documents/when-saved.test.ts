import { expect, test, vi } from 'vitest'
import { publish } from '#utils/modules'
import { whenSaved } from './when-saved'

test('saved, kept for later, or refused', async () => {
  expect(await whenSaved(Promise.resolve())).toBe(true)
  await expect(whenSaved(Promise.reject(new Error('refused')))).rejects.toThrow('refused')

  const showToast = vi.fn()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  publish({ showToast })
  let refuse: (error: Error) => void
  const write = new Promise((_done, fail) => (refuse = fail))
  expect(await whenSaved(write, 5)).toBe(false)
  refuse!(new Error('refused'))
  await vi.waitFor(() => expect(showToast).toHaveBeenCalledWith(expect.stringContaining('từ chối'), 'error'))
  publish({ showToast: undefined })
})
