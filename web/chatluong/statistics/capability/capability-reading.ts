// The AI reads the figures of the last run and writes what it makes of them.
import { html, nothing } from 'lit-html'
import { unsafeHTML } from 'lit-html/directives/unsafe-html.js'
import { busyButton } from '#components/busy-button'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { forReading } from '#chatluong/statistics/core/capability'
import { renderMarkdown } from '#chatluong/frame/core/markdown'
import { callFunction } from '#utils/server/functions'
import { publish } from '#utils/modules'
import { capabilityValues, capabilityResults, lastRun } from './capability-analysis'

/**
 * With neither text nor problem the answer is still awaited. `of` is the run whose figures were
 * sent, kept to tell whether the reading still fits.
 */
interface Reading {
  text?: string
  problem?: string
  of: typeof lastRun.of
}
/**
 * Undefined while there is nothing to show, which hides the box.
 */
let reading: Reading | undefined

const messages: Record<string, string> = {
  unauthenticated: 'Cần đăng nhập lại',
  'failed-precondition': 'AI chưa được cấu hình. Liên hệ admin.',
}

/**
 * Puts up a waiting reading, draws it, then fills that same object with a text or a problem and
 * draws again. Nothing is sent before a run has results.
 */
async function runCpkAiAnalysis() {
  if (!capabilityResults.length || !lastRun.of) return showToast('Chạy Phân Tích Cpk trước', 'warning')
  // Held apart from `reading`: if another request replaces that one meanwhile, a late answer lands
  // in its own object and cannot overwrite the newer.
  const own: Reading = (reading = { of: lastRun.of })
  redraw()
  const { grade, factory, from, to } = lastRun.of
  const results = forReading(capabilityResults, capabilityValues)
  try {
    const { success, analysis } = await callFunction<{ success?: boolean; analysis?: string }>('analyzeCpkWithGemini', {
      grade,
      factory,
      fromDate: from,
      toDate: to,
      results,
    })
    // Caught just below, so an answer without success is shown like a failed call.
    if (success !== true) throw new Error('Không nhận được kết quả')
    // An empty text still ends the waiting; undefined would leave the box at its sending message.
    own.text = analysis ?? ''
  } catch (error) {
    const { code = '', message } = error as { code?: string; message?: string }
    // 'functions/unauthenticated' is looked up as 'unauthenticated'. A code not listed falls back
    // to the error's message, and an empty message to the general one.
    own.problem = messages[code.replace('functions/', '')] ?? (message || 'Lỗi không xác định')
  }
  redraw()
}

export const readingButton = () =>
  busyButton('🤖 AI phân tích', runCpkAiAnalysis, {
    look: 'btn btn-outline-secondary',
    id: 'btnAiCpk',
    busy: '⏳ Đang phân tích...',
    disabled: !capabilityResults.length,
  })

export function readingBox() {
  // What was said of other figures is gone with them.
  if (reading?.of !== lastRun.of) reading = undefined
  return html`<div class="card mb-2" id="cpkAiAnalysisBox" ?hidden=${!reading}>
    <div class="card-body k-wrap" id="cpkAiAnalysisContent">
      ${
        !reading
          ? nothing
          : reading.problem !== undefined
            ? html`<span class="text-danger">❌ ${reading.problem}</span>`
            : reading.text !== undefined
              ? unsafeHTML(renderMarkdown(reading.text))
              : 'Đang gửi dữ liệu cho chuyên gia AI...'
      }
    </div>
  </div>`
}

publish({ runCpkAiAnalysis, _cpkRenderMarkdown: renderMarkdown })
