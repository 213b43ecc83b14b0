// The fills of a storage tank, day by day.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { live } from 'lit-html/directives/live.js'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { type Dialog, openDialog } from '#components/dialog'
import { numberField } from '#components/fields/number-field'
import { redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { BLENDING } from '#records/blending'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { type DailyFill, firstDayFrom, nextCycle, sumFills, tooEarly } from '#eudr/latex-storage/core/storage-tanks'
import { EudrFactories, factoryNow } from '#eudr/factories'
import { readSources } from '#eudr/lots/lot-sources'
import { lotBook } from '#eudr/lots/lot-store'
import { EudrAccess } from '#eudr/access'
import { showDay, today, thisYear } from '#utils/dates'
import { lotSettled } from '#eudr/settled'
import { FirestoreService } from '#utils/documents/firestore-service'
import { me } from '#utils/me'
import { settledNow } from '#utils/documents/settled-now'
import { modules } from '#utils/modules'
import { round, showNumber } from '#utils/numbers'
import { feederById, feeders, isMirrored, storageTanks } from './storage-store'

/** The company's to confirm. */
const TANK_COUNT = 18

interface Line {
  date: string
  feedingId: string
  feedingCode: string
  kg: number | null
  emptied: boolean
}
interface TankForm {
  stored?: FinishedLot
  tankNo: string
  product: string
  lines: Line[]
  readonly: boolean
}
let form: TankForm | undefined

const cycleNow = () => form?.stored?.cycle || nextCycle(storageTanks(), form?.tankNo ?? '', thisYear())
const codeNow = () => (form?.tankNo ? `${form.tankNo}.${cycleNow()}` : '')

const feederLabel = (id: string) => {
  const tank = feederById(id)
  return tank ? `${tank.code ?? id} · đầy ${showDay(tank.date)}` : id
}

/** Feeders that a line marked empty are offered to no other line. */
function offered(line: Line) {
  const gone = new Set(form!.lines.flatMap(({ emptied, feedingId }) => (emptied ? [feedingId] : [])))
  const list = feeders()
    .filter(({ id }) => id === line.feedingId || !gone.has(id))
    .map(({ id }) => ({ value: id, label: feederLabel(id) }))
  return line.feedingId && !list.some(({ value }) => value === line.feedingId)
    ? [{ value: line.feedingId, label: line.feedingCode || line.feedingId }, ...list]
    : list
}

const fillRow = (line: Line, at: number) => {
  const feeder = feederById(line.feedingId)
  const { readonly } = form!
  return html`<tr>
    <td title=${feeder?.date ? `Không trước ngày bồn nạp đầy ${showDay(feeder.date)}` : nothing}>
      ${dateField({
        value: line.date,
        label: `Ngày nạp, dòng ${at + 1}`,
        disabled: readonly,
        min: feeder?.date,
        change: (day) => latexForm.setFill(at, 'date', day),
      })}
    </td>
    <td>
      <select
        class="form-select"
        aria-label="Bồn nạp, dòng ${at + 1}"
        ?disabled=${readonly}
        @change=${(event: Event) => latexForm.setFill(at, 'feedingId', (event.target as HTMLSelectElement).value)}
      >
        ${choices(offered(line), line.feedingId, '— Chọn bồn nạp —')}
      </select>
    </td>
    <td style="width:10rem">
      ${numberField({
        label: `Số kg, dòng ${at + 1}`,
        placeholder: 'kg',
        decimals: 2,
        amount: true,
        value: line.kg,
        disabled: readonly,
        change: (kg) => latexForm.setFill(at, 'kg', kg),
      })}
    </td>
    <td>
      <label class="form-check mb-0" title="Đánh dấu bồn nạp này ĐÃ HẾT mủ → chuyển Xong + ẩn khỏi danh sách chọn"
        ><input
          class="form-check-input"
          type="checkbox"
          ?disabled=${readonly}
          .checked=${live(line.emptied)}
          @change=${(event: Event) => latexForm.setFill(at, 'emptied', (event.target as HTMLInputElement).checked)}
        />
        Hết bồn</label
      >
    </td>
    <td>
      ${
        readonly
          ? nothing
          : html`<button
              type="button"
              class="btn btn-link"
              aria-label="Bỏ dòng ${at + 1}"
              @click=${() => latexForm.delFill(at)}
            >
              ×
            </button>`
      }
    </td>
  </tr>`
}

function body() {
  if (!form) return nothing
  const mine = form
  const numbers = Array.from({ length: TANK_COUNT }, (_, at) => String(at + 1))
  if (mine.tankNo && !numbers.includes(mine.tankNo)) numbers.push(mine.tankNo)
  const products = EudrFactories.products(factoryNow()) as readonly string[]
  const total = mine.lines.reduce((sum, { kg }) => sum + (kg ?? 0), 0)
  return html`<div class="row g-2">
      ${selectField(
        'latexTankNo',
        'Bồn số',
        choices(numbers, mine.tankNo, '— Chọn bồn —'),
        (value) => {
          mine.tankNo = value
          latexForm.onTankChange()
        },
        { look: 'col-4', required: true, disabled: mine.readonly || !!mine.stored },
      )}
      <div class="col-4">
        <label class="form-label" for="latexTankCode">Mã bồn</label>
        <input class="form-control fw-bold" id="latexTankCode" readonly tabindex="-1" .value=${live(codeNow())} />
      </div>
      ${selectField(
        'latexProduct',
        'Sản phẩm',
        choices(products.includes(mine.product) ? products : [mine.product, ...products], mine.product),
        (value) => (mine.product = value),
        { look: 'col-4', disabled: mine.readonly },
      )}
    </div>
    <h3 class="h6 mt-3">Nhật ký nạp</h3>
    ${
      mine.lines.length
        ? html`<div class="k-scroll">
            <table class="table k-table mb-0">
              <tbody id="latexFills">
                ${mine.lines.map(fillRow)}
              </tbody>
            </table>
          </div>`
        : html`<p class="text-secondary">Chưa có dòng nạp. Bấm "+ Thêm dòng".</p>`
    }
    <div class="k-bar align-items-center mt-2">
      ${
        mine.readonly
          ? nothing
          : button('+ Thêm dòng', () => {
              mine.lines.push({ date: '', feedingId: '', feedingCode: '', kg: null, emptied: false })
              redraw()
            })
      }
      <strong class="k-push" id="latexTotal">Tổng: ${showNumber(round(total, 2))} kg</strong>
    </div>`
}

async function save(dialog: Dialog) {
  const mine = form!
  const { stored } = mine
  if (mine.readonly) return undefined
  if (!EudrAccess.guard(stored ? 'lots:edit' : 'lots:create', factoryNow())) return false
  const stop = (message: string) => {
    dialog.problem = `✕ ${message}`
    showToast(message, 'error')
    return false
  }
  if (!mine.tankNo) return stop('Chọn bồn số')
  const half = mine.lines.find(
    ({ date, feedingId, kg }) => (date || feedingId || kg) && !(date && feedingId && kg && kg > 0),
  )
  if (half) return stop('Có dòng nạp chưa đủ ngày, bồn nạp và số kg. Điền nốt hoặc bỏ dòng đó.')
  const dailyFills: DailyFill[] = mine.lines
    .filter(({ kg }) => kg)
    .map(({ date, feedingId, feedingCode, kg, emptied }) => ({
      date,
      feedingId,
      feedingCode: feederById(feedingId)?.code ?? feedingCode,
      kg: round(kg!, 2),
      emptied,
    }))
  const early = dailyFills.filter(({ date, feedingId }) => tooEarly(date, feederById(feedingId))).at(-1)
  if (early) {
    const full = showDay(feederById(early.feedingId)?.date)
    return stop(
      `Ngày nạp không được trước ngày bồn nạp đầy: ${early.feedingCode} (đầy ${full}, nạp ${showDay(early.date)})`,
    )
  }
  const { totalKg, plotCodes, first, last } = sumFills(dailyFills, feederById)
  // Whose latex it is, its feeders say.
  const fed = dailyFills.flatMap(({ feedingId }) => feederById(feedingId) ?? [])[0]
  const ofPage = modules.getEudrMode?.() === 'toll' ? modules.getTollPartner?.() : ''
  const partner = stored?.tollPartnerId ?? (fed ? fed.tollPartnerId : ofPage) ?? ''
  const date = first || stored?.date || today()
  const data = {
    latexStorage: true,
    factory: stored?.factory || factoryNow(),
    origin: stored?.origin ?? (partner ? 'toll' : 'company'),
    tollPartnerId: partner,
    tankNo: Number(mine.tankNo) || 0,
    batchNM: Number(mine.tankNo) || 0,
    product: mine.product,
    dailyFills,
    totalKg,
    totalWeight: totalKg,
    totalBales: Math.round(totalKg),
    baleWeight: 1,
    plotCodes,
    declaredSource: { plotCodes },
    date,
    lastFillDate: last,
    productionDate: date,
    status: stored?.status === 'done' ? 'done' : 'open',
  }
  const code = await write(mine, data)
  await moveFeeders(dailyFills)
  showToast(`Đã lưu bồn tồn trữ ${code}`, 'success')
  await lotBook.refresh()
}

/** A new cycle has an id of its own, so that two people never make the same one. */
async function write({ stored, tankNo }: TankForm, data: object): Promise<string> {
  if (stored) {
    const known = JSON.stringify(stored.dailyFills ?? [])
    const settled = await settledNow(lotSettled, stored)
    if (settled) throw new Error(`Bồn này đã xuất hết: ${settled.by}. Số liệu nạp phải giữ nguyên.`)
    await FirestoreService.changeDoc(FINISHED_LOTS, stored.id, (now) => {
      if (JSON.stringify(now.dailyFills ?? []) !== known || now.status === 'done')
        throw new Error('Bồn này vừa được sửa trên máy khác. Đóng rồi mở lại.')
      return data
    })
    return stored.code ?? ''
  }
  const year = thisYear()
  const [made] = await FirestoreService.transaction(async (read) => {
    let cycle = nextCycle(storageTanks(), tankNo, year)
    const idOf = (nth: number) => `bon-${factoryNow()}-${year}-${tankNo}-${nth}`
    while (await read(FINISHED_LOTS, idOf(cycle))) cycle++
    const more = { cycle, binYear: year, code: `${tankNo}.${cycle}` }
    return [{ type: 'create', collection: FINISHED_LOTS, docId: idOf(cycle), data: { ...data, ...more } }]
  }, data)
  return (made!.data as FinishedLot).code ?? ''
}

/** A feeder that was drawn from is in use, one that was emptied is used up. */
async function moveFeeders(fills: readonly DailyFill[]) {
  for (const id of new Set(fills.map(({ feedingId }) => feedingId ?? ''))) {
    const emptied = fills.some((fill) => fill.feedingId === id && fill.emptied)
    await FirestoreService.changeDoc(BLENDING, id, ({ status }) =>
      emptied ? (status === 'done' ? null : { status: 'done' }) : status === 'full' ? { status: 'processing' } : null,
    ).then(
      (now) => Object.assign(feederById(id) ?? {}, now && { status: now.status }),
      (error: Error) => console.warn('[EUDR] bồn nạp', id, error.message),
    )
  }
}

export const latexForm = {
  async openModal(id?: string) {
    const stored = id ? storageTanks().find((tank) => tank.id === id) : undefined
    if (id && !stored) return
    const fed = (stored?.dailyFills ?? []).flatMap(({ feedingId }) => feedingId || [])
    if (!(await readSources(fed, 'full', 'processing'))) return
    const readonly = !me.writes || (!!stored && (isMirrored(stored) || stored.status === 'done'))
    form = {
      stored,
      readonly,
      tankNo: String(stored?.tankNo ?? ''),
      product: stored?.product ?? EudrFactories.products(factoryNow())[0] ?? '',
      lines: (stored?.dailyFills ?? []).map(({ date, feedingId = '', feedingCode = '', kg, emptied = false }) => ({
        date,
        feedingId,
        feedingCode,
        kg,
        emptied,
      })),
    }
    openDialog({
      id: 'latexTankModal',
      title: stored ? `Bồn tồn trữ ${stored.code}` : 'Tạo bồn tồn trữ',
      size: 'lg',
      body,
      ...(readonly ? {} : { save: { label: '💾 Lưu bồn', run: save } }),
      closed: () => (form = undefined),
    })
  },
  onTankChange: redraw,
  setFill(at: number, field: keyof Line, value: string | number | boolean | null) {
    const line = form?.lines[at]
    if (!line) return
    Object.assign(line, { [field]: value })
    const feeder = feederById(line.feedingId)
    if (field === 'feedingId' && feeder?.date && (!line.date || line.date <= feeder.date))
      line.date = firstDayFrom(feeder)
    if (field === 'date' && tooEarly(line.date, feeder)) {
      const full = feeder!.date
      showToast(`Ngày nạp không được trước ngày bồn nạp "${feeder!.code}" đầy (${showDay(full)})`, 'warning')
      line.date = full
    }
    redraw()
  },
  delFill(at: number) {
    form?.lines.splice(at, 1)
    redraw()
  },
}
