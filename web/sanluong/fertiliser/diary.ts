// The form of one application in the diary, with its photos and the place where it was made, held against the lot's plan.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices, suggestions } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { askOnce, showAlert } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { openFieldForm } from '#components/forms/field-form'
import { settleNumber, typedNumber } from '#components/fields/number-field'
import { redraw } from '#components/screens'
import { bounds } from '#components/forms/stands'
import { DIARY_FIELDS, type DiaryRow, FERTILISER_DIARY, type LotPlan } from '#records/fertiliser'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { readLotPlace } from '#sanluong/lots/former-places'
import { newCode } from '#utils/codes'
import { collection, db, doc, runTransaction } from '#utils/db'
import { isDay, showDay, today } from '#utils/dates'
import { evidenceForm, type HeldEvidence } from '#sanluong/evidence-form'
import { readAmount, readNumber, round, showNumber } from '#utils/numbers'
import { networkIsAway, whenSent } from '#utils/network'
import { notify } from '#utils/notify'
import { readMany } from '#utils/lists/whole-collection'
import {
  amountsByKind,
  historyChanges,
  chinhThuc,
  dtBon,
  hangMuc,
  isFertilised,
  applicationNumber,
  mergedAmounts,
  nothingApplied,
  plannedLot,
  thucHien,
} from './calculations'
import { APPLICATIONS, PP_MD, TEN, FERTILISER_LETTERS } from './constants'
import {
  isWriteBlocked,
  addHistory,
  catalogLots,
  teamCodeOf,
  mayWriteLot,
  SanluongBonPhan,
  stamp,
  programme,
} from './programme'
import { diaryEntry } from './diary-entry'
import { amountsFor, doubtsOf, excessOf, otherYear, problemOf } from './diary-rules'
import { diaryFilter, mayEditRow, type PlaceVerdict, viTriSoVoiLo } from './diary-rows'
import { showBags, showHectares, kindsText, requireReason } from './texts'
import { merge } from '#utils/together/merge'

// ---- the open form

interface Form {
  row?: DiaryRow
  loCode: string
  ngay: string
  lan: 1 | 2
  bao: string[]
  dtBon: string
  /** The area that the form itself filled in: it follows the lot. */
  filled: string
  pp: string
  /** The lot's method, where the form took it over: it follows the lot as well. */
  filledPp?: string
  ghiChu: string
}
let form: Form
const planHere = (): LotPlan | undefined => {
  const key = lotKeyOf(form.loCode)
  return key ? programme.plans.find((plan) => plan.loKey === key) : undefined
}
/** What the diary has of the lot, without the row that is being edited. */
const othersHere = (plan: LotPlan) =>
  programme.diary.filter((row) => row.loKey === plan.loKey && row.id !== form.row?.id)
const appliedHere = (plan: LotPlan) => thucHien(othersHere(plan))[plan.loKey] ?? nothingApplied()
const plannedHere = (plan: LotPlan) => amountsFor(form.lan, chinhThuc(programme.cfg, plan))

const entered = () => ({
  ngay: form.ngay,
  lan: form.lan,
  bao: form.bao.map((text) => (text.trim() ? (readAmount(text) ?? NaN) : 0)),
  dtBon: round(readNumber(form.dtBon) ?? 0, 4),
})

/** What the record would exceed. */
function _nkCheck(): string[] {
  const plan = planHere()
  return plan ? excessOf(entered(), plan, plannedHere(plan), appliedHere(plan)) : []
}

const areaOf = (plan: LotPlan) => (dtBon(plan) > 0 ? typedNumber(round(dtBon(plan), 2), { decimals: 2 }) : '')

/** The lot was chosen, or another application of it. */
function _nkLo(otherApplication = false, first = false) {
  const plan = planHere()
  if (plan && !first) {
    if (!form.row && !otherApplication) {
      const items = hangMuc(chinhThuc(programme.cfg, plan))
      const firstOpen = items.includes('vc1') && appliedHere(plan).ha.vc1 < dtBon(plan) - 0.005
      const onlyOrganic = !items.includes('vc1') && !items.includes('vc2') && items.includes('hcvs')
      form.lan = !onlyOrganic && (firstOpen || !items.includes('vc2')) ? 1 : 2
    }
    if (!otherApplication && plan.pp && (!form.row || form.pp === form.filledPp)) form.pp = form.filledPp = plan.pp
    if (!form.dtBon.trim() || form.dtBon === form.filled) form.dtBon = form.filled = areaOf(plan)
  }
  redraw()
}

const verdictText = ({ kq, m }: PlaceVerdict) =>
  ({ trong: '✓ tại lô', ngoai: `⚠ cách ranh lô ${showNumber(m)} m`, khongranh: 'lô chưa có ranh trên bản đồ' })[kq]

const proof = evidenceForm({
  folder: 'sanluong/bonphan',
  lot: () => planHere()?.loCode,
  keeps: true,
  verdict(position) {
    const plan = planHere()
    const verdict = plan && viTriSoVoiLo(plan.loKey, position)
    return verdict && verdictText(verdict)
  },
})

function planBox() {
  const plan = planHere()
  if (!plan)
    return form.loCode.trim()
      ? html`<p class="text-warning-emphasis">
          ⚠ Lô này không có trong kế hoạch ${programme.nam} (hoặc không thuộc đội/điểm tiếp nhận của bạn).
        </p>`
      : nothing
  const [planned, applied] = [plannedHere(plan), amountsFor(form.lan, appliedHere(plan))]
  const left = planned.map((kg, kind) => kg - applied[kind]!)
  const line = (label: string, amounts: readonly number[], warn = false) =>
    html`<tr>
      <td>${label}</td>
      ${FERTILISER_LETTERS.map((name, kind) => {
        const kg = amounts[kind]!
        const look = warn && kg < 0 ? 'k-num text-danger' : 'k-num'
        return html`<td class=${look} data-label=${kind === 3 ? `${name} cả năm` : name}>${showBags(kg)} bao</td>`
      })}
    </tr>`
  return html`<div class="card mb-3">
    <div class="card-body py-2">
      <b>${plan.loCode}</b> · đội ${plan.doi} · ${plan.vc} · ${isFertilised(plan) ? plan.cocau : 'không bón'} · DT bón
      <b>${showHectares(dtBon(plan))} ha</b>
    </div>
    <div class="k-scroll">
      <table class="table k-table k-stack mb-0">
        <thead>
          <tr>
            <th>Lần ${form.lan}</th>
            ${TEN.map((name, kind) => html`<th class="k-num">${name}${kind === 3 ? ' (cả năm)' : ''}</th>`)}
          </tr>
        </thead>
        <tbody>
          ${line('Kế hoạch', planned)} ${line('Đã bón', applied)} ${line('Còn lại', left, true)}
        </tbody>
      </table>
    </div>
  </div>`
}

const field = (label: string, input: unknown, look = 'form-label col-6 col-md-4') =>
  html`<label class=${look}>${label} ${input}</label>`

function body() {
  const input = (name: 'dtBon' | 'ghiChu', more: { decimal?: boolean } = {}) =>
    html`<input
      class="form-control"
      inputmode=${more.decimal ? 'decimal' : 'text'}
      .value=${form[name]}
      @input=${({ target }: Event) => {
        form[name] = (target as HTMLInputElement).value
        redraw()
      }}
      @change=${({ target }: Event) => {
        if (more.decimal) settleNumber(target as HTMLInputElement, bounds(DIARY_FIELDS, name))
      }}
    />`
  const [warnings, yearProblem] = [_nkCheck(), otherYear(form.ngay, programme.nam)]
  const plans = programme.plans.filter(mayWriteLot)
  const lots = plans.map(({ loCode }) => loCode)
  return html`<div class="row g-2">
      ${field(
        'Lô',
        html`<input
            class="form-control"
            list="bpNkLots"
            autocomplete="off"
            .value=${form.loCode}
            @change=${({ target }: Event) => {
              form.loCode = plannedLot((target as HTMLInputElement).value, plans, catalogLots())
              _nkLo()
            }}
          />
          <datalist id="bpNkLots">${suggestions(lots)}</datalist>`,
      )}
      ${field(
        'Ngày bón',
        dateField({
          value: form.ngay,
          past: true,
          change(day: string) {
            form.ngay = day
            redraw()
          },
        }),
      )}
      ${field(
        'Lần bón',
        html`<select
          class="form-select"
          @change=${({ target }: Event) => {
            form.lan = applicationNumber((target as HTMLSelectElement).value)
            _nkLo(true)
          }}
        >
          ${choices(APPLICATIONS, String(form.lan))}
        </select>`,
      )}
    </div>
    ${yearProblem ? html`<p class="text-danger">${yearProblem}</p>` : nothing} ${planBox()}
    <div class="row g-2 align-items-end">
      ${TEN.map((name, kind) =>
        field(
          `${name} (bao)`,
          html`<input
            class="form-control text-end"
            inputmode="numeric"
            .value=${form.bao[kind]!}
            @input=${({ target }: Event) => {
              form.bao[kind] = (target as HTMLInputElement).value
              redraw()
            }}
          />`,
          'form-label col-6 col-md-3',
        ),
      )}
      ${field('DT đã bón (ha)', input('dtBon', { decimal: true }))}
      ${field(
        'PP bón',
        html`<select
          class="form-select"
          @change=${({ target }: Event) => (form.pp = (target as HTMLSelectElement).value)}
        >
          ${choices([...new Set([...(programme.cfg?.ppList ?? PP_MD), form.pp])].filter(Boolean), form.pp, '—')}
        </select>`,
      )}
      ${field('Ghi chú', input('ghiChu'), 'form-label col-12 col-md-4')}
    </div>
    ${
      warnings.length
        ? html`<div class="alert alert-danger k-lines" role="status">
            ⚠ Vượt kế hoạch:${warnings.map((one) => `\n• ${one}`).join('')}
          </div>`
        : nothing
    }
    ${proof.view()}`
}

export function moNK(id?: string) {
  const row = id ? programme.diary.find((one) => one.id === id) : undefined
  form = {
    row,
    loCode: row?.loCode ?? '',
    ngay: row?.ngay ?? today(),
    lan: row ? applicationNumber(row.lan) : diaryFilter.lan === '2' ? 2 : 1,
    bao: row ? amountsByKind(row.bao).map((count) => (count ? String(count) : '')) : ['', '', '', ''],
    dtBon: row ? typedNumber(row.dtBon) : '',
    filled: '',
    pp: row?.pp ?? '',
    ghiChu: row?.ghiChu ?? '',
  }
  const plan = row && planHere()
  if (plan) {
    if (areaOf(plan) === form.dtBon) form.filled = form.dtBon
    if ((plan.pp ?? '') === form.pp) form.filledPp = form.pp
  }
  proof.begin(row)
  const may = !row || mayEditRow(row)
  const typed = {
    name: `bonphan/${id ?? ''}`,
    // The row comes back, too, as it was shown: what colleagues corrected meanwhile was not changed here.
    read: () => ({ form, proof: proof.held }),
    restore(state: { form: Form; proof: HeldEvidence }) {
      Object.assign(form, state.form, { row: state.form.row ?? row })
      proof.begin(state.proof)
    },
  }
  openFieldForm(typed, {
    title: row ? `📝 Nhật ký bón lô ${row.loCode} · ${showDay(row.ngay)}` : '📝 Ghi nhật ký bón phân',
    size: 'lg',
    body,
    buttons: (dialog) =>
      row && may
        ? button('🗑 Xoá', async () => (await xoaNK()) && dialog.close(), { look: 'btn btn-outline-danger me-auto' })
        : nothing,
    ...(may && { save: { label: '💾 Lưu nhật ký', run: luuNK } }),
  })
  _nkLo(false, true)
  if (!row) void proof.locate()
}

/** Nobody waits longer for what a colleague may have written, ms. */
const TIMEOUT_MS = 3000
/** The same application may have been written by a colleague since this page read the year. False: nobody knows. */
async function readLotAnew(lotKey: string) {
  if (networkIsAway()) return false
  const { nam } = programme
  const ofLot = readMany<Omit<DiaryRow, 'id'>>(collection(db, FERTILISER_DIARY), [
    ['nam', '==', nam],
    ['loKey', '==', lotKey],
  ])
  const late = new Promise<undefined>((done) => setTimeout(done, TIMEOUT_MS))
  const found = await Promise.race([ofLot.catch(() => undefined), late])
  if (!found || programme.nam !== nam) return false
  const known = new Set(programme.diary.map(({ id }) => id))
  programme.diary.push(...found.filter(({ id }) => !known.has(id)).map(({ id, data }) => ({ ...data, id })))
  return true
}

const placeOf = ({ doi, idphongban = '', idbophan = '' }: LotPlan | DiaryRow) => ({ doi, idphongban, idbophan })
/**
 * The bags come out of the stock of the team that had the lot on that day: its people enter their last applications when it
 * has gone to another one already. Undefined: it is not for this person.
 */
export async function placeFor(plan: LotPlan, day: string) {
  const lot = catalogLots().get(plan.loKey)
  const then = lot && isDay(day) && day < today() ? await readLotPlace(lot, day) : undefined
  const isOwn = mayWriteLot(plan)
  const isOfThen = !!then && (isOwn ? me.may('garden.edit') : mayWriteLot(then))
  if (!isOwn && !isOfThen && !me.may('garden.manage')) return undefined
  const { idphongban, idbophan } = (isOfThen ? then : lot) ?? {}
  const doi = teamCodeOf(idphongban)
  return placeOf(doi ? { ...plan, doi, idphongban, idbophan } : plan)
}

async function addRow(record: Omit<DiaryRow, 'id'>, isSeen: boolean) {
  const { updatedAt: createdAt, updatedBy: createdBy } = record
  const createdByName = stamp().updatedByName
  const made = { ...record, createdAt, createdBy, createdByName, source: 'app-sanluong', id: newCode() }
  const { loCode, ngay, lan, bao, dtBon, ghiChu = '' } = made
  const title = `Bón phân lô ${loCode} · ${showDay(ngay)}`
  const says = [`Lần ${lan}`, kindsText(bao), `${showHectares(dtBon)} ha`, ghiChu]
  const entry = { ...made, ...(!isSeen && { unseen: true as const }) }
  const arrived = await diaryEntry.save(entry, { title, says, photos: [...proof.pictures] })
  if (arrived) notify(`Đã lưu nhật ký bón lô ${loCode}.`, 'success')
  else notify(`Đã lưu trên máy, sẽ gửi ${whenSent()}.`, 'info')
  programme.diary.push(made)
}

/** What colleagues corrected meanwhile stays. */
async function correctRow(row: DiaryRow, record: Omit<DiaryRow, 'id'>, { loCode, loKey, doi }: LotPlan, lyDo: string) {
  const place = doc(db, FERTILISER_DIARY, row.id)
  const merged = await runTransaction(db, async (transaction) => {
    const found = await transaction.get(place)
    if (!found.exists()) throw new Error('Dòng này vừa bị xoá trên máy khác. Bấm ↻ để tải lại.')
    const stored = { ...(found.data() as DiaryRow), id: row.id }
    const { id, ...next } = merge<DiaryRow>({ shown: row, mine: { ...row, ...record }, stored })
    next.bao = mergedAmounts(row.bao, record.bao, stored.bao)
    const [before, mine] = [row.photos ?? [], record.photos ?? []]
    const kept = (stored.photos ?? []).filter((photo) => !before.includes(photo) || mine.includes(photo))
    // An earlier press may have stored them already.
    next.photos = [...new Set([...kept, ...mine.filter((photo) => !before.includes(photo))])]
    transaction.set(place, next)
    const thayDoi = historyChanges(['loCode', 'ngay', 'lan', 'bao', 'dtBon', 'pp'], stored, next)
    const hanhDong = `Sửa nhật ký bón ${showDay(row.ngay)}`
    addHistory(transaction, { loai: 'nk', hanhDong, loCode, loKey, doi, lyDo, thayDoi })
    return { ...next, id }
  })
  programme.diary = programme.diary.map((one) => (one.id === row.id ? merged : one))
  notify(`Đã lưu nhật ký bón lô ${loCode}.`, 'success')
}

/** False: the form stays open. */
async function luuNK(): Promise<boolean> {
  if (isWriteBlocked()) return false
  const { row } = form
  const lotCode = form.loCode.trim()
  if (!lotCode) throw new Error('Chọn lô.')
  const plan = planHere()
  if (!plan)
    throw new Error(`Lô ${lotCode} không có trong kế hoạch bón phân ${programme.nam} của đội/điểm tiếp nhận bạn.`)
  const { loCode, loKey, vc } = plan
  const team = row?.loKey === loKey && mayWriteLot(row) ? placeOf(row) : await placeFor(plan, form.ngay)
  if (!team) throw new Error('Lô này không thuộc đội/điểm tiếp nhận bạn được giao.')
  const application = entered()
  const problem = problemOf(application, programme.nam, today(), catalogLots().get(loKey)?.dienTich)
  if (problem) throw new Error(problem)

  const isSeen = await readLotAnew(loKey)
  const verdict = viTriSoVoiLo(loKey, proof.gps)
  const isOtherPlace = row?.loKey !== loKey || proof.gps !== row.gps
  const away = verdict?.kq === 'ngoai' && isOtherPlace ? verdict.m : 0
  const doubts = doubtsOf(application, loCode, _nkCheck(), othersHere(plan), away)
  if (!(await askOnce(doubts, form))) return false
  const lyDo = row ? await requireReason('Sửa dòng nhật ký đã ghi — ghi lý do sửa:', 'Phải ghi lý do sửa.') : ''
  if (lyDo === null) return false

  if (row) await proof.sendWaiting()
  const { updatedAt, updatedBy } = stamp()
  const record: Omit<DiaryRow, 'id'> = {
    nam: programme.nam,
    loCode,
    loKey,
    ...team,
    ...application,
    vc,
    pp: form.pp,
    ghiChu: form.ghiChu.trim(),
    ...(await proof.taken()),
    gpsKQ: verdict?.kq ?? '',
    gpsCachM: verdict ? verdict.m : null,
    updatedAt,
    updatedBy,
  }
  if (row) await correctRow(row, record, plan, lyDo)
  else await addRow(record, isSeen)
  redraw()
  return true
}

/** True when the row is gone. */
async function xoaNK(): Promise<boolean> {
  const { row } = form
  if (!row || isWriteBlocked()) return false
  const { id, loCode, loKey, doi, ngay, bao } = row
  const lyDo = await requireReason(
    `Xoá dòng bón phân lô ${loCode} ngày ${showDay(ngay)} (${kindsText(amountsByKind(bao))}). Ghi lý do xoá:`,
  )
  if (!lyDo) return false
  try {
    await runTransaction(db, async (transaction) => {
      const place = doc(db, FERTILISER_DIARY, id)
      const found = await transaction.get(place)
      if (!found.exists()) return // somebody else was faster
      transaction.delete(place)
      const thayDoi = [{ k: 'bao', tu: amountsByKind((found.data() as DiaryRow).bao).join('/'), den: '(xoá)' }]
      const hanhDong = `Xoá nhật ký bón ${showDay(ngay)}`
      addHistory(transaction, { loai: 'nk', hanhDong, loCode, loKey, doi, lyDo, xoaNkId: id, thayDoi })
    })
    programme.diary = programme.diary.filter((one) => one.id !== id)
    redraw()
    return true
  } catch (error) {
    await showAlert(`Lỗi xoá: ${reasonOf(error)}`)
    return false
  }
}

Object.assign(SanluongBonPhan, {
  moNK,
  _nkLo,
  _nkCheck,
  _nkGps: proof.locate,
  _nkAnh: proof.addPhotos,
  _nkBoAnh: proof.leaveOut,
  luuNK,
  xoaNK,
})
Object.assign(SanluongBonPhan._calc, { viTriSoVoiLo })
