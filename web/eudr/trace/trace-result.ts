// How the way back from a product to the garden is shown: card by card, from the buyer to the plots.
import { html, nothing } from 'lit-html'
import { table } from '#components/tables/plain-table'
import { redraw } from '#components/screens'
import { unroll } from '#components/tables/unroll'
import { EudrCompliance } from '#eudr/compliance'
import { countryInEnglish } from '#eudr/dds/core/statement'
import type {
  TraceAnswer,
  TracedContainer,
  TracedLot,
  TracedPlot,
  TracedPoint,
  TracedResult,
  TracedStatement,
  TracedTank,
  TracedTrip,
} from '#eudr/trace/core/way-back'
import { EudrFactories } from '#eudr/factories'
import { safeUrl } from '#utils/html'
import { compareText } from '#utils/text'
import { _day, _enName, _figure, _t, _trolley, language } from './trace-language'

/** Above so many vehicles a list is folded. */
const FOLD = 25

const kg = (value: number) => `${_figure(Math.round(value))} kg`
const bales = () => _t('bành', 'bales')
const counted = (count: number, vi: string, en: string) => `${count} ${_t(vi, count === 1 ? en : `${en}s`)}`

const box = (title: unknown, content: unknown) =>
  html`<section class="card card-body">
    <h2 class="h6 mb-2">${title}</h2>
    ${content}
  </section>`
/** Rows of label and value; an empty value reads "—". */
const card = (title: unknown, rows: readonly (readonly [string, unknown] | false | undefined | '' | 0)[]) =>
  box(
    title,
    html`<dl class="k-facts mb-0">
      ${rows.map((row) =>
        row
          ? html`<dt>${row[0]}</dt>
              <dd>${row[1] || '—'}</dd>`
          : nothing,
      )}
    </dl>`,
  )
const arrow = html`<div class="text-center text-secondary" aria-hidden="true">↓</div>`

const _pill = (status: string) => {
  const color = EudrCompliance.statusColor(status)
  return html`<span class="badge text-nowrap" style="color:#1f2937;background:${color}33;border:1px solid ${color}"
    >${EudrCompliance.statusLabel(status, language)}</span
  >`
}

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

const categories: Record<string, [string, string]> = {
  dong: ['Mủ đông', 'Coagulum'],
  chen: ['Mủ chén', 'Cup lump'],
  dongchen: ['Mủ đông + chén', 'Coagulum + cup lump'],
  day: ['Mủ dây', 'Tree lace'],
}

function tankCard(tank: TracedTank) {
  const { kind, code, date, lastDate, vehicles, plots, tankNo } = tank
  const title = {
    latex: `🛢️ ${_t('Bồn tồn trữ latex', 'Latex storage tank')}: ${code}${tankNo ? ` (${_t('bồn', 'tank')} ${tankNo})` : ''}`,
    bin: `🧱 ${_t('Ngăn lưu trữ', 'Storage bin')}: ${_t('Ngăn', 'Bin')} ${code}`,
    tank: `🫙 ${_t('Hồ phối liệu', 'Blending tank')}: ${code}`,
  }[kind]
  const days = new Map<string, string[]>()
  for (const { ngay, xe } of vehicles) days.set(ngay || '?', [...(days.get(ngay || '?') ?? []), xe || '?'])
  const category = categories[tank.category]
  const facts = [
    `${date || '—'}${lastDate && lastDate !== date ? ` → ${lastDate}` : ''}`,
    category && _t(...category),
    kind === 'tank' && tankNo && `${_t('Tăng', 'Tank')} ${tankNo}`,
    // A partner's vehicles are told below, by its reception points.
    vehicles.length && `${counted(vehicles.length, 'xe', 'vehicle')} · ${counted(days.size, 'ngày', 'day')}`,
    counted(plots, 'lô nguồn', 'source plot'),
  ]
  return box(
    title,
    html`<div>${facts.filter(Boolean).join(' · ')}</div>
      ${
        vehicles.length
          ? html`<details ?open=${vehicles.length <= FOLD}>
              <summary class="py-2 py-md-0">
                ${_t(`Xem ${vehicles.length} xe (gom theo ngày)`, `View ${vehicles.length} vehicles (by date)`)}
              </summary>
              ${[...days]
                .sort(([one], [other]) => compareText(one, other))
                .map(
                  ([day, list]) =>
                    html`<div class="mt-1">
                      <small class="text-secondary">${day} · ${list.length} ${_t('xe', 'veh.')}</small>
                      ${list.sort(compareText).map((truck) => html`<span class="badge text-bg-light border">${truck}</span> `)}
                    </div>`,
                )}
            </details>`
          : nothing
      }`,
  )
}

const moreTrips = unroll()
function tripsCard(trips: readonly TracedTrip[]) {
  return box(
    `🚛 ${_t('Chuyến xe từ vườn', 'Deliveries from the garden')} (${trips.length})`,
    html`<details ?open=${trips.length <= FOLD}>
      <summary class="py-2 py-md-0">${_t('Xem từng chuyến', 'View each trip')}</summary>
      ${table({
        columns: [
          { label: _t('Ngày', 'Date'), show: ({ ngay }) => ngay },
          { label: _t('Xe', 'Vehicle'), show: ({ xe }) => xe },
          { label: _t('Đội', 'Team'), show: ({ team }) => _enName(team) || '—', breaks: true },
          {
            label: _t('Điểm giao', 'Reception points'),
            show: ({ points }) => points.map(_enName).join(', ') || '—',
            breaks: true,
          },
          { label: _t('Phiếu cân', 'Weighings'), show: ({ weighings }) => weighings || '—', number: true },
          { label: 'kg', show: ({ kg: weight }) => (weight ? _figure(Math.round(weight)) : '—'), number: true },
        ],
        rows: trips,
        more: moreTrips,
        rest: (rest) => _t(`… và ${rest} chuyến nữa`, `… and ${rest} more`),
        stack: true,
      })}
    </details>`,
  )
}

/** On phones the map stands below the plots. */
const rowsShown = () => (matchMedia('(max-width: 767.98px)').matches ? 8 : 25)
let allPlots = false

function plotsCard(plots: readonly TracedPlot[]) {
  const known = plots.filter(({ unknown }) => !unknown)
  const area = known.reduce((sum, plot) => sum + (plot.area || 0), 0)
  const compliant = known.filter(({ status }) => status === 'compliant').length
  const teams = new Set(known.map(({ team }) => team).filter(Boolean))
  const heads = [
    _t('Mã lô', 'Plot'),
    _t('Đội', 'Team'),
    _t('Diện tích (ha)', 'Area (ha)'),
    _t('Năm trồng', 'Planted'),
    _t('Chứng chỉ', 'Certificate'),
    _t('Trạng thái', 'Status'),
  ]
  const shown = allPlots ? plots : plots.slice(0, rowsShown())
  return box(
    `🌳 ${_t('Lô vườn nguồn', 'Source plots')} (${plots.length})`,
    html`<p class="mb-2">
        ${_t(
          `${known.length}/${plots.length} lô có tọa độ · ${compliant} lô tuân thủ · ${_figure(area, 2)} ha · ${teams.size} đội`,
          `${known.length}/${plots.length} plots located · ${compliant} compliant · ${_figure(area, 2)} ha · ${teams.size} ${teams.size === 1 ? 'team' : 'teams'}`,
        )}
      </p>
      <div class="k-scroll">
        <table class="table k-table k-stack k-led mb-0">
          <thead>
            <tr>
              ${heads.map((head, at) => html`<th class=${['ps-0', '', 'k-num', 'k-num', '', 'k-end'][at]!}>${head}</th>`)}
            </tr>
          </thead>
          <tbody>
            ${shown.map((plot) =>
              plot.unknown
                ? html`<tr class="table-danger">
                    <td class="ps-0">${plot.code}</td>
                    <td colspan="4">
                      ⚠ ${_t('Không có trong bản đồ vườn (thiếu tọa độ)', 'Not in garden map (no coordinates)')}
                    </td>
                    <td class="k-end k-lead">${_pill('pending')}</td>
                  </tr>`
                : html`<tr>
                    <td class="ps-0">${plot.code}</td>
                    <td>${_enName(plot.team) || '—'}</td>
                    <td class="k-num" data-label=${heads[2]!}>${plot.area ? _figure(plot.area, 2) : '—'}</td>
                    <td class="k-num" data-label=${heads[3]!}>${plot.year || '?'}</td>
                    <td>${plot.certificate || '—'}</td>
                    <td class="k-end k-lead">${_pill(plot.status)}</td>
                  </tr>`,
            )}
          </tbody>
        </table>
      </div>
      ${
        plots.length > shown.length
          ? html`<button
              type="button"
              class="btn btn-link"
              @click=${() => {
                allPlots = true
                redraw()
              }}
            >
              ${_t(`Hiện cả ${plots.length} lô`, `Show all ${plots.length} plots`)}
            </button>`
          : nothing
      }`,
  )
}

export const receptionPanel = (points: readonly TracedPoint[]) =>
  points.length
    ? box(
        `📍 ${_t('Điểm tiếp nhận nguyên liệu', 'Material reception points')} (${points.length})`,
        points.map(
          ({ name, receipts }) =>
            html`<div class="mb-2">
              <b>${name || _t('(không rõ điểm)', '(unknown point)')}</b>
              ${receipts.length} ${_t('phiếu', 'receipts')} ·
              ${kg(receipts.reduce((sum, { freshKg }) => sum + freshKg, 0))} ${_t('tươi', 'fresh')}
              ${receipts.map(
                ({ ngay, vehicleNo, subtype, freshKg }) =>
                  html`<div class="text-secondary">
                    ${[
                      ngay,
                      vehicleNo || _t('không số xe', 'no vehicle'),
                      categories[subtype] ? _t(...categories[subtype]) : subtype,
                      `${_figure(freshKg)} kg`,
                    ].join(' · ')}
                  </div>`,
              )}
            </div>`,
        ),
      )
    : nothing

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

const conclusions: Record<string, [string, string, string]> = {
  A: ['Đạt hạng', 'Meets grade', 'k-st ok'],
  B: ['Đạt hạng, cần theo dõi', 'Meets grade, to be monitored', 'k-st warn'],
  RH: ['Rớt hạng', 'Below grade', 'k-st bad'],
  pending: ['Chờ kiểm nghiệm', 'Test pending', 'k-st'],
}
const properties: Record<string, string> = {
  'Tạp chất': 'Dirt',
  Tro: 'Ash',
  'Bay hơi': 'Volatile matter',
  Nitơ: 'Nitrogen',
  Màu: 'Colour',
}
function propertyOf(name: string) {
  const [base = '', ...rest] = name.split(' (')
  return _t(name, [properties[base] ?? base, ...rest].join(' ('))
}

/** "≤ 0,03" is "≤ 0.03" in English. */
const figures = (text: string) => _t(text, text.replace(/(\d),(?=\d)/g, '$1.'))

function resultCard(one: TracedResult, open: boolean) {
  const [vi, en, look] = conclusions[one.status] ?? [one.statusText, one.statusText, 'k-st']
  return html`<details ?open=${open} class="border-top py-2">
    <summary>
      <b>${_t('Lô', 'Lot')} ${one.lotCode}</b> · ${one.grade} <span class=${look}>${_t(vi, en)}</span>
      ${one.labelled ? html`<span class="k-st warn">${_t('Nhãn ghi', 'Labelled')} ${one.labelled}</span>` : nothing}
    </summary>
    <p class="text-secondary my-1">
      ${_t('Sản xuất', 'Produced')} ${_day(one.productionDate)} · ${_t('kiểm nghiệm', 'tested')} ${_day(one.testDate)} ·
      ${one.standard} · ${_t('phiếu', 'report')} <b>${one.certNumber || '—'}</b>
    </p>
    <div class="k-scroll">
      <table class="table k-table mb-0">
        <thead>
          <tr>
            <th>${_t('Chỉ tiêu', 'Property')}</th>
            <th class="k-num">${_t('Kết quả', 'Result')}</th>
            <th class="k-num">${_t('Giới hạn', 'Limit')}</th>
            <th class="d-none d-md-table-cell">${_t('Phương pháp', 'Method')}</th>
          </tr>
        </thead>
        <tbody>
          ${one.indicators
            .filter(({ status }) => status !== 'no_data')
            .map(
              ({ name, display, limit, status, primary, method }) =>
                html`<tr>
                  <td class=${primary ? '' : 'text-secondary ps-4'}>
                    ${propertyOf(name)}
                    ${primary ? html`<small class="d-block d-md-none text-secondary text-wrap">${method}</small>` : nothing}
                  </td>
                  <td class=${status === 'RH' ? 'k-num text-danger fw-bold' : 'k-num'}>${figures(display)}</td>
                  <td class="k-num">${figures(limit)}</td>
                  <td class="d-none d-md-table-cell">${primary ? method : ''}</td>
                </tr>`,
            )}
        </tbody>
      </table>
    </div>
  </details>`
}

/** What the laboratory has published of the lots behind the code. */
const qualityPanel = (results: readonly TracedResult[]) =>
  results.length
    ? box(
        `🧪 ${_t('Kết quả kiểm nghiệm', 'Test results')} (${results.length})`,
        results.map((one) => resultCard(one, results.length < 3)),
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
              class="btn btn-outline-secondary d-flex justify-content-between text-start"
              @click=${() => choose(lot.id)}
            >
              <span
                ><b>${lot.factory ? EudrFactories.shortName(lot.factory) : '—'} · ${lot.product || '—'}</b><br /><span
                  class="fw-normal"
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
