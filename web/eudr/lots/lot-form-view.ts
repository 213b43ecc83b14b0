// How the form of a finished lot looks.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { redraw } from '#components/screens'
import { type Choice, choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { openDialog } from '#components/dialog'
import { type NumberField, numberField, readTyped } from '#components/fields/number-field'
import { selectField } from '#components/fields/select-field'
import { bounds } from '#components/forms/stands'
import { starred } from '#components/fields/starred'
import { showToast } from '#components/toast'
import { FINISHED_LOT_FIELDS } from '#records/finished-lots'
import { SUBTYPE } from '#eudr/blending/core/fills'
import { isCompartment, tankLabel } from '#eudr/blending/core/tanks'
import { EudrFactories } from '#eudr/factories'
import { EudrAccess } from '#eudr/access'
import { lotSettled } from '#eudr/settled'
import { settledNotice } from '#eudr/settled-notice'
import { lotYear, makeLotCode } from '#sanxuat/lots/core/finished-lots'
import { yearIfOlder, showDay } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import type { Settled } from '#utils/documents/settled'
import { settledNow } from '#utils/documents/settled-now'
import {
  chosenSource,
  materialShares,
  plannedLots,
  form as state,
  type LotForm,
  lotForm as act,
  offeredTanks,
  tankFigures,
} from './lot-form'
import { saveLot } from './lot-save'
import { readSources } from './lot-sources'
import { lotBook, lotById, lotStore, materialSources } from './lot-store'

const materials: Record<string, string> = { nuoc: 'Mủ nước', ...SUBTYPE }

const choice = (
  id: string,
  label: string,
  options: readonly Choice[],
  value: string,
  change: (value: string) => void,
) => selectField(id, label, choices(options, value), change, { look: 'col-6 col-md-3' })

const text = (
  id: string,
  label: string,
  value: string,
  input: (value: string) => void,
  { required = false, fixed = false } = {},
) =>
  html`<div class="col-6 col-md-3">
    <label class=${required ? 'form-label k-req' : 'form-label'} for=${id}>${label}</label>
    <input
      class="form-control"
      id=${id}
      autocomplete="off"
      ?disabled=${fixed}
      .value=${live(value)}
      @input=${(event: Event) => input((event.target as HTMLInputElement).value)}
    />
  </div>`

/** With `typing` the plan follows the typing: who saves must have seen how many lots it makes. */
const number = (id: string, label: string, field: NumberField, typing?: NumberField['change']) =>
  html`<div
    class="col-6 col-md-2"
    @input=${({ target }: Event) => typing?.(readTyped((target as HTMLInputElement).value, field))}
  >
    <label class="form-label" for=${id}>${starred(label)}</label>
    ${numberField({ ...field, id })}
  </div>`

function heading(form: LotForm) {
  /** The last number of lots that were bought in together. */
  const run = form.lot?.isRange ? form.lot.toBatchNM : undefined
  const sourceList = materialSources().map(({ id, name, suffix }) => ({
    value: id,
    label: suffix ? `${name} (${suffix})` : name,
  }))
  const types = lotStore
    .getBaleTypes()
    .filter(({ id, status }) => status !== 'inactive' || id === form.baleTypeId)
    .map(({ id, code, name, baleWeight = 0 }) => ({
      value: id,
      label: `${code} · ${name} (${String(baleWeight).replace('.', ',')}kg)`,
    }))
  return html`<fieldset class="row g-2" ?disabled=${!!form.settled}>
    ${choice('lotSource', 'Nguồn nguyên liệu', sourceList, form.source, act.onSrcChange)}
    ${choice(
      'lotProduct',
      'Cấp hạng',
      form.grades.map((value) => ({ value, label: value })),
      form.product,
      act.onProductChange,
    )}
    ${text('lotNumber', 'Số lô nhà máy', form.number, act.onNumber, { required: true, fixed: run !== undefined })}
    <div class="col-6 col-md-3">
      <label class="form-label" for="lotCode">Mã lô đầy đủ</label>
      <input
        class="form-control fw-bold"
        id="lotCode"
        readonly
        tabindex="-1"
        .value=${makeLotCode(form.number.trim(), run, chosenSource()?.suffix)}
      />
    </div>
    <div class="col-6 col-md-3">
      <label class="form-label k-req" for="lotDay">Ngày sản xuất</label>
      ${dateField({
        id: 'lotDay',
        value: form.day,
        ...bounds(FINISHED_LOT_FIELDS, 'productionDate'),
        change: act.onDay,
      })}
    </div>
    ${choice(
      'lotBaleType',
      'Loại bành',
      [{ value: '', label: '— Chọn loại bành —' }, ...types],
      form.baleTypeId,
      act.onBaleChange,
    )}
    ${number('lotBaleWeight', 'KL bành', {
      unit: 'kg',
      value: form.baleWeight,
      ...bounds(FINISHED_LOT_FIELDS, 'baleWeight'),
      change: act.onBaleWeight,
    })}
    ${number('lotBales', 'Tổng số bành *', { decimals: 0, value: form.bales, ...bounds(FINISHED_LOT_FIELDS, 'totalBales'), change: act.onBales }, act.onBales)}
    ${number('lotWeight', 'Tổng KL', {
      unit: 'kg',
      decimals: 2,
      amount: true,
      value: form.weight,
      ...bounds(FINISHED_LOT_FIELDS, 'totalWeight'),
      change: (weight) => (form.weight = weight),
    })}
    ${text('lotHs', 'Mã HS', form.hsCode, (value) => (form.hsCode = value))}
  </fieldset>`
}

const notes = (form: LotForm) =>
  html`<div class="mt-2">
    <label class="form-label" for="lotNotes">Ghi chú</label>
    <input
      class="form-control"
      id="lotNotes"
      .value=${live(form.notes)}
      @input=${(event: Event) => (form.notes = (event.target as HTMLInputElement).value)}
    />
  </div>`

function plan() {
  const found = plannedLots()
  if (!found) return nothing
  const { topUps, newLots, capacity } = found
  return html`<div class="alert alert-info py-2 my-2" id="lotSplit">
    <strong>Chia ${showNumber(found.total)} bành</strong> (mỗi lô ${capacity} bành):
    ${topUps.map(
      ({ lot, cur, add, newBales }) =>
        html`<div>
          ➕ Đóng tiếp lô <b>${lot.code}</b>${yearIfOlder(lotYear(lot))} (${lot.factory}): ${cur} + ${add} = ${newBales}
          bành
        </div>`,
    )}
    ${newLots.map(
      ({ batchNM, bales, weight }) =>
        html`<div>
          🆕 Lô <b>${batchNM}${chosenSource()?.suffix ?? ''}</b>: ${bales} bành · ${showNumber(weight)} kg
        </div>`,
    )}
  </div>`
}

function tanks(form: LotForm) {
  if (form.lot?.origin === 'external' && !form.first.length)
    return html`<div class="text-secondary mt-3">Lô mua ngoài: không làm từ hồ / ngăn nào của nhà máy.</div>`
  const offered = offeredTanks()
  const { count, plotCodes, factory, coagulum, grades, days } = tankFigures()
  const kinds = [...materialShares()]
  const grade = grades.length > 1 ? ' · ⚠ hồ khác cấp hạng' : grades.length ? ` · hạng ${grades[0]}` : ''
  const received = days.length > 1 ? `${showDay(days[0])} → ${showDay(days.at(-1))}` : showDay(days[0])
  const old = html`<div class="mt-2">
    <label class="form-label" for="lotGardens">Lô vườn của hàng kho cũ, không có hồ / ngăn trong sổ</label>
    <input
      class="form-control"
      id="lotGardens"
      placeholder="Mã lô vườn, cách nhau dấu phẩy"
      ?disabled=${!!form.settled}
      .value=${live(form.gardens)}
      @input=${(event: Event) => {
        form.gardens = (event.target as HTMLInputElement).value
        redraw()
      }}
    />
  </div>`
  return html`<h3 class="h6 mt-3 mb-1">Hồ / ngăn nguồn</h3>
    ${
      offered.length
        ? html`<div class="border rounded overflow-auto" style="max-height:14rem" id="lotTanks">
            ${offered.map(
              (tank) =>
                html`<label class="d-flex gap-2 align-items-center px-2 py-1 border-bottom">
                  <input
                    class="form-check-input mt-0"
                    type="checkbox"
                    ?disabled=${!!form.settled}
                    .checked=${live(form.ticked.has(tank.id))}
                    @change=${(event: Event) => act.tick(tank.id, (event.target as HTMLInputElement).checked)}
                  />
                  <strong>${tankLabel(tank)}</strong>
                  <span class="text-secondary">
                    ${[
                      tank.factory && EudrFactories.shortName(tank.factory),
                      showDay(isCompartment(tank) ? tank.lastInputDate : tank.date),
                      tank.grade,
                      `${showNumber(tank.inputDryKg ?? 0)} kg khô`,
                      `${tank.plotCodes?.length ?? 0} lô vườn`,
                    ]
                      .filter(Boolean)
                      .join(' · ')}
                  </span>
                </label>`,
            )}
          </div>`
        : html`<div class="text-secondary">
            Không có hồ hay ngăn đầy nào của nguồn này. Ghi tình trạng “đầy” ở thẻ Hồ phối liệu (Ngăn lưu trữ) trước.
          </div>`
    }
    ${!count && EudrAccess.isAdmin() ? old : nothing}
    <div class="mt-2">
      ${received ? html`<div>📅 Ngày tiếp nhận: <b id="lotReception">${received}</b></div>` : nothing}
      ${
        kinds.length
          ? html`<div id="lotMaterial">
              🧱 Nguyên liệu thực:
              ${kinds.map(
                ([kind, { dry }]) =>
                  html`<span class="k-st">${materials[kind] ?? kind}: ${showNumber(Math.round(dry))} kg khô</span> `,
              )}
            </div>`
          : nothing
      }
      <div id="lotSourceSummary">
        ${count} ${coagulum ? 'ngăn' : 'hồ'} → ${plotCodes.length} lô vườn
        nguồn${factory ? ` · NM ${EudrFactories.shortName(factory)}` : ''}${grade}
      </div>
    </div>`
}

export async function openModal(id?: string) {
  if (!EudrAccess.guard(id ? 'lots:edit' : 'lots:create')) return
  const catalogs = Promise.all([lotStore.loadBaleTypes(), lotStore.loadMatSources()]).catch(console.warn)
  // The book knows the tanks of the lot, and the last number.
  await lotBook.ensureLoaded().catch(console.warn)
  if (!(await readSources(lotById(id)?.blendingRefs, 'full'))) return
  await catalogs
  const lot = lotById(id)
  let settled: Settled | undefined
  try {
    settled = lot && (await settledNow(lotSettled, lot))
  } catch {
    return showToast('Chưa biết lô đã xuất hay đã khai chưa. Kiểm tra mạng rồi thử lại.', 'error')
  }
  if (!act.fill(id, settled)) return showToast('Không tìm thấy lô này. Hãy làm mới danh sách.', 'warning')
  openDialog({
    id: 'lotModal',
    title: id ? 'Sửa Lô Thành Phẩm' : 'Tạo Lô Thành Phẩm',
    size: 'xl',
    body: () =>
      state
        ? html`${settledNotice(state.settled, 'ghi chú')} ${heading(state)} ${notes(state)} ${plan()} ${tanks(state)}
            <div class="k-bar align-items-center mt-2">
              ${busyButton('🔎 Tra WEX', act.suggestWex, { look: 'btn btn-outline-secondary', busy: 'Đang tra…' })}
              <span class="text-secondary" id="lotWexHint">${state.wex}</span>
            </div>`
        : nothing,
    save: { label: '💾 Lưu lô', run: saveLot },
    closed: act.end,
  })
}
