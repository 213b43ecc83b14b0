// Stores a compartment with its intakes, so that two people who fill it at the same time lose nothing, and no truck ends in
// two compartments.
import {
  BLENDING,
  BLENDING_DAYS,
  type BlendingDay,
  type BlendingTank,
  COMPARTMENT_SAVES,
  type Fill,
  type Tank,
  type VehicleRef,
} from '#records/blending'
import { binKey } from '#eudr/blending/core/compartments'
import { contentOf, type FillEntry, mergeFills } from '#eudr/blending/core/fills'
import { compartmentTotals, holderOf, isCompartment, keyOfRef, tankLabel, usedTrucks } from '#eudr/blending/core/tanks'
import { EudrSanLuongXe } from '#eudr/trucks/trucks'
import { today } from '#utils/dates'
import { db, doc, getDocFromServer } from '#utils/db'
import { type DocsQuery, FirestoreService } from '#utils/documents/firestore-service'
import { modules } from '#utils/modules'
import { NotSaved } from './save-tank'
import { cocOfLots } from './tank-store'

const MAX_TRIES = 5

export interface CompartmentToSave {
  id: string
  /** As the form began; missing for a new one. */
  loaded?: Tank
  /** All fields but those that follow from the intakes. */
  fields: Omit<BlendingTank, 'date'>
  entries: readonly FillEntry[]
}

/** Its number and cycle are those of another compartment. */
export class NumberTaken extends NotSaved {}

/** Answers the stored compartment, and how many of the form's changes gave way to somebody else's. */
export async function saveCompartment(compartment: CompartmentToSave): Promise<{ stored: Tank; lost: number }> {
  for (let attempt = 0; attempt < MAX_TRIES; attempt++) {
    const done = await tryToSave(compartment)
    if (done) return done
  }
  throw new NotSaved('Nhiều người đang lưu ngăn cùng lúc. Hãy thử lại sau ít giây.')
}

async function tryToSave({ id, loaded, fields, entries }: CompartmentToSave) {
  // What others hold is read between two looks at the count of saves: had one of them saved meanwhile, it would differ.
  const savesOf = (data: object | null | undefined) => (data as BlendingDay | undefined)?.saves ?? 0
  const saves = savesOf((await getDocFromServer(doc(db, BLENDING_DAYS, COMPARTMENT_SAVES))).data())
  const now = (await getDocFromServer(doc(db, BLENDING, id))).data() as BlendingTank | undefined
  if (loaded && !now) throw new NotSaved('Ngăn này vừa bị xóa ở máy khác.')
  const { fills, added, theirs, lost } = mergeFills({
    shown: loaded?.fills ?? [],
    mine: entries,
    stored: now?.fills ?? [],
  })

  const others = await othersAround({ ...fields, id, date: '' }, added)
  const twin = others.find((other) => binKey(other) === binKey(fields))
  if (twin && (!loaded || binKey(loaded) !== binKey(fields)))
    throw new NumberTaken(`${tankLabel({ ...fields, id, date: '' })} năm ${fields.binYear} đã có rồi.`)
  refuseTwice(added, [...others, { id, date: '', ...fields, fills: theirs }])

  const { subtypes: _kinds, ...held } = compartmentTotals(fills)
  const sameGardens = (modules.getEudrMode?.() === 'toll') === (fields.origin === 'toll')
  const record: BlendingTank = {
    ...fields,
    date: held.lastInputDate || now?.date || today(),
    ...((fills.length || now?.fills?.length || !now) && {
      fills,
      ...held,
      coc: sameGardens ? await cocOfLots(held.plotCodes) : (now?.coc ?? null), // else the plots at hand are those of others
    }),
  }
  // What the form left as it was may have been changed elsewhere: the status above all.
  const changes: Partial<BlendingTank> = { ...record }
  if (loaded)
    for (const field of Object.keys(fields) as (keyof typeof fields)[])
      if (contentOf(loaded[field]) === contentOf(fields[field])) delete changes[field]

  let committed = false
  await FirestoreService.transaction(async (read) => {
    committed = false
    const stored = (await read(BLENDING, id)) as unknown as Tank | null
    const changed = savesOf(await read(BLENDING_DAYS, COMPARTMENT_SAVES)) !== saves
    if (changed || !stored !== !now || contentOf(stored?.fills) !== contentOf(now?.fills)) return []
    committed = true
    return [
      { type: stored ? 'update' : 'create', collection: BLENDING, docId: id, data: stored ? changes : record },
      {
        type: 'create', // anew each time
        collection: BLENDING_DAYS,
        docId: COMPARTMENT_SAVES,
        data: { saves: saves + 1 } satisfies BlendingDay,
      },
    ]
  })
  if (!committed) return undefined
  return { stored: { ...now, ...(now ? changes : record), id } as Tank, lost: lost.length }
}

/** The compartments that may have the same number, or hold what is added. */
async function othersAround({ id, binNumber, tollPartnerId }: Tank, added: readonly Fill[]): Promise<Tank[]> {
  const days = added
    .flatMap(({ vehicleRefs = [], date }) => vehicleRefs.map(({ ngay }) => ngay || date))
    .filter(Boolean)
    .sort()
  const asked: NonNullable<DocsQuery['where']>[] = [[['binNumber', '==', binNumber]]]
  if (days.length) asked.push([['lastInputDate', '>=', days[0]]])
  if (tollPartnerId && added.some(({ shipmentRefs }) => shipmentRefs?.length))
    asked.push([['tollPartnerId', '==', tollPartnerId]])
  const found = await Promise.all(asked.map((where) => FirestoreService.getDocs(BLENDING, { where, source: 'server' })))
  const byId = new Map((found.flat() as unknown as Tank[]).map((tank) => [tank.id, tank]))
  return [...byId.values()].filter((tank) => tank.id !== id && isCompartment(tank) && !tank.deletedAt)
}

/** A truck's material of one kind lies in one compartment. */
function refuseTwice(added: readonly Fill[], holders: readonly Tank[]) {
  const known = new Set(EudrSanLuongXe.getItems().map((truck) => truck.id))
  const used = usedTrucks(holders, { id: '', fills: [] }, known)
  const shipments = shipmentsOf(holders)
  const holding = (ref: VehicleRef, kind: string) =>
    ref.manual ? undefined : holderOf(used, { id: ref.deliveryId, key: keyOfRef(ref) }, kind)
  for (const { vehicleRefs = [], subtype, shipmentRefs = [], transportVehicle } of added) {
    const ref = vehicleRefs.find((one) => holding(one, subtype))
    const shipment = shipmentRefs.find((one) => shipments.has(one))
    if (!ref && !shipment) continue
    const where = ref ? holding(ref, subtype) : shipments.get(shipment!)
    const names = transportVehicle?.split(', ') ?? []
    const isEach = names.length === shipmentRefs.length // one that came twice is named once
    const vehicle = ref ? ref.vehicleNo : isEach ? names[shipmentRefs.indexOf(shipment!)] : transportVehicle
    throw new NotSaved(`Xe ${vehicle} vừa được người khác đưa vào ${where}. Gỡ xe đó khỏi đợt nhập rồi lưu lại.`)
  }
}

/** In which compartment each of the partners' vehicles is. */
export const shipmentsOf = (tanks: readonly Tank[]) =>
  new Map(
    tanks.flatMap((tank) =>
      (tank.fills ?? []).flatMap(({ shipmentRefs = [] }) => shipmentRefs.map((id) => [id, tankLabel(tank)] as const)),
    ),
  )
