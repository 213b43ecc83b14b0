/*
 * Checks how many cards of a long list a phone shows after presses, a redraw and another choice.
 */
import { html, render } from 'lit-html'
import { afterEach, expect, test, vi } from 'vitest'

// Phones are known by their width when the modules are loaded.
afterEach(() => void vi.resetModules())

test('on a phone a list goes on behind its first cards, and begins anew with another choice', async () => {
  vi.resetModules()
  vi.stubGlobal('matchMedia', () => ({ matches: true, addEventListener() {} }))
  const { unroll } = await import('./unroll')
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
  // Three presses make it eightfold, as doubling does: 1, 2, 4, 8. This can hold only while eight
  // times the first count is no more than 55.
  expect(all).toBe(first * 8)
  // New array, new objects, same ids: what was unrolled stays.
  draw('a')
  expect(shown()).toBe(all)
  draw('b')
  expect(shown()).toBe(first)
})
