import { html, render } from 'lit-html'
import { expect, onTestFinished, test, vi } from 'vitest'
import { narrow } from '#components/page/narrow'

test('on a phone a list goes on behind its first cards, and begins anew with another choice', async () => {
  const phone = vi.spyOn(narrow, 'matches', 'get').mockReturnValue(true)
  onTestFinished(() => phone.mockRestore())
  const anew = './unroll?phone' // how many cards come first is settled when the module is loaded
  const { unroll } = (await import(anew)) as typeof import('./unroll')
  const more = unroll()
  const people = (group: string) => Array.from({ length: 55 }, (_, at) => ({ id: `${group}${at}` }))
  const box = document.createElement('div')
  const draw = (group: string) =>
    render(html`${more(people(group), 0, ({ id }) => html`<article>${id}</article>`, 'người')}`, box)
  const shown = () => box.querySelectorAll('article').length

  draw('a')
  const first = shown()
  document.body.append(box)
  for (let times = 0; times < 3; times++) box.querySelector('button')!.click()
  const all = shown()
  expect(all).toBe(first * 8)
  draw('a')
  expect(shown()).toBe(all)
  draw('b')
  expect(shown()).toBe(first)
})
