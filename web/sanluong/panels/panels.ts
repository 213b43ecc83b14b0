// Tapping panels as they are stored: new ones, another tapper or place, trash, restoring, reopening. Each step looks at the
// catalog anew and refuses with a reason that people can read.
import { COL } from '#records/garden'
import type { Lot } from '#records/lots'
import type { Panel } from '#records/panels'
import { WEIGHINGS } from '#records/weighings'
import { hasLeft } from '#records/workers'
import { addDays, showDay, thisMoment, today, dayOf } from '#utils/dates'
import {
  collection,
  db,
  deleteField,
  doc,
  getDocsFromServer,
  limit,
  query,
  runTransaction,
  where,
  type Transaction,
  type WriteBatch,
} from '#utils/db'
import { networkIsAway } from '#utils/network'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { SanluongAssign } from './assign'
import { allPanelPeriods, loadPc, readNow } from '#sanluong/catalogs'
import { lotKeyOf, lotsByKey } from '#sanluong/core/lot-key'
import { workerName, workerOf } from '#sanluong/core/names'
import {
  panelKindOf,
  panelCodeFaults,
  findPcConflict,
  genMaPhanCao,
  panelGroupNames,
  isVacant,
  panelKey,
  panelPeriodId,
  sessionOf,
  type PanelKind,
} from './core/panel-code'
import { heldSince, refuseFarDay, takenLater } from './core/hand-over-day'
import { importSource } from './core/panel-import-changes'
import { LOS, PCS, unreadCatalogs, type WithId } from '#sanluong/page'

type Period = WithId<Panel>

const refuse = (reason: string): never => {
  throw new Error(reason)
}
const CHANGED = 'Phần cạo này vừa được người khác thay đổi. Đóng lại rồi mở lại để xem.'
const now = () => thisMoment().toISOString()
const stamps = () => ({ updatedAt: now(), updatedBy: me.id })
const refOf = (id: string) => doc(db, COL.phancao, id)

/** Before anything is decided by the catalog: a page may have been open since the morning. */
async function readAnew() {
  await readNow(loadPc)
  if (unreadCatalogs.has('phancao')) refuse('Không tải được danh mục phần cạo. Kiểm tra mạng rồi thử lại.')
}

/** The record as it is stored now; somebody else may have changed it since the page read it. */
async function stored(transaction: Transaction, id: string) {
  const found = (await transaction.get(refOf(id))).data() as Panel | undefined
  return found ?? refuse('Phần cạo này không còn trong danh mục. Tải lại trang rồi thử lại.')
}

const firstDay = (panel: Panel) => dayOf(panel.ngay_hieuluc)
const lastDay = (panel: Panel) => dayOf(panel.ngay_hethieuluc) || '9999-12-31'
const sameCode = (one: Panel, other: Panel) => panelKey(one.idvc_phancao) === panelKey(other.idvc_phancao)
const meet = (one: Panel, other: Panel) => firstDay(one) <= lastDay(other) && firstDay(other) <= lastDay(one)

// ---- new panels, and changes

export interface PanelEntry {
  team: string
  point: string
  lot: string
  kind: Exclude<PanelKind, ''>
  ordinal: number
  /** One panel is made for each. */
  sessions: string[]
  /** Worker code; empty: the panel waits for a tapper. */
  worker: string
  /** First day, `YYYY-MM-DD`. */
  from: string
  hectares: number | null
  trees: number | null
}

const tapper = (worker: string) => ({ idnhanvien: worker, ten_congnhan: workerName(worker), trongChoPhan: !worker })

const ledgerLine = (panel: Panel, tuNgay: string, before?: Panel) =>
  SanluongAssign.prepareAssignment({
    phanCaoId: panel.idvc_phancao,
    phien: sessionOf(panel),
    idnhanvien: panel.idnhanvien,
    tenNhanVien: panel.ten_congnhan,
    loId: panel.idvc_danhmuc_lo,
    doiId: panel.idphongban,
    toId: panel.idbophan,
    tuNgay,
    denNgay: dayOf(panel.ngay_hethieuluc),
    closedSrc: panel.closedByImport && importSource(panel.closedByImport),
    by: me.id,
    before,
  })

/** Only what belongs to the panel: marks of an import or of the trash stay with the former period. */
const newPeriod = (panel: Panel, from: string): Panel => ({
  idvc_phancao: panel.idvc_phancao,
  ten_phan: panel.ten_phan || panel.idvc_phancao,
  idvc_danhmuc_lo: panel.idvc_danhmuc_lo ?? '',
  idphongban: panel.idphongban ?? '',
  idbophan: panel.idbophan ?? '',
  idphiencao: panel.idphiencao ?? '',
  nhom: panel.nhom ?? '',
  stt_phancao: panel.stt_phancao ?? null,
  idnhanvien: panel.idnhanvien ?? '',
  ten_congnhan: panel.ten_congnhan ?? '',
  trongChoPhan: isVacant(panel),
  dien_tich: panel.dien_tich ?? null,
  so_cay_cao: panel.so_cay_cao ?? null,
  ngay_hieuluc: from,
  ngay_hethieuluc: null,
  createdAt: now(),
  createdBy: me.id,
  ...stamps(),
})

/** A period that was put into the trash keeps its document: it must not be written over. */
async function mustBeFree(transaction: Transaction, code: string, day: string) {
  if ((await transaction.get(refOf(panelPeriodId(code, day)))).exists())
    refuse(`Mã "${code}" đã có bản ghi từ ngày ${showDay(day)} — xem 🗄 Thùng rác để khôi phục, hoặc chọn ngày khác.`)
}

/** Makes one panel for each session and answers their codes. */
export async function createPanels(entry: PanelEntry) {
  const { lot, kind, ordinal, worker, from } = entry
  await readAnew()
  const panels = entry.sessions.map((session) =>
    newPeriod(
      {
        idvc_phancao: genMaPhanCao(lot, kind === 'phu', session, ordinal),
        idvc_danhmuc_lo: lot,
        idphongban: entry.team,
        idbophan: entry.point,
        idphiencao: session,
        nhom: panelGroupNames[kind],
        stt_phancao: ordinal,
        ...tapper(worker),
        dien_tich: entry.hectares,
        so_cay_cao: entry.trees,
      },
      from,
    ),
  )
  // Panels keep the code that their lot had when they were made.
  const names = [lot, ...(lotsByKey(LOS).get(lotKeyOf(lot))?.maCu ?? [])]
  for (const { idphiencao: phien = '', nhom = '' } of panels)
    for (const malo of names) {
      const ma = genMaPhanCao(malo, kind === 'phu', phien, ordinal)
      const conflict = findPcConflict({ ma, malo, phien, nhom, worker, ngayHL: from }, allPanelPeriods(), workerName)
      if (conflict) refuse(conflict)
    }
  const lines = worker ? await Promise.all(panels.map((panel) => ledgerLine(panel, from))) : []
  await runTransaction(db, async (transaction) => {
    for (const panel of panels) await mustBeFree(transaction, panel.idvc_phancao, from)
    for (const panel of panels) transaction.set(refOf(panelPeriodId(panel.idvc_phancao, from)), panel)
    for (const write of lines) write(transaction as unknown as WriteBatch) // the same writes
  })
  return panels.map(({ idvc_phancao }) => idvc_phancao)
}

export type PanelChange = Omit<PanelEntry, 'lot' | 'ordinal' | 'sessions' | 'from'> & { session: string }

/** What a form shows of a panel, and what may be changed there. */
export const panelFormValues = (panel: Panel): Omit<PanelChange, 'kind'> & { kind: PanelKind } => ({
  team: panel.idphongban ?? '',
  point: panel.idbophan ?? '',
  kind: panelKindOf(panel),
  session: sessionOf(panel),
  worker: isVacant(panel) ? '' : panel.idnhanvien!,
  hectares: panel.dien_tich ?? null,
  trees: panel.so_cay_cao ?? null,
})

/**
 * What was left as the form first showed it stays as others have made it since. `isThatDay`: whoever has the panel has it
 * since the wanted day. Then what stands there as wanted came by an earlier press, whose answer got lost.
 */
function merged(
  change: PanelChange,
  shown: ReturnType<typeof panelFormValues>,
  now: ReturnType<typeof panelFormValues>,
  isThatDay: boolean,
) {
  const isOwn = (name: keyof PanelChange) => change[name] !== shown[name]
  const isOthers = (name: keyof PanelChange) => now[name] !== shown[name] && !(isThatDay && now[name] === change[name])
  const crossed = (...names: (keyof PanelChange)[]) => names.some(isOwn) && names.some(isOthers)
  if (crossed('worker') || crossed('team', 'point'))
    refuse('Người khác vừa đổi công nhân hoặc điểm tiếp nhận của phần cạo này. Đóng lại rồi mở lại để xem.')
  const own = Object.fromEntries(
    Object.keys(now).flatMap((name) => {
      const key = name as keyof PanelChange
      return isOwn(key) ? [[key, change[key]]] : []
    }),
  )
  return { ...now, ...own }
}

/**
 * What puts the day of the last hand-over right, or the first day of a period that has seen none: the panel's own fields, and
 * what the period before and the ledger say of it.
 */
async function otherDay(panel: Period, day: string) {
  const { id } = panel
  const [since, start] = [heldSince(panel), firstDay(panel)]
  if (day > lastDay(panel)) refuse(`Kỳ này của phần cạo hết hiệu lực ngày ${showDay(lastDay(panel))}.`)
  const isStart = since === start
  if (!isStart && day < start) refuse(`Kỳ này của phần cạo bắt đầu ngày ${showDay(start)}: chọn ngày sau đó.`)
  const others = isStart ? allPanelPeriods().filter((one) => one.id !== id && sameCode(one, panel)) : []
  // The period before ended because this one began, at another reception point.
  const before = others.find((one) => one.ketThucLyDo === 'chuyen_to' && lastDay(one) === addDays(start, -1))
  const inTheWay = others.find((one) =>
    one === before ? day <= firstDay(one) : meet(one, { ...panel, ngay_hieuluc: day }),
  )
  if (inTheWay) refuse(`Phần cạo có kỳ khác từ ${showDay(firstDay(inTheWay))}: chọn ngày sau kỳ đó.`)
  const worker = isVacant(panel) ? '' : panel.idnhanvien!
  const line = await SanluongAssign.prepareOtherDay(panel.idvc_phancao, sessionOf(panel), worker, since, day)
  return {
    fields: isStart ? { ngay_hieuluc: day } : worker ? { assignedAt: day } : { freedAt: day },
    write: (to: WriteBatch) => {
      if (before) to.update(refOf(before.id), { ngay_hethieuluc: addDays(day, -1), ...stamps() })
      line(to)
    },
  }
}

/**
 * Changes a live panel; its code and lot never change. From the day on another tapper takes the running period, as with a
 * transfer, and the ledger keeps who had it before; another reception point begins a new period. `isOtherDay`: nobody else
 * gets it, and the day since when it is so was a slip.
 * `first`: the panel as the form showed it. An import may have begun its next period since: the change goes there.
 */
export async function changePanel(
  opened: string,
  { from: day, isOtherDay = false, ...change }: PanelChange & { from: string; isOtherDay?: boolean },
  first?: Panel,
) {
  await readAnew()
  const panel =
    PCS.find((one) => one.id === opened) ??
    PCS.find((one) => first && sameCode(one, first) && firstDay(one) <= today()) ??
    refuse('Phần cạo này không còn hiệu lực. Tải lại trang rồi thử lại.')
  const { id } = panel
  const before = panelFormValues(panel)
  const since = heldSince(panel)
  if (isOtherDay && first && since !== heldSince(first) && since !== day) refuse(CHANGED)
  const { kind, session, worker, team, point, hectares, trees } = merged(
    change,
    first ? panelFormValues(first) : before,
    before,
    since === day,
  )
  const { idvc_phancao: code, idvc_danhmuc_lo: lot = '', nhom = '' } = panel
  const handedOver = worker !== before.worker
  const moved = point !== before.point || team !== before.team
  const corrected = session !== before.session
  const fields = {
    ...(corrected && { idphiencao: session }),
    ...(kind && kind !== before.kind && { nhom: panelGroupNames[kind] }),
    ...(moved && { idphongban: team, idbophan: point }),
    ...(handedOver && tapper(worker)),
    ...(hectares !== before.hectares && { dien_tich: hectares }),
    ...(trees !== before.trees && { so_cay_cao: trees }),
  }
  const next: Period = { ...panel, ...fields }
  const known = panelCodeFaults(panel)
  const faults = panelCodeFaults(next).filter((fault) => !known.includes(fault))
  if (faults.length) refuse(`Mã phần cạo "${code}" không đổi được, phiên và loại phải theo mã: ${faults.join('; ')}.`)

  const start = firstDay(panel)
  if (moved || handedOver) {
    refuseFarDay(day)
    if (day < start) refuse(`Ngày hiệu lực ${showDay(day)} TRƯỚC kỳ đang có (${showDay(start)}) — không nhập lùi được`)
    if (day > lastDay(panel)) refuse(`Kỳ này của phần cạo hết hiệu lực ngày ${showDay(lastDay(panel))}.`)
    const taken = takenLater(panel, day)
    if (taken) refuse(`${taken}: chọn từ ngày đó trở đi.`)
  }
  if (handedOver || corrected || next.nhom !== nhom) {
    const others = PCS.filter((other) => !sameCode(other, panel) && firstDay(other) <= lastDay(panel))
    const planned = { ma: code, malo: lot, phien: next.idphiencao ?? '', nhom: next.nhom ?? '' }
    const conflict = findPcConflict({ ...planned, worker, ngayHL: day, selfId: id }, others, workerName)
    if (conflict)
      refuse(handedOver ? `${conflict} Đổi hai người cho nhau: để trống phần kia trước, rồi gán lại.` : conflict)
  }

  const righted = isOtherDay && since !== day ? await otherDay(panel, day) : undefined
  const lines = await Promise.all([
    corrected &&
      !!sessionOf(panel) &&
      SanluongAssign.prepareAssignment({
        phanCaoId: code,
        phien: sessionOf(panel),
        tuNgay: day,
        denNgay: dayOf(panel.ngay_hethieuluc),
      }),
    (handedOver || ((moved || corrected) && !!worker)) && ledgerLine(next, day, handedOver ? panel : undefined),
  ])
  await runTransaction(db, async (transaction) => {
    const now = await stored(transaction, id)
    if (now.la_archived || (now.idnhanvien ?? '') !== (panel.idnhanvien ?? '') || heldSince(now) !== since)
      refuse(CHANGED)
    if (moved && start && day > start) {
      await mustBeFree(transaction, code, day)
      transaction.set(refOf(panelPeriodId(code, day)), {
        ...newPeriod(next, day),
        ngay_hethieuluc: panel.ngay_hethieuluc ?? null,
      })
      transaction.update(refOf(id), {
        ngay_hethieuluc: addDays(day, -1),
        ketThucLyDo: 'chuyen_to',
        ...stamps(),
      })
    } else {
      const from = handedOver ? (worker ? { assignedAt: day } : { freedAt: day }) : righted?.fields
      transaction.update(refOf(id), { ...fields, ...from, ...stamps() })
    }
    for (const write of [righted?.write, ...lines]) if (write) write(transaction as unknown as WriteBatch)
  })
}

/** Panels that move at the same time: each waits for the server several times. */
const PARALLEL = 5

/**
 * To the reception point of their lot, from today on or from when their tappers have them. Nobody loses his panel. A
 * refused one keeps none of the others back; answers those that stay, with the reason.
 */
export async function moveToLots(stray: readonly { panel: Period; lot: Lot }[]) {
  const left: { panel: Period; reason: string }[] = []
  const move = async ({ panel, lot }: (typeof stray)[number]) => {
    const { idphongban: team = '', idbophan: point = '' } = lot
    const [since, now] = [heldSince(panel), today()]
    const change = { ...panelFormValues(panel), team, point, from: since > now ? since : now }
    try {
      if (networkIsAway()) refuse('Mất mạng.') // each would wait for the server in vain
      await changePanel(panel.id, change as PanelChange & { from: string })
    } catch (error) {
      left.push({ panel, reason: reasonOf(error) })
    }
  }
  for (let at = 0; at < stray.length; at += PARALLEL) await Promise.all(stray.slice(at, at + PARALLEL).map(move))
  return left
}

// ---- the way through the trash

/** Has latex of this panel ever been weighed? */
export async function wasWeighed(code: string) {
  const found = await Promise.all(
    ['idvc_phancao', 'idvc_phancao_tap'].map((field) =>
      getDocsFromServer(query(collection(db, WEIGHINGS), where(field, '==', code), limit(1))),
    ),
  )
  return found.some(({ empty }) => !empty)
}

/** Somebody taps the panel, if only by name. */
export const isHeld = ({ idnhanvien, ten_congnhan, trongChoPhan }: Panel) =>
  !!idnhanvien || (!!ten_congnhan && !trongChoPhan)

const archived = (archiveReason: string) => ({
  la_archived: true,
  archivedAt: now(),
  archivedBy: me.id,
  archiveReason,
})

/** Only for a panel that nobody holds. */
export const archivePanel = (id: string, reason: string) =>
  runTransaction(db, async (transaction) => {
    if (isHeld(await stored(transaction, id))) refuse('phần cạo vừa được giao cho công nhân.')
    transaction.update(refOf(id), archived(reason))
  })

/** Puts one of several equal periods into the trash, and never the last one. */
export const archiveDouble = (id: string, twins: readonly string[]) =>
  runTransaction(db, async (transaction) => {
    const left = await Promise.all(twins.map(async (twin) => (await transaction.get(refOf(twin))).data() as Panel))
    await stored(transaction, id)
    if (!left.some((twin) => twin && !twin.la_archived)) refuse('bản ghi còn lại vừa được người khác xử lý.')
    transaction.update(refOf(id), archived('trùng mã (dọn từ Phiên cạo trùng)'))
  })

/** Whose it was has left since, or is in the register no more: a panel that comes back waits for somebody else. */
export function hasLostTapper({ idnhanvien }: Panel) {
  if (!idnhanvien || unreadCatalogs.has('workers')) return false
  const worker = workerOf(idnhanvien)
  return !worker || hasLeft(worker, today())
}

/** Refused when another period of the panel runs in the same days. */
export async function restorePanel(panel: Period) {
  await readAnew()
  const other = allPanelPeriods().find((one) => one.id !== panel.id && sameCode(one, panel) && meet(one, panel))
  if (other) {
    const name = isVacant(other) ? '(chưa gán)' : other.ten_congnhan || workerName(other.idnhanvien) || other.idnhanvien
    refuse(
      `mã "${panel.idvc_phancao}" đang có kỳ từ ${showDay(other.ngay_hieuluc)} của ${name}. Mỗi phần cạo chỉ có một kỳ cùng lúc.`,
    )
  }
  await runTransaction(db, async (transaction) => {
    await stored(transaction, panel.id)
    const restored = { la_archived: false, archivedAt: '', archiveReason: '', restoredAt: now(), restoredBy: me.id }
    const isOpen = lastDay(panel) >= today()
    transaction.update(refOf(panel.id), { ...restored, ...(isOpen && hasLostTapper(panel) && tapper('')) })
  })
}

/** A later period, or one that runs now, has taken the place of the ended one. */
export const isReopenable = (ended: Period) =>
  !PCS.some((live) => sameCode(live, ended)) &&
  !allPanelPeriods().some((one) => one.id !== ended.id && sameCode(one, ended) && firstDay(one) > firstDay(ended))

/** The live main panel that the worker of an ended one already has on the lot in this session. */
export const mainPanelBeside = (ended: Period) =>
  panelKindOf(ended) === 'chinh' && ended.idnhanvien
    ? PCS.find(
        (live) =>
          panelKindOf(live) === 'chinh' &&
          live.idnhanvien === ended.idnhanvien &&
          live.idvc_danhmuc_lo === ended.idvc_danhmuc_lo &&
          sessionOf(live) === sessionOf(ended),
      )
    : undefined

export async function reopenPanel(panel: Period) {
  await readAnew()
  if (!isReopenable(panel) || mainPanelBeside(panel)) refuse('phần cạo hoặc công nhân vừa có kỳ khác.')
  const freedAt = addDays(lastDay(panel), 1)
  const isVacated = hasLostTapper(panel)
  const next: Panel = { ...panel, ...(isVacated && tapper('')), ngay_hethieuluc: null }
  const line = await ledgerLine(next, freedAt, panel) // who goes on tapping has a line again, too
  await runTransaction(db, async (transaction) => {
    const { ngay_hethieuluc } = await stored(transaction, panel.id)
    line(transaction as unknown as WriteBatch)
    transaction.update(refOf(panel.id), {
      ...(isVacated && { ...tapper(''), freedAt }),
      ngay_hethieuluc: null,
      ketThucLyDo: deleteField(),
      ngung_lydo: deleteField(),
      reopenedFromHet: dayOf(ngay_hethieuluc),
      reopenedAt: now(),
      reopenedBy: me.id,
      ...stamps(),
    })
  })
}

/** Only from the trash: somebody may have restored it meanwhile. */
export const purgePanel = (id: string) =>
  runTransaction(db, async (transaction) => {
    if (!(await stored(transaction, id)).la_archived) refuse('phần cạo vừa được khôi phục ở máy khác.')
    transaction.delete(refOf(id))
  })
