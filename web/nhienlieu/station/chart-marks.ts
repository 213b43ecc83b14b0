// Values written on the station's charts: above bars and points, and on the slices and in the middle of a doughnut.
import type { Chart, Plugin } from 'chart.js'
import { showNumber } from '#utils/numbers'

/** Pixels that a point needs for its value. */
const POINT_PX = 24

function write(chart: Chart, size: number, draw: (pen: CanvasRenderingContext2D) => void) {
  const pen = chart.ctx
  pen.save()
  pen.font = `600 ${size}px system-ui, sans-serif`
  pen.textAlign = 'center'
  pen.fillStyle = '#33413a'
  draw(pen)
  pen.restore()
}

export const nhanSo = (fmt: (value: number) => string = (value) => showNumber(value, 0)): Plugin => ({
  id: 'nhanSo',
  afterDatasetsDraw(chart) {
    write(chart, 12, (pen) => {
      chart.data.datasets.forEach(({ data }, index) => {
        if (!chart.isDatasetVisible(index) || chart.chartArea.width / data.length < POINT_PX) return
        chart.getDatasetMeta(index).data.forEach(({ x, y }, at) => {
          const value = data[at] as number | null
          if (value) pen.fillText(fmt(value), x, y - 6)
        })
      })
    })
  },
})

export const nhanDonut = (unit = 'lít'): Plugin => ({
  id: 'nhanDonut',
  afterDatasetsDraw(chart) {
    const values = (chart.data.datasets[0]?.data ?? []) as number[]
    const total = values.reduce((sum, value) => sum + value, 0)
    if (!total) return
    const { left, right, top, bottom } = chart.chartArea
    write(chart, 13, (pen) => {
      pen.textBaseline = 'middle'
      pen.fillText(unit, (left + right) / 2, (top + bottom) / 2 + 14)
      const colour = pen.fillStyle
      pen.fillStyle = '#fff' // all colours of the house are dark
      chart.getDatasetMeta(0).data.forEach((slice, at) => {
        const share = (values[at]! / total) * 100
        if (!chart.getDataVisibility(at) || share < 5) return
        const { x, y } = slice.tooltipPosition(true)
        pen.fillText(`${showNumber(share, 0)}%`, x!, y!)
      })
      pen.fillStyle = colour
      pen.font = '700 20px system-ui, sans-serif'
      pen.fillText(showNumber(total, 0), (left + right) / 2, (top + bottom) / 2 - 6)
    })
  },
})
