// A chart as a picture that stands alone: to be kept, or sent on from a phone.
import { timeNow, today, showDay, thisMoment } from '#utils/dates'
import { escapeHtml } from '#utils/html'
import { saveFile } from '#utils/papers/save-file'
import { settings } from '#utils/settings'
import { unaccentedWords } from '#utils/text'
import { drawChart } from './chart-drawing'
import type { ChartData } from './chart-spec'

/**
 * Kept free on the left, right and top, so a drawing 400 wide gives a sheet of 432. The foot has
 * its own allowance.
 */
const MARGIN = 16
const PIXEL_RATIO = 3 // pixels for each of the drawing's

interface Sheet {
  width: number
  height: number
  svg: string
}

/** With title, unit, legend and the moment in which it was made. */
export function svgXuat(chart: ChartData, now = thisMoment()): Sheet {
  const drawing = drawChart(chart)
  const width = drawing.width + 2 * MARGIN
  const parts: string[] = []
  // `y` is the baseline of the text, so callers add roughly the letter height to the top of their
  // row. `content` is escaped here, but `more` goes in as it is and must be ready-made attributes.
  const write = (x: number, y: number, size: number, content: string, more = '') =>
    parts.push(`<text x="${x}" y="${y}" font-size="${size}" fill="#1d2a23"${more}>${escapeHtml(content)}</text>`)
  // Top of the next free row. Each block that is present moves it down, so a missing one leaves no
  // gap: title and unit put it at 16 + 20 + 18 = 54.
  let y = MARGIN
  if (chart.title) {
    write(MARGIN, y + 13, 14, chart.title, ' font-weight="700"')
    y += 20
  }
  if (chart.unit) {
    write(MARGIN, y + 11, 11.5, `Đơn vị: ${chart.unit}`)
    y += 18
  }
  if (chart.series.length > 1) {
    y += 4
    let x = MARGIN
    for (const { name, colour } of chart.series) {
      // Text cannot be measured in a string of markup, so the width is estimated: a name of 10
      // letters takes 18 + 66 = 84.
      const wide = 18 + 6.6 * name.length
      // The first entry of a row never wraps, or a name wider than the sheet would leave an empty
      // row above it.
      if (x > MARGIN && x + wide > width - MARGIN) {
        x = MARGIN
        y += 18
      }
      parts.push(`<rect x="${x}" y="${y}" width="10" height="10" rx="3" fill="${colour}"/>`)
      write(x + 15, y + 9, 12, name)
      x += wide + 10
    }
    y += 20
  }
  parts.push(`<g transform="translate(${MARGIN} ${y})">${drawing.parts}</g>`)
  const height = y + drawing.height + 30
  write(
    MARGIN,
    height - 10,
    10.5,
    `Trợ lý AI · ${settings.shortName ? `Cao su ${settings.shortName}` : settings.companyName} · ${showDay(today(now))} ${timeNow(now)}`,
  )
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}"><style>text{font-family:system-ui,-apple-system,"Segoe UI",Roboto,sans-serif}</style><rect width="100%" height="100%" fill="#fff"/>${parts.join('')}</svg>`
  return { width, height, svg }
}

export const pictureName = (title: string) =>
  `bieu-do-${(unaccentedWords(title).replaceAll(' ', '-') || 'tro-ly-ai').slice(0, 60)}.png`

async function toPicture({ width, height, svg }: Sheet): Promise<Blob | null> {
  const image = new Image()
  // Encoding is needed because the `#` of a colour would otherwise start the URL's fragment and
  // cut the drawing off.
  image.src = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(svg)}`
  await image.decode()
  const canvas = document.createElement('canvas')
  // Setting the size clears a canvas and resets its state, so it comes before the fill colour.
  Object.assign(canvas, { width: width * PIXEL_RATIO, height: height * PIXEL_RATIO })
  const paper = canvas.getContext('2d')!
  paper.fillStyle = '#fff'
  paper.fillRect(0, 0, canvas.width, canvas.height)
  paper.drawImage(image, 0, 0, canvas.width, canvas.height)
  return new Promise((done) => canvas.toBlob(done, 'image/png'))
}

/** Phones open their share sheet, all others download the picture. */
export async function taiAnh(chart: ChartData) {
  // A drawing that fails to decode rejects and a failed encoding gives null; both end quietly
  // here.
  const picture = await toPicture(svgXuat(chart)).catch(() => null)
  if (!picture) return
  const name = pictureName(chart.title)
  const files = [new File([picture], name, { type: 'image/png' })]
  // Both conditions count: a desktop that could share still downloads, and a phone that cannot
  // share files does too.
  if (!/android|iphone|ipad/i.test(navigator.userAgent) || !navigator.canShare?.({ files }))
    return saveFile(name, picture)
  await navigator.share({ files, title: chart.title || 'Biểu đồ' }).catch(() => {}) // closed without sending
}
