// Litres for a wallet: the form that allocates or adjusts, and what was done in the last thirty days.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { ask } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { choices } from '#components/choices'
import { numberField, readTyped } from '#components/fields/number-field'
import { reading } from '#components/tables/reading'
import { drawNow, empty, redraw, typed } from '#components/screens'
import { tabBar } from '#components/page/frame'
import { selectField } from '#components/fields/select-field'
import { bounds } from '#components/forms/stands'
import { showToast } from '#components/toast'
import { type EntryKind, FUEL_LEDGER, hanMucVi, type LedgerEntry, WALLET_HOLDS } from '#records/fuel'
import { addDays, today } from '#utils/dates'
import { answered, collection, db, getDocs, query, type QueryConstraint, where } from '#utils/db'
import { askBeforeLeaving } from '#utils/page/leaving'
import { round, showNumber } from '#utils/numbers'
import { newCode } from '#utils/codes'
import { byText } from '#utils/text'
import { fmtL } from '#nhienlieu/core/format'
import { problemOf, questionOf, type Slip, twinOf } from '#nhienlieu/core/slips'
import { newestFirst, isBeyondLimit } from '#nhienlieu/core/wallets'
import { goiCF, page, tenLoaiTheoId } from '#nhienlieu/page'
import { type Colleague, dsNhanSu, loadPeople } from '#nhienlieu/people'
import { personFinder } from '#nhienlieu/person-finder'
import { bangButToan, type Entry } from './entries'
import { readWallet, lamMoiVi, walletTrouble } from './load'
import { soDu } from './marks'

/** Litres above which the person is asked once more. */
const HOI_TREN = 500
/**
 * Shared by the field and by litres(), so that what may be typed and what is read from it keep the
 * same bounds.
 */
const AMOUNT = { amount: true, ...bounds(WALLET_HOLDS, 'lit') }

/**
 * Both adjustments go to the server as dieuChinh; up or down is told by the sign of the litres
 * alone, which guiCap sets.
 */
type Kind = 'cap' | 'tang' | 'giam'
const kinds: { key: Kind; label: string }[] = [
  { key: 'cap', label: '➕ Cấp' },
  { key: 'tang', label: '↑ Chỉnh tăng' },
  { key: 'giam', label: '↓ Chỉnh giảm' },
]

/**
 * Kind, recipient and fuel live here and outlast a redraw. The litres, the reason and the note
 * live in their input fields and are read from there when needed.
 */
let kind: Kind = 'cap'
let nguoi: Colleague | undefined
let loaiId = ''
const SLIPS: readonly EntryKind[] = ['cap', 'dieuChinh', 'huyCap']
const recent = reading('Không tải được phiếu gần đây.', async () => {
  // Today counts as one of the thirty days, hence 29 back.
  const from = where('ngay', '>=', addDays(today(), -29))
  const read = async (...more: QueryConstraint[]) =>
    answered(await getDocs(query(collection(db, FUEL_LEDGER), from, ...more)))
  // Fills are a hundred times as many. The hosted store refuses it without its index.
  const { docs } = await read(where('kieu', 'in', SLIPS)).catch(() => read())
  // The id is set last, so that of the document wins over a field of the same name in its data.
  // send() relies on it to find a slip again.
  const found = docs.map((one): Entry => ({ ...(one.data() as LedgerEntry), id: one.id }))
  // Filtered here once more, as the second read, without the condition on kieu, brings fills as
  // well.
  return newestFirst(found.filter(({ kieu }) => SLIPS.includes(kieu)))
})

const FIELDS = ['capLit', 'capCanCu', 'capGhiChu']
// Text in one of these fields is enough to ask before leaving; a chosen recipient or fuel alone is
// not.
askBeforeLeaving(() => FIELDS.some(typed))
/** On a slow network people go on with the next slip while one is sent. */
const entered = () => [nguoi?.id, ...FIELDS.map(typed)].join('|')

const walletOf = (id: string | undefined) => page.dsVi.find((one) => one.id === id)
/**
 * NaN where no amount can be read. As every comparison with NaN is false, the preview then shows
 * no balance after the slip.
 */
const litres = () => readTyped(typed('capLit'), AMOUNT) ?? NaN

/** The station's fuel types, those in use first. */
export function dsLoaiChon() {
  const { tomTat, dsVi, viToi } = page
  // A type is in use if a pump gives it or a wallet has a balance of it, be it 0. Ids are made
  // text on both sides: the keys of the balances are text, while the station's list may hold
  // numbers, and 1 would not match "1".
  const used = new Set([
    ...Object.values(tomTat.cotBom ?? {}).map(({ loaiId: id }) => String(id)),
    ...[...dsVi, ...(viToi ? [viToi] : [])].flatMap(({ soDu: balances = {} }) => Object.keys(balances)),
  ])
  const types = (tomTat.dsLoai ?? [])
    .filter(({ id }) => Number(id) > 0)
    .map(({ id, ten }) => ({ value: String(id), ten, used: used.has(String(id)) }))
    .sort(byText(({ ten }) => ten))
  // Both halves keep the order by name. With DO unused and Xăng at a pump, Xăng comes first and DO
  // follows as "DO (ít dùng)". The first of the list is also what view() falls back to.
  return [...types.filter((one) => one.used), ...types.filter((one) => !one.used)].map((one) => ({
    value: one.value,
    label: one.used ? one.ten : `${one.ten} (ít dùng)`,
  }))
}

/** Whom an act of this kind may concern: an adjustment needs a wallet. */
const nguonNguoiCap = (): readonly Colleague[] =>
  kind === 'cap'
    ? dsNhanSu
    : page.dsVi.map(({ id, hoTen = '', maNV = '', phongTen = '' }) => ({ id, hoTen, maNV, phong: phongTen }))

/**
 * Shows the balance of the fuel chosen in the form. A wallet that has no balance of it counts as
 * 0, which is not the same as having no wallet.
 */
function soDuNguoi({ id }: Colleague) {
  const wallet = walletOf(id)
  return wallet ? html`${soDu(wallet.soDu?.[loaiId] ?? 0)} L` : html`<span class="opacity-75">chưa có ví</span>`
}

function choosePerson(person: Colleague, input: HTMLInputElement) {
  nguoi = person
  input.value = [person.hoTen, person.maNV].filter(Boolean).join(' · ')
  // Not waited for: the form can be used at once with the balance known so far, and is drawn again
  // when the new one is there. A failure goes to the console and leaves that balance standing.
  readWallet(person.id).then(redraw, (error: unknown) => console.error('số dư', error))
  document.getElementById('capLit')?.focus()
}

function chooseKind(chosen: string) {
  kind = chosen as Kind
  // An adjustment needs a wallet, and the finder then offers wallet holders alone. A recipient
  // chosen before who has none must go, or the slip would still carry that id. The name is wiped
  // by hand, as the input keeps its own text.
  if (kind !== 'cap' && nguoi && !walletOf(nguoi.id)) {
    nguoi = undefined
    ;(document.getElementById('capNguoi') as HTMLInputElement).value = ''
  }
  redraw()
}

function veXemTruocCap() {
  if (!nguoi) return html`<span class="text-secondary">Chọn người nhận để xem số dư trước và sau phiếu.</span>`
  const wallet = walletOf(nguoi.id)
  const before = wallet?.soDu?.[loaiId] ?? 0
  const change = litres()
  // With 500 litres before, a reduction of 530.5 gives -30.5. The sign comes from the kind, so the
  // typed number has to be positive; for 0, less or nothing readable there is no result. Rounding
  // to three places removes the traces of binary fractions.
  const after = change > 0 ? round(before + (kind === 'giam' ? -change : change), 3) : null
  const beyond = after !== null && isBeyondLimit(after, wallet, page.cfgVi)
  return html`<div>
      <b>${nguoi.hoTen}</b>${nguoi.phong ? ` · ${nguoi.phong}` : nothing}${
        wallet ? nothing : html` — <b>chưa có ví</b>, hệ thống tự mở ví khi cấp`
      }
    </div>
    <div>
      Số dư ${tenLoaiTheoId(loaiId)}: ${soDu(before)}
      L${after === null ? nothing : html` → sau phiếu <b>${soDu(after, beyond)} L</b>`}
    </div>
    ${
      beyond
        ? html`<div class="text-danger">
            Sau phiếu vẫn vượt hạn mức ứng trước (-${fmtL(hanMucVi(wallet, page.cfgVi))} L)
          </div>`
        : nothing
    }
    ${
      wallet && !wallet.the?.length
        ? html`<div style="color:var(--k-warn)">Người này chưa gắn thẻ — đổ ở trụ sẽ chưa trừ được vào ví.</div>`
        : nothing
    }`
}

const readAnew = () => Promise.all([lamMoiVi(), recent.load()])

/** A slip whose answer got lost is the same one when it is sent again as it was. */
let unanswered: { id: string; says: string } | undefined

/** Answers the balance after it; undefined where it was refused. */
async function send(slip: Slip) {
  const says = JSON.stringify(slip)
  // The same content as the unanswered slip keeps its id, so that sending it again means the same
  // slip; a single changed field gives a new one. If 7 litres failed and 7 are sent again, the id
  // stays; with 8 it is new. The comparison is by JSON text, so the order of the fields in guiCap
  // matters.
  const { id } = (unanswered = unanswered?.says === says ? unanswered : { id: newCode(), says })
  try {
    return (await goiCF('nhienLieuViCap', { ...slip, id })).soDuSau
  } catch (error) {
    // Both are needed below: the recent slips show whether this one was booked, and the wallets
    // give the balance after it.
    await readAnew()
    // Where only the answer was lost, the slip is there.
    if (recent.data?.some((one) => one.id === `phieu-${id}`)) return walletOf(slip.uid)?.soDu?.[slip.loaiId] ?? 0
    // Falls through to undefined and leaves unanswered in place, so the next press with the same
    // entries goes out under the same id.
    showToast(`Không lập được phiếu: ${reasonOf(error)}`, 'error')
  }
}

/**
 * Everything that describes the slip is read before the first await, as people may go on typing
 * during the questions and the sending. The order is: check, ask about a large amount, look for a
 * twin, send, then empty the form and read anew. Each refusal returns before anything is sent.
 */
async function guiCap() {
  const lit = litres()
  const [canCu, ghiChu] = [typed('capCanCu'), typed('capGhiChu')]
  const [kieu, act] = kind === 'cap' ? (['cap', 'cấp'] as const) : (['dieuChinh', 'điều chỉnh'] as const)
  // The sign is put on here, while the check, the question and the messages use the plain number.
  // Without a recipient uid is empty, and problemOf has to refuse that: the next lines take nguoi
  // for granted.
  const slip = { kieu, uid: nguoi?.id ?? '', loaiId, lit: kind === 'giam' ? -lit : lit, canCu, ghiChu }
  const problem = problemOf(slip, lit)
  if (problem) return showToast(problem, 'error')

  const { hoTen } = nguoi!
  const sent = entered()
  // Exactly 500 is not asked about, and reductions are, since the unsigned litres are compared.
  if (lit > HOI_TREN && !(await ask({ title: `Xác nhận ${act} ${showNumber(lit, 1)} lít cho ${hoTen}?` }))) return
  if (kieu === 'dieuChinh' || canCu) await recent.load() // a colleague may have done it since
  const twin = twinOf(slip, recent.data ?? [], today())
  if (twin && !(await ask(questionOf(slip, twin, hoTen)))) return
  if (twin) unanswered = undefined // it has arrived, and this is a further one

  const balance = await send(slip)
  // Compared with undefined, as 0 is a proper balance. After a refusal the fields keep their text
  // for another try.
  if (balance === undefined) return

  unanswered = undefined
  showToast(`Đã ${act} ${showNumber(lit, 1)} L cho ${hoTen} · số dư ${fmtL(balance)} L`, 'success')
  // Emptied only if recipient and texts are still those that were sent; otherwise the next slip,
  // typed meanwhile, would be lost.
  if (entered() === sent) for (const id of FIELDS) (document.getElementById(id) as HTMLInputElement).value = ''
  await readAnew()
}

/** `person`: the recipient who was chosen elsewhere. */
export async function open(person?: Colleague) {
  void loadPeople()
  if (person) {
    // The field must be in the document before choosePerson can write the name into it, so the
    // form is drawn at once and not with the next redraw.
    drawNow()
    choosePerson(person, document.getElementById('capNguoi') as HTMLInputElement)
    redraw()
  }
  await recent.load()
}

const recentList = () =>
  recent.view((entries) =>
    entries.length
      ? bangButToan(entries, { gon: true, huy: recent.load, gioiHan: 200 })
      : empty('Chưa có phiếu cấp nào trong 30 ngày.', 'Phiếu lập bên trái sẽ hiện ở đây.', '🧾'),
  )

export function view() {
  const types = dsLoaiChon()
  // Corrected while drawing: at first, or when the chosen type is no longer in the list, the first
  // one is taken; with no types it is empty. The preview and the finder's balances are built
  // further down and already use the corrected one.
  if (!types.some(({ value }) => value === loaiId)) loaiId = types[0]?.value ?? ''
  const adjusts = kind !== 'cap'
  return html`${walletTrouble('dsVi')}
    <div class="row g-3">
      <div class="col-12 col-lg-5">
        <section class="card">
          <div class="card-body d-grid gap-3" @input=${redraw}>
            ${tabBar(kinds, kind, chooseKind, 'Loại phiếu')}
            <div>
              <label class="form-label k-req" for="capNguoi">Người nhận</label>
              ${personFinder({
                id: 'capNguoi',
                nguon: nguonNguoiCap,
                chon: choosePerson,
                ghiChu: soDuNguoi,
                go: () => (nguoi = undefined),
              })}
            </div>
            <div class="row g-3">
              ${selectField(
                'capLoai',
                'Loại nhiên liệu',
                choices(types.length ? types : [{ value: '', label: '— trạm chưa có danh mục —' }], loaiId),
                (value) => (loaiId = value),
                { look: 'col-7', required: true },
              )}
              <div class="col-5">
                <label class="form-label k-req" for="capLit">Số lít</label>
                ${numberField({ id: 'capLit', unit: 'L', ...AMOUNT })}
              </div>
            </div>
            <div>
              <label class="form-label" for="capCanCu">Căn cứ</label>
              <input class="form-control" id="capCanCu" autocomplete="off" />
            </div>
            <div>
              <label class="form-label" for="capGhiChu"
                >${adjusts ? html`Lý do điều chỉnh <span class="text-secondary">(bắt buộc)</span>` : 'Ghi chú'}</label
              >
              <input class="form-control" id="capGhiChu" autocomplete="off" />
            </div>
            <div class="alert alert-light border m-0" role="status">${veXemTruocCap()}</div>
            ${busyButton(adjusts ? 'Lập điều chỉnh' : 'Cấp nhiên liệu', guiCap, { id: 'btCap', busy: 'Đang gửi…' })}
          </div>
        </section>
      </div>
      <div class="col-12 col-lg-7">
        <section class="card">
          <div class="card-header"><h2 class="h6 m-0">Phiếu 30 ngày gần đây</h2></div>
          ${recentList()}
        </section>
      </div>
    </div>`
}
