// Lots and containers tell the same of each other, also when the page that packed was closed at once: lots say what has
// left the store in containers, and a container that is still being packed weighs what its lots weigh. What was declared or
// has left keeps its kilograms, and so do its lots.
import { isDeepStrictEqual } from 'node:util'
import type { Backend } from '#backend/services'
import { readAll, readOne } from '#backend/eudr/trace/records'
import { linesOf, shipmentFields, unitWeight } from '#eudr/containers/core/shipped'
import { containerSettled } from '#eudr/settled'
import { type ChannelConfig, CHANNELS } from '#records/channels'
import { type Container, CONTAINERS } from '#records/containers'
import { FINISHED_LOTS } from '#records/finished-lots'
import { round, sum } from '#utils/numbers'
import { correct } from '#backend/jobs/correct'
import { gathered, onChange, onWrite } from '#backend/jobs/index'

type Documents = Backend['documents']
const holding = (documents: Documents, lot: string) =>
  readAll(documents, CONTAINERS, { where: [['lotIds', 'array-contains', lot]] })

const lotsOf = (container: Container | null) =>
  container ? linesOf(container, () => undefined).map(({ lotId }) => lotId) : []
const told = (one: Container | null) =>
  one && [one.lotEntries, one.lotIds, one.containerCode, one.orderCode, one.destination, one.date]

const tellLots = gathered(({ documents }, ids) => {
  const ships = documents.get<ChannelConfig>(CHANNELS)?.globals?.containerShipsWarehouse !== false
  for (const id of ids) {
    const lot = readOne(documents, FINISHED_LOTS, id)
    const packed = holding(documents, id)
    const fields = lot && (ships ? shipmentFields(lot, packed) : { packVersion: packed.length })
    if (fields && !isDeepStrictEqual({ ...lot, ...fields }, lot)) documents.update(`${FINISHED_LOTS}/${id}`, fields)
  }
})

onWrite(CONTAINERS, ({ backend, before, after }) =>
  isDeepStrictEqual(told(before), told(after)) ? undefined : tellLots(backend, [...lotsOf(before), ...lotsOf(after)]),
)

onChange(FINISHED_LOTS, unitWeight, ({ backend: { documents }, id, after }) => {
  if (after.latexStorage) return
  const weighed = ({ lotEntries: packed = [] }: Container) => {
    const weight = (bales: number) => round(bales * unitWeight(after), 2)
    const lotEntries = packed.map((one) => (one.lotId === id ? { ...one, weight: weight(one.bales) } : one))
    return packed.length ? { lotEntries, totalWeight: round(sum(lotEntries.map((one) => one.weight)), 2) } : undefined
  }
  correct(documents, CONTAINERS, ['lotIds', 'array-contains', id], weighed, containerSettled)
})
