// What the teams received and handed to each other, and each team's balance of fertiliser.
import { html } from 'lit-html'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { askOnce, openDialog, showAlert } from '#components/dialog'
import { networkIsAway, whenSent } from '#utils/network'
import { reasonOf } from '#utils/reason'
import { settleNumber } from '#components/fields/number-field'
import { redraw } from '#components/screens'
import { bounds } from '#components/forms/stands'
import {
  type DiaryRow,
  FERTILISER_RECEIPTS,
  type FertiliserReceipt,
  type LotPlan,
  RECEIPTS_FIELDS,
  type YearConfig,
} from '#records/fertiliser'
import { joinWaiting } from '#sanluong/visits/visit-entry'
import { newCode } from '#utils/codes'
import { collection, db, doc, runTransaction, type Transaction } from '#utils/db'
import { isDay, showDay, today } from '#utils/dates'
import { notify } from '#utils/notify'
import { showNumber } from '#utils/numbers'
import { readRows } from '#utils/lists/whole-collection'
import { amountsByKind, historyText, chinhThuc, addAmounts, scaleAmounts } from './calculations'
import { BAG_KG, TEN } from './constants'
import {
  isWriteBlocked,
  addHistory,
  historyLine,
  teamIdOf,
  mayWriteLot,
  mayWriteSomeLot,
  mayWriteTeam,
  SanluongBonPhan,
  screenState,
  stamp,
  teamCodes,
  teamName,
  undisturbed,
  programme,
} from './programme'
import { receiptEntry, twinOf } from './receipt-entry'
import { requireReason } from './texts'

/**
 * Each list holds kilograms by kind. `ton` is what was received less what was applied, `thieu`
 * what was received less the year's need, so a shortage shows as a negative number.
 */
export interface TeamStock {
  nhuCau: number[]
  pbMua: number[]
  nhan: number[]
  bon: number[]
  ton: number[]
  thieu: number[]
}

/** Kilograms. */
export function teamStock(
  config: YearConfig | null,
  plans: readonly LotPlan[],
  diary: readonly DiaryRow[],
  receipts: readonly FertiliserReceipt[],
  team: string,
): TeamStock {
  // Starts from four zeros, so a team without rows gets zeros and not an empty list.
  const add = <Row>(rows: readonly Row[], kg: (row: Row) => readonly number[]) =>
    rows.reduce((sum, row) => addAmounts(sum, kg(row)), [0, 0, 0, 0])
  const ofTeam = ({ doi }: { doi: string }) => doi === team
  const nhuCau = add(plans.filter(ofTeam), (plan) => chinhThuc(config, plan).ofYear)
  // A transfer is one voucher that counts for two teams: `doi` gains and `tuDoi` loses. If A
  // received 5000 kg and B then books 1000 kg from A, A has 4000 and B 1000.
  const given = receipts.filter(({ loai, tuDoi }) => loai === 'dieuchuyen' && tuDoi === team)
  const received = addAmounts(
    add(receipts.filter(ofTeam), ({ kg }) => amountsByKind(kg)),
    scaleAmounts(
      add(given, ({ kg }) => amountsByKind(kg)),
      -1,
    ),
  )
  // The diary counts bags while receipts are in kilograms; they must be converted before one is
  // taken from the other.
  const bon = add(diary.filter(ofTeam), ({ bao }) => scaleAmounts(amountsByKind(bao), BAG_KG))
  const less = (one: number[], other: number[]) => addAmounts(one, scaleAmounts(other, -1))
  // For one kind with 4000 kg received, 2500 applied and 6000 needed, `ton` is 1500 and `thieu` is
  // -2000.
  return {
    nhuCau,
    pbMua: amountsByKind(config?.phanBoMua?.[team]),
    nhan: received,
    bon,
    ton: less(received, bon),
    thieu: less(received, nhuCau),
  }
}

const kilosText = (kg: readonly number[]) =>
  TEN.flatMap((name, kind) => (kg[kind] ? [`${name} ${showNumber(kg[kind])} kg`] : [])).join(', ')

/** Teams for which the person may enter what came. */
function ownTeams() {
  // The right to whole teams goes first. Only a person who has it for none gets the teams in which
  // at least one planned lot is theirs to write.
  const own = teamCodes().filter(mayWriteTeam)
  return own.length
    ? own
    : teamCodes().filter((team) => programme.plans.some((plan) => plan.doi === team && mayWriteLot(plan)))
}
export const mayEnterReceipts = () => mayWriteSomeLot() && ownTeams().length > 0

/**
 * A function and not a constant: each opening needs today's date and a `kg` list of its own, as
 * the inputs write into that list.
 */
const empty = () => ({
  loai: 'nhap' as 'nhap' | 'dieuchuyen',
  doi: '',
  tuDoi: '',
  ngay: today(),
  soPhieu: '',
  nguon: '',
  ghiChu: '',
  kg: [0, 0, 0, 0],
})
/**
 * The one form of the module, shared by the dialog's inputs and luuNhap. moNhap replaces it at
 * each opening, so nothing typed earlier is carried over.
 */
let form = empty()

export function moNhap() {
  const teams = ownTeams()
  if (!teams.length) return
  // The team chosen on the screen is preselected only if the person may enter for it; otherwise
  // the first permitted one is.
  form = { ...empty(), doi: teams.includes(screenState.doi) ? screenState.doi : teams[0]! }
  const named = (codes: readonly string[]) =>
    codes.map((code) => ({ value: code, label: `${code} · ${teamName(code)}` }))
  const field = (label: string, input: unknown, look = 'form-label col-6') =>
    html`<label class=${look}>${label} ${input}</label>`
  const text = (name: 'soPhieu' | 'nguon' | 'ghiChu') =>
    html`<input
      class="form-control"
      @input=${({ target }: Event) => (form[name] = (target as HTMLInputElement).value)}
    />`
  // Redraws after a change, because the field for the sending team appears only for a transfer.
  const select = (name: 'loai' | 'doi' | 'tuDoi', options: unknown) =>
    html`<select
      class="form-select"
      @change=${({ target }: Event) => {
        Object.assign(form, { [name]: (target as HTMLSelectElement).value })
        redraw()
      }}
    >
      ${options}
    </select>`
  openDialog({
    id: 'bpReceipt',
    title: '📦 Phiếu nhận / điều chuyển phân',
    size: 'lg',
    // A function, so that each redraw reads the form as it is then: the sending team and the
    // warning about the year depend on it.
    body: () =>
      html`<div class="row g-2 align-items-end">
        ${field(
          'Loại',
          select(
            'loai',
            choices(
              [
                { value: 'nhap', label: '📥 Nhận về đội' },
                { value: 'dieuchuyen', label: '🔀 Điều chuyển từ đội khác' },
              ],
              form.loai,
            ),
          ),
        )}
        ${field('Đội nhận (*)', select('doi', choices(named(teams), form.doi)))}
        ${form.loai === 'dieuchuyen' ? field('Từ đội', select('tuDoi', choices(named(teamCodes()), form.tuDoi, '—'))) : ''}
        ${field(
          'Ngày (*)',
          dateField({
            value: form.ngay,
            past: true,
            change(day) {
              form.ngay = day
              redraw()
            },
          }),
        )}
        ${field('Số phiếu', text('soPhieu'))} ${field('Nguồn / nhà cung cấp', text('nguon'))}
        ${TEN.map((name, kind) =>
          field(
            `${name} (kg)`,
            html`<input
              class="form-control text-end"
              inputmode="numeric"
              @change=${({ target }: Event) =>
                (form.kg[kind] =
                  settleNumber(target as HTMLInputElement, { amount: true, ...bounds(RECEIPTS_FIELDS, 'kg') }) ?? 0)}
            />`,
            'form-label col-6 col-md-3',
          ),
        )}
        ${field('Ghi chú', text('ghiChu'), 'form-label col-12')}
        ${
          isDay(form.ngay) && !form.ngay.startsWith(String(programme.nam))
            ? html`<p class="text-warning-emphasis mb-0">
                Phiếu ngày ${showDay(form.ngay)} tính vào kho phân năm <b>${programme.nam}</b>. Thuộc năm khác thì chọn
                lại năm ở đầu trang trước.
              </p>`
            : ''
        }
      </div>`,
    cancel: 'Huỷ',
    save: { label: '💾 Lưu', run: luuNhap },
  })
}

/**
 * What was entered for the other of the two years that a day may count to: on 2 January the page shows the new year, and a
 * colleague may have entered the paper of 30 December for the old one. Nothing where it cannot be read now.
 */
async function ofOtherYear(ngay: string, doi: string) {
  // A paper of 2026-12-30 entered under 2027 is looked for in 2026, and one entered under 2026 in
  // 2027. One of June 2026 entered under 2026 needs no second look, since only December may count
  // to the year after.
  const written = Number(ngay.slice(0, 4))
  const other = programme.nam === written ? written + 1 : written
  if (other > written && !ngay.startsWith(`${written}-12`)) return []
  return readRows<FertiliserReceipt>(collection(db, FERTILISER_RECEIPTS), [
    ['nam', '==', other],
    ['doi', '==', doi],
  ]).catch(() => [])
}

/** False: the form stays open. */
async function luuNhap(): Promise<boolean> {
  if (isWriteBlocked()) return false
  const { loai, doi, ngay } = form
  // Someone may pick a sending team and then switch back to a plain receipt; the form still holds
  // that team, so it is dropped here and must not be read from `form` below.
  const fromTeam = loai === 'dieuchuyen' ? form.tuDoi : ''
  if (!doi) throw new Error('Chọn đội nhận.')
  if (loai === 'dieuchuyen' && (!fromTeam || fromTeam === doi)) throw new Error('Chọn đội chuyển đi (khác đội nhận).')
  if (!isDay(ngay)) throw new Error('Nhập ngày.')
  // One amount above zero is enough, and the other kinds may stay zero.
  if (form.kg.some((kg) => kg < 0) || !form.kg.some((kg) => kg > 0))
    throw new Error('Nhập số kg phân (≥ 0, ít nhất một loại).')
  if (ngay > today()) throw new Error('Ngày không được sau hôm nay.')
  // What comes in December is for the next year; anything else is the wrong year, in the field or above the list.
  const isOfYear = ngay.startsWith(String(programme.nam)) || ngay.startsWith(`${programme.nam - 1}-12`)
  const typed = { ...form, tuDoi: fromTeam }
  // The receipts already loaded are searched first; the other year is read from the database only
  // when they hold no match.
  const twin = twinOf(typed, programme.receipts) ?? twinOf(typed, await ofOtherYear(ngay, doi))
  const where = twin && twin.nam !== programme.nam ? ` ở kho phân năm ${twin.nam}` : ''
  const by = where + (twin?.createdByName ? ` (${twin.createdByName} nhập)` : '')
  const known = twin && `phiếu ${twin.soPhieu ?? ''} ngày ${showDay(twin.ngay)}`.replace('  ', ' ')
  const doubts = [
    !isOfYear && `Phiếu ngày ${showDay(ngay)} sẽ tính vào kho phân năm ${programme.nam}.`,
    twin && `Đã có ${known}${by}: ${kilosText(twin.kg)}.`,
  ]
  // A refusal returns false, which keeps the dialog open with everything typed. The filter removes
  // the false and undefined entries left by doubts that do not apply.
  if (
    !(await askOnce(
      doubts.filter((doubt) => typeof doubt === 'string'),
      form,
    ))
  )
    return false
  const { updatedAt, updatedBy, updatedByName } = stamp()
  // The year is the one shown on the page, not that of the day. The weights are copied, so later
  // changes to the form cannot reach the stored voucher.
  const receipt = {
    nam: programme.nam,
    loai,
    doi,
    idphongban: teamIdOf(doi),
    tuDoi: fromTeam,
    ngay,
    kg: [...form.kg],
    soPhieu: form.soPhieu.trim(),
    nguon: form.nguon.trim(),
    ghiChu: form.ghiChu.trim(),
    createdAt: updatedAt,
    createdBy: updatedBy,
    createdByName: updatedByName,
    source: 'app-sanluong',
  }
  // The id is fixed before the first attempt. A repeated send then meets the same document and
  // stores neither a second voucher nor a second line in the history.
  const made = { ...receipt, id: newCode() }
  const hanhDong = fromTeam
    ? `Điều chuyển phân ${fromTeam} → ${doi} ${showDay(ngay)}`
    : `Nhận phân về đội ${doi} ${showDay(ngay)}`
  const entered = kilosText(receipt.kg)
  const line = historyLine({ loai: 'nhap', doi, hanhDong, thayDoi: [{ k: 'bao', tu: '', den: entered }] })
  const says = [receipt.soPhieu, entered, receipt.nguon, receipt.ghiChu]
  // A falsy answer is not a failure: the voucher waits on the device, and the code goes on to show
  // it in the list. `unseen` is added only without a network, and makes the entry search for a
  // twin once it has been stored.
  if (
    !(await receiptEntry.save({ ...made, line, ...(networkIsAway() && { unseen: true }) }, { title: hanhDong, says }))
  )
    notify(`Đã lưu trên máy, sẽ gửi ${whenSent()}.`, 'info')
  programme.receipts = joinWaiting(programme.receipts, [made]) // it may have been read meanwhile
  redraw()
  return true
}

export async function xoaNhap(id: string) {
  if (isWriteBlocked()) return
  const receipt = programme.receipts.find((one) => one.id === id)
  // The right is checked again here for the receipt's own team, as the function can be called with
  // any id.
  if (!receipt || !mayWriteTeam(receipt.doi)) return
  const { soPhieu = '', ngay, doi, kg } = receipt
  const lyDo = await requireReason(`Xoá phiếu ${soPhieu} ngày ${showDay(ngay)} — ghi lý do:`)
  if (!lyDo) return
  try {
    const place = doc(db, FERTILISER_RECEIPTS, id)
    const remove = async (transaction: Transaction) => {
      // Leaving here also skips the history, so two people who delete the same voucher produce one
      // line.
      if (!(await transaction.get(place)).exists()) return // somebody else was faster
      transaction.delete(place)
      const thayDoi = [{ k: 'bao', tu: historyText(amountsByKind(kg)), den: '(xoá)' }]
      addHistory(transaction, { loai: 'nhap', hanhDong: `Xoá phiếu phân ${showDay(ngay)}`, doi, lyDo, thayDoi })
    }
    await undisturbed(() => runTransaction(db, remove))
    // The list shrinks only after the transaction has gone through; after an error the voucher
    // stays visible.
    programme.receipts = programme.receipts.filter((one) => one.id !== id)
    redraw()
  } catch (error) {
    await showAlert(`Lỗi xoá: ${reasonOf(error)}`)
  }
}

Object.assign(SanluongBonPhan, { moNhap, luuNhap, xoaNhap })
Object.assign(SanluongBonPhan._calc, { kho: teamStock })
