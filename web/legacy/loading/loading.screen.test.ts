/*
 * Checks `LazyLoad` and `Skeleton` in a page where nothing is fetched: elements meant for the head
 * are caught in a list, and each test fires their load or error event itself. Scripts and modules
 * are remembered by `LazyLoad` from one test to the next, so addresses and names used in one test
 * are not fresh in a later one. The last test moves the timers by hand to look inside a
 * transition.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { LazyLoad } from './lazy-load'
import { Skeleton } from './skeleton'

afterEach(() => void vi.useRealTimers())

let added: HTMLElement[] = []
beforeEach(() => {
  added = []
  // Nothing is fetched: each test says what became of an element.
  vi.spyOn(document.head, 'append').mockImplementation((...nodes) => void added.push(...(nodes as HTMLElement[])))
})
/**
 * Scripts carry `src`, links carry `href`; the attribute gives the address as written.
 */
const addresses = () => added.map((one) => one.getAttribute('src') ?? one.getAttribute('href'))
/**
 * Acts on the element added last, so a test has to wait until the one it means has been added.
 */
const end = (kind: 'load' | 'error') => added.at(-1)!.dispatchEvent(new Event(kind))

test('a script is loaded once, and tried again after a failure; a sequence stops there', async () => {
  const first = LazyLoad.loadScript('/a.js')
  // The very same promise, not just an equal outcome.
  expect(LazyLoad.loadScript('/a.js')).toBe(first)
  end('error')
  await expect(first).rejects.toThrow('Failed to load script: /a.js')
  const second = LazyLoad.loadScript('/a.js')
  end('load')
  await second
  // '/a.js' is already loaded and adds no element, so '/b.js' is the third in the list.
  const sequence = LazyLoad.loadScriptsSequence(['/a.js', '/b.js', '/c.js'])
  await vi.waitFor(() => expect(addresses()).toEqual(['/a.js', '/a.js', '/b.js']))
  end('error')
  await expect(sequence).rejects.toThrow('/b.js')
  // Still three: '/c.js' was not asked for after '/b.js' failed. The list of loaded scripts is
  // exact only because no earlier test loads one.
  expect([addresses().length, LazyLoad.loadedScripts]).toEqual([3, ['/a.js']])
})

test('a named module is built once, also for two who ask at the same time', async () => {
  const build = vi.fn(() => ({ n: 1 }))
  LazyLoad.defineModule('chart', ['/chart.js'], build)
  const both = [LazyLoad.requireModule('chart'), LazyLoad.requireModule('chart')]
  // Two callers, but one script element, since the second joins the load under way.
  await vi.waitFor(() => expect(added).toHaveLength(1))
  end('load')
  const [one, other] = await Promise.all(both)
  // The third call comes after the build and gets the kept instance, so the factory has still run
  // once.
  expect([one === other, await LazyLoad.requireModule('chart'), build.mock.calls.length]).toEqual([true, { n: 1 }, 1])
  await expect(LazyLoad.requireModule('map')).rejects.toThrow('Module not found: map')
})

test('pictures near the view are loaded; one that fails says so and may be tried again', () => {
  const loaders: HTMLImageElement[] = []
  const make = document.createElement.bind(document)
  // A function called with `new` that returns an object hands out that object. The plain div takes
  // events like a picture but fetches nothing when `src` is set.
  vi.stubGlobal('Image', function () {
    loaders.push(make('div') as HTMLElement as HTMLImageElement)
    return loaders.at(-1)
  })
  document.body.innerHTML = '<img><img data-lazy-src="/p.png"><img data-src="/q.png">'
  const images = [...document.querySelectorAll('img')]
  const [none, good, bad] = images as [HTMLImageElement, HTMLImageElement, HTMLImageElement]
  for (const image of images) LazyLoad.loadImage(image)
  // The picture without an address is left untouched and makes no loader.
  expect([none.className, loaders.length, good.className]).toEqual(['', 2, 'lazy-loading'])
  loaders[0]!.dispatchEvent(new Event('load'))
  loaders[1]!.dispatchEvent(new Event('error'))
  expect([good.className, good.getAttribute('src'), good.dataset.lazySrc]).toEqual(['lazy-loaded', '/p.png', undefined])
  // The address is still there after the error, which is what makes another try possible.
  expect([bad.className, bad.dataset.src, bad.src.slice(0, 18)]).toEqual(['lazy-error', '/q.png', 'data:image/svg+xml'])
})

test('endless lists: one load at a time, until there is no more', async () => {
  // One outcome per load: a failure, an ordinary answer, then false for the end. Once the list is
  // empty, the answer is undefined, which does not end it.
  const results: (() => unknown)[] = [() => Promise.reject(new Error('x')), () => undefined, () => false]
  const load = vi.fn(async () => results.shift()?.())
  const list = LazyLoad.infiniteScroll({ onLoadMore: load })
  await Promise.all([list.check(), list.check()])
  expect(load).toHaveBeenCalledTimes(1)
  // The failure has used the first outcome. These three checks take undefined, then false, and the
  // last no longer loads, so the count is 3 and not 4.
  for (let n = 0; n < 3; n++) await list.check()
  expect(load).toHaveBeenCalledTimes(3)
  list.setHasMore(true)
  await list.check()
  expect(load).toHaveBeenCalledTimes(4)
  list.destroy()
})

test('placeholders by template', () => {
  const count = (element: Element, selector: string) => element.querySelectorAll(selector).length
  const table = Skeleton.create('table', { variant: 'pulse' })
  // Five columns by five rows give the 25 cells; below, 10 lines by 2 widths give 20.
  expect([count(table, 'th'), count(table, 'tbody tr'), count(table, 'td')]).toEqual([5, 5, 25])
  // Equal counts mean that no placeholder element lacks the chosen variant.
  expect(count(table, '.skeleton')).toBe(count(table, '.skeleton-pulse'))
  expect(table.querySelector('table')!.className).toBe('skeleton-table')
  expect(count(Skeleton.create('table', { lines: 10, widths: 2 }), 'td')).toBe(20)
  expect(count(Skeleton.create('calendar'), '.skeleton-calendar-day .skeleton')).toBe(35)
  expect(Skeleton.create('<b>x</b>', { count: 3, wrapper: 'p', wrapperClass: 'w' }).outerHTML).toBe(
    '<p class="w"><b>x</b><b>x</b><b>x</b></p>',
  )
})

test('a placeholder gives back what stood there, or hands over to what was loaded', async () => {
  document.body.innerHTML = '<div id="t"><i>cũ</i></div>'
  const target = document.getElementById('t')!
  expect(Skeleton.show('#none')).toBe(null)
  // Hiding where nothing is shown must change nothing, not even put in the given content.
  Skeleton.hide('#t', 'x')
  Skeleton.show('#t')
  // A second `show` over the first must not take the placeholder for the original content; `hide`
  // still brings back what stood there first.
  Skeleton.show('#t', 'form')
  Skeleton.hide('#t')
  expect(target.outerHTML).toBe('<div id="t"><i>cũ</i></div>')

  const failed = Skeleton.wrap('#t', () => Promise.reject(new Error('hỏng')))
  expect(target.querySelector('.skeleton')).toBeTruthy()
  await expect(failed).rejects.toThrow('hỏng')
  // After a failure the old content is back, and the error still reaches the caller.
  expect(target.innerHTML).toBe('<i>cũ</i>')
  await Skeleton.wrap('#t', async () => 7, 'table', { renderResult: (n) => `${n} dòng`, animation: 'none' })
  expect([target.innerHTML, target.dataset.skeletonActive]).toEqual(['7 dòng', undefined])

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  Skeleton.replace(target, 'mới', { animation: 'slide' })
  // The change has two halves of 150 ms: at 149 the old text is there but faded out, at 150 the
  // new one is in and visible, and after another 150 the transition style is gone.
  vi.advanceTimersByTime(149)
  expect([target.textContent, target.style.opacity]).toEqual(['7 dòng', '0'])
  vi.advanceTimersByTime(1)
  expect([target.textContent, target.style.opacity]).toEqual(['mới', '1'])
  vi.advanceTimersByTime(150)
  expect(target.style.transition).toBe('')

  Skeleton.replace(target, 'chậm')
  // Overtakes a change that is still waiting for its timer; 300 ms later the earlier text must not
  // have replaced the newer one.
  Skeleton.replace(target, 'sau cùng', { animation: 'none' })
  vi.advanceTimersByTime(300)
  expect(target.textContent).toBe('sau cùng')
})
