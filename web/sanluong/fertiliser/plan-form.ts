// The plan of one lot in a dialog: what the doses give, how far the team's area goes, and why nothing more fits.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { openDialog, showAlert } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { refusalOf as isRefused } from '#components/fields/field-marks'
import { settleNumber, typedNumber } from '#components/fields/number-field'
import { redraw } from '#components/screens'
import { bounds } from '#components/forms/stands'
import {
  FERTILISER_APPROVALS,
  FERTILISER_DIARY,
  FERTILISER_PLANS,
  type LotPlan,
  FERTILISER_PLAN_FIELDS,
  type TeamApproval,
} from '#records/fertiliser'
import type { Lot } from '#records/lots'
import { collection, db, doc, getDocsFromServer, query, runTransaction, where } from '#utils/db'
import { faultOf } from '#utils/documents/declared'
import { tellOfBoth } from '#utils/together/merged-members'
import { round, showNumber } from '#utils/numbers'
import {
  amountsByKind,
  historyChanges,
  chinhThuc,
  dlRow,
  dtBon,
  duyetDT,
  gardenGroupOf,
  isFertilised,
  catalogExcess,
  mergedAmounts,
  hasAmount,
} from './calculations'
import { BAG_KG, GARDEN_CLASSES, KHONG_BON, PP_MD, TEN, FERTILISER_LETTERS } from './constants'
import {
  wasApproved,
  isWriteBlocked,
  isTeamLocked,
  addHistory,
  catalogLots,
  mayWriteLot,
  SanluongBonPhan,
  stamp,
  programme,
} from './programme'
import { showHectares, showKilos, requireReason } from './texts'

/**
 * Opens a dialog for one lot's plan, recalculates it while it is edited, and saves or removes it
 * in a transaction. moKH keeps two versions: the plan as first shown, which stays unchanged, and a
 * draft that every field writes to before a redraw. luuKH compares the two, lays only the
 * differences over what the database holds by then, and records them in the history. xoaKH removes
 * a lot only while it has no diary for the year. The shared programme lists are updated after the
 * database has accepted the change.
 */
const KEYS = [
  'vc',
  'namTrong',
  'bienThe',
  'cocau',
  'cocauKH',
  'pp',
  'tkHang',
  'dt',
  'dtGiam',
  'ghiChu',
  'cd1',
  'cd2',
] as const

/**
 * garden.manage passes both the lock of the team and the assignment of lots; anybody else needs
 * the lot to be theirs and the team unlocked.
 */
export const mayEditPlan = (plan: LotPlan) => me.may('garden.manage') || (mayWriteLot(plan) && !isTeamLocked(plan.doi))

// ---- the area limit

/** Why the plan cannot be saved, as it would be; '' when it can. */
function _khVuot(plan: LotPlan): string {
  const group = gardenGroupOf(plan)
  // Calculates the areas with the draft standing in for the stored plan of the same id, so the lot
  // is not counted twice. The group is the draft's: changing the class of garden tests the group
  // that the lot moves into.
  const after = duyetDT(programme.cfg, programme.plans, { id: plan.id, p: plan })[plan.doi]?.[group]
  if (!after?.vuot) return ''
  // Who is already over it, after an import, may still go down.
  const before = duyetDT(programme.cfg, programme.plans)[plan.doi]?.[group]
  // With 100 ha allowed and 105 ha already chosen, a change to 103 passes although it is still
  // over, while 106 is refused. Growth of up to 0.0001 ha counts as no change, which absorbs
  // rounding in the sums.
  if (before && after.chon <= before.chon + 0.0001) return ''
  const { duocBon, tyLe, tongDt, chon } = after
  return `đội ${plan.doi} (vườn ${group === 'KD' ? 'KD' : 'KTCB/TM-TC'}) được bón ${showHectares(duocBon)} ha (${showNumber(tyLe, 1)}% × ${showHectares(tongDt)} ha), lưu lô này thì tổng chọn bón thành ${showHectares(chon)} ha — vượt ${showHectares(round(chon - duocBon, 2))} ha. Bỏ bớt lô khác hoặc giảm DT bón.`
}

// ---- the form

function doseLine(plan: LotPlan) {
  // The checks run from the most general cause to the narrowest, so the line names the first
  // reason why the reference amounts are zero: not fertilised, no settings for the year, no
  // matching row of doses.
  if (!isFertilised(plan)) return 'Lô không bón năm nay (để trống cơ cấu).'
  if (!programme.cfg) return `⚠ Chưa có định lượng năm ${programme.nam} — lượng tham khảo = 0.`
  const row = dlRow(programme.cfg, plan)
  if (!row) {
    const what =
      plan.vc === 'KD'
        ? `vườn KD, cơ cấu "${plan.cocau}"`
        : `vườn ${plan.vc}, năm trồng "${plan.namTrong ?? ''}${plan.bienThe ?? ''}"`
    return `⚠ Không tìm thấy dòng định lượng: ${what}. Lượng tham khảo = 0.`
  }
  const doses = (list: readonly number[]) => TEN.map((name, kind) => `${name} ${showNumber(list[kind]!)}`).join(' · ')
  const second = amountsByKind(row.l2)
  // The second dose is mentioned only when it has an amount.
  return `DT bón ${showHectares(dtBon(plan))} ha × định lượng (kg/ha) lần 1: ${doses(amountsByKind(row.l1))}${hasAmount(second) ? ` — lần 2: ${doses(second)}` : ''}`
}

/**
 * A refusal takes the place of the area figures, which are worked out with the draft included, so
 * the remaining hectares already allow for this lot.
 */
function limitLine(plan: LotPlan, refusal: string) {
  if (refusal) return html`<p class="text-danger mb-0">⛔ ${refusal}</p>`
  const group = gardenGroupOf(plan)
  const area = duyetDT(programme.cfg, programme.plans, { id: plan.id, p: plan })[plan.doi]?.[group]
  return area
    ? html`<p class="mb-0">
        📐 Đội ${plan.doi} (${group === 'KD' ? 'KD' : 'KTCB/TM-TC'}): được bón ${showHectares(area.duocBon)} ha · đã
        chọn ${showHectares(area.chon)} ha (tính cả lô này) · còn ${showHectares(area.conLai)} ha
      </p>`
    : nothing
}

/** Structures that the year's doses know for this plan. */
const structures = ({ vc }: LotPlan) => [
  ...new Set(
    vc === 'KD'
      ? (programme.cfg?.dinhLuong ?? []).filter((row) => row.vc === 'KD').map(({ cocau = '' }) => cocau)
      : ['KTCB'],
  ),
  KHONG_BON,
]
/** A stored value that the list no longer holds stays a choice. */
const withOwn = (values: readonly string[], own: string | undefined) =>
  own && !values.includes(own) ? [own, ...values] : [...values]

/** What speaks against a typed area: the company's limits are shares of the catalogue's. */
function objectionTo(name: 'dt' | 'dtGiam', value: number, lot: Lot | undefined) {
  // A lot that is missing from the catalogue, or has no area there, gives 0; the typed value is
  // then held only against the declared limits of the field.
  const known = Number(lot?.dienTich) || 0
  const fault = faultOf(FERTILISER_PLAN_FIELDS, name, value)
  if (fault || name === 'dtGiam' || !known) return fault
  const text = catalogExcess({ dt: value, vc: 'KD' }, { ...lot!, loaiVuon: '' })
  if (text) return { text }
  // An area under 90% of the catalogue's draws an objection marked as unlikely: for a lot of 10
  // ha, 8.5 does and 9.2 does not. A known area above zero also proves that lot exists, which the
  // assertion above relies on.
  return value < known * 0.9
    ? { text: `DT lô ${showHectares(value)} ha, danh mục lô ghi ${showHectares(known)} ha`, unlikely: true as const }
    : undefined
}

/** More than the lot's own dose on top of it was hardly meant. */
const beyondDose = (bags: number, dose: number) =>
  dose > 0 && bags > dose
    ? { text: `Thêm ${showNumber(bags)} bao, định lượng của lô là ${showNumber(dose)} bao`, unlikely: true as const }
    : undefined

/** What is typed here must fit the catalogue; what an import brought stays until somebody corrects it. */
const beyondCatalog = (first: LotPlan, plan: LotPlan, lot = catalogLots().get(plan.loKey)) =>
  plan.dt === first.dt && plan.vc === first.vc ? '' : catalogExcess(plan, lot)

export function moKH(id: string) {
  const stored = programme.plans.find((one) => one.id === id)
  if (!stored) return
  // Both lists of bags are brought into one entry for each kind, so the fields can index them.
  // This version is the base of every later comparison and must not be changed.
  const shownFirst: LotPlan = { ...stored, cd1: amountsByKind(stored.cd1), cd2: amountsByKind(stored.cd2) }
  // A shallow copy: the lists of bags are still shared with shownFirst. Editing one in place would
  // alter both versions, and the change would go unnoticed on saving; adjust therefore builds a
  // new list.
  const plan: LotPlan = { ...shownFirst }
  let reason = ''
  const may = mayEditPlan(stored)
  const lot = catalogLots().get(stored.loKey)
  // Worked out on each call from the current draft, so the message in the body and the disabled
  // save button agree. The catalogue is asked before the area limit, and an empty text means that
  // saving is possible.
  const refusalOf = () => beyondCatalog(shownFirst, plan, lot) || _khVuot(plan)
  // Asked again at each redraw, not once on opening, because luuKH may learn of an approval made
  // elsewhere and the field for the reason must then appear.
  const needsReason = () => isTeamLocked(stored.doi) || wasApproved(stored.doi)

  // Changes the draft in place, since the body and the save action hold on to that same object;
  // the redraw renews amounts, limits and refusals.
  const set = (change: Partial<LotPlan>) => {
    Object.assign(plan, change)
    redraw()
  }
  const select = (
    name: 'vc' | 'cocau' | 'cocauKH' | 'pp' | 'tkHang',
    label: string,
    values: readonly string[],
    first?: string,
  ) =>
    html`<label class="form-label col-6 col-md-4"
      >${label}
      <select
        class="form-select"
        ?disabled=${!may}
        @change=${({ target }: Event) => set({ [name]: (target as HTMLSelectElement).value } as Partial<LotPlan>)}
      >
        ${choices(withOwn(values, plan[name]), plan[name] ?? '', first)}
      </select>
    </label>`
  // The draft gets trimmed text at each keystroke. Binding defaultValue leaves what is being typed
  // alone; binding value would remove a space at the end before the next word could follow.
  const text = (name: 'namTrong' | 'bienThe' | 'ghiChu', label: string, wide = false) =>
    html`<label class=${wide ? 'form-label col-12' : 'form-label col-6 col-md-4'}
      >${label}
      <input
        class="form-control"
        ?disabled=${!may}
        .defaultValue=${plan[name] ?? ''}
        @input=${({ target }: Event) => set({ [name]: (target as HTMLInputElement).value.trim() })}
      />
    </label>`
  // A refused number stays out of the draft, which keeps its last accepted area. An emptied field
  // counts as 0, and areas are kept to four decimals.
  const area = (name: 'dt' | 'dtGiam', label: string) =>
    html`<label class="form-label col-6 col-md-4"
      >${label}
      <input
        class="form-control text-end"
        inputmode="decimal"
        ?disabled=${!may}
        .defaultValue=${typedNumber(plan[name] || null)}
        @change=${({ target }: Event) => {
          const typed = settleNumber(target as HTMLInputElement, { judge: (value) => objectionTo(name, value, lot) })
          if (!isRefused(target as HTMLInputElement)) set({ [name]: round(typed ?? 0, 4) })
        }}
      />
    </label>`
  // Turns the kilograms of the reference dose, before any adjustment, into bags with one decimal.
  // If a bag held 50 kg, 420 kg would read as 8.4 bags.
  const reference = (name: 'cd1' | 'cd2', kind: number) =>
    round(chinhThuc(programme.cfg, plan).byDose[name === 'cd1' ? 'l1' : 'l2'][kind]! / BAG_KG, 1)
  // Takes whole bags and measures them against the reference dose of the moment, which moves with
  // area and structure. An emptied or zero entry is stored as 0 and shown blank. The new list
  // replaces one entry and leaves the original list untouched.
  const adjust = (name: 'cd1' | 'cd2', kind: number) =>
    html`<input
      class="form-control form-control-sm text-end"
      inputmode="numeric"
      aria-label="Thêm bớt bao ${TEN[kind]!} lần ${name === 'cd1' ? 1 : 2}"
      ?disabled=${!may}
      .defaultValue=${plan[name]![kind] ? String(plan[name]![kind]) : ''}
      @change=${({ target }: Event) => {
        const typed =
          settleNumber(target as HTMLInputElement, {
            decimals: 0,
            ...bounds(FERTILISER_PLAN_FIELDS, name),
            judge: (bags) =>
              faultOf(FERTILISER_PLAN_FIELDS, name, bags) ?? beyondDose(Number(bags), reference(name, kind)),
          }) ?? 0
        if (isRefused(target as HTMLInputElement)) return
        set({ [name]: plan[name]!.map((old, at) => (at === kind ? typed : old)) })
      }}
    />`

  openDialog({
    id: 'bpPlan',
    title: html`✎ Kế hoạch lô ${stored.loCode} · đội ${stored.doi}`,
    size: 'lg',
    body: () => {
      // Holds both sets of figures in the table: byDose is what the doses give, l1 and l2 are the
      // amounts after the bags were added or taken away.
      const official = chinhThuc(programme.cfg, plan)
      return html`<div class="row g-2">
          ${select('vc', 'Vườn cây', GARDEN_CLASSES)} ${text('namTrong', 'Năm trồng')} ${text('bienThe', 'Biến thể')}
          ${select('cocau', 'Cơ cấu bón', structures(plan), '— không bón —')}
          ${
            me.may('garden.manage') && plan.vc === 'KD'
              ? select('cocauKH', 'Cơ cấu KH công ty', structures(plan), '— như đội chọn —')
              : nothing
          }
          ${select('pp', 'PP bón', programme.cfg?.ppList ?? PP_MD, '— chưa chọn —')}
          ${select('tkHang', 'Thiết kế hàng', ['Hàng đơn', 'Dãn hàng', 'Hàng kép'], '—')} ${area('dt', 'DT lô (ha)')}
          ${area('dtGiam', 'DT không bón (ha)')}
        </div>
        <div class="k-scroll">
          <table class="table k-table k-edit k-stack k-fields" style="--k-field:4rem">
            <thead>
              <tr>
                <th></th>
                ${FERTILISER_LETTERS.map((name, kind) => html`<th class="k-num" title=${TEN[kind]!}>${name}</th>`)}
              </tr>
            </thead>
            <tbody>
              ${([1, 2] as const).map(
                (lan) =>
                  html`<tr>
                      <td>Lần ${lan}: tham khảo (kg)</td>
                      ${official.byDose[`l${lan}`].map((kg, kind) => html`<td class="k-num" data-label=${FERTILISER_LETTERS[kind]!}>${showKilos(kg)}</td>`)}
                    </tr>
                    <tr>
                      <td>Thêm / bớt (bao)</td>
                      ${FERTILISER_LETTERS.map((name, kind) => html`<td data-label=${name}>${adjust(`cd${lan}`, kind)}</td>`)}
                    </tr>
                    <tr class="table-light">
                      <td><b>Lần ${lan}: chính thức (kg)</b></td>
                      ${official[`l${lan}`].map((kg, kind) => html`<td class="k-num" data-label=${FERTILISER_LETTERS[kind]!}><b>${showKilos(kg)}</b></td>`)}
                    </tr>`,
              )}
            </tbody>
          </table>
        </div>
        <p class="mb-1">${doseLine(plan)}</p>
        ${limitLine(plan, refusalOf())}
        <div class="row g-2 mt-1">
          ${text('ghiChu', 'Ghi chú', true)}
          ${
            may && needsReason()
              ? html`<label class="form-label col-12 k-req"
                  >Lý do điều chỉnh
                  <input
                    class="form-control"
                    id="bpLyDo"
                    @input=${({ target }: Event) => (reason = (target as HTMLInputElement).value.trim())}
                  />
                </label>`
              : nothing
          }
        </div>
        ${may ? nothing : html`<p class="text-secondary mb-0">${isTeamLocked(stored.doi) ? 'Kế hoạch đội đang khóa: chỉ quản trị sửa được.' : 'Bạn không được giao lô này.'}</p>`}`
    },
    // The dialog closes only when xoaKH reports that the lot has gone; a refusal, an error or a
    // cancelled reason leaves it open with the draft intact.
    buttons: (dialog) =>
      me.may('garden.manage')
        ? button('🗑 Bỏ lô khỏi kế hoạch', async () => (await xoaKH(id)) && dialog.close(), {
            look: 'btn btn-outline-danger me-auto',
          })
        : nothing,
    ...(may && {
      save: {
        label: '💾 Lưu',
        disabled: () => !!refusalOf(),
        run: () => luuKH(shownFirst, plan, reason),
      },
    }),
  })
}

/** What changed since the form showed the plan goes over the stored one. False: the form stays open. */
async function luuKH(first: LotPlan, plan: LotPlan, lyDo = ''): Promise<boolean> {
  // The checks are repeated here because the function can also be reached through SanluongBonPhan,
  // without the form and its disabled button. They throw before any database work starts.
  if (isWriteBlocked()) return false
  if (!plan.vc) throw new Error('Chọn vườn cây (KD/KTCB).')
  if (isFertilised(plan) && !(plan.dt > 0)) throw new Error('Nhập diện tích lô.')
  if ((plan.dtGiam ?? 0) > plan.dt) throw new Error('DT không bón lớn hơn diện tích lô.')
  const refusal = beyondCatalog(first, plan) || _khVuot(plan)
  if (refusal) throw new Error(`⛔ Không lưu được: ${refusal}`)
  // With no differences between the two versions nothing is written, and no reason is asked for;
  // true lets the form close.
  const typed = historyChanges(KEYS, first, plan)
  if (!typed.length) return true
  const { id, doi, loCode, loKey } = plan
  const place = doc(db, FERTILISER_PLANS, id)
  const approval = doc(db, FERTILISER_APPROVALS, `${programme.nam}__${doi}`)
  // Only changed fields are sent, so a field that somebody else edited meanwhile keeps their
  // value. A missing value becomes empty text, because Firestore by default refuses undefined.
  const changed = Object.fromEntries(typed.map(({ k }) => [k, plan[k as keyof LotPlan] ?? '']))
  // Declared outside because the transaction may run its function more than once; each run sets it
  // afresh, and the value of the run that succeeded is used below.
  let now: LotPlan | undefined
  await runTransaction(db, async (transaction) => {
    // Both reads come before any write, as a Firestore transaction requires. They bring the plan
    // and the approval as they are now, not as this page loaded them.
    const [found, state] = [await transaction.get(place), await transaction.get(approval)]
    if (!found.exists()) throw new Error('Lô này vừa bị bỏ khỏi kế hoạch trên máy khác. Bấm ↻ để tải lại.')
    // A team without an approval record counts as still planning, so its lots stay open.
    const { trangThai = 'lap', daDuyet } = (state.data() ?? {}) as Partial<TeamApproval>
    // The form asks for the reason when the team's plan was approved on another device meanwhile.
    if (state.exists()) programme.states[doi] = { ...(state.data() as TeamApproval), id: state.id }
    if (trangThai !== 'lap' && !me.may('garden.manage'))
      throw new Error('Kế hoạch đội đã gửi duyệt nên đang khóa. Rút lại hoặc xin điều chỉnh rồi sửa.')
    // Who may pass the lock must still explain the change, and so must anyone whose team was
    // approved earlier and then reopened. Throwing abandons the transaction before anything is
    // written.
    if ((trangThai !== 'lap' || daDuyet) && !lyDo) {
      document.getElementById('bpLyDo')?.focus()
      throw new Error('Kế hoạch này đã từng được duyệt — phải ghi lý do điều chỉnh.')
    }
    const stored = found.data() as LotPlan
    const { cd1: _1, cd2: _2, ...single } = changed // of the bags both people's changes count
    tellOfBoth({ shown: first, mine: single, stored })
    const next: Partial<LotPlan> = { ...changed, ...stamp() }
    // Three versions go in so that this person's change can be told from the other's. A list that
    // was not touched here is absent from next and stays as stored.
    for (const key of ['cd1', 'cd2'] as const)
      if (next[key]) next[key] = mergedAmounts(first[key], plan[key], stored[key])
    now = { ...stored, ...next, id }
    // Needed again after merging, as two valid edits can clash: one person lowers the area from 10
    // to 6 ha while another raises the unfertilised part from 0 to 7, and only the combination is
    // impossible.
    if ((now.dtGiam ?? 0) > now.dt) throw new Error('DT không bón lớn hơn diện tích lô.')
    transaction.update(place, next)
    // Compared with the stored plan and not with what the form showed, so the history tells what
    // this write really altered. It joins the same transaction: plan and entry are saved together
    // or not at all.
    const thayDoi = historyChanges(KEYS, stored, now)
    addHistory(transaction, { loai: 'kh', hanhDong: 'Sửa kế hoạch lô', loCode, loKey, doi, thayDoi, lyDo })
  })
  // Runs only after the transaction has succeeded. If the plan has left the local list meanwhile,
  // the change goes to a throwaway object.
  Object.assign(programme.plans.find((one) => one.id === id) ?? {}, now)
  redraw()
  return true
}

/** True when the lot has left the plan. */
async function xoaKH(id: string): Promise<boolean> {
  // Without the right to manage, or with writing blocked, it ends quietly with false.
  const plan = programme.plans.find((one) => one.id === id)
  if (!plan || !me.may('garden.manage') || isWriteBlocked()) return false
  const { loCode, loKey, doi, cocau = '' } = plan
  let isApplied = programme.diary.some((row) => row.loKey === loKey)
  try {
    // The field may have written since this page was loaded.
    const ofLot = query(
      collection(db, FERTILISER_DIARY),
      where('nam', '==', programme.nam),
      where('loKey', '==', loKey),
    )
    // The server is asked only when the loaded diary shows nothing, and directly, since a cached
    // answer could miss a new application.
    isApplied ||= !(await getDocsFromServer(ofLot)).empty
  } catch (error) {
    // When the check itself fails, the lot stays: an unknown diary is treated as a reason not to
    // delete.
    await showAlert(`Lỗi xoá: ${reasonOf(error)}`)
    return false
  }
  if (isApplied) {
    await showAlert(
      `Lô ${loCode} đã có nhật ký bón năm ${programme.nam} — xoá nhật ký trước rồi mới bỏ lô khỏi kế hoạch.`,
    )
    return false
  }
  const lyDo = await requireReason(`Bỏ lô ${loCode} khỏi kế hoạch bón phân ${programme.nam}. Ghi lý do:`)
  // An empty or cancelled reason calls off the removal before anything is written.
  if (!lyDo) return false
  try {
    const place = doc(db, FERTILISER_PLANS, id)
    await runTransaction(db, async (transaction) => {
      // Leaves without a second history entry. The code after the transaction still runs, so the
      // lot disappears from this page too.
      if (!(await transaction.get(place)).exists()) return // somebody else was faster
      transaction.delete(place)
      const thayDoi = [{ k: 'cocau', tu: cocau, den: '(bỏ khỏi kế hoạch)' }]
      addHistory(transaction, {
        loai: 'kh',
        hanhDong: 'Bỏ lô khỏi kế hoạch',
        loCode,
        loKey,
        doi,
        lyDo,
        xoaKhId: id,
        thayDoi,
      })
    })
    programme.plans = programme.plans.filter((one) => one.id !== id)
    redraw()
    return true
  } catch (error) {
    // Errors are shown here and turned into false, whereas luuKH throws them to its caller.
    await showAlert(`Lỗi xoá: ${reasonOf(error)}`)
    return false
  }
}

// Runs when the module is loaded, and makes the three functions reachable through the shared
// object for code that does not import them.
Object.assign(SanluongBonPhan, { moKH, luuKH, xoaKH })
