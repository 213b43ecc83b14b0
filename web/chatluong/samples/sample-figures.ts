// The figure cards above the books: first as the server has kept them, then exact, from what the page has loaded.
import { html } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { reasonOf } from '#utils/reason'
import { narrow } from '#components/page/narrow'
import { redraw } from '#components/screens'
import { hasBeenRead } from '#components/tables/server-list'
import { tiles } from '#components/tables/tiles'
import { showToast } from '#components/toast'
import { LAB_STATS } from '#records/laboratory-plan'
import { type BookFigures, countBooks, isCounted, sampleStatus } from '#chatluong/samples/core/sample-book'
import { latexReceiptList, latexReceiveLog, latexSampleList, latexSamples, sampleList, samples } from './samples'
import { callFunction } from '#utils/server/functions'
import { whenIdle } from '#utils/page/idle'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { showNumber } from '#utils/numbers'
import { breathe, mapInSlices } from '#utils/page/slices'
import { readTogether } from '#chatluong/frame/setting'
import { receivedLots } from './sample-receive'
import { lotVerdicts } from '#chatluong/verdicts/verdict-year'

/**
 * Empty until the stored summary or the first count fills it, and a key that is still missing
 * leaves its card without a total.
 */
let figures: Partial<BookFigures> = {}
/** Nothing older comes over exact figures. */
let exact = false
/** They are counted once they are drawn, a frame behind the list: one save changes several records. */
let stale = false
/**
 * Keeps a single count waiting, however often the cards are drawn meanwhile.
 */
let isPlanned = false

/**
 * Fills the cards until the page can count for itself. A failed read is swallowed, because the
 * cards work without it.
 */
export async function paintKpiFromPrecompute() {
  if (exact) return
  try {
    const stored = (await readTogether(`${LAB_STATS}/summary`)) as BookFigures | undefined
    // Looked at again after the wait: the sample list may have arrived while the summary was being
    // read, and the older summary must not replace it.
    if (!stored || exact) return
    figures = stored
    redraw()
  } catch {
    // The exact figures follow.
  }
}

/**
 * Counts nothing itself. It marks the figures as stale and redraws, and the drawing of the cards
 * then plans the count. Before the sample list has been read it does nothing, so the stored
 * summary stays.
 */
export function updateSampleStats() {
  if (!hasBeenRead(sampleList)) return
  exact = true
  stale = true
  publish({ __kpiExactPainted: true })
  redraw()
}
// Verdicts matter as well, since the status of a sample is worked out from them.
onChanged('samples', updateSampleStats)
onChanged('verdicts', updateSampleStats)

/**
 * Called from the drawing, so a page without the cards spends no time on counting. The redraw
 * after a count comes through here again and stops at once, because the count has cleared the
 * mark.
 */
function countBehind() {
  if (!stale || isPlanned) return
  isPlanned = true
  void whenIdle(150).then(async () => {
    // Released before the count starts, so that a change during the count can plan the next one.
    isPlanned = false
    await count()
    redraw()
  })
}

async function count() {
  // Cleared before the first pause. A record that changes while the slices run sets it again, and
  // another count follows; cleared at the end, that change would be lost.
  stale = false
  const svrReceived = receivedLots()
  await breathe() // there are samples of ten years
  const results = lotVerdicts()
  const states = await mapInSlices(samples.filter(isCounted), (sample) => sampleStatus(sample, results))
  const { totalLatexLots, latexPending, latexTesting, latexCompleted, ...svr } = countBooks({
    samples,
    latexSamples,
    received: { svr: svrReceived, latex: latexReceiveLog.length },
    states,
  })
  // Its books come later, or not at all: until then as the server has kept them.
  figures = {
    ...figures,
    ...svr,
    ...(hasBeenRead(latexReceiptList) && { totalLatexLots }),
    ...(hasBeenRead(latexSampleList) && { latexPending, latexTesting, latexCompleted }),
  }
}

/**
 * The server does this work and the cards on the page keep their figures. A failure ends in the
 * toast, so the button's work finishes either way.
 */
async function refreshQualityStatsNow() {
  try {
    await callFunction('refreshQualityStats', {})
    showToast('✅ Đã làm mới thống kê (thẻ KPI sẽ hiện nhanh ở lần mở sau)', 'success')
  } catch (error) {
    showToast(`Lỗi làm mới: ${reasonOf(error)}`, 'error')
  }
}

const cards = [
  ['totalSamples', '📦 Tổng số lô', 'totalSVRLots', 'totalLatexLots'],
  ['pendingSamples', '⏳ Chờ kiểm nghiệm', 'svrPending', 'latexPending'],
  ['testingSamples', '🧪 Đang kiểm nghiệm', 'svrTesting', 'latexTesting'],
  ['completedSamples', '✅ Hoàn thành', 'svrCompleted', 'latexCompleted'],
] as const

/**
 * Half a sum would pass for the total, so one missing side leaves it open: 12 and 0 give 12, but
 * 12 and undefined give undefined.
 */
const sumOf = (svr?: number, latex?: number) => (svr === undefined || latex === undefined ? undefined : svr + latex)

export const figuresView = () => {
  countBehind()
  return tiles(
    cards.map(([id, label, svr, latex]) => ({
      id,
      label,
      value: sumOf(figures[svr], figures[latex]),
      note: html`SVR <span id="${id}SVR">${showNumber(figures[svr]) || '–'}</span> · Latex
        <span id="${id}Latex">${showNumber(figures[latex]) || '–'}</span>`,
    })),
    'Số lô theo trạng thái',
    { line: true },
  )
}

export const refreshButton = () =>
  busyButton(
    narrow.matches ? html`<span aria-label="Làm mới thống kê">🔄</span>` : '🔄 Làm mới thống kê',
    refreshQualityStatsNow,
    {
      look: 'btn btn-outline-secondary',
      busy: '⏳ Đang tính…',
    },
  )

publish({ paintKpiFromPrecompute, updateSampleStats, refreshQualityStatsNow })
