// The dialog of the process parameters. What the factory changes lies over the defaults, at once for everybody.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { ask, askOnce } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { unlessTyped } from '#components/fields/unless-typed'
import { showToast } from '#components/toast'
import type { Indicator, KindParameters, Limit, LimitSet, WorkbookSettings } from '#records/latex-workbook'
import { FAC } from '#records/latex-workbook'
import { mineStays } from '#utils/together/both-told'
import { db, runTransaction, setDoc } from '#utils/db'
import { fieldAt, withFields } from '#utils/documents/field-at'
import { merge } from '#utils/together/merge'
import { showExact, toNumber } from './core/numbers'
import { formCell, valueIn, cellNumber, dongModal, moModal, refuse } from './cells'
import {
  defaultSettings,
  DV_CT,
  effectiveSettings,
  LATEX_KINDS,
  PTN,
  SPEC,
  TCVN6314,
  TEN_CH,
  TEN_CT,
  tenLoai,
  TY_TRONG,
} from './specification'
import { addToWorkbook, mayOrRefuse, mayDo, refCauHinh, rowStamps, TabLyTam } from './workbook'

/**
 * Each of these keys holds a single number, so thresholdCard gives it one cell, with a path such
 * as SPEC.HA.nh3TC.
 */
const thresholds = ['xlVFA', 'xlKOH', 'dbVFA', 'dbKOH', 'vitSkimDRC', 'nh3TC'] as const
/**
 * These hold a range and get two cells. Their paths end in .min and .max, which lets crossedLimit
 * compare them just like the limits of a table.
 */
const doses = ['laurat', 'tmtd'] as const

/** A cell carries the path of its value; by these paths the dialog is saved. */
const limitCell = (path: string, value: number | null | undefined, label: string) =>
  html`<input
    class="form-control form-control-sm text-end"
    style="width:6.5rem"
    data-cf=${path}
    aria-label=${label}
    inputmode="decimal"
    autocomplete="off"
    ?disabled=${!mayDo('edit', true)}
    .value=${unlessTyped(cellNumber(value))}
  />`

/**
 * A row has room for one remark: with both flags set, the one for the lower bound wins.
 */
const noteOf = ({ minEx, maxEx }: Limit) =>
  minEx ? 'lớn hơn (không lấy bằng)' : maxEx ? 'nhỏ hơn (không lấy bằng)' : ''

/** The limits of a set; a bound that a limit lacks cannot be given here. */
const limitTable = (pre: string, limits: LimitSet) =>
  html`<div class="k-scroll">
    <table class="table table-sm k-table m-0">
      <thead>
        <tr>
          <th>Chỉ tiêu</th>
          <th>Tối thiểu</th>
          <th>Tối đa</th>
          <th>Ghi chú</th>
        </tr>
      </thead>
      <tbody>
        ${(Object.entries(limits) as [Indicator, Limit][]).map(([key, limit]) => {
          const name = TEN_CT[key] ?? key
          const bound = (which: 'min' | 'max', label: string) =>
            limit[which] === undefined ? nothing : limitCell(`${pre}.${key}.${which}`, limit[which], `${name} ${label}`)
          return html`<tr>
            <td>${name}${DV_CT[key] ? ` (${DV_CT[key]})` : ''}</td>
            <td>${bound('min', 'tối thiểu')}</td>
            <td>${bound('max', 'tối đa')}</td>
            <td class="k-wrap text-secondary">${noteOf(limit)}</td>
          </tr>`
        })}
      </tbody>
    </table>
  </div>`

const card = (title: string, content: unknown) =>
  html`<div class="col-12 col-lg-6">
    <section class="card h-100">
      <h4 class="card-header h6 m-0">${title}</h4>
      ${content}
    </section>
  </div>`

const line = (label: unknown, cells: unknown) =>
  html`<div class="d-flex gap-2 align-items-center justify-content-between">
    <span>${label}</span><span class="d-flex gap-1 align-items-center flex-none">${cells}</span>
  </div>`

const thresholdCard = (pre: string, spec: KindParameters) =>
  html`<div class="card-body d-grid gap-2">
    ${thresholds.map((key) => line(TEN_CH[key], limitCell(`${pre}.${key}`, spec[key], TEN_CH[key])))}
    ${doses.map((key) =>
      line(TEN_CH[key], [
        limitCell(`${pre}.${key}.min`, spec[key].min, `${TEN_CH[key]} từ`),
        '–',
        limitCell(`${pre}.${key}.max`, spec[key].max, `${TEN_CH[key]} đến`),
      ]),
    )}
  </div>`

/**
 * A field added here with limitCell reaches luuCauHinh by itself, since the cells are collected by
 * data-cf. The density is the exception: it is read by its id cfTyTrong and has its own checks
 * there.
 */
function body() {
  // Without a name the line about the last change is left out. A time such as 2026-05-20T08:15:30
  // is shown as 2026-05-20 08:15.
  const { suaBoi, suaLuc = '' } = TabLyTam._cauHinh ?? {}
  return html`<div class="col-12 text-secondary">
      Mặc định theo QT-NMVA-03 (HA) / QT-NMVA-04 (LA) hiệu lực 15/5/2026 và TCVN 6314:2013. Khi quy trình soát xét lại
      hoặc khách hàng có yêu cầu riêng thì sửa ở đây — áp dụng ngay cho mọi người. Ô trống = dùng mặc định.
      ${suaBoi ? html`<div>Sửa lần cuối: ${suaBoi} · ${suaLuc.slice(0, 16).replace('T', ' ')}</div>` : nothing}
    </div>
    ${LATEX_KINDS.map((kind) => {
      const [spec, pre] = [SPEC[kind], `SPEC.${kind}`]
      return html`<h3 class="h6 col-12 mt-3 mb-0">${tenLoai(kind)} — ${spec.qt}</h3>
        ${card(TEN_CH.nap, limitTable(`${pre}.nap`, spec.nap))} ${card(TEN_CH.tc, limitTable(`${pre}.tc`, spec.tc))}
        ${card('Ngưỡng xử lý & hóa chất', thresholdCard(pre, spec))}
        ${card('TCVN 6314:2013 — điều kiện được xuất hàng', limitTable(`TCVN6314.${kind}`, TCVN6314[kind]))}`
    })}
    <h3 class="h6 col-12 mt-3 mb-0">Quy đổi</h3>
    ${formCell('cfTyTrong', 'Tỷ trọng latex ly tâm mặc định (kg/lít)', TY_TRONG, {
      type: 'num',
      disabled: !mayDo('edit', true),
    })}
    <h3 class="h6 col-12 mt-3 mb-0">Phòng kiểm nghiệm (dung dịch chuẩn)</h3>
    <div class="col-12 d-grid gap-2">
      ${line(
        'Nồng độ HCl chuẩn độ NH₃ (N) — mẫu 3a10 ghi 0,1N',
        limitCell('PTN.nHCl', PTN.nHCl, 'Nồng độ HCl chuẩn độ NH₃ (N)'),
      )}
      ${line(
        'Nồng độ KOH chuẩn độ chỉ số KOH (N) theo HD-QLCL-31 — để trống thì phòng KN gõ thẳng chỉ số KOH',
        limitCell('PTN.cKOH', PTN.cKOH, 'Nồng độ KOH chuẩn độ chỉ số KOH (N)'),
      )}
    </div>`
}

/** As the dialog first showed them. */
let opened: WorkbookSettings = {}

/**
 * Those who may not edit can still open the dialog to read it: the cells are disabled, and neither
 * saving nor restoring is offered.
 */
export function moCauHinh() {
  const may = mayDo('edit', true)
  // Kept as the base that storeCells compares with. Taken at saving time instead, it would hide
  // what colleagues changed while the dialog was open.
  opened = TabLyTam._cauHinh ?? {}
  moModal('⚙ Thông số QTCN — Ve Zev I2', body, {
    size: 'xl',
    save: may ? luuCauHinh : undefined,
    buttons: may
      ? busyButton('Khôi phục mặc định QTCN', khoiPhucCauHinh, { look: 'btn btn-outline-secondary' })
      : undefined,
  })
}

/** A text that is no number as a whole: "0,05x" is a slip, not 0.05. */
const isNumber = (text: string) => /^[+-]?(\d+([.,]\d+)?|\d{1,3}(\.\d{3})+,\d+)$/.test(text.replace(/\s/g, ''))

/** What the cells hold, by their paths; or the first text that is no number. */
export function readCells(
  cells: Iterable<{ path: string; text: string }>,
): { settings: WorkbookSettings } | { wrong: string } {
  // Both tables have their kinds even when all cells are empty; other branches, such as PTN, come
  // into being with their first value.
  const settings: Record<string, unknown> = { SPEC: { HA: {}, LA: {} }, TCVN6314: { HA: {}, LA: {} } }
  for (const { path, text } of cells) {
    // An empty cell leaves no key behind. storeCells reads the missing key as null, which means
    // back to the default.
    if (!text) continue
    const value = isNumber(text) ? toNumber(text) : null
    // The first bad text ends the reading, so a caller gets either the whole set or no settings at
    // all.
    if (value === null) return { wrong: text }
    const steps = path.split('.')
    const last = steps.pop()!
    let place = settings
    // Walks to the parent of the value: for SPEC.HA.nap.drc.min the steps are SPEC, HA, nap and
    // drc, and min was taken off before as the key to set.
    for (const step of steps) place = (place[step] ??= {}) as Record<string, unknown>
    place[last] = value
  }
  return { settings: settings as WorkbookSettings }
}

/** One digit more or less, and failed latex may leave: such a limit is asked about. */
const SLIP_FACTOR = 3
/**
 * Answers a list of one line or none, so that flatMap gathers the questions of all cells. The
 * measure is the default, not what was stored last: with a default of 60 anything from 20 to 180
 * passes, while 6 or 600 is asked about.
 */
function farFromDefault({ dataset, value, ariaLabel }: HTMLInputElement) {
  const usual = dataset
    .cf!.split('.')
    .reduce<unknown>((place, step) => (place as Record<string, unknown>)?.[step], defaultSettings)
  const typed = toNumber(value)
  // An empty cell, or a path without a default number, raises no question. With a default of 0 any
  // other number does, as three times zero is still zero.
  if (typeof usual !== 'number' || typed === null || (typed <= usual * SLIP_FACTOR && typed >= usual / SLIP_FACTOR))
    return []
  return [`${ariaLabel}: ${value}, mặc định ${showExact(usual)}`]
}

/** The cell of a lower limit above its upper one: no latex would pass. Empty ones have the usual value. */
function crossedLimit(cells: readonly HTMLInputElement[]) {
  const limitOf = (path: string) => {
    const typed = toNumber(cells.find(({ dataset }) => dataset.cf === path)?.value)
    // An emptied bound counts with its default, because that is what will apply: a minimum of 62
    // over an empty maximum whose default is 60 is crossed.
    return typed ?? (fieldAt(defaultSettings, path) as number | undefined)
  }
  return cells.find(({ dataset: { cf = '' } }) => {
    // For a path that does not end in min the replacement changes nothing and both values are the
    // same, so the next line has to sort such cells out. Equal bounds are allowed.
    const [least, most] = ['min', 'max'].map((bound) => limitOf(cf.replace(/min$/, bound)))
    return cf.endsWith('.min') && least !== undefined && most !== undefined && least > most
  })
}

/**
 * Refusals come first, then the question about unusual values, then the write, so nobody confirms
 * figures that would be turned down anyway. The right to edit is checked again because this
 * function is also handed to the workbook and can be called without the dialog. A failed write is
 * not caught here and rejects to the caller.
 */
export async function luuCauHinh() {
  if (!mayOrRefuse('edit', true)) return false
  const cells = [...document.querySelectorAll<HTMLInputElement>('#ltModalB [data-cf]')]
  const read = readCells(cells.map((cell) => ({ path: cell.dataset.cf!, text: cell.value.trim() })))
  if ('wrong' in read) return refuse(`Số không hợp lệ: ${read.wrong}`)
  // Needs the check by readCells before it: from here on each text is empty or a whole number, so
  // a null from a cell can be taken as empty.
  const crossed = crossedLimit(cells)
  if (crossed) return refuse(`${crossed.ariaLabel} ${crossed.value}: lớn hơn mức tối đa`)
  const density = valueIn('cfTyTrong').trim()
  const densityTyped = toNumber(density)
  if (density && (densityTyped === null || !isNumber(density))) return refuse(`Số không hợp lệ: ${density}`)
  // Both ends are allowed, 0.8 as well as 1.1; an empty cell skips the range and is stored as
  // null.
  if (densityTyped !== null && (densityTyped < 0.8 || densityTyped > 1.1))
    return refuse('Tỷ trọng phải trong 0,8 – 1,1 kg/lít')
  if (!(await askOnce(cells.flatMap(farFromDefault), cells[0] ?? document))) return false
  // The keys of this map decide which paths are compared and stored, the labels serve the message.
  // TY_TRONG is added by hand because its cell is not among those collected.
  const names = new Map(cells.map(({ dataset, ariaLabel }) => [dataset.cf!, ariaLabel ?? '']))
  const both = await storeCells(names.set('TY_TRONG', 'Tỷ trọng'), { ...read.settings, TY_TRONG: densityTyped })
  if (both.length) showToast(mineStays(both), 'warning')
  else showToast('Đã lưu thông số QTCN — áp dụng ngay', 'success')
  return true
}

/** What colleagues have changed since the dialog was opened stays. Answers where both changed the same, by the cells' names. */
async function storeCells(names: ReadonlyMap<string, string>, mine: WorkbookSettings) {
  // Flattens settings to one value per path, with null for what is missing, so that all three
  // sides of the merge have the same keys.
  const valuesOf = (settings: object) =>
    Object.fromEntries([...names.keys()].map((path) => [path, fieldAt(settings, path) ?? null]))
  let both: string[] = []
  const told = (path: string, { stored }: { stored: unknown }) => {
    // A path such as SPEC.LA.nap.drc.min names its kind, which is put before the label; PTN.nHCl
    // belongs to no kind and gets none.
    const kind = LATEX_KINDS.find((one) => path.includes(`.${one}.`))
    both.push(`${kind ? `${tenLoai(kind)}, ` : ''}${names.get(path)} ${showExact(stored as number | null)}`)
  }
  await runTransaction(db, async (transaction) => {
    // The transaction may run this function again when the document changes meanwhile; without the
    // reset a path would be reported twice.
    both = []
    const stored = ((await transaction.get(refCauHinh())).data() ?? {}) as WorkbookSettings
    // The cells show effective values, so both sides are brought to that form. Compared raw, an
    // untouched cell showing a default would look like a change against a missing value.
    const [shown, now] = [opened, stored].map((settings) => valuesOf(effectiveSettings(settings)))
    const merged = merge({ shown, mine: valuesOf(mine), stored: now }, { both: told })!
    // A null is dropped so that the default applies again. TY_TRONG alone is written as null, as
    // khoiPhucCauHinh does too.
    const given = Object.entries(merged).filter(([path, value]) => value !== null || path === 'TY_TRONG')
    const settings = withFields({ SPEC: {}, TCVN6314: {} }, Object.fromEntries(given))
    // Replaces the whole document, so a path left out above is really gone from it.
    transaction.set(refCauHinh(), { ...settings, factory: FAC, ...rowStamps() })
  })
  return both
}

/** The document is replaced whole. */
const store = (settings: WorkbookSettings) => setDoc(refCauHinh(), { ...settings, factory: FAC, ...rowStamps() })

/**
 * Unlike storeCells this merges nothing: changes that colleagues saved in the meantime go as well.
 */
async function khoiPhucCauHinh() {
  if (!mayOrRefuse('edit', true)) return
  const sure = await ask({
    title: 'Khôi phục mặc định QTCN',
    text: 'Bỏ mọi chỉnh sửa, quay về thông số mặc định theo QT-NMVA-03/04 (15/5/2026) và TCVN 6314:2013?',
    yes: 'Khôi phục',
  })
  if (!sure) return
  try {
    // PTN needs no mention, since whatever is not named here disappears with the old document.
    await store({ SPEC: {}, TCVN6314: {}, TY_TRONG: null })
    // Reached after a successful write; on an error the dialog stays open and the message gives
    // the reason.
    dongModal()
    showToast('Đã khôi phục mặc định', 'success')
  } catch (error) {
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
}

addToWorkbook({ moCauHinh, luuCauHinh, khoiPhucCauHinh, _bangBo: limitTable })
