// The settings by which the water is judged: coefficients, limits and early warning.
import { html } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { askOnce } from '#components/dialog'
import { typedNumber } from '#components/fields/number-field'
import { showToast } from '#components/toast'
import type { Limit, ParamKey, StoredThresholds } from '#records/environment'
import { readNumber, showNumber } from '#utils/numbers'
import { judgeBy, KQKF_PARAMS, LIMITED, oddLimits, PARAMS, standardOf, thText, unitOf } from '#moitruong/core/limits'
import { loadDashboard } from '#moitruong/dashboard/dashboard'
import { page } from '#moitruong/page'
import { card, field, mayEdit, settingForm, type Typed } from './setting-form'
import { LIMITS_CHANGED, LIMITS_STAY, writeAudit } from './log'

/**
 * Null, undefined and 0 become an empty field. Rounding is needed because 0.29 * 100 gives
 * 28.999999999999996.
 */
const percent = (fraction: number | null | undefined) => (fraction ? String(Math.round(fraction * 100)) : '')

/**
 * `shown` holds the settings as numbers and `typed` the same as text for the fields. The limits
 * are the raw ones, before the coefficients, because those are what gets stored.
 */
const form = settingForm<StoredThresholds>('thresholds', () => {
  const { RAW_TH, COEF, PRE_PCT } = page.judge
  const typed: Typed = { Kq: typedNumber(COEF.Kq), Kf: typedNumber(COEF.Kf), pre: percent(PRE_PCT) }
  for (const p of LIMITED) {
    const { min, max, pre } = RAW_TH[p]!
    Object.assign(typed, { [`${p} min`]: typedNumber(min), [`${p} max`]: typedNumber(max), [`${p} pre`]: percent(pre) })
  }
  return { shown: { coef: COEF, preAlarmPct: PRE_PCT, ...RAW_TH }, typed }
})

/**
 * Both ends count: 50 and 99 pass. Null does not, so callers check first whether the field was
 * left empty.
 */
const isLevel = (value: number | null): value is number => value !== null && value >= 50 && value <= 99

/** What the fields say, or what is wrong with them. */
export function readLimits(
  typed: Typed,
):
  | { sent: Required<Pick<StoredThresholds, 'coef' | 'preAlarmPct'>> & Partial<Record<ParamKey, Limit>> }
  | { wrong: string } {
  // A missing field reads as an empty one.
  const text = (name: string) => typed[name]?.trim() ?? ''
  const general = readNumber(text('pre'))
  const limits: Partial<Record<ParamKey, Limit>> = {}
  if (text('pre') && !isLevel(general)) return { wrong: 'Cảnh báo sớm chung phải từ 50 đến 99%' }
  // An empty coefficient stays 1, which leaves the limits unchanged.
  const coef = { Kq: 1, Kf: 1 }
  for (const name of ['Kq', 'Kf'] as const) {
    if (!text(name)) continue
    const factor = readNumber(text(name))
    if (factor === null) return { wrong: `Hệ số ${name} phải là số` }
    coef[name] = factor
  }
  // Three lists of labels, filled over all parameters, so that one message can name every field
  // with the same mistake.
  const [noNumber, noLevel, turned]: string[][] = [[], [], []]
  for (const p of LIMITED) {
    const [min, max, pre] = ['min', 'max', 'pre'].map((name) => readNumber(text(`${p} ${name}`)))
    // `readNumber` gives null both for an empty field and for text that is no number; only the
    // second is a mistake, so the text is looked at as well.
    if (['min', 'max'].some((name) => text(`${p} ${name}`) && readNumber(text(`${p} ${name}`)) === null))
      noNumber!.push(PARAMS[p].label)
    // Equal lower and upper limits pass. A missing side is not compared: 6 and nothing is fine, 6
    // and 5 is not.
    if ((min ?? 0) < 0 || (max ?? 0) < 0 || (min !== null && max !== null && min! > max!)) turned!.push(PARAMS[p].label)
    if (text(`${p} pre`) && !isLevel(pre!)) noLevel!.push(PARAMS[p].label)
    // Typed in percent, kept as a fraction: 70 becomes 0.7. Null means that the general level
    // holds.
    limits[p] = { min: min!, max: max!, pre: pre === null ? null : pre! / 100 }
  }
  if (noLevel!.length) return { wrong: `Cảnh báo sớm phải từ 50 đến 99% (hoặc để trống): ${noLevel!.join(', ')}` }
  if (noNumber!.length) return { wrong: `Giới hạn không phải là số: ${noNumber!.join(', ')}` }
  if (turned!.length) return { wrong: `Giới hạn dưới phải nhỏ hơn giới hạn trên, và không âm: ${turned!.join(', ')}` }
  // A wrong general level has returned above, so 85 is reached just for an empty field.
  return { sent: { coef, preAlarmPct: (isLevel(general) ? general : 85) / 100, ...limits } }
}

/**
 * Reads the fields, asks about unusual values, saves, then writes the log and reloads the
 * dashboard. Each refusal on the way ends it before the log is touched.
 */
export async function saveThresholds() {
  if (!mayEdit()) return
  const read = readLimits(form.typed)
  if ('wrong' in read) return showToast(read.wrong, 'error')
  // What was already unusual in the settings shown is not asked about again, only what this change
  // brings in.
  const known = oddLimits(form.shown)
  const odd = oddLimits(read.sent).filter((text) => !known.includes(text))
  if (!(await askOnce(odd, form.typed))) return
  // Kept before saving, since the callback of `form.save` replaces `page.judge` and the log needs
  // both states.
  const before = page.judge
  // The new judge is built from the settings handed to the callback, not from what was typed.
  if (!(await form.save(read.sent, (now) => (page.judge = judgeBy(standardOf(now)))))) return
  // Read from the new judge, so the entry tells what is now in force.
  const { COEF, RAW_TH, prePct } = page.judge
  // Parameters with an early warning level of their own; the others follow the general one.
  const own = LIMITED.filter((p) => RAW_TH[p]!.pre).map((p) => `${PARAMS[p].label} ${prePct(p)}%`)
  const detail = `Kq=${COEF.Kq} Kf=${COEF.Kf} pre-alarm=${prePct()}%${own.length ? ` · riêng: ${own.join(', ')}` : ''}`
  // By these a report that has been filed can still be reckoned.
  const limits = LIMITED.map((p) => [PARAMS[p].label, thText(before, p) || '—', thText(page.judge, p) || '—'] as const)
    .filter(([, was, is]) => was !== is)
    .map(([label, was, is]) => `${label} ${was} → ${is}`)
  // The entry names each limit whose text changed, or says that the limits stayed, as when only a
  // warning level was altered.
  await writeAudit(LIMITS_CHANGED, [detail, ...(limits.length ? limits : [LIMITS_STAY])].join(' · '))
  showToast('Đã lưu ngưỡng', 'success')
  // Its figures depend on the judge that has just been replaced.
  await loadDashboard()
}

export function limitsCard() {
  const { judge } = page
  const { Kq, Kf } = judge.COEF
  // The limit after the coefficients: 75 with Kq 0.9 and Kf 1 gives 67.5. It comes from the judge
  // in force, so typing does not move it before a save.
  const cmax = (p: ParamKey) => {
    const { max } = judge.RAW_TH[p]!
    return KQKF_PARAMS.includes(p) ? ` → Cmax ${max === null ? '—' : showNumber(max * Kq * Kf, 1)}` : ''
  }
  const body = html`<div class="card-body k-bar">
      <div><label class="form-label" for="cfgKq">Hệ số Kq</label>${field(form, 'Kq', 'Hệ số Kq', { id: 'cfgKq' })}</div>
      <div><label class="form-label" for="cfgKf">Hệ số Kf</label>${field(form, 'Kf', 'Hệ số Kf', { id: 'cfgKf' })}</div>
      <div>
        <label class="form-label" for="cfgPre">Cảnh báo sớm chung (%)</label>
        ${field(form, 'pre', 'Cảnh báo sớm chung (%)', { id: 'cfgPre' })}
      </div>
    </div>
    <div class="k-scroll">
      <table class="table k-table k-edit k-stack k-fields">
        <thead>
          <tr>
            <th>Chỉ tiêu</th>
            <th class="k-num">Giới hạn dưới</th>
            <th class="k-num">Giới hạn trên (C)</th>
            <th class="k-num">Cảnh báo sớm riêng (%)</th>
          </tr>
        </thead>
        <tbody>
          ${LIMITED.map((p) => {
            const { label } = PARAMS[p]
            return html`<tr>
              <td>${label}${unitOf(p)}<small class="text-secondary">${cmax(p)}</small></td>
              <td data-label="Dưới">${field(form, `${p} min`, `${label}: giới hạn dưới`, { hint: '—' })}</td>
              <td data-label="Trên (C)">${field(form, `${p} max`, `${label}: giới hạn trên`, { hint: '—' })}</td>
              <td data-label="Sớm (%)">
                ${field(form, `${p} pre`, `${label}: cảnh báo sớm riêng`, {
                  hint: `chung ${judge.prePct()}`,
                  tip: 'Để trống = dùng mức chung',
                })}
              </td>
            </tr>`
          })}
        </tbody>
      </table>
    </div>`
  return card('Ngưỡng QCVN 40:2011/BTNMT, cột A', body, busyButton('💾 Lưu ngưỡng', saveThresholds))
}
