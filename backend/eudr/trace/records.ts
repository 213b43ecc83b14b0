// Records with their ids.
import type { Backend } from '#backend/services'
import type { Collections } from '#records/collections'
import { isDocumentId } from '#utils/text'

export type Documents = Backend['documents']
export type Where = Parameters<Documents['list']>[1]

type Stored<Name extends keyof Collections> = Collections[Name] & { id: string }

export function readAll<Name extends keyof Collections>(documents: Documents, name: Name, where?: Where): Stored<Name>[]
export function readAll<Data extends object>(
  documents: Documents,
  name: string,
  where?: Where,
): (Data & { id: string })[]
export function readAll(documents: Documents, name: string, where?: Where) {
  // The id is spread in last, so a field `id` inside the stored data never hides the id under
  // which the document is kept.
  return documents.list(name, where).map(({ id, data }) => ({ ...data, id }))
}

type Id = string | undefined
export function readOne<Name extends keyof Collections>(
  documents: Documents,
  name: Name,
  id: Id,
): Stored<Name> | undefined
export function readOne<Data extends object>(
  documents: Documents,
  name: string,
  id: Id,
): (Data & { id: string }) | undefined
export function readOne(documents: Documents, name: string, id: Id) {
  // A missing id, or one that isDocumentId refuses, never becomes a path: the answer is undefined,
  // as for a document that is not there, so callers may hand over an optional field of a record
  // unchecked.
  const data = id && isDocumentId(id) ? documents.get(`${name}/${id}`) : null
  return data ? { ...data, id } : undefined
}
