// The monthly report of the company's computers as PDF and as a Word document, made on the page from one content.
import type { ChartOptions } from 'chart.js'
import { chartOn, drawChart, loadCharts } from '#components/pictures/chart'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import { ItamAccess, itamGuard } from '#itam/access'
import { CONTENT, layOut, PAGE } from '#itam/core/paper'
import { deptName, page } from '#itam/page'
import { publish } from '#utils/modules'
import { snapshot } from '#utils/papers/pdf'
import { saveFile } from '#utils/papers/save-file'
import { type Content, type Draw, reportContent } from './content'

/**
 * Shared by the box that is photographed for the PDF and by the body of the Word file, so a change
 * here alters both.
 */
const LOOK = "font-family:'Times New Roman',serif;font-size:15px;line-height:1.45;color:#0f172a"
const PALETTE = ['#0f766e', '#2563eb', '#d97706', '#dc2626', '#7c3aed', '#64748b']

/** Covers the page until the caller removes it. */
export function showReportVeil(text: string) {
  const veil = document.createElement('div')
  veil.setAttribute('role', 'status')
  veil.style.cssText =
    'position:fixed;inset:0;z-index:2000;display:grid;place-items:center;background:rgba(0,0,0,.55);color:#fff;font:bold 16px sans-serif'
  const box = document.createElement('div')
  box.style.cssText = 'padding:1rem 1.5rem;border-radius:.5rem;background:#0f766e'
  // Set as text, so that markup in it would be shown and not built.
  box.textContent = text
  veil.append(box)
  document.body.append(veil)
  return veil
}

/** Drawn out of sight: what stands here is as wide as on paper, whatever the screen. */
function holder() {
  // Made once and found again by its id. It is moved far to the left and not hidden with
  // `display:none`, because an element without layout has no size to draw or photograph.
  const found = document.getElementById('_pdfChartHolder')
  if (found) return found
  const made = document.createElement('div')
  made.id = '_pdfChartHolder'
  made.style.cssText = 'position:absolute;left:-10000px;top:0'
  document.body.append(made)
  return made
}

export async function chartImage(
  type: 'doughnut' | 'pie' | 'bar',
  labels: string[],
  values: number[],
  colours = PALETTE,
  width = 520,
  height = 300,
) {
  // The canvas joins the holder before the chart is drawn. Charts are finished before `picture`
  // starts, which replaces whatever the holder contains.
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  holder().append(canvas)
  const bar = type === 'bar'
  // Without `responsive` the chart keeps the given size whatever stands around it, and without
  // animation it is complete when drawn. The ratio of 2 turns 520 × 300 into 1040 × 600 pixels,
  // for sharper print.
  const options = {
    responsive: false,
    animation: false,
    devicePixelRatio: 2,
    plugins: {
      legend: { display: !bar, position: 'bottom', labels: { font: { size: 12 }, boxWidth: 13, padding: 7 } },
    },
    ...(bar && {
      scales: {
        y: { beginAtZero: true, ticks: { precision: 0, font: { size: 12 } } },
        x: { ticks: { font: { size: 11 } } },
      },
    }),
  } as ChartOptions
  // The colours start over when there are more labels than colours: with six, the seventh label
  // gets the first colour again.
  const backgroundColor = labels.map((_, at) => colours[at % colours.length])
  const edge = bar ? { borderWidth: 0 } : { borderColor: '#fff', borderWidth: 2 }
  try {
    await drawChart(canvas, { type, data: { labels, datasets: [{ data: values, backgroundColor, ...edge }] }, options })
    return canvas.toDataURL('image/png', 1)
  } finally {
    // The image is already taken when this runs. It runs after a failed drawing too, when there
    // may be no chart to destroy; the canvas is removed in both cases.
    chartOn(canvas)?.destroy()
    canvas.remove()
  }
}

/**
 * "05/2026" gives "BaoCao_ITAM_Thang_05-2026": a slash cannot stand in a file name.
 */
const fileOf = (month: string) => `BaoCao_ITAM_Thang_${month.replace('/', '-')}`

async function picture(markup: string) {
  const box = document.createElement('div')
  box.style.cssText = `box-sizing:border-box;width:660px;padding:0 6px;background:#fff;${LOOK}`
  box.innerHTML = markup // built by this page, with everything from outside escaped
  // Replaces the block before it, so two calls must not overlap: the second would take the first
  // one's box off the page.
  holder().replaceChildren(box)
  // A chart that is not decoded yet could be missing from the picture. If an image cannot be
  // decoded, this rejects and the report ends with the error.
  await Promise.all([...box.querySelectorAll('img')].map((image) => image.decode()))
  return snapshot(box, 2)
}

async function _exportPdf({ blocks, footer, month }: Content) {
  const { jsPDF } = await import('jspdf')
  const pictures: HTMLCanvasElement[] = []
  // One by one, because all of them share the holder. The footer goes last, and the steps below
  // count on that.
  for (const block of [...blocks, footer]) pictures.push(await picture(block))
  // Each picture is scaled to the width CONTENT, in the PDF's millimetres: one half as high as it
  // is wide gets a height of half of CONTENT.
  const heights = pictures.map(({ width, height }) => (height / width) * CONTENT)
  // Takes the footer's height off the list, so that `layOut` gets the blocks alone. The list is
  // not empty even without blocks, as the footer was added above.
  const last = heights.pop()!
  const { places, footer: foot, pages } = layOut(heights, last)
  const pdf = new jsPDF({ unit: 'mm', format: 'a4', compress: true })
  // A new document already has one page, so for three pages two are added.
  while (pdf.getNumberOfPages() < pages) pdf.addPage()
  // Places and pictures are matched by position: there must be one place for each block, in the
  // same order, and then the footer's.
  for (const [at, place] of [...places, foot].entries()) {
    pdf.setPage(place.page)
    const image = pictures[at]!.toDataURL('image/jpeg', 0.92)
    pdf.addImage(image, 'JPEG', PAGE.margin, place.y, place.width, place.height)
  }
  pdf.setFontSize(8).setTextColor(150, 150, 150)
  // Goes back over the finished pages. On A4, 210 × 297 mm, the text ends 12 mm from the right
  // edge and stands 6 mm above the lower one.
  for (let number = 1; number <= pages; number++) {
    pdf.setPage(number)
    pdf.text(`Trang ${number}/${pages}`, 198, 291, { align: 'right' })
  }
  saveFile(`${fileOf(month)}.pdf`, pdf.output('blob'))
}

/**
 * The file is HTML that Word opens as a document. Blocks and footer go in as markup, so texts
 * inside them have to be escaped before, as `reportContent` does with its table cells.
 */
export function saveWordReport(blocks: readonly string[], footer: string, month: string) {
  const body = blocks.map((block) => `<div style="margin-bottom:12px">${block}</div>`).join('')
  const markup = `<html xmlns:o="urn:schemas-microsoft-com:office:office" xmlns:w="urn:schemas-microsoft-com:office:word" xmlns="http://www.w3.org/TR/REC-html40"><head><meta charset="utf-8"><title>Báo cáo ITAM Tháng ${month}</title><!--[if gte mso 9]><xml><w:WordDocument><w:View>Print</w:View><w:Zoom>100</w:Zoom></w:WordDocument></xml><![endif]--><style>@page{size:21cm 29.7cm;margin:1.4cm}body{font-family:'Times New Roman',serif}table{border-collapse:collapse}img{max-width:100%}</style></head><body><div style="${LOOK}">${body}<div style="margin-top:14px">${footer}</div></div></body></html>`
  saveFile(`${fileOf(month)}.doc`, `\ufeff${markup}`, 'application/msword')
}

type Mode = 'pdf' | 'word'
const names = { pdf: 'PDF', word: 'Word' }
const loaders = { pdf: '📄 Đang tạo báo cáo PDF…', word: '📝 Đang tạo báo cáo Word…' }

export async function makeReport(mode: Mode) {
  const draw: Draw = (type, labels, values) => chartImage(type, labels, values)
  // Ids of departments become names for the heading. For a person without a limit this stays
  // undefined, and the heading names no departments.
  const content = await reportContent(page.devices, page.volume, draw, ItamAccess.allowedDepartments()?.map(deptName))
  if (mode === 'word') saveWordReport(content.blocks, content.footer, content.month)
  else await _exportPdf(content)
}

/**
 * Turns success or failure into true or false, so that the caller can answer with a message of its
 * own; the reason is dropped.
 */
const loads = (work: Promise<unknown>) =>
  work.then(
    () => true,
    () => false,
  )

async function generate(mode: Mode) {
  if (!itamGuard('report:export')) return
  // Libraries are fetched before the veil goes up, so a failure here leaves nothing to clear away.
  // Word needs neither of these two, but both kinds need the charts.
  if (mode === 'pdf' && !(await loads(Promise.all([import('jspdf'), import('html2canvas-pro')]))))
    return showToast('Thư viện PDF đang tải, thử lại sau giây lát.', 'warning')
  if (!(await loads(loadCharts()))) return showToast('Thư viện biểu đồ đang tải, thử lại sau giây lát.', 'warning')
  const veil = showReportVeil(loaders[mode])
  try {
    await makeReport(mode)
  } catch (error) {
    console.error('[ITAM]', error)
    showToast(`Lỗi tạo ${names[mode]}: ${reasonOf(error)}`, 'error')
  } finally {
    // Runs after success and failure alike, otherwise the veil would go on covering the page. The
    // last photographed block still stands in the holder and is cleared too.
    veil.remove()
    holder().replaceChildren()
  }
}

export const generatePdfReport = () => generate('pdf')
export const generateWordReport = () => generate('word')

publish({ generatePdfReport, generateWordReport })
