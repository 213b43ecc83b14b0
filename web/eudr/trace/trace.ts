// The trace: from a code on a label back to the garden. The same module serves the tab of the company's people and the
// public page that buyers and inspectors open; the server decides what each of them may see.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { drawLater } from '#components/tables/behind'
import { failure, redraw, skeleton } from '#components/screens'
import { showToast } from '#components/toast'
import { functionsAddress } from '#utils/server/functions'
import { whileNetworkHolds } from '#utils/network'
import { publish } from '#utils/modules'
import { settings } from '#utils/settings'
import { type Asked, readQuery, traceAddress } from './trace-address'
import type { TraceAnswer } from './core/way-back'
import { organisationName, bilingual, language, setLanguage } from './trace-language'
import { mapPanel } from './trace-map'
import { receptionPanel } from './trace-origin'
import { documentPanel, resultView } from './trace-result'

export { bilingual } from './trace-language'
export const traceLanguage = () => language
/** Has anything been looked for? */
export const hasAsked = () => !!state.asked

interface State {
  asked?: Asked
  answer?: TraceAnswer
  loading: boolean
  problem: boolean
  qr: string
}
const state: State = { loading: false, problem: false, qr: '' }

/** Of the signed-in person; the public page has none. */
let token: (() => Promise<string | undefined>) | undefined
export const traceAs = (ask: typeof token) => void (token = ask)

/** An answer that got lost on the way is asked for once more, ms. */
const RETRY_MS = 2000
async function answerTo(asked: Asked) {
  const headers: Record<string, string> = {}
  const own = await token?.()
  if (own) headers.Authorization = `Bearer ${own}`
  const query = new URLSearchParams(asked as Record<string, string>)
  const response = await fetch(`${functionsAddress()}/truyXuatEudr?${query}`, { headers })
  if (!response.ok) throw new Error(`HTTP ${response.status}`)
  return (await response.json()) as TraceAnswer
}

async function ask(asked: Asked) {
  Object.assign(state, { asked, loading: true, problem: false, answer: undefined })
  redraw()
  try {
    const again = () => new Promise((done) => setTimeout(done, RETRY_MS)).then(() => answerTo(asked))
    const answer = await whileNetworkHolds(answerTo(asked).catch(again))
    if (state.asked !== asked) return // another one has been asked for meanwhile
    if (asked.lot && answer.kind === 'none') showToast(bilingual('Không tìm thấy lô', 'Lot not found'), 'warning')
    state.answer = answer
    await drawCode(answer)
  } catch (error) {
    console.warn('[trace]', (error as Error).message)
    if (state.asked === asked) state.problem = true
  } finally {
    if (state.asked === asked) state.loading = false
    redraw()
  }
}

async function drawCode({ code, kind }: TraceAnswer) {
  state.qr = ''
  if (kind !== 'found' || !code) return
  // As lines: to fill a picture point by point takes a phone a tenth of a second.
  const drawn = import('qrcode').then(({ toString }) => toString(traceAddress(code), { type: 'svg', margin: 1 }))
  state.qr = await drawn.then(
    (lines) => `data:image/svg+xml,${encodeURIComponent(lines)}`,
    () => '', // the answer counts without it, too
  )
}

async function printCode(code: string) {
  const { openPrintSheet } = await import('#components/print/print-sheet')
  const sheet = html`<section class="k-paper text-center p-5">
    <h1 class="h3">EUDR Trace</h1>
    <img src=${state.qr} alt="QR" style="width:240px" />
    <p class="fw-bold" style="font-size:18px">${code}</p>
    <p>${organisationName(settings.brandName)}</p>
  </section>`
  openPrintSheet({ sheets: [sheet], label: bilingual('In QR', 'Print QR'), back: bilingual('Quay lại', 'Back') })
}

const codePanel = ({ code, kind }: TraceAnswer) =>
  kind === 'found' && code
    ? html`<section class="card card-body text-center" id="traceQR">
        ${
          state.qr
            ? html`<img
                class="mx-auto"
                src=${state.qr}
                alt=${bilingual('Mã QR', 'QR code')}
                width="150"
                height="150"
              />`
            : bilingual('Lỗi QR', 'QR error')
        }
        <div class="fw-bold">${code}</div>
        <button type="button" class="btn btn-outline-secondary mx-auto mt-2" @click=${() => printCode(code)}>
          ${bilingual('🖨 In QR', '🖨 Print QR')}
        </button>
      </section>`
    : nothing

/** Result, map, QR code and panels: everything below the search. */
export function traceView() {
  const { answer, loading, problem, asked } = state
  if (loading) return html`<div class="card">${skeleton(bilingual('Đang tải…', 'Loading…'))}</div>`
  if (problem)
    return failure(
      bilingual('Không tải được kết quả.', 'The result could not be loaded.'),
      bilingual('Kiểm tra mạng rồi thử lại.', 'Check the network and try again.'),
      () => void ask(asked!),
      bilingual('Thử lại', 'Try again'),
    )
  if (!answer) return nothing
  return html`<div class="row g-2">
    <div class="col-12 col-lg-7" id="traceResult">${resultView(answer, (lot) => EudrTrace.traceLotId(lot))}</div>
    <div class="col-12 col-lg-5 d-grid gap-2 align-content-start">
      ${drawLater(
        () =>
          html`${mapPanel(answer.plots)} ${codePanel(answer)}
            <div id="traceReception">${receptionPanel(answer.points)}</div>
            <div id="traceDocuments">${documentPanel(answer.documents)}</div>`,
      )}
    </div>
  </div>`
}

export const languageButton = (id: string) =>
  button(language === 'en' ? '🇬🇧 EN' : '🇻🇳 VI', () => setLanguage(language === 'en' ? 'vi' : 'en'), {
    look: 'btn btn-sm btn-outline-secondary bg-body text-body',
    id,
  })

const search = (asked: Asked) => {
  const input = document.getElementById('traceInput') as HTMLInputElement | null
  if (input && asked.code) input.value = asked.code
  return ask(asked)
}

export const EudrTrace = {
  /** Follows the address that a label leads to. */
  async init() {
    const asked = readQuery(new URLSearchParams(location.search))
    if (asked && !state.asked) await search(asked)
  },
  async resolve(code: string) {
    if (code.trim()) await ask({ code: code.trim() })
  },
  /** One lot exactly, by its document id, and one of its packages. */
  traceLotId: (lot: string, pkg = '') => ask({ lot, pkg }),
  /** The camera's part is loaded when somebody scans. */
  startScan: () =>
    import('./trace-scan').then(
      ({ startScan }) => startScan(search),
      () => showToast(bilingual('Chưa tải thư viện quét QR', 'QR scanning library not loaded'), 'error'),
    ),
  stopScan: () => import('./trace-scan').then(({ stopScan }) => stopScan()),
  applyChrome: redraw,
}

publish({ EudrTrace })
