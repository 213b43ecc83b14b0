// How the way back from a product to the garden is shown: card by card, from the buyer to the plots.
import { html, nothing } from 'lit-html'
import { countryInEnglish } from '#eudr/dds/core/statement'
import type { TraceAnswer, TracedContainer, TracedLot, TracedStatement } from '#eudr/trace/core/way-back'
import { EudrFactories } from '#eudr/factories'
import { safeUrl } from '#utils/html'
import { compareText } from '#utils/text'
import { localDay, organisationName, localFigure, bilingual, trolleyName } from './trace-language'
import { arrow, balesWord, panel, factsPanel, kgText } from './trace-cards'
import { plotsCard, tankCard, tripsCard } from './trace-origin'
import { qualityPanel } from './trace-quality'

/**
 * Pairs of Vietnamese and English, spread into bilingual by statementCard. The lookup uses 'draft'
 * when the status is missing or empty, and a status that has no entry here is printed as its raw
 * text.
 */
const statements: Record<string, [string, string]> = {
  draft: ['Nháp', 'Draft'],
  submitted: ['Đã nộp', 'Submitted'],
  approved: ['Đã duyệt', 'Approved'],
  rejected: ['Từ chối', 'Rejected'],
}
/**
 * The third element is the text class of the level. A level that isn't listed still gets a row, in
 * the neutral text-secondary.
 */
const risks: Record<string, [string, string, string]> = {
  low: ['Thấp', 'Low', 'text-success'],
  medium: ['Trung bình', 'Medium', 'text-warning-emphasis'],
  high: ['Cao', 'High', 'text-danger'],
}

/** Between its submission and the entry of its number a statement has none here. */
const withoutNumber = ({ status }: TracedStatement) =>
  status === 'submitted' || status === 'approved'
    ? bilingual('chưa ghi số', 'not yet entered')
    : bilingual('chưa nộp TRACES', 'not submitted')

/**
 * Brings its own arrow at the end, so resultView can map over several statements without placing
 * arrows between them.
 */
function statementCard(one: TracedStatement) {
  // 'high' gives Cao / High in red. An unlisted level is shown as it stands in both languages, and
  // an empty one becomes a dash.
  const [vi, en, look] = risks[one.riskLevel] ?? [one.riskLevel || '—', one.riskLevel || '—', 'text-secondary']
  // The lookup can yield undefined for an unlisted status, which the row below tests before it
  // spreads the pair into bilingual.
  const status = statements[one.status || 'draft']
  // The rows are pairs of label and value. A reference number that is absent is replaced by the
  // wording of withoutNumber, so the reader learns whether the statement still waits for
  // submission or only for its number. A net mass that is missing or zero is handed on
  // unformatted, so kgText only gets a real figure.
  return html`${factsPanel(`📋 DDS: ${one.code}`, [
    [bilingual('Trạng thái', 'Status'), status ? bilingual(...status) : one.status],
    [
      'EU Reference No',
      one.euReferenceNumber || html`<span class="text-warning-emphasis">${withoutNumber(one)}</span>`,
    ],
    ['EU Verification No', one.euVerificationNumber],
    [bilingual('Mức rủi ro', 'Risk level'), html`<span class=${look}>${bilingual(vi, en)}</span>`],
    [
      bilingual('Nhà điều hành', 'Operator'),
      `${organisationName(one.operatorName)}${one.eori ? ` · EORI ${one.eori}` : ''}`,
    ],
    [bilingual('Nước sản xuất', 'Country of production'), bilingual(one.country, countryInEnglish(one.country))],
    [bilingual('Hàng hóa', 'Commodity'), one.commodity || 'Natural Rubber'],
    ['HS', one.hsCode],
    [bilingual('Khối lượng tịnh', 'Net mass'), one.netMassKg && kgText(one.netMassKg)],
  ])}
  ${arrow}`
}

/**
 * Used both by the container block and by the contract card that stands in while nothing is
 * packed, so the buyer reads the same in both places.
 */
const buyerOf = ({ buyerName, buyerCountry }: NonNullable<TraceAnswer['order']>) => {
  // Worked out before the name is looked at, because both outcomes below need it.
  const country = bilingual(buyerCountry, countryInEnglish(buyerCountry))
  // A name with a country gives "name (country)". The brackets are left out when the country text
  // is empty, and without a name the country stands alone.
  return buyerName ? `${buyerName}${country ? ` (${country})` : ''}` : country
}

/**
 * The order belongs to the whole answer, not to one container, so with several containers the
 * contract and buyer rows are repeated in each block. For the same reason resultView leaves out
 * its separate contract card as soon as there is a container.
 */
function containerBlock(one: TracedContainer, order: TraceAnswer['order']) {
  // A condition that fails puts a falsy entry in the list where a pair would stand. The DDS row
  // tells two cases apart: an undefined statement leaves the row out, while an empty one shows
  // "none yet". Latex has no bale figures, neither in these facts nor in the lot lines below. The
  // lot list adds a second arrow after itself, so a container without lots ends with just one.
  return html`${factsPanel(`📦 Container: ${one.containerCode}`, [
    [bilingual('Công ty', 'Company'), organisationName(one.company)],
    one.partner && [bilingual('Gia công cho', 'Toll for'), organisationName(one.partner)],
    [bilingual('Số lô', 'Lots'), one.count],
    !one.latex && one.totalBales && [bilingual('Số bành', 'Bales'), localFigure(one.totalBales)],
    [bilingual('Khối lượng', 'Weight'), `${localFigure(one.totalWeight)} kg`],
    one.billNo && [bilingual('Số bill (B/L)', 'Bill of Lading'), one.billNo],
    one.containerNo && [bilingual('Số cont', 'Container No.'), one.containerNo],
    ['Seal', one.sealCode],
    [bilingual('Đích đến', 'Destination'), one.destination],
    order && [bilingual('Hợp đồng', 'Contract'), order.orderCode],
    order && [bilingual('Khách hàng', 'Buyer'), buyerOf(order)],
    one.statement !== undefined && ['DDS', one.statement || bilingual('chưa lập', 'none yet')],
  ])}
  ${arrow}
  ${
    one.lots.length
      ? html`${panel(
          `${bilingual('Lô trong container', 'Lots in container')} (${one.count})`,
          one.lots.map(
            (lot) =>
              html`<div class="d-flex justify-content-between gap-2 border-bottom py-1">
                <span
                  ><b>${lot.code}</b> ${lot.product}
                  ${lot.partial ? html`<span class="badge text-bg-secondary">${bilingual('lẻ', 'partial')}</span>` : nothing}
                  ${
                    lot.productionDate
                      ? html`<small class="text-secondary text-nowrap"
                          >${bilingual('SX', 'Prod.')} ${localDay(lot.productionDate)}</small
                        >`
                      : nothing
                  }</span
                >
                <span class="text-nowrap"
                  >${!one.latex && lot.bales ? `${localFigure(lot.bales)} ${balesWord()} · ` : ''}${kgText(lot.weight)}</span
                >
              </div>`,
          ),
        )}
        ${arrow}`
      : nothing
  }`
}

/**
 * The quality argument is content that resultView has already rendered with qualityPanel. It is
 * only placed here, after the packages and trolleys and before the closing arrow.
 */
function lotCard(lot: NonNullable<TraceAnswer['lot']>, quality: unknown) {
  // The reception date is text that may hold a range: '2026-07-18 → 2026-07-19' is split at the
  // arrow, each day goes through localDay, and the parts are joined again. A single day passes
  // through as a list of one. The separator must match exactly, spaces included. For latex both
  // the bale row and the package panel are left out. The package whose letter equals lot.package
  // is highlighted, so someone who asked for one package finds it among its neighbours.
  return html`${factsPanel(`🏷️ ${bilingual('Lô', 'Lot')}: ${lot.code}`, [
    [bilingual('Nhà máy', 'Factory'), lot.factory && organisationName(EudrFactories.shortName(lot.factory))],
    [bilingual('Cấp hạng', 'Grade'), lot.product],
    [bilingual('Ngày sản xuất', 'Production date'), localDay(lot.productionDate)],
    [bilingual('Ngày tiếp nhận', 'Reception date'), lot.receptionDate.split(' → ').map(localDay).join(' → ')],
    !lot.latex && [bilingual('Số bành', 'Bales'), localFigure(lot.totalBales)],
    [bilingual('Khối lượng', 'Weight'), `${localFigure(lot.totalWeight)} kg`],
  ])}
  ${
    lot.packages.length && !lot.latex
      ? panel(
          `📦 ${bilingual('Kiện', 'Packages')} (${lot.packages.length})`,
          html`<div class="d-flex flex-wrap gap-2">
            ${lot.packages.map(
              ({ letter, bales: count, weight }) =>
                html`<span
                  class="border rounded px-2 py-1 ${letter === lot.package ? 'border-success bg-success-subtle fw-bold' : ''}"
                  >${letter} · ${count} ${balesWord()} · ${localFigure(weight)} kg</span
                >`,
            )}
          </div>`,
        )
      : nothing
  }
  ${lot.trolleys?.length ? trolleyCard(lot.trolleys) : nothing} ${quality} ${arrow}`
}

/**
 * lotCard calls this only for a list with entries, so no empty case is handled here. A trolley
 * without channels shows just its name and its bales.
 */
const trolleyCard = (trolleys: NonNullable<NonNullable<TraceAnswer['lot']>['trolleys']>) =>
  panel(
    `🔥 ${bilingual('Thùng sấy đóng vào kiện này', 'Drying trolleys in this package')} (${trolleys.length})`,
    trolleys.map(
      ({ trolleyNo, muongNos, soBanh }) =>
        html`<div class="d-flex justify-content-between border-bottom py-1">
          <span
            >${bilingual('Thùng sấy', 'Drying trolley')} ${trolleyName(trolleyNo)}
            ${
              muongNos.length
                ? html`<small class="text-secondary">${bilingual('mương', 'channels')} ${muongNos.join(', ')}</small>`
                : nothing
            }</span
          ><span>${soBanh} ${balesWord()}</span>
        </div>`,
    ),
  )

/**
 * Exported for traceView, which puts it in the side column instead of the chain of cards. An empty
 * list draws no panel.
 */
export const documentPanel = (documents: TraceAnswer['documents']) =>
  documents.length
    ? panel(
        `📎 ${bilingual('Chứng từ kèm theo', 'Attached documents')} (${documents.length})`,
        documents.map(({ name, url }) => {
          // The link uses what safeUrl returns and not the raw url from the answer. A falsy result
          // drops the line of that document.
          const address = safeUrl(url)
          // The document opens in a new tab that gets neither a handle on this page nor its
          // address as referrer.
          return address
            ? html`<div><a href=${address} target="_blank" rel="noopener noreferrer">${name}</a></div>`
            : nothing
        }),
      )
    : nothing

/**
 * Only the id is required, since it is what a click hands back. The rest is optional so that both
 * the choices in a server answer and the finished lots held by the tab fit the same chooser.
 */
type Choice = Pick<TracedLot, 'id'> &
  Partial<Pick<TracedLot, 'code' | 'factory' | 'product' | 'productionDate' | 'totalBales'>> & {
    /**
     * Declared apart from the picked fields so that null is accepted. The button tests it for
     * truth, so null, undefined and zero all leave the weight out.
     */
    totalWeight?: number | null
  }

/** Lot numbers repeat between factories, grades and years: the person chooses, the program never guesses. */
export function chooser(code: string, lots: readonly Choice[], choose: (id: string) => unknown) {
  // The buttons keep the order of the list that comes in, so sorting is up to the caller:
  // resultView uses nameThenDay, the tab its own order. A click passes lot.id, because the code is
  // the very thing these lots have in common. A missing factory or grade shows as a dash.
  return panel(
    html`${bilingual('Có', 'There are')} ${lots.length} ${bilingual('lô mang số', 'lots with number')} <b>${code}</b>`,
    html`<p>
        ${bilingual(
          'Số lô được đánh riêng theo từng nhà máy và cấp hạng nên có thể trùng nhau. Chọn đúng lô cần xem — hoặc quét mã QR trên bành để ra ngay lô chính xác.',
          'Lot numbers are assigned per factory and per grade, so they can repeat. Pick the right one — or scan the QR code on the bale to go straight to the exact lot.',
        )}
      </p>
      <div class="d-grid gap-2">
        ${lots.map(
          (lot) =>
            html`<button
              type="button"
              class="btn btn-outline-secondary d-flex flex-wrap justify-content-between text-start"
              @click=${() => choose(lot.id)}
            >
              <span
                ><b
                  >${lot.factory ? organisationName(EudrFactories.shortName(lot.factory)) : '—'} ·
                  ${lot.product || '—'}</b
                ><br /><span class="fw-normal"
                  >${bilingual('Lô', 'Lot')}
                  ${lot.code}${lot.productionDate ? ` · ${bilingual('SX', 'Prod.')} ${localDay(lot.productionDate)}` : ''}</span
                ></span
              >
              <span class="fw-normal text-end"
                >${lot.totalBales ? `${lot.totalBales} ${balesWord()}` : ''}${
                  lot.totalWeight ? ` · ${localFigure(lot.totalWeight)} kg` : ''
                }</span
              >
            </button>`,
        )}
      </div>`,
  )
}

/** After ten years a number has dozens of them: by factory and grade, of each the newest first. */
const nameThenDay = (one: Choice, other: Choice) =>
  compareText(`${one.factory} ${one.product}`, `${other.factory} ${other.product}`) ||
  compareText(other.productionDate, one.productionDate)

/**
 * The kinds 'choose' and 'none' return early, and what remains is drawn as the full chain. The
 * callback is used only by the chooser, which gives it the id of the picked lot.
 */
export function resultView(answer: TraceAnswer, choose: (id: string) => unknown) {
  // Sorted as a copy, because sort works in place and would otherwise reorder the answer that the
  // page keeps between redraws. Missing choices become an empty list.
  if (answer.kind === 'choose') return chooser(answer.code, [...(answer.choices ?? [])].sort(nameThenDay), choose)
  // With a code the message quotes it. Without one there is nothing to quote, so a short text
  // about the lot takes its place.
  if (answer.kind === 'none')
    return panel(
      bilingual('Không tìm thấy', 'Not found'),
      answer.code
        ? html`<p class="mb-0">
            ${bilingual('Không có hợp đồng, container, lô hay lô vườn nào mang mã', 'No contract, container, lot or plot has the code')}
            <b>${answer.code}</b>.
          </p>`
        : bilingual('Không tìm thấy lô', 'Lot not found'),
    )
  // The default lets further be spread below when the answer has none. It is shown only together
  // with a main statement.
  const { statement, further = [], order, containers, lot, results, tanks, trips, plots } = answer
  // Statement, container and lot cards end with their own arrows, but tanks, trips and plots
  // don't, so those arrows are decided here and drawn only if something follows. Tanks and plots
  // without trips, for example, give one arrow after the tanks and none more. Test results without
  // a lot still get their panel and an arrow.
  return html`<div class="d-grid gap-2">
    ${statement ? [statement, ...further].map(statementCard) : nothing}
    ${
      order && !containers.length
        ? html`${factsPanel(`📝 ${bilingual('Hợp đồng', 'Contract')}: ${order.orderCode}`, [
            [bilingual('Khách hàng', 'Buyer'), buyerOf(order)],
            [bilingual('Số container', 'Containers'), bilingual('chưa đóng', 'none packed yet')],
          ])}`
        : nothing
    }
    ${containers.map((one) => containerBlock(one, order))}
    ${lot ? lotCard(lot, qualityPanel(results)) : results.length ? html`${qualityPanel(results)} ${arrow}` : nothing}
    ${tanks.map(tankCard)} ${tanks.length && (trips.length || plots?.length) ? arrow : nothing}
    ${trips.length ? tripsCard(trips) : nothing} ${trips.length && plots?.length ? arrow : nothing}
    ${plots?.length ? plotsCard(plots) : nothing}
  </div>`
}
