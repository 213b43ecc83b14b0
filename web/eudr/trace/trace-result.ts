// How the way back from a product to the garden is shown: card by card, from the buyer to the plots.
import { html, nothing } from 'lit-html'
import { countryInEnglish } from '#eudr/dds/core/statement'
import type { TraceAnswer, TracedContainer, TracedLot, TracedStatement } from '#eudr/trace/core/way-back'
import { EudrFactories } from '#eudr/factories'
import { safeUrl } from '#utils/html'
import { compareText } from '#utils/text'
import { _day, _enName, _figure, _t, _trolley } from './trace-language'
import { arrow, bales, box, card, kg } from './trace-cards'
import { plotsCard, tankCard, tripsCard } from './trace-origin'
import { qualityPanel } from './trace-quality'

const statements: Record<string, [string, string]> = {
  draft: ['Nháp', 'Draft'],
  submitted: ['Đã nộp', 'Submitted'],
  approved: ['Đã duyệt', 'Approved'],
  rejected: ['Từ chối', 'Rejected'],
}
const risks: Record<string, [string, string, string]> = {
  low: ['Thấp', 'Low', 'text-success'],
  medium: ['Trung bình', 'Medium', 'text-warning-emphasis'],
  high: ['Cao', 'High', 'text-danger'],
}

/** Between its submission and the entry of its number a statement has none here. */
const withoutNumber = ({ status }: TracedStatement) =>
  status === 'submitted' || status === 'approved'
    ? _t('chưa ghi số', 'not yet entered')
    : _t('chưa nộp TRACES', 'not submitted')

function statementCard(one: TracedStatement) {
  const [vi, en, look] = risks[one.riskLevel] ?? [one.riskLevel || '—', one.riskLevel || '—', 'text-secondary']
  const status = statements[one.status || 'draft']
  return html`${card(`📋 DDS: ${one.code}`, [
    [_t('Trạng thái', 'Status'), status ? _t(...status) : one.status],
    [
      'EU Reference No',
      one.euReferenceNumber || html`<span class="text-warning-emphasis">${withoutNumber(one)}</span>`,
    ],
    ['EU Verification No', one.euVerificationNumber],
    [_t('Mức rủi ro', 'Risk level'), html`<span class=${look}>${_t(vi, en)}</span>`],
    [_t('Nhà điều hành', 'Operator'), `${_enName(one.operatorName)}${one.eori ? ` · EORI ${one.eori}` : ''}`],
    [_t('Nước sản xuất', 'Country of production'), _t(one.country, countryInEnglish(one.country))],
    [_t('Hàng hóa', 'Commodity'), one.commodity || 'Natural Rubber'],
    ['HS', one.hsCode],
    [_t('Khối lượng tịnh', 'Net mass'), one.netMassKg && kg(one.netMassKg)],
  ])}
  ${arrow}`
}

const buyerOf = ({ buyerName, buyerCountry }: NonNullable<TraceAnswer['order']>) => {
  const country = _t(buyerCountry, countryInEnglish(buyerCountry))
  return buyerName ? `${buyerName}${country ? ` (${country})` : ''}` : country
}

function containerBlock(one: TracedContainer, order: TraceAnswer['order']) {
  return html`${card(`📦 Container: ${one.containerCode}`, [
    [_t('Công ty', 'Company'), _enName(one.company)],
    one.partner && [_t('Gia công cho', 'Toll for'), _enName(one.partner)],
    [_t('Số lô', 'Lots'), one.count],
    !one.latex && one.totalBales && [_t('Số bành', 'Bales'), _figure(one.totalBales)],
    [_t('Khối lượng', 'Weight'), `${_figure(one.totalWeight)} kg`],
    one.billNo && [_t('Số bill (B/L)', 'Bill of Lading'), one.billNo],
    one.containerNo && [_t('Số cont', 'Container No.'), one.containerNo],
    ['Seal', one.sealCode],
    [_t('Đích đến', 'Destination'), one.destination],
    order && [_t('Hợp đồng', 'Contract'), order.orderCode],
    order && [_t('Khách hàng', 'Buyer'), buyerOf(order)],
    one.statement !== undefined && ['DDS', one.statement || _t('chưa lập', 'none yet')],
  ])}
  ${arrow}
  ${
    one.lots.length
      ? html`${box(
          `${_t('Lô trong container', 'Lots in container')} (${one.count})`,
          one.lots.map(
            (lot) =>
              html`<div class="d-flex justify-content-between gap-2 border-bottom py-1">
                <span
                  ><b>${lot.code}</b> ${lot.product}
                  ${lot.partial ? html`<span class="badge text-bg-secondary">${_t('lẻ', 'partial')}</span>` : nothing}
                  ${
                    lot.productionDate
                      ? html`<small class="text-secondary text-nowrap"
                          >${_t('SX', 'Prod.')} ${_day(lot.productionDate)}</small
                        >`
                      : nothing
                  }</span
                >
                <span class="text-nowrap"
                  >${!one.latex && lot.bales ? `${_figure(lot.bales)} ${bales()} · ` : ''}${kg(lot.weight)}</span
                >
              </div>`,
          ),
        )}
        ${arrow}`
      : nothing
  }`
}

function lotCard(lot: NonNullable<TraceAnswer['lot']>, quality: unknown) {
  return html`${card(`🏷️ ${_t('Lô', 'Lot')}: ${lot.code}`, [
    [_t('Nhà máy', 'Factory'), lot.factory && _enName(EudrFactories.shortName(lot.factory))],
    [_t('Cấp hạng', 'Grade'), lot.product],
    [_t('Ngày sản xuất', 'Production date'), _day(lot.productionDate)],
    [_t('Ngày tiếp nhận', 'Reception date'), lot.receptionDate.split(' → ').map(_day).join(' → ')],
    !lot.latex && [_t('Số bành', 'Bales'), _figure(lot.totalBales)],
    [_t('Khối lượng', 'Weight'), `${_figure(lot.totalWeight)} kg`],
  ])}
  ${
    lot.packages.length && !lot.latex
      ? box(
          `📦 ${_t('Kiện', 'Packages')} (${lot.packages.length})`,
          html`<div class="d-flex flex-wrap gap-2">
            ${lot.packages.map(
              ({ letter, bales: count, weight }) =>
                html`<span
                  class="border rounded px-2 py-1 ${letter === lot.package ? 'border-success bg-success-subtle fw-bold' : ''}"
                  >${letter} · ${count} ${bales()} · ${_figure(weight)} kg</span
                >`,
            )}
          </div>`,
        )
      : nothing
  }
  ${lot.trolleys?.length ? trolleyCard(lot.trolleys) : nothing} ${quality} ${arrow}`
}

const trolleyCard = (trolleys: NonNullable<NonNullable<TraceAnswer['lot']>['trolleys']>) =>
  box(
    `🔥 ${_t('Thùng sấy đóng vào kiện này', 'Drying trolleys in this package')} (${trolleys.length})`,
    trolleys.map(
      ({ trolleyNo, muongNos, soBanh }) =>
        html`<div class="d-flex justify-content-between border-bottom py-1">
          <span
            >${_t('Thùng sấy', 'Drying trolley')} ${_trolley(trolleyNo)}
            ${
              muongNos.length
                ? html`<small class="text-secondary">${_t('mương', 'channels')} ${muongNos.join(', ')}</small>`
                : nothing
            }</span
          ><span>${soBanh} ${bales()}</span>
        </div>`,
    ),
  )

export const documentPanel = (documents: TraceAnswer['documents']) =>
  documents.length
    ? box(
        `📎 ${_t('Chứng từ kèm theo', 'Attached documents')} (${documents.length})`,
        documents.map(({ name, url }) => {
          const address = safeUrl(url)
          return address
            ? html`<div><a href=${address} target="_blank" rel="noopener noreferrer">${name}</a></div>`
            : nothing
        }),
      )
    : nothing

type Choice = Pick<TracedLot, 'id'> &
  Partial<Pick<TracedLot, 'code' | 'factory' | 'product' | 'productionDate' | 'totalBales'>> & {
    totalWeight?: number | null
  }

/** Lot numbers repeat between factories, grades and years: the person chooses, the program never guesses. */
export function chooser(code: string, lots: readonly Choice[], choose: (id: string) => unknown) {
  return box(
    html`${_t('Có', 'There are')} ${lots.length} ${_t('lô mang số', 'lots with number')} <b>${code}</b>`,
    html`<p>
        ${_t(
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
                ><b>${lot.factory ? _enName(EudrFactories.shortName(lot.factory)) : '—'} · ${lot.product || '—'}</b
                ><br /><span class="fw-normal"
                  >${_t('Lô', 'Lot')}
                  ${lot.code}${lot.productionDate ? ` · ${_t('SX', 'Prod.')} ${_day(lot.productionDate)}` : ''}</span
                ></span
              >
              <span class="fw-normal text-end"
                >${lot.totalBales ? `${lot.totalBales} ${bales()}` : ''}${
                  lot.totalWeight ? ` · ${_figure(lot.totalWeight)} kg` : ''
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

export function resultView(answer: TraceAnswer, choose: (id: string) => unknown) {
  if (answer.kind === 'choose') return chooser(answer.code, [...(answer.choices ?? [])].sort(nameThenDay), choose)
  if (answer.kind === 'none')
    return box(
      _t('Không tìm thấy', 'Not found'),
      answer.code
        ? html`<p class="mb-0">
            ${_t('Không có hợp đồng, container, lô hay lô vườn nào mang mã', 'No contract, container, lot or plot has the code')}
            <b>${answer.code}</b>.
          </p>`
        : _t('Không tìm thấy lô', 'Lot not found'),
    )
  const { statement, further = [], order, containers, lot, results, tanks, trips, plots } = answer
  return html`<div class="d-grid gap-2">
    ${statement ? [statement, ...further].map(statementCard) : nothing}
    ${
      order && !containers.length
        ? html`${card(`📝 ${_t('Hợp đồng', 'Contract')}: ${order.orderCode}`, [
            [_t('Khách hàng', 'Buyer'), buyerOf(order)],
            [_t('Số container', 'Containers'), _t('chưa đóng', 'none packed yet')],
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
