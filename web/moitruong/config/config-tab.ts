// Settings of the waste-water page: coefficients and limits, stations, who gets the alert letters, and the log of changes.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { busyButton } from '#components/busy-button'
import { askOnce } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { typedNumber } from '#components/fields/number-field'
import { failure, redraw, skeleton } from '#components/screens'
import type { AuditEntry, Limit, ParamKey, Recipients, StationSettings, StoredThresholds } from '#records/environment'
import { showDayTime } from '#utils/dates'
import { askBeforeLeaving } from '#utils/page/leaving'
import { onChanged } from '#utils/news'
import { readNumber, showNumber } from '#utils/numbers'
import { stations } from '#moitruong/constants'
import {
  faultsOfLimits,
  judgeBy,
  KQKF_PARAMS,
  LIMITED,
  PARAMS,
  type Standard,
  standardOf,
  thText,
  unitOf,
} from '#moitruong/core/limits'
import { loadDashboard } from '#moitruong/dashboard/dashboard'
import { page, stCoord, stName, toast } from '#moitruong/page'
import {
  LIMITS_CHANGED,
  LIMITS_STAY,
  loadConfigData,
  readAudit,
  save,
  takeRecipients,
  takeStations,
  writeAudit,
} from './store'

/** What the fields hold, by their names. `shown` is what the page knew when it filled them. */
type Typed = Record<string, string>
interface Form<Shown> {
  typed: Typed
  first: string
  shown: Shown
}

const asForm = <Shown>(shown: Shown, typed: Typed): Form<Shown> => ({
  shown: JSON.parse(JSON.stringify(shown)) as Shown,
  typed,
  first: JSON.stringify(typed),
})
const isTouched = ({ typed, first }: Form<unknown>) => JSON.stringify(typed) !== first

const percent = (fraction: number | null | undefined) => (fraction ? String(Math.round(fraction * 100)) : '')

function limitsForm() {
  const { RAW_TH, COEF, PRE_PCT }: Standard = page.judge
  const typed: Typed = { Kq: typedNumber(COEF.Kq), Kf: typedNumber(COEF.Kf), pre: percent(PRE_PCT) }
  for (const p of LIMITED) {
    const { min, max, pre } = RAW_TH[p]!
    Object.assign(typed, { [`${p} min`]: typedNumber(min), [`${p} max`]: typedNumber(max), [`${p} pre`]: percent(pre) })
  }
  const shown: StoredThresholds = { coef: COEF, preAlarmPct: PRE_PCT, ...RAW_TH }
  return asForm(shown, typed)
}

const knownTags = () => (page.STATIONS.length ? page.STATIONS.map(({ tag }) => tag) : Object.keys(stations))

function stationsForm() {
  const typed: Typed = {}
  for (const tag of knownTags()) {
    const [lat, lng] = stCoord(tag) ?? []
    Object.assign(typed, {
      [`${tag} name`]: stName(tag),
      [`${tag} lat`]: typedNumber(lat),
      [`${tag} lng`]: typedNumber(lng),
    })
  }
  return asForm<StationSettings>({ names: page.stationNames, coords: page.stationCoords }, typed)
}

/** A station that is silent for days keeps the people in charge of it. */
const mailTags = () => [...new Set([...knownTags(), ...Object.keys(page.MAIL.byStation)])]

function mailForm() {
  const { emails, enabled, byStation } = page.MAIL
  const typed: Typed = { all: emails.join('\n'), enabled: enabled ? '1' : '' }
  for (const tag of mailTags()) typed[`to ${tag}`] = (byStation[tag] ?? []).join('\n')
  return asForm<Recipients>(page.MAIL, typed)
}

const forms = { limits: limitsForm(), stations: stationsForm(), mail: mailForm() }
askBeforeLeaving(() => Object.values(forms).some(isTouched))
const audit = { entries: null as AuditEntry[] | null, failed: false }

/** Fills the fields anew, but none in which something is typed. */
function fill() {
  if (!isTouched(forms.limits)) forms.limits = limitsForm()
  if (!isTouched(forms.stations)) forms.stations = stationsForm()
  if (!isTouched(forms.mail)) forms.mail = mailForm()
}
onChanged('waterSettings', fill) // a link opens this tab before they have come
export function renderConfig() {
  fill()
  void loadAudit()
  redraw()
}
export { renderConfig as open }

async function loadAudit() {
  try {
    audit.entries = (await readAudit()).reverse()
    audit.failed = false
  } catch (error) {
    console.error('[auditLog]', error)
    audit.failed = true
  }
  redraw()
}

const mayEdit = () => page.isAdmin || (toast('Chỉ Admin được sửa', 'error'), false)
const isLevel = (value: number | null): value is number => value !== null && value >= 50 && value <= 99

// ---- limits

/** What the fields say, or what is wrong with them. */
export function readLimits(
  typed: Typed,
):
  | { sent: Required<Pick<StoredThresholds, 'coef' | 'preAlarmPct'>> & Partial<Record<ParamKey, Limit>> }
  | { wrong: string } {
  const text = (name: string) => typed[name]?.trim() ?? ''
  const general = readNumber(text('pre'))
  const limits: Partial<Record<ParamKey, Limit>> = {}
  if (text('pre') && !isLevel(general)) return { wrong: 'Cảnh báo sớm chung phải từ 50 đến 99%' }
  const coef = { Kq: 1, Kf: 1 }
  for (const name of ['Kq', 'Kf'] as const) {
    if (!text(name)) continue
    const factor = readNumber(text(name))
    if (factor === null) return { wrong: `Hệ số ${name} phải là số từ 0,5 đến 1,5` }
    coef[name] = factor
  }
  const [noNumber, noLevel, turned]: string[][] = [[], [], []]
  for (const p of LIMITED) {
    const [min, max, pre] = ['min', 'max', 'pre'].map((name) => readNumber(text(`${p} ${name}`)))
    if (['min', 'max'].some((name) => text(`${p} ${name}`) && readNumber(text(`${p} ${name}`)) === null))
      noNumber!.push(PARAMS[p].label)
    if ((min ?? 0) < 0 || (max ?? 0) < 0 || (min !== null && max !== null && min! > max!)) turned!.push(PARAMS[p].label)
    if (text(`${p} pre`) && !isLevel(pre!)) noLevel!.push(PARAMS[p].label)
    limits[p] = { min: min!, max: max!, pre: pre === null ? null : pre! / 100 }
  }
  if (noLevel!.length) return { wrong: `Cảnh báo sớm phải từ 50 đến 99% (hoặc để trống): ${noLevel!.join(', ')}` }
  if (noNumber!.length) return { wrong: `Giới hạn không phải là số: ${noNumber!.join(', ')}` }
  if (turned!.length) return { wrong: `Giới hạn dưới phải nhỏ hơn giới hạn trên, và không âm: ${turned!.join(', ')}` }
  const { wrong } = faultsOfLimits({ coef, ...limits })
  if (wrong.length) return { wrong: wrong.join(' · ') }
  return { sent: { coef, preAlarmPct: (isLevel(general) ? general : 85) / 100, ...limits } }
}

export async function saveThresholds() {
  if (!mayEdit()) return
  const read = readLimits(forms.limits.typed)
  if ('wrong' in read) return toast(read.wrong, 'error')
  if (!(await askOnce(faultsOfLimits(read.sent).odd, forms.limits))) return
  const before = page.judge
  try {
    page.judge = judgeBy(standardOf(await save<StoredThresholds>('thresholds', forms.limits.shown, read.sent)))
    forms.limits = limitsForm()
    redraw()
  } catch (error) {
    return toast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
  const { COEF, RAW_TH, prePct } = page.judge
  const own = LIMITED.filter((p) => RAW_TH[p]!.pre).map((p) => `${PARAMS[p].label} ${prePct(p)}%`)
  const detail = `Kq=${COEF.Kq} Kf=${COEF.Kf} pre-alarm=${prePct()}%${own.length ? ` · riêng: ${own.join(', ')}` : ''}`
  // By these a report that has been filed can still be reckoned.
  const limits = LIMITED.map((p) => [PARAMS[p].label, thText(before, p) || '—', thText(page.judge, p) || '—'] as const)
    .filter(([, was, is]) => was !== is)
    .map(([label, was, is]) => `${label} ${was} → ${is}`)
  await writeAudit(LIMITS_CHANGED, [detail, ...(limits.length ? limits : [LIMITS_STAY])].join(' · '))
  toast('Đã lưu ngưỡng', 'success')
  renderConfig()
  await loadDashboard()
}

// ---- stations

const isHere = (lat: number | null, lng: number | null) =>
  lat === null || lng === null || (lat > 8 && lat < 24 && lng > 102 && lng < 110)

export async function saveStations() {
  if (!mayEdit()) return
  const { typed, shown } = forms.stations
  const sent = { names: {} as Record<string, string>, coords: {} as Record<string, [number, number]> }
  for (const tag of knownTags()) {
    const name = typed[`${tag} name`]?.trim()
    const [lat, lng] = [readNumber(typed[`${tag} lat`]), readNumber(typed[`${tag} lng`])]
    const unread = ['lat', 'lng'].some(
      (one) => typed[`${tag} ${one}`]?.trim() && readNumber(typed[`${tag} ${one}`]) === null,
    )
    if (unread || !isHere(lat, lng)) return toast(`Toạ độ của ${name || tag} không nằm ở Việt Nam`, 'error')
    if (name) sent.names[tag] = name
    if (lat !== null && lng !== null) sent.coords[tag] = [lat, lng]
  }
  try {
    takeStations(await save<StationSettings>('stations', shown, sent))
    forms.stations = stationsForm()
    redraw()
  } catch (error) {
    return toast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
  await writeAudit('Sửa trạm (tên/toạ độ)', knownTags().map(stName).join(', '))
  toast('Đã lưu trạm', 'success')
  renderConfig()
  await loadDashboard()
}

// ---- letters

/** Addresses stand one a line; people also part them by commas, semicolons and blanks. */
export const addresses = (text = '') => [...new Set(text.split(/[\s,;]+/).filter(Boolean))]
const isAddress = (text: string) => /^[^\s@<>"']+@[^\s@<>"']+\.[^\s@<>"'.]+$/.test(text)

export async function saveRecipients() {
  if (!mayEdit()) return
  const { typed, shown } = forms.mail
  const emails = addresses(typed.all)
  const byStation = Object.fromEntries(mailTags().map((tag) => [tag, addresses(typed[`to ${tag}`])]))
  const wrong = [...emails, ...Object.values(byStation).flat()].filter((one) => !isAddress(one))
  if (wrong.length) return toast(`Email sai định dạng: ${wrong.join(', ')}`, 'error')
  try {
    takeRecipients(await save<Recipients>('alertRecipients', shown, { emails, enabled: !!typed.enabled, byStation }))
    forms.mail = mailForm()
    redraw()
  } catch (error) {
    return toast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
  const { MAIL } = page
  const each = mailTags().map((tag) => ` · ${stName(tag)}: ${MAIL.byStation[tag]?.length ?? 0}`)
  const detail = `Tất cả trạm: ${MAIL.emails.length}${each.join('')} · ${MAIL.enabled ? 'bật' : 'tắt'}`
  await writeAudit('Sửa email nhận cảnh báo', detail)
  toast('Đã lưu danh sách email', 'success')
  renderConfig()
}

// ---- the view

const write =
  (typed: Typed, name: string) =>
  ({ target }: Event) => {
    typed[name] = (target as HTMLInputElement).value
  }

const field = (
  typed: Typed,
  name: string,
  label: string,
  { id, hint, tip }: { id?: string; hint?: string; tip?: string } = {},
) =>
  html`<input
    class="form-control form-control-sm text-end"
    id=${id ?? nothing}
    inputmode="decimal"
    autocomplete="off"
    aria-label=${label}
    placeholder=${hint ?? nothing}
    title=${tip ?? nothing}
    .value=${live(typed[name] ?? '')}
    @input=${write(typed, name)}
  />`

const card = (title: string, body: unknown, button: unknown = nothing) =>
  html`<section class="card">
    <div class="card-header"><h2 class="h6 m-0">${title}</h2></div>
    ${body} ${button === nothing ? nothing : html`<div class="card-footer">${button}</div>`}
  </section>`

function limits() {
  const { typed } = forms.limits
  const { judge } = page
  const { Kq, Kf } = judge.COEF
  const cmax = (p: ParamKey) => {
    const { max } = judge.RAW_TH[p]!
    return KQKF_PARAMS.includes(p) ? ` → Cmax ${max === null ? '—' : showNumber(max * Kq * Kf, 1)}` : ''
  }
  const body = html`<div class="card-body k-bar">
      <div>
        <label class="form-label" for="cfgKq">Hệ số Kq</label>${field(typed, 'Kq', 'Hệ số Kq', { id: 'cfgKq' })}
      </div>
      <div>
        <label class="form-label" for="cfgKf">Hệ số Kf</label>${field(typed, 'Kf', 'Hệ số Kf', { id: 'cfgKf' })}
      </div>
      <div>
        <label class="form-label" for="cfgPre">Cảnh báo sớm chung (%)</label>
        ${field(typed, 'pre', 'Cảnh báo sớm chung (%)', { id: 'cfgPre' })}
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
              <td data-label="Dưới">${field(typed, `${p} min`, `${label}: giới hạn dưới`, { hint: '—' })}</td>
              <td data-label="Trên (C)">${field(typed, `${p} max`, `${label}: giới hạn trên`, { hint: '—' })}</td>
              <td data-label="Sớm (%)">
                ${field(typed, `${p} pre`, `${label}: cảnh báo sớm riêng`, {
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

function stationList() {
  const { typed } = forms.stations
  const body = html`<div class="k-scroll">
    <table class="table k-table k-edit k-stack k-fields">
      <thead>
        <tr>
          <th>Mã trạm</th>
          <th>Tên hiển thị</th>
          <th class="k-num">Vĩ độ (lat)</th>
          <th class="k-num">Kinh độ (lng)</th>
        </tr>
      </thead>
      <tbody>
        ${repeat(
          knownTags(),
          (tag) => tag,
          (tag) =>
            html`<tr>
              <td>${tag}</td>
              <td class="k-whole">
                <input
                  class="form-control form-control-sm"
                  style="min-width:12rem"
                  aria-label="Tên hiển thị của ${tag}"
                  .value=${live(typed[`${tag} name`] ?? '')}
                  @input=${write(typed, `${tag} name`)}
                />
              </td>
              <td data-label="Vĩ độ">${field(typed, `${tag} lat`, `Vĩ độ của ${tag}`)}</td>
              <td data-label="Kinh độ">${field(typed, `${tag} lng`, `Kinh độ của ${tag}`)}</td>
            </tr>`,
        )}
      </tbody>
    </table>
  </div>`
  return card('Trạm quan trắc', body, busyButton('💾 Lưu trạm', saveStations))
}

const mailBox = (name: string, label: unknown, hint: string, rows: number) =>
  html`<div>
    <label class="form-label" for="mail ${name}">${label}</label>
    <textarea
      class="form-control"
      id="mail ${name}"
      rows=${rows}
      placeholder=${hint}
      .value=${live(forms.mail.typed[name] ?? '')}
      @input=${write(forms.mail.typed, name)}
    ></textarea>
  </div>`

export const renderMailBox = () =>
  repeat(
    mailTags(),
    (tag) => tag,
    (tag) => {
      const label = html`🏭 ${stName(tag)} <small class="text-secondary">${tag}</small>`
      return mailBox(`to ${tag}`, label, 'Người phụ trách trạm này', 2)
    },
  )

function recipients() {
  const { typed } = forms.mail
  const body = html`<div class="card-body d-grid gap-3">
    <label class="form-check">
      <input
        type="checkbox"
        class="form-check-input"
        .checked=${live(!!typed.enabled)}
        @change=${({ target }: Event) => (typed.enabled = (target as HTMLInputElement).checked ? '1' : '')}
      />
      Gửi email khi có cảnh báo mới
    </label>
    ${mailBox('all', 'Nhận cảnh báo của tất cả trạm (mỗi dòng một địa chỉ)', '', 3)} ${renderMailBox()}
  </div>`
  return card('Email nhận cảnh báo', body, busyButton('💾 Lưu danh sách email', saveRecipients))
}

function log() {
  const { entries, failed } = audit
  const none = html`<div class="card-body text-secondary">Chưa có thay đổi nào được ghi.</div>`
  const table = () =>
    html`<div class="k-scroll" style="max-height:24rem">
      <table class="table k-table k-stack">
        <thead>
          <tr>
            <th>Thời gian</th>
            <th>Người</th>
            <th>Thao tác</th>
            <th>Chi tiết</th>
          </tr>
        </thead>
        <tbody>
          ${entries!.map(
            ({ ts, user, action, detail }) =>
              html`<tr>
                <td>${showDayTime(ts)}</td>
                <td>${user}</td>
                <td>${action}</td>
                <td class="k-wrap">${detail}</td>
              </tr>`,
          )}
        </tbody>
      </table>
    </div>`
  const body = failed
    ? failure('Không tải được nhật ký.', '', () => void loadAudit())
    : !entries
      ? skeleton()
      : entries.length
        ? table()
        : none
  return card('Nhật ký thay đổi', body)
}

export const view = () =>
  page.configFailed
    ? failure('Không đọc được cấu hình đã lưu.', 'Chưa sửa được gì cho tới khi đọc được.', () => {
        void loadConfigData().then(renderConfig)
      })
    : [limits(), stationList(), recipients(), log()]
