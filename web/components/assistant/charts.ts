// Charts in answers: the figure with its legend and table, and what it shows under the pointer. Named `HoiAIBieuDo`.
import { escapeHtml } from '#utils/html'
import { publish } from '#utils/modules'
import { drawChart } from './chart-drawing'
import { taiAnh } from './chart-image'
import { type ChartData, type ChartKind, readChart, soDu } from './chart-spec'

/** What a figure carries with it: tooltips and picture are made of this alone. */
interface Embedded {
  /**
   * Labels; each `s` below runs parallel to them, so one index finds a label and its values.
   */
  n: string[]
  /** Name, values, colour. */
  d: { t: string; s: (number | null)[]; m: string }[]
  u: string
  l: ChartKind
  td: string
}
/**
 * `dataOf` reverses this, so a key changed here must change there too. Null survives JSON, which
 * keeps gaps apart from zeros.
 */
const embedded = ({ labels, series, unit, kind, title }: ChartData): Embedded => ({
  n: labels,
  d: series.map(({ name, values, colour }) => ({ t: name, s: values, m: colour })),
  u: unit,
  l: kind,
  td: title,
})
/**
 * Gives undefined for a missing or broken attribute: an absent one becomes '', which JSON.parse
 * rejects. The cast checks nothing, but a record without `d` also throws and ends in the catch.
 */
function dataOf(figure: HTMLElement): ChartData | undefined {
  try {
    const { n, d, u, l, td } = JSON.parse(figure.dataset.bd ?? '') as Embedded
    return {
      labels: n,
      series: d.map(({ t, s, m }) => ({ name: t, values: s, colour: m })),
      unit: u,
      kind: l,
      title: td,
    }
  } catch {
    return undefined
  }
}

const swatch = (colour: string) => `<i class="bd-mau" style="background:${colour}"></i>`

/**
 * The same figures as the drawing, for reading. A null leaves its cell empty, while a 0 is
 * printed.
 */
function bang({ labels, series }: ChartData) {
  const heads = series.map(({ name }) => `<th class="k-num">${escapeHtml(name)}</th>`)
  const rows = labels.map((label, j) => {
    const cells = series.map(({ values }) => `<td class="k-num">${values[j] === null ? '' : soDu(values[j]!)}</td>`)
    return `<tr><td>${escapeHtml(label)}</td>${cells.join('')}</tr>`
  })
  return `<details class="bd-bang"><summary>Xem bảng số</summary><div class="k-scroll"><table class="table table-sm"><thead><tr><th></th>${heads.join('')}</tr></thead><tbody>${rows.join('')}</tbody></table></div></details>`
}

/**
 * Numbers the figures across all answers, so that their ids stay distinct on one page.
 */
let drawn = 0

/** Markup of one chart, its texts escaped; in place of one that cannot be drawn, a box that says why. */
function html(spec: unknown): string {
  // Only `readChart` is inside the try, since its messages are worded for people. An error from
  // the drawing goes on to the caller.
  let chart: ChartData
  try {
    chart = readChart(spec)
  } catch (error) {
    return `<div class="bd-loi">Không vẽ được biểu đồ (${escapeHtml((error as Error).message)}).</div>`
  }
  const { series } = chart
  const { width, height, parts } = drawChart(chart, true)
  // An empty unit or title yields '' from `&&`, not false, so the template prints nothing for it.
  const unit = chart.unit && ` · ${escapeHtml(chart.unit)}`
  const title = chart.title && `<figcaption><b>${escapeHtml(chart.title)}</b>${unit}</figcaption>`
  const legend = series.map(({ name, colour }) => `<span>${swatch(colour)}${escapeHtml(name)}</span>`).join('')
  // The JSON is full of quotes and would end the attribute early unless escaped; the browser
  // undoes the escaping before `dataOf` reads it.
  return `<figure class="bd" id="bd${++drawn}" data-bd="${escapeHtml(JSON.stringify(embedded(chart)))}">${title}${
    series.length > 1 ? `<div class="bd-chu">${legend}</div>` : ''
  }<div class="bd-ve"><svg viewBox="0 0 ${width} ${height}" role="img" aria-label="${escapeHtml(chart.title || 'Biểu đồ')}">${parts}</svg><div class="bd-tip" role="status" hidden></div></div><div class="bd-chan">${bang(chart)}<button type="button" class="bd-anh btn btn-sm btn-outline-secondary" title="Tải ảnh PNG / chia sẻ (Zalo…)">⤓ Tải ảnh</button></div></figure>`
}

/** Gives new figures their tooltips and their button; may run again on the same element. */
function gan(root: ParentNode = document) {
  for (const figure of root.querySelectorAll<HTMLElement>('figure.bd:not([data-gan])')) {
    const chart = dataOf(figure)
    // Left unmarked, so a later run tries this figure again. The mark below is what keeps
    // listeners from being added twice.
    if (!chart) continue
    figure.dataset.gan = '1'
    // These rely on the markup that `html` writes: a class renamed there makes the lookups null.
    const [area, svg, tip] = ['.bd-ve', '.bd-ve > svg', '.bd-tip'].map((name) =>
      figure.querySelector<HTMLElement>(name)!,
    )
    const guide = figure.querySelector('.bd-vach')
    const show = (event: PointerEvent) => showTip(chart, event, { area: area!, tip: tip!, guide })
    svg!.addEventListener('pointermove', show)
    // A tap may come without any movement before it, so pressing shows the tooltip too.
    svg!.addEventListener('pointerdown', show)
    svg!.addEventListener('pointerleave', () => {
      tip!.hidden = true
      guide?.setAttribute('visibility', 'hidden')
    })
    const button = figure.querySelector<HTMLButtonElement>('.bd-anh')!
    button.addEventListener('click', async () => {
      const label = button.textContent
      // Blocks a second press while the picture is being made. `taiAnh` returns normally when
      // drawing fails or sharing is cancelled, so the button comes back.
      button.disabled = true
      button.textContent = 'Đang tạo ảnh…'
      await taiAnh(chart)
      button.disabled = false
      button.textContent = label
    })
  }
}

interface Places {
  area: HTMLElement
  tip: HTMLElement
  guide: Element | null
}

function showTip({ labels, series, unit }: ChartData, event: PointerEvent, { area, tip, guide }: Places) {
  // The pointer may be on a child of the sensitive area. Outside any such area the last tooltip
  // stays until the pointer leaves the drawing.
  const hit = (event.target as Element).closest<SVGElement>('.bd-bat')
  if (!hit) return
  const j = Number(hit.dataset.j)
  const lines = series.flatMap(({ name: ten, values, colour }) => {
    // A value missing at this index counts as null, and its series gets no line; a 0 does get one.
    const value = values[j] ?? null
    const name = series.length > 1 ? `${escapeHtml(ten)}: ` : ''
    return value === null
      ? []
      : `<div>${swatch(colour)}${name}<b>${soDu(value)}</b>${unit ? ` ${escapeHtml(unit)}` : ''}</div>`
  })
  tip.innerHTML = `<b>${escapeHtml(labels[j])}</b>${lines.join('')}`
  // Shown before it is measured: a hidden element has no width or height, and the limits below
  // would be wrong.
  tip.hidden = false
  const box = area.getBoundingClientRect()
  // Right of the pointer, but held inside the area. With an area of 400, a tip of 120 and the
  // pointer at 350, 362 is cut to 276. The floor of 4 wins where the tip is wider than the area.
  const x = Math.min(event.clientX - box.left + 12, box.width - tip.offsetWidth - 4)
  tip.style.left = `${Math.max(4, x)}px`
  tip.style.top = `${Math.max(4, event.clientY - box.top - 10 - tip.offsetHeight)}px`
  // The guide moves only where the touched area carries an `x`; otherwise it is left as it was.
  const { x: middle } = hit.dataset
  if (!guide || !middle) return
  guide.setAttribute('x1', middle)
  guide.setAttribute('x2', middle)
  guide.setAttribute('visibility', 'visible')
}

export const HoiAIBieuDo = { html, gan }
publish({ HoiAIBieuDo })
