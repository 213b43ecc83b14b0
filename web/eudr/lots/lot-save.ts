// Saving the form of a finished lot. Numbers are taken and incomplete lots filled up in one transaction, so that two
// people never give one number twice or fill a lot above its capacity.
import { askOnce, type Dialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { FINISHED_LOT_FIELDS, FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { PRODUCTION_BATCHES } from '#records/production-batches'
import { HIGHEST_LOSS } from '#records/shift-schedules'
import { EudrAudit } from '#eudr/audit'
import type { LotPlan } from '#eudr/lots/core/lot-plan'
import { EudrAccess } from '#eudr/access'
import { lotSettled } from '#eudr/settled'
import { ensureTanks } from '#eudr/blending/tank-list'
import { tankStore } from '#eudr/blending/tank-store'
import {
  capacityOf,
  isTestedAsIs,
  lotPlots,
  makeLotCode,
  renumberedBy,
  yearAfter,
} from '#sanxuat/lots/core/finished-lots'
import { filledUp } from '#sanxuat/lots/core/top-up'
import { balesAfter } from '#sanxuat/lots/bales-of-tanks'
import { takeNumbers } from '#sanxuat/lots/lot-book'
import { isBeyond } from '#sanxuat/core/surplus'
import { highestLoss } from '#sanxuat/loss'
import { collection, db, doc, getDocsFromServer, query, serverTimestamp, type Transaction, where } from '#utils/db'
import { showDay } from '#utils/dates'
import { codeIn } from '#utils/documents/declared'
import { FirestoreService } from '#utils/documents/firestore-service'
import { tellOfBoth } from '#utils/together/merged-members'
import { round, showNumber } from '#utils/numbers'
import { withoutSettled } from '#utils/documents/settled'
import { settledNow } from '#utils/documents/settled-now'
import {
  chosenSource,
  lotFactory,
  nextLotNumber,
  plannedLots,
  partnerBySource,
  form as state,
  type LotForm,
  tankFigures,
} from './lot-form'
import { lotBook, lots, lotStore } from './lot-store'
import { isEqual } from '#utils/together/merge'

const by = () => FirestoreService.getCurrentUserEmail() || 'unknown'

function problemOf(form: LotForm) {
  if (!form.number.trim()) return 'Chưa nhập số lô.'
  if (!/^\d/.test(form.number.trim())) return 'Số lô phải bắt đầu bằng chữ số.'
  if (!form.lot && /\D\d/.test(form.number.trim())) return 'Số lô có ký tự lạ giữa các chữ số.' // "9O0" would be lot 9
  if (!form.day) return 'Chưa chọn ngày sản xuất.'
  if (!form.source && !form.lot) return 'Chưa chọn nguồn nguyên liệu.'
  if (!lotFactory()) return 'Chọn hồ / ngăn nguồn, hoặc chọn nhà máy trên thanh công cụ.'
  if (!form.bales || form.bales < 0) return 'Chưa nhập tổng số bành.'
  return ''
}

/** What can be, but hardly is. */
function doubtsOf(form: LotForm, norm: number): string[] {
  const { lot, ticked, first, bales, baleWeight, weight, day, settled } = form
  if (settled) return []
  const { dryKg, count, poured } = tankFigures()
  const early = [
    day < poured && lot?.productionDate !== day
      ? `Ngày sản xuất ${showDay(day)}, mà hồ nguồn nhận mủ ngày ${showDay(poured)}.`
      : '',
    renumberedBy(day, lot),
  ].filter(Boolean)
  const kg = (baleWeight ?? 0) * (bales ?? 0) || weight || 0
  const sameTanks = ticked.size === first.length && first.every((id) => ticked.has(id))
  if (lot && sameTanks && lot.totalBales === bales && lot.totalWeight === weight) return early
  const { perPackage, packages } = capacityOf(lotStore.getBaleTypes().find(({ id }) => id === state?.baleTypeId))
  const most = perPackage * packages
  return [
    ...early,
    !count && !lot && !form.gardens && 'Chưa chọn hồ / ngăn nguồn: không truy được lô này về vườn cây nào.',
    count && (!dryKg || isBeyond(kg, dryKg, norm))
      ? `${showNumber(kg)} kg thành phẩm từ hồ / ngăn chỉ có ${showNumber(Math.round(dryKg))} kg khô.`
      : '',
    lot && !lot.isRange && most && (bales ?? 0) > most
      ? `${showNumber(bales)} bành, mà một lô loại này có ${most}.`
      : '',
  ].flatMap((text) => text || [])
}

/** What lot and form have in common, whatever the number of bales. */
function shared(form: LotForm) {
  const type = lotStore.getBaleTypes().find(({ id }) => id === form.baleTypeId)
  const { perPackage, packages } = capacityOf(type)
  const source = chosenSource()
  const partner = source && partnerBySource(source)
  return {
    product: form.product,
    hsCode: form.hsCode.trim(),
    productionDate: form.day,
    packDate: form.day,
    year: yearAfter(form.lot, form.day),
    factory: lotFactory(),
    notes: form.notes.trim(),
    baleTypeId: form.baleTypeId,
    baleTypeName: type?.name ?? form.lot?.baleTypeName ?? '',
    baleWeight: form.baleWeight ?? 0,
    balesPerPackage: type ? perPackage : (form.lot?.balesPerPackage ?? 0),
    packagesPerLot: type ? packages : (form.lot?.packagesPerLot ?? 0),
    materialSource: form.source,
    materialSuffix: source?.suffix ?? (form.lot?.materialSource === form.source ? form.lot.materialSuffix : '') ?? '',
    // Bought lots, and those of the opening stock, stay what they are.
    origin: partner ? ('toll' as const) : form.lot?.origin && form.lot.origin !== 'toll' ? form.lot.origin : 'company',
    tollPartnerId: partner ?? '',
  }
}

const originOfTanks = (form: LotForm) => {
  const { plotCodes, coagulum, days, coc } = tankFigures()
  return {
    blendingRefs: [...form.ticked],
    declaredSource: { plotCodes },
    receptionDate: days[0] ?? '',
    materialType: coagulum ? 'coagulum' : 'latex',
    coc,
  }
}

const sized = (bales: number, weight: number) => ({
  totalBales: bales,
  soBanh: bales,
  totalWeight: weight,
  weightKg: weight,
})

/** `last`: of a run that was bought in. */
function numbered(number: number | string, suffix: string, last?: string) {
  const code = makeLotCode(number, last, suffix)
  return { batchNM: String(number), code, lotCode: code }
}

type Written = { action: 'create' | 'update'; id: string; before: FinishedLot | null; data: object }

/** Undefined: somebody changed a lot that was to be filled up; the plan has to be made again. */
function writeNew(form: LotForm, plan: LotPlan | undefined) {
  const common = shared(form)
  const origin = originOfTanks(form)
  const { dryKg } = tankFigures()
  const typedWeight = form.weight || round((form.baleWeight ?? 0) * form.bales!, 2)
  const fresh = plan ? plan.newLots : [{ bales: form.bales!, weight: typedWeight }]
  const whole = plan ? round(plan.total * plan.baleWeight, 2) : typedWeight
  // The dry rubber of the tanks is shared over what was made of it.
  const balance = (weight: number) =>
    dryKg && whole && !plan?.topUps.length
      ? { massBalance: { inputDryKg: round((dryKg * weight) / whole, 2), yieldPct: round((whole / dryKg) * 100, 1) } }
      : {}
  return async (transaction: Transaction, first: number): Promise<Written[] | undefined> => {
    const place = (id: string) => doc(db, FINISHED_LOTS, id)
    const stored = await Promise.all((plan?.topUps ?? []).map(({ lot }) => transaction.get(place(lot.id))))
    const written: Written[] = []
    for (const [at, { cur, add }] of (plan?.topUps ?? []).entries()) {
      const snapshot = stored[at]!
      const lot = { ...(snapshot.data() as FinishedLot), id: snapshot.id }
      if (!snapshot.exists() || lot.deletedAt || isTestedAsIs(lot) || (lot.totalBales ?? 0) !== cur) return undefined
      const data = filledUp(lot, {
        bales: add,
        baleWeight: plan!.baleWeight,
        day: form.day,
        by: by(),
        blendingRefs: origin.blendingRefs,
        plotCodes: origin.declaredSource.plotCodes,
        coc: origin.coc,
        receptionDate: origin.receptionDate,
      })
      written.push({ action: 'update', id: lot.id, before: lot, data })
    }
    for (const [at, { bales, weight }] of fresh.entries()) {
      const data = {
        ...common,
        ...origin,
        ...numbered(first + at, common.materialSuffix),
        ...sized(bales, weight),
        ...balance(weight),
        status: 'packed',
      }
      written.push({ action: 'create', id: doc(collection(db, FINISHED_LOTS)).id, before: null, data })
    }
    const at = serverTimestamp()
    for (const { action, id, data } of written)
      if (action === 'update') transaction.update(place(id), { ...data, updatedAt: at })
      else transaction.set(place(id), { ...data, createdAt: at, createdBy: by(), updatedAt: at, updatedBy: by() })
    return written
  }
}

async function create(form: LotForm) {
  const { opened, source, product, day, baleTypeId, baleWeight, bales, weight, notes, ticked, auto } = form
  const typed = { source, product, day, baleTypeId, baleWeight, bales, weight, notes, ticked: [...ticked] }
  const entered = { opened, ...typed, number: auto ? '' : form.number }
  for (let attempt = 0; ; attempt++) {
    const plan = plannedLots()
    const { factory, year, product, materialSource } = shared(form)
    const count = plan ? plan.newLots.length : 1
    const number = auto ? nextLotNumber(form.source) : form.number
    const start = plan ? Number(plan.newLots[0]?.batchNM) || 0 : parseInt(number, 10)
    const written = await takeNumbers(
      { factory, year, product, materialSource },
      { count, start, entered },
      writeNew(form, plan),
    )
    if (written) return written
    if (attempt > 4) throw new Error('Lô đang được máy khác đóng thêm. Hãy thử lại.')
    await lotBook.refresh() // what the other one has done
  }
}

/** Bales are counted by the batch of their tank: those of a tank that was ticked by mistake are of the one in its place. */
async function balesOfTanks({ lot, ticked, first }: LotForm) {
  const { hoBanh = {} } = lot!
  const [dropped, added] = [first.filter((id) => !ticked.has(id)), [...ticked].filter((id) => !first.includes(id))]
  if (!dropped.length || !Object.keys(hoBanh).length) return {}
  const countedFor = async (tank: string) => {
    const batches = query(collection(db, PRODUCTION_BATCHES), where('sourceTankId', '==', tank))
    return (await getDocsFromServer(batches)).docs.find((one) => !one.get('deletedAt'))?.id ?? tank
  }
  const gone = await Promise.all(dropped.map(countedFor))
  const bales = gone.reduce((sum, counted) => sum + (hoBanh[counted] ?? 0), 0)
  const left = Object.fromEntries(Object.entries(hoBanh).filter(([counted]) => !gone.includes(counted)))
  const place = added[0] && (await countedFor(added[0]))
  return { hoBanh: place && bales ? { ...left, [place]: (left[place] ?? 0) + bales } : left }
}

/** Only what was changed is written. */
async function edit(form: LotForm) {
  const lot = form.lot!
  const common = shared(form)
  const number = codeIn(FINISHED_LOT_FIELDS, 'batchNM', form.number, String(lot.batchNM ?? ''))
  const now: Record<string, unknown> = {
    ...common,
    ...numbered(number, common.materialSuffix, lot.isRange ? lot.toBatchNM : undefined),
    ...sized(form.bales!, form.weight || round((form.baleWeight ?? 0) * form.bales!, 2)),
  }
  const sameTanks = form.ticked.size === form.first.length && form.first.every((id) => form.ticked.has(id))
  const sameGardens = form.ticked.size > 0 || form.gardens === lotPlots(lot).join(', ')
  if (!sameTanks || !sameGardens) Object.assign(now, originOfTanks(form), await balesOfTanks(form))
  const old = lot as unknown as Record<string, unknown>
  const settled = await settledNow(lotSettled, lot)
  if (settled && !form.settled)
    throw new Error(`Lô vừa được khoá trên máy khác: ${settled.by}. Đóng rồi mở lại để xem.`)
  const data = Object.fromEntries(
    Object.entries(withoutSettled(now, lot, settled)).filter(([name, value]) => !isEqual(old[name] ?? '', value ?? '')),
  )
  if (!Object.keys(data).length) return []
  const write = async (transaction: Transaction): Promise<Written[]> => {
    const place = doc(db, FINISHED_LOTS, lot.id)
    const stored = (await transaction.get(place)).data() as FinishedLot | undefined
    if (!stored || stored.deletedAt) throw new Error('Lô này vừa bị xóa.')
    if ('totalBales' in data && stored.totalBales !== lot.totalBales)
      throw new Error(`Lô vừa được máy khác sửa: nay có ${stored.totalBales} bành. Đóng rồi mở lại để sửa tiếp.`)
    tellOfBoth({ shown: lot, mine: data, stored })
    const recounted = 'totalBales' in data && !('hoBanh' in data) && stored.hoBanh
    const hoBanh = recounted && (await balesAfter(transaction, stored, form.bales!))
    transaction.update(place, { ...data, ...(hoBanh && { hoBanh }), updatedAt: serverTimestamp(), updatedBy: by() })
    return [{ action: 'update', id: lot.id, before: { ...stored, id: lot.id }, data }]
  }
  const { factory, year, product, materialSource } = common
  return takeNumbers({ factory, year, product, materialSource }, { count: 0 }, write)
}

export async function saveLot(dialog: Dialog) {
  const form = state!
  const problem = problemOf(form)
  if (problem) {
    dialog.problem = `✕ ${problem}`
    return false
  }
  if (!EudrAccess.guard(form.lot ? 'lots:edit' : 'lots:create', lotFactory())) return false
  const norm = await highestLoss().catch(() => HIGHEST_LOSS)
  if (!(await askOnce(doubtsOf(form, norm), dialog))) return false
  if (!form.settled) await ensureTanks([...form.ticked], true) // a truck may have come into one since the form opened
  const written = await (form.lot ? edit(form) : create(form))
  for (const { action, id, before, data } of written)
    EudrAudit.log(action, FINISHED_LOTS, id, before, data).catch(console.warn)
  await lotBook.refresh()
  const added = [...form.ticked].filter((id) => !form.first.includes(id))
  const dropped = form.first.filter((id) => !form.ticked.has(id) && !lots.some((lot) => lot.blendingRefs?.includes(id)))
  if (added.length) await tankStore.markDone(added)
  if (dropped.length) await tankStore.reopenIfDone(dropped)
  const codes = written.map(({ data, before }) => (data as FinishedLot).code ?? before?.code).join(', ')
  showToast(written.length ? `Đã lưu lô ${codes}` : 'Không có gì thay đổi', written.length ? 'success' : 'info')
  redraw()
}
