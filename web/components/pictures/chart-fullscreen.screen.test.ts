import { afterEach, expect, test, vi } from 'vitest'
import * as charts from './chart'
import * as zoom from './chart-zoom'
import './chart-fullscreen'

afterEach(() => document.body.replaceChildren())

test('on phones a chart opens by a tap, under its own title or the nearest heading', () => {
  const titles: string[] = []
  vi.spyOn(zoom, 'openChartZoom').mockImplementation(({ title }) => {
    titles.push(title)
    return () => {}
  })
  const title = { display: true, text: ['Mủ quy khô', '(kg/ha)'] }
  vi.spyOn(charts, 'chartOn').mockImplementation(
    ({ id }) => ({ config: {}, options: { plugins: { title: id === 'own' ? title : undefined } } }) as never,
  )
  document.body.innerHTML = `
    <section><h3> Theo  đội </h3><div><div><canvas id="near"></canvas></div></div></section>
    <div><div class="dd-chart-t">Đất đai</div><canvas id="own"></canvas></div>
    <div><div><div><div><div><canvas id="far"></canvas></div></div></div></div></div>
    <div><canvas id="closed" data-nofull></canvas></div>`
  const canvases = [...document.querySelectorAll('canvas')]
  const tap = () => {
    for (const canvas of canvases) {
      canvas.dispatchEvent(new Event(charts.CHART_DRAWN, { bubbles: true }))
      canvas.click()
    }
  }
  let phone = false
  vi.stubGlobal('matchMedia', () => ({ matches: phone }))
  vi.stubGlobal('innerWidth', 360)
  tap()
  expect([titles, document.querySelectorAll('.k-full').length]).toEqual([[], 0])
  phone = true
  tap()
  tap()
  expect(titles.slice(0, 3)).toEqual(['Theo đội', 'Mủ quy khô (kg/ha)', 'Biểu đồ'])
  expect(canvases.map(({ parentElement }) => parentElement!.querySelectorAll('.k-full').length)).toEqual([1, 1, 1, 0])
})
