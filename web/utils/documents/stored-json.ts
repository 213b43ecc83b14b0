// Documents as JSON text and back: times, references and places become the SDK's own types again.
import { Bytes, DocumentReference, GeoPoint, Timestamp, VectorValue, type Firestore } from '#utils/db'
import { oneText } from './one-text'

const types: [string, (store: Firestore, json: object) => unknown][] = [
  ['timestamp', (_, json) => Timestamp.fromJSON(json)],
  ['documentReference', (store, json) => DocumentReference.fromJSON(store, json)],
  ['geoPoint', (_, json) => GeoPoint.fromJSON(json)],
  ['bytes', (_, json) => Bytes.fromJSON(json)],
  ['vectorValue', (_, json) => VectorValue.fromJSON(json)],
]

/** In place: a reviver of `JSON.parse` would take four times as long, a tenth of a second for a large list. */
function revived(store: Firestore, value: object): unknown {
  const { type } = value as { type?: unknown }
  if (typeof type === 'string' && type.startsWith('firestore/')) {
    const reader = types.find(([name]) => type.startsWith(`firestore/${name}/`))
    if (reader) return reader[1](store, value)
  }
  const members = value as Record<string, unknown>
  for (const name in members) {
    const member = members[name]
    if (typeof member === 'object' && member) members[name] = revived(store, member)
    else if (typeof member === 'string') members[name] = oneText(member)
  }
  return value
}

/** Reads what `JSON.stringify` made of documents; a text that is no JSON throws. */
export function parseStored<Stored>(store: Firestore, text: string): Stored {
  const value: unknown = JSON.parse(text)
  return (typeof value === 'object' && value ? revived(store, value) : value) as Stored
}
