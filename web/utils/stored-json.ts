// Documents as JSON text and back: times, references and places become the SDK's own types again.
import { Bytes, DocumentReference, GeoPoint, Timestamp, VectorValue, type Firestore } from './db'

const types: [string, (store: Firestore, json: object) => unknown][] = [
  ['timestamp', (_, json) => Timestamp.fromJSON(json)],
  ['documentReference', (store, json) => DocumentReference.fromJSON(store, json)],
  ['geoPoint', (_, json) => GeoPoint.fromJSON(json)],
  ['bytes', (_, json) => Bytes.fromJSON(json)],
  ['vectorValue', (_, json) => VectorValue.fromJSON(json)],
]

/** Reads what `JSON.stringify` made of a document; a text that is no JSON throws. */
export function parseStored<Stored>(store: Firestore, text: string): Stored {
  return JSON.parse(text, (_, value: unknown) => {
    const type = (value as { type?: unknown } | null)?.type
    if (typeof type !== 'string' || !type.startsWith('firestore/')) return value
    const reader = types.find(([name]) => type.startsWith(`firestore/${name}/`))
    return reader ? reader[1](store, value as object) : value
  }) as Stored
}
