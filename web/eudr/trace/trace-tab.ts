// The trace for the company's people: by any code, by scanning, or by factory, grade and number.
import { html } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { redraw, valueOf } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import type { FinishedLot } from '#records/finished-lots'
import { packageLetter } from '#eudr/lots/core/packages'
import { EudrFactories } from '#eudr/factories'
import { EudrLots } from '#eudr/lots/lots'
import { bookOrder } from '#sanxuat/lots/core/finished-lots'
import { EudrTrace, languageButton, traceAs, traceView } from './trace'
import { chooser } from './trace-result'
import { bilingual, language } from './trace-language'
import { auth } from '#utils/server/backend'

/**
 * Kept at module level so the choices outlast a redraw. An empty pkg means the whole lot.
 */
const form = { factory: EudrFactories.all()[0] ?? '', product: '', number: '', pkg: '' }
/**
 * This and alike decide what view shows below the search, and both take precedence over the trace
 * result. Every new search therefore has to clear them, or the old message would hide the new
 * answer.
 */
let missing = ''
/** Numbers begin again each year: lots of the same name. */
let alike: FinishedLot[] = []

/**
 * The token source must be set before init, because init may start a trace straight from the page
 * address. The token is fetched anew for each request, and without a signed-in user it resolves to
 * undefined, so no Authorization header is sent.
 */
export async function open() {
  traceAs(() => auth.currentUser?.getIdToken() ?? Promise.resolve(undefined))
  // Fills in the first grade only if none is chosen, so coming back to the tab keeps the earlier
  // choice.
  form.product ||= EudrFactories.products(form.factory)[0] ?? ''
  await EudrTrace.init()
}

/** Lot numbers repeat between factories and grades. */
async function traceLot() {
  // Taken before the wait below, so changing a field while the lots load doesn't alter what is
  // being looked for.
  const { factory, product, pkg } = form
  const number = form.number.trim()
  missing = ''
  alike = []
  if (!number) return showToast(bilingual('Nhập số lô', 'Enter a lot number'), 'warning')
  await EudrLots.ensureLoaded()
  // Compared as text: batchNM 12 matches the entry '12' but not '012'.
  const [lot, ...others] = EudrLots.getLots().filter(
    (one) => one.factory === factory && one.product === product && String(one.batchNM) === number,
  )
  // A single match is traced by its document id, which leaves no doubt about the year. EudrTrace
  // then does the redrawing itself.
  if (lot && !others.length) return EudrTrace.traceLotId(lot.id, pkg)
  // The spread makes a new array, so sorting and reversing it leave the loaded lots in their
  // order. Nothing watches these variables, hence the redraw afterwards.
  if (lot) alike = [lot, ...others].sort(bookOrder).reverse()
  else missing = number
  redraw()
}

const select = (label: string, options: unknown, change: (value: string) => void) =>
  filterSelect('', label, options, change)

/**
 * Indexes start at 0 and package numbers at 1, so this holds packageLetter(1) to packageLetter(8).
 */
const letters = Array.from({ length: 8 }, (_none, at) => packageLetter(at + 1))

/**
 * The lower part shows one of three things: the message about a missing lot, the chooser for lots
 * of the same number, or the trace itself. The code field is read from the page by its id, the
 * same one through which EudrTrace writes in a scanned code. A change of factory also resets the
 * grade to the first of that factory, since the old one may not exist there. The lot number stands
 * outside the form, so Enter is handled by its own key listener. Picking a lot empties alike
 * first, which makes room for the result.
 */
export const view = () =>
  html`<section class="card card-body mb-2">
      <div class="d-flex justify-content-between align-items-center mb-2">
        <h2 class="h5 m-0">
          ${language === 'en' ? '🔍 Traceability' : '🔍 Truy Xuất Nguồn Gốc'}
          <small class="text-secondary">${language === 'en' ? '/ Truy xuất nguồn gốc' : '/ Traceability'}</small>
        </h2>
        ${languageButton('traceLangBtn')}
      </div>
      <form
        class="k-bar mb-2"
        @submit=${(event: Event) => {
          event.preventDefault()
          missing = ''
          alike = []
          void EudrTrace.resolve((document.getElementById('traceInput') as HTMLInputElement).value)
        }}
      >
        <input
          class="form-control"
          style="max-width:26rem"
          id="traceInput"
          type="search"
          autocomplete="off"
          aria-label=${bilingual('Mã cần truy xuất', 'Code to trace')}
          placeholder=${bilingual('Mã hợp đồng, container, lô, lô vườn', 'Contract, container, lot or plot code')}
        />
        <button class="btn btn-primary">${bilingual('Truy xuất', 'Trace')}</button>
        ${button(bilingual('📷 Quét QR', '📷 Scan QR'), () => EudrTrace.startScan())}
      </form>
      <div class="k-bar align-items-center">
        <span>${bilingual('Hoặc đúng một lô:', 'Or exactly one lot:')}</span>
        ${select(
          bilingual('Nhà máy', 'Factory'),
          choices(
            EudrFactories.all().map((value) => ({ value, label: `${value} · ${EudrFactories.shortName(value)}` })),
            form.factory,
          ),
          (factory) => {
            form.factory = factory
            form.product = EudrFactories.products(factory)[0] ?? ''
          },
        )}
        ${select(
          bilingual('Cấp hạng', 'Grade'),
          choices(EudrFactories.products(form.factory), form.product),
          (product) => {
            form.product = product
          },
        )}
        <input
          class="form-control"
          style="width:8rem"
          inputmode="numeric"
          autocomplete="off"
          aria-label=${bilingual('Số lô', 'Lot number')}
          placeholder=${bilingual('Số lô', 'Lot number')}
          @input=${(event: Event) => (form.number = valueOf(event))}
          @keydown=${(event: KeyboardEvent) => event.key === 'Enter' && traceLot()}
        />
        ${select(
          bilingual('Kiện', 'Package'),
          choices(
            letters.map((value) => ({ value, label: `${bilingual('Kiện', 'Package')} ${value}` })),
            form.pkg,
            bilingual('Cả lô', 'Whole lot'),
          ),
          (pkg) => (form.pkg = pkg),
        )}
        ${button(bilingual('Tìm lô', 'Find lot'), traceLot)}
      </div>
    </section>
    ${
      missing
        ? html`<p class="text-danger">
            Không tìm thấy lô: NM <b>${form.factory}</b> · <b>${form.product}</b> · số <b>${missing}</b>
          </p>`
        : alike.length
          ? chooser(form.number.trim(), alike, (id) => {
              alike = []
              void EudrTrace.traceLotId(id, form.pkg)
            })
          : traceView()
    }`
