import { expect, test, vi } from 'vitest'
import { changed, onChanged } from './news'

declare module './news' {
  interface News {
    tried: string
  }
}

test('news reach every listener at once, also past one that fails', async () => {
  const logged = vi.spyOn(console, 'error').mockReturnValue()
  const heard: string[] = []
  onChanged('tried', () => {
    throw new Error('no')
  })
  onChanged('tried', async () => Promise.reject(new Error('later')))
  const stop = onChanged('tried', (what) => heard.push(what))
  changed('tried', 'one')
  expect(heard).toEqual(['one'])
  stop()
  changed('tried', 'two')
  expect(heard).toEqual(['one'])
  await new Promise((soon) => setTimeout(soon))
  expect(logged).toHaveBeenCalledTimes(4)
})
