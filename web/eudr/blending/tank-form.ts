// The form of a latex tank: which trucks of its day feed it, and with how much.
import { areas } from '#records/factories'
import { askOnce, type Dialog, openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { BLENDING, type Tank } from '#records/blending'
import { PRODUCTION_BATCHES } from '#records/production-batches'
import { lineOf, linesOf, nextRun, relink, tankCode } from '#eudr/blending/core/allocations'
import { DAYS_AROUND } from '#eudr/blending/core/tanks'
import { EudrFactories, factoryNow } from '#eudr/factories'
import { tankSettled } from '#eudr/settled'
import { tappedOn } from '#eudr/trucks/core/truck-days'
import { EudrSanLuongXe, lotsOfTruck, type Truck } from '#eudr/trucks/trucks'
import { EudrWex } from '#eudr/trucks/wex'
import { dayOf, daysBetween, showDay, today } from '#utils/dates'
import { collection, db, doc } from '#utils/db'
import { settledNow } from '#utils/documents/settled-now'
import { changed } from '#utils/news'
import { notify } from '#utils/notify'
import { readAmount, round, showNumber } from '#utils/numbers'
import { mayOnTank } from './blending-rights'
import { NotSaved, saveTank } from './save-tank'
import { firstThree, recordsPointingTo } from './tank-removal'
import { partnerOf, readSources, sourceOfTank } from './tank-sources'
import { tanks } from './tank-store'
import { ensureDay } from './tank-list'
import {
  allRows,
  followSource,
  form,
  truckFoundAgain,
  readTrucks,
  areTrucksRead,
  type Row,
  showForm,
  type TankForm,
  visibleRows,
} from './tank-form-trucks'

const REFRESH_MS = 60_000

let dialog: Dialog | undefined
let timer: ReturnType<typeof setInterval> | undefined

/**
 * Must be called with a form open. The stored run holds only while day and number are those of the
 * loaded tank: going from tank 3 to 5 asks for the next run, going back to 3 brings the stored one
 * again.
 */
export function runOfDay() {
  const { loaded, id, tankNo, date, factory } = form!
  if (loaded?.dailySeq && loaded.date === date && String(loaded.tankNo) === tankNo) return loaded.dailySeq
  return nextRun(tanks, { id, tankNo, date, factory })
}
/**
 * The run is a parameter because saveTank receives this function too and may need the code for
 * another run than the one on screen. The rest is read from the form at the time of the call, so
 * the form must still be open then.
 */
const codeOf = (run: number) =>
  tankCode(EudrFactories.isLatexLine(form!.factory) ? 'BN' : 'H', form!.tankNo, run, form!.date)
/** '' until tank and day are known. */
export const codeOfForm = () => (form?.tankNo && form.date ? codeOf(runOfDay()) : '')

/** Where the latex of these teams usually goes. */
export function latexRouting() {
  // Trucks without kg, without a record or without a team fall out, since flatMap drops the empty
  // list.
  const teams = [...(form?.lines ?? [])].flatMap(([id, { kg }]) => (kg > 0 && EudrSanLuongXe.getById(id)?.donVi) || [])
  const { team, material, allowed, defaultFactory } = EudrFactories.resolve(teams, 'latex')
  // Everything but VA counts as A02 here, even no team at all; that is why the text below is built
  // only when a team is known.
  const area = `${team === 'VA' ? areas.A01 : areas.A02} ${material === 'TAP' ? 'mủ tạp' : 'mủ nước'}`
  const text = team && `Định tuyến: ${area} → ${allowed.map(EudrFactories.shortName).join(' / ')}`
  return { text, defaultFactory }
}

// ---- after a change

function touched() {
  // Every handler that edits the lines ends with this function. The source comes first, so that
  // the redraw at the end already shows the new source and the warning about a mixed tank.
  followSource()
  if (dialog) dialog.changed = true
  if (form && !form.factory) form.factory = latexRouting().defaultFactory
  // Saving needs the lots of these trucks: their weighings are read while the person goes on.
  for (const [id] of form?.lines ?? []) lotsOfTruck(EudrSanLuongXe.getById(id)).catch(() => {})
  redraw()
}

/**
 * Without an amount the whole rest is taken, with 0 the truck leaves the tank, and 9000 of a truck
 * with 8000 free becomes 8000. The typed text has to go, or the cell would show it instead of the
 * new amount.
 */
function take({ truck, free }: Row, kg = free) {
  form!.typing.delete(truck.id)
  if (kg > 0) form!.lines.set(truck.id, lineOf(truck, Math.min(kg, free)))
  else form!.lines.delete(truck.id)
}

async function suggestWex() {
  const open = form
  if (!open) return
  open.wex = open.date ? '⏳ Đang tra WEX...' : 'Chọn ngày để tra WEX'
  redraw()
  if (!open.date) return
  const { date } = open
  // A failure becomes the text of the hint, so callers need not catch anything.
  const text = await EudrWex.summary(date, date).then(
    ({ total }) =>
      `WEX ngày ${showDay(date)}: mủ nước ${showNumber(total.muNuoc)} kg · quy khô ${showNumber(total.quyKho)} kg`,
    (error: Error) => `Không tra được WEX: ${error.message}`,
  )
  // If the day was changed while waiting, this answer belongs to the former day and is dropped;
  // the call for the new day writes its own.
  if (open.date === date) open.wex = text
  redraw()
}

/**
 * Holds back the background refresh while the focus is in an amount or in the search. The selector
 * must match the class and id used in the view.
 */
const typesNow = () => document.activeElement?.matches('.blending-alloc-inp, #blendingVehSearch') ?? false

function keepFresh() {
  // Opening a form again must not leave two timers running.
  clearInterval(timer)
  timer = setInterval(() => {
    if (!form) clearInterval(timer)
    else if (!typesNow()) void tankForm.refreshVehicles()
  }, REFRESH_MS)
}

// ---- the form

export async function openTankForm(loaded: Tank | undefined, day: string) {
  // The view imports this module, so it is loaded only when a form opens. The sources are awaited
  // here because sourceOfTank is asked right after.
  const [{ tankForm: view }] = await Promise.all([import('./tank-form-view'), readSources()])
  const factory = loaded?.factory || factoryNow()
  // loaded is a deep copy, so it stays as it was at opening and save can compare with it. A new
  // tank gets its id now: a second try at saving then means the same record, and the tank's own
  // share can be told from that of others.
  showForm({
    id: loaded?.id ?? doc(collection(db, BLENDING)).id,
    loaded: loaded && (JSON.parse(JSON.stringify(loaded)) as Tank),
    date: dayOf(loaded?.date) || day || today(),
    factory,
    tankNo: String(loaded?.tankNo ?? ''),
    grade: loaded?.grade ?? '',
    source: sourceOfTank(loaded),
    status: loaded?.status ?? 'filling',
    lines: linesOf(loaded?.allocations),
    typing: new Map(),
    search: '',
    type: '',
    from: '',
    to: '',
    busy: false,
    problem: '',
    wex: '',
    mixed: false,
  })
  if (loaded)
    settledNow(tankSettled, loaded).then(
      (settled) => {
        // The answer may arrive after another tank was opened, and must not be shown there.
        if (form?.id === loaded.id) form.settled = settled
        redraw()
      },
      () => {}, // the save asks once more
    )
  dialog = openDialog({
    id: 'blendingModal',
    size: 'xl',
    title: EudrFactories.isLatexLine(factory) ? '🛢️ Bồn nạp liệu' : '🫙 Hồ phối liệu',
    body: view,
    save: { label: '💾 Lưu hồ', run: () => save() },
    // Emptying the form also stops late work: readTrucks sees that its form is no longer the open
    // one and leaves the lines alone.
    closed: () => {
      showForm()
      dialog = undefined
      clearInterval(timer)
    },
  })
  keepFresh()
  // What the page has read in the morning is shown at once; since then trucks were tested and weighed anew.
  const isOld = EudrSanLuongXe.hasDay(form!.date)
  // isOld has to be taken before this call, because after the reading hasDay no longer tells an
  // earlier reading from a new one. If the person is typing by then, the refresh is left to the
  // timer.
  void readTrucks().then(() => (isOld && form && !typesNow() ? tankForm.refreshVehicles() : undefined))
  void suggestWex()
}

/**
 * Gives false when the person may not edit or says no to a doubt, throws NotSaved with the text
 * for what is missing, and gives true once the tank is stored.
 */
async function save(): Promise<boolean> {
  const open = form
  if (!open || !mayOnTank('edit', open)) return false
  const taken = [...open.lines.values()].filter(({ kg }) => kg > 0)
  // Names the first obstacle only. Typed amounts need the check because onAllocInput counts an
  // unreadable text as 0 and drops the truck, which would then be missing without a word. A stored
  // tank may be saved empty, a new one may not.
  const problem = !open.date
    ? 'Chọn ngày tiếp nhận.'
    : !open.tankNo
      ? 'Chọn số hồ.'
      : !open.factory
        ? 'Chọn nhà máy.'
        : !areTrucksRead()
          ? 'Chưa tải được danh sách xe của ngày này. Bấm "Nạp lại danh sách xe" rồi lưu.'
          : [...open.typing.values()].some((text) => text.trim() && readAmount(text) === null)
            ? 'Có ô khối lượng chưa phải là số.'
            : Object.values(open.typed ?? {}).some((text) => text.trim())
              ? 'Xe thu mua đang nhập chưa vào danh sách: bấm "Thêm xe", hoặc "Đóng" nếu không cần.'
              : !open.loaded && !taken.length && 'Chọn ít nhất một xe.'
  if (problem) throw new NotSaved(problem)
  const { id, loaded, date, factory, tankNo, grade, source, status, lines } = open
  // Counts in both directions; a truck exactly DAYS_AROUND days away raises no doubt yet.
  const far = taken.filter(({ ngay }) => Math.abs(daysBetween(ngay, date)) > DAYS_AROUND)
  const doubts = [
    ...far.map(({ soXe, ngay }) => `Xe ${soXe} của ngày ${showDay(ngay)} vào hồ ngày ${showDay(date)}`),
    // So two tanks exchange their trucks.
    ...(taken.length ? [] : ['Hồ này không còn xe nào. Nếu đang đổi xe với hồ khác: đổi xong nhớ ghi xe vào đây']),
  ]
  if (!(await askOnce(doubts, open))) return false
  // If no partner is known for the source but the source is unchanged, the stored partner stays.
  // Otherwise it is '' and the origin becomes company.
  const partner = partnerOf(source) ?? (source === loaded?.sourceType ? loaded.tollPartnerId : '') ?? ''
  const { stored, theirs, replaced } = await saveTank({
    id,
    loaded,
    lines,
    codeOf,
    lost: truckFoundAgain,
    fields: {
      materialType: 'latex',
      date,
      factory,
      tankNo: Number(tankNo) || tankNo,
      grade,
      sourceType: source,
      origin: partner ? 'toll' : 'company',
      tollPartnerId: partner,
      status,
    },
  }).catch((error: unknown) => {
    ensureDay(date, Date.now()).catch(() => {}) // the list shows who was faster
    throw error
  })
  // Not awaited: the tank is already stored, so a failure here only warns.
  if (loaded && stored.grade !== loaded.grade)
    passGradeOn(stored.id).catch((error: Error) =>
      notify(`Chưa đổi được hạng của các lô làm từ hồ này: ${error.message}`, 'warning'),
    )
  // The list in memory is mended by hand, as run numbers and the amounts held by other tanks are
  // reckoned from it.
  const known = tanks.findIndex((tank) => tank.id === id)
  if (known < 0) tanks.unshift(stored)
  else tanks[known] = stored
  changed('tanks')
  notify(`Đã lưu ${stored.code} · ${showNumber(stored.totalWeight)} kg`, 'success')
  void tellOfBatches(stored, loaded)
  if (theirs.length)
    notify(`Người khác vừa sửa hồ này: giữ số kg họ đã lưu cho xe ${theirs.join(', ')}. Mở lại hồ để xem.`, 'warning')
  if (replaced.length)
    notify(`Người khác vừa ghi số khác cho xe ${replaced.join(', ')}: nay là số của bạn. Hỏi lại số đúng.`, 'warning')
  return true
}

export const tankForm = {
  renderVehicleList: redraw,
  suggestWex,
  /** An empty factory is filled from the teams whose trucks were chosen. */
  suggestFactory() {
    if (form && !form.factory) form.factory = latexRouting().defaultFactory
    redraw()
  },

  onAllocInput(input: HTMLInputElement) {
    const id = input.dataset.id ?? ''
    // Looked up anew, so the limit is what is free now and not what was drawn into the page.
    const row = allRows().find(({ truck }) => truck.id === id)
    if (!form || !row) return
    const wanted = Math.max(0, readAmount(input.value) ?? 0)
    form.typing.set(id, input.value)
    if (wanted > row.free) {
      notify(`Vượt KL còn lại của xe — đã giới hạn ${showNumber(row.free)} kg`, 'warning')
      form.typing.set(id, showNumber(row.free))
    }
    // Rounding comes last, so 0.004 kg turns into 0 and the truck leaves the tank.
    const kg = round(Math.min(wanted, row.free), 2)
    if (kg > 0) form.lines.set(id, lineOf(row.truck, kg))
    else form.lines.delete(id)
    touched()
  },

  onRowClick(element: HTMLElement, event?: Event) {
    if ((event?.target as Element | undefined)?.closest('.blending-alloc-cell, button, a')) return
    const row = allRows().find(({ truck }) => truck.id === element.dataset.id)
    if (!row) return
    // A click on a partly taken truck releases it; it does not fill it up.
    take(row, row.kg > 0 ? 0 : row.free)
    touched()
  },

  selectAllVisible() {
    // The list also holds trucks that may be of the evening before; they join only if tapped on
    // the form's day, or if already taken.
    const isOfDay = (truck: Truck) => [truck.ngay, tappedOn(truck)].includes(form!.date)
    const rows = visibleRows().filter(({ truck, kg }) => kg > 0 || isOfDay(truck))
    if (!rows.length) return notify('Không có xe để chọn', 'info')
    const all = rows.every(({ kg }) => kg > 0)
    for (const row of rows) if (all || row.free > 0) take(row, all ? 0 : row.free)
    touched()
  },

  /** Purchases in the order in which they were weighed: a tank ends at the seller where it was full. */
  selectRange() {
    const rows = visibleRows().filter(({ truck }) => truck._stt)
    if (!rows.length) return notify(`Danh sách này không có số thứ tự cân (chỉ có ở xe thu mua ${areas.A01})`, 'info')
    const typed = [form!.from, form!.to].map((text) => parseInt(text, 10))
    if (typed.every(Number.isNaN)) return notify('Nhập số thứ tự bắt đầu / kết thúc', 'info')
    // An end left blank is open: blank and 20 means 1 to 20. Ends in the wrong order are swapped,
    // so 20 and 5 means 5 to 20.
    const [from, to] = [typed[0] || 1, typed[1] || 999_999].sort((a, b) => a - b) as [number, number]
    const chosen = rows.filter(({ truck, free }) => truck._stt! >= from && truck._stt! <= to && free > 0)
    if (!chosen.length) return notify(`Không có xe nào trong dải #${from}–#${to} (còn KL)`, 'info')
    for (const row of chosen) take(row)
    touched()
    // Summing free is right because take without an amount stored just that for each row.
    const kg = round(
      chosen.reduce((sum, { free }) => sum + free, 0),
      2,
    )
    notify(`Đã chọn ${chosen.length} xe (#${from}–#${to}) · ${showNumber(kg)} kg tươi`, 'success')
  },

  deselectAll() {
    // Goes beyond the visible rows: trucks hidden by a filter and those without a record leave
    // too.
    form?.lines.clear()
    form?.typing.clear()
    touched()
  },

  /** A truck whose record is gone leaves the tank. */
  removeOrphan(id: string) {
    form?.lines.delete(id)
    touched()
  },

  onVehSearch() {
    if (form) form.search = (document.getElementById('blendingVehSearch') as HTMLInputElement | null)?.value ?? ''
    redraw()
  },
  onVehTypeFilter(type: TankForm['type'] = '') {
    if (form) form.type = type
    redraw()
  },

  onLatexDateChange(date = form?.date ?? '') {
    if (!form) return
    // The lines stay, so trucks of the former day remain in the tank and in the list; save asks
    // about those too far away.
    form.date = date
    void readTrucks()
    void suggestWex()
    redraw()
  },
  /** Another tank number, and with it another code. */
  onLatexHoChange(tankNo = form?.tankNo ?? '') {
    if (form) form.tankNo = tankNo
    redraw()
  },

  reloadXe: () => readTrucks(true),

  async refreshVehicles(manual = false) {
    const before = EudrSanLuongXe.getItems().length
    try {
      await EudrSanLuongXe.load()
      // The form may have been closed while the trucks were loading.
      if (form) form.lines = relink(form.lines, EudrSanLuongXe.getItems(), form.factory)
    } catch (error) {
      if (manual) notify(`Không tải được xe mới: ${(error as Error).message}`, 'error')
      return
    }
    redraw()
    // Compares list lengths: 120 before and 123 after means 3 new trucks. A shorter list counts as
    // none.
    const more = EudrSanLuongXe.getItems().length - before
    if (manual)
      notify(more > 0 ? `Đã cập nhật · +${more} xe mới` : 'Đã làm mới · không có xe mới', more > 0 ? 'success' : 'info')
    else if (more > 0) notify(`+${more} xe mới từ WEX`, 'success')
  },

  closeModal: () => dialog?.close(),
  save: () => dialog?.save(),
}

/** What people measured and typed for the batch of a tank stays when the tank is corrected: they look at it themselves. */
async function tellOfBatches({ id, totalWeight }: Tank, was?: Tank) {
  // Silent for a new tank, for one that had no weight before and for an unchanged weight.
  if (!was?.totalWeight || was.totalWeight === totalWeight) return
  const batches = (await recordsPointingTo(PRODUCTION_BATCHES, 'sourceTankId', id)) ?? []
  if (!batches.length) return
  const names = firstThree(batches.map(({ batchNo }) => String(batchNo)))
  notify(`Lô ${names} giữ DRC, nước và mương đã nhập: cần thì mở lô để sửa.`, 'warning')
}

/** Lots that were made of the tank take its new grade. */
async function passGradeOn(id: string) {
  const { gradeCascade } = await import('#eudr/lots/grade-cascade')
  const { updated, doubles = [], kept = [] } = await gradeCascade.cascadeGradeFromBlend(id)
  if (updated) notify(`Đã đổi hạng ${updated} lô thành phẩm theo hồ`, 'info')
  if (doubles.length)
    notify(
      `Lô ${doubles.join(', ')} giữ hạng cũ: hạng mới đã có lô cùng số trong năm. Sửa số và hạng của lô ở sổ lô thành phẩm.`,
      'warning',
    )
  for (const [why, codes] of kept) notify(`Lô ${codes.join(', ')} ${why}`, 'warning')
}
