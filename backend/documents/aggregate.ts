// Counts, sums and averages over the results of a query.
import type { StoredDocument, Value } from './contract'
import { cleanValue, fieldAt, invalid, joinPath, insistOneMember, parsePath, typeRank } from './values'
import { numberOf, addValues } from './writes'

interface Aggregation {
  alias?: string
  count?: { upTo?: string | number | { value: string } }
  sum?: { field: { fieldPath: string } }
  avg?: { field: { fieldPath: string } }
}

/** The fields whose numbers are asked for. */
export const summedFields = (aggregations: Record<string, unknown>[]) =>
  (aggregations as Aggregation[]).flatMap((one) => {
    const field = (one.sum ?? one.avg)?.field.fieldPath
    // A count has no field and gives an empty list, which `flatMap` drops, so counts alone ask for
    // no field at all.
    return field === undefined ? [] : [joinPath(parsePath(field))]
  })

/**
 * Needs only the number of results, not the documents. Sums and averages are passed over but keep
 * their place: an unnamed count after one sum is `field_2`.
 */
export function counts(aggregations: Record<string, unknown>[], number: number): Record<string, Value> {
  const result: Record<string, Value> = {}
  ;(aggregations as Aggregation[]).forEach(({ alias, count }, i) => {
    if (!count) return
    const most = typeof count.upTo === 'object' ? count.upTo.value : count.upTo
    // With 7 results, `upTo` '5' gives '5'; without `upTo`, Infinity leaves the 7.
    result[alias ?? `field_${i + 1}`] = { integerValue: String(Math.min(number, Number(most ?? Infinity))) }
  })
  return result
}

export function aggregate(aggregations: Record<string, unknown>[], all: StoredDocument[]): Record<string, Value> {
  // Fields that are summed must be there for every figure of one question: one index answers them together.
  const needed = summedFields(aggregations).map(parsePath)
  // This lowers the counts too: if one of 3 documents lacks a summed field, a count beside that
  // sum is 2.
  const documents = all.filter(({ fields }) => needed.every((path) => fieldAt(fields, path)))
  const result = counts(aggregations, documents.length)
  ;(aggregations as Aggregation[]).forEach((one, i) => {
    const { alias: _, ...figure } = one
    insistOneMember(figure, 'A figure')
    const field = (one.sum ?? one.avg)?.field.fieldPath
    if (field === undefined) {
      if (!one.count) throw invalid('Unknown aggregation')
      return
    }
    const path = parsePath(field)
    // The `!` holds because `documents` kept only those with every summed field. A value of
    // another type is left out here, though its document still counts.
    const numbers = documents.map(({ fields }) => fieldAt(fields, path)!).filter((value) => typeRank(value) === 2)
    const total = numbers.reduce(addValues, { integerValue: '0' })
    // Divides by the numbers found, not by the documents: 2, 5 and a text give 7 / 2 = 3.5.
    // Without numbers the average is null, while the sum stays 0.
    const average = (): Value =>
      numbers.length ? cleanValue({ doubleValue: numberOf(total) / numbers.length }) : { nullValue: null }
    result[one.alias ?? `field_${i + 1}`] = one.sum ? total : average()
  })
  return result
}
